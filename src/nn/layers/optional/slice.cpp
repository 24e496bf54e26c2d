// Slice: cuts a tensor along one axis into pieces, one for each output.
#include "nn/layers/optional/slice.h"

#include "nn/layers/axis_runs.h"

namespace {

// Cuts the input into consecutive pieces along one axis and copies them to the outputs in the
// order of pstOutTens. mcSliceLayer first compares the rank, the fit of each output and the sum of
// their lengths, and writes only after that, so a refused slice leaves the outputs untouched.
constexpr uint32_t kRefused = 660;

struct SliceLayer final : SliceRecord {
    uint32_t forward(int threads) override;
};

uint32_t mcSliceLayer(const McnnTensorSlot& input, int32_t iAxis, const std::vector<McnnTensorSlot>& outputs) {
    const AxisRuns whole(input, iAxis);
    // The axis code holds the rank above its low eight bits: 0x301 >> 8 is 3.
    if (!whole.length || input.iImgDims != uint32_t(iAxis) >> 8) {
        if (input.iImgDims == 2 || input.iImgDims == 3)
            mcnnLog("Dims: %d,  Axis: %d\n", input.iImgDims, iAxis);
        else
            mcnnLog("slice not supported\n");
        return kRefused;
    }
    size_t length = 0;
    bool fits = true;
    for (const McnnTensorSlot& output : outputs) {
        fits &= fitsBeside(output, input, iAxis);
        length += AxisRuns(output, iAxis).length;
    }
    if (!fits || length != whole.length) {
        mcnnLog("Slice: the pieces together are not as large as the input\n");
        return kRefused;
    }
    const float* from = input.pfImgData;
    for (const McnnTensorSlot& output : outputs) {
        const AxisRuns runs(output, iAxis);
        copyRuns(from, whole, output.pfImgData, runs);
        // Each piece starts where the one before ended: lengths 2 and 3 start at 0 and 2.
        from += runs.length;
    }
    return MCNN_OK;
}

uint32_t SliceLayer::forward(int) { return mcSliceLayer(input(), iAxis, pstOutTens); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newSlice() { return std::make_unique<SliceLayer>(); }
