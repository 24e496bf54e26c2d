// Concat: joins tensors along one axis.
#include "nn/layers/concat.h"

#include "nn/layers/axis_runs.h"

namespace {

// Joins the input tensors by copying them one after the other into the output. mcConcatLayer
// compares the inputs with the first one and their total length with the output, and starts
// copying when both fit, so a refused join leaves the output unwritten.
constexpr uint32_t kRefused = 644;

struct ConcatLayer final : ConcatRecord {
    uint32_t forward(int threads) override;
};

// AXIS_VECTOR never arrives here, since fitsBeside accepts every piece along it; the default case
// serves AXIS_CHANNELS and AXIS_WIDTH.
void logMismatch(const McnnTensorSlot& first, const McnnTensorSlot& other, int i, int32_t axis) {
    switch (axis) {
        case AXIS_MATRIX_COLUMNS:
            return mcnnLog("iInpImgHgt: %d, pstInpTensor->pstTensData[%d].iImgHgt: %d\n", first.iImgHgt, i,
                           other.iImgHgt);
        case AXIS_MATRIX_ROWS:
            return mcnnLog("pstInpTensor->pstTensData[0].iImgWth: %d, pstInpTensor->pstTensData[%d].iImgWth: %d\n",
                           first.iImgWth, i, other.iImgWth);
        case AXIS_HEIGHT:
            return mcnnLog(
                "pstInpTensor->pstTensData[0].iImgWth: %d, pstInpTensor->pstTensData[%d].iImgWth: %d, "
                "pstInpTensor->pstTensData[0].iImgChnl: %d, pstInpTensor->pstTensData[%d].iImgChnl: %d\n",
                first.iImgWth, i, other.iImgWth, first.iImgChnl, i, other.iImgChnl);
        default:
            return mcnnLog(
                "pstInpTensor->pstTensData[0].iImgWth: %d, pstInpTensor->pstTensData[%d].iImgWth: %d, "
                "pstInpTensor->pstTensData[0].iImgHgt: %d, pstInpTensor->pstTensData[%d].iImgHgt: %d\n",
                first.iImgWth, i, other.iImgWth, first.iImgHgt, i, other.iImgHgt);
    }
}

uint32_t mcConcatLayer(const std::vector<McnnTensorSlot>& inputs, int32_t iAxis, const McnnTensorSlot& output) {
    const McnnTensorSlot& first = inputs[0];
    const AxisRuns whole(output, iAxis);
    // The high byte of the axis is the rank it belongs to: AXIS_WIDTH, 0x302, gives 3 and so needs
    // a 3-D first input.
    if (!whole.length || first.iImgDims != uint32_t(iAxis) >> 8) {
        if (first.iImgDims == 2 || first.iImgDims == 3)
            mcnnLog("iAxis: %d\n", iAxis);
        else
            mcnnLog("concat not supported\n");
        return kRefused;
    }
    size_t length = 0;
    for (size_t i = 0; i < inputs.size(); ++i) {
        if (!fitsBeside(inputs[i], first, iAxis)) {
            logMismatch(first, inputs[i], int(i), iAxis);
            return kRefused;
        }
        length += AxisRuns(inputs[i], iAxis).length;
    }
    // copyRuns takes its counts from the input and its spacing from the output, so this equality
    // is what keeps the last input inside the output's runs.
    if (!fitsBeside(first, output, iAxis) || length != whole.length) {
        mcnnLog("Concat: the output is not as large as its inputs together\n");
        return kRefused;
    }
    float* to = output.pfImgData;
    for (const McnnTensorSlot& input : inputs) {
        const AxisRuns runs(input, iAxis);
        copyRuns(input.pfImgData, runs, to, whole);
        // Joining widths 3 and 5 gives rows of 8: the first input fills columns 0 to 2 of each
        // row, and the second starts 3 floats further on.
        to += runs.length;
    }
    return MCNN_OK;
}

uint32_t ConcatLayer::forward(int) { return mcConcatLayer(pstInpTens, iAxis, output()); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newConcat() { return std::make_unique<ConcatLayer>(); }
