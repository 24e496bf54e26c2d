// Concat on the GPU. Channels and rows are copied to their place; along rows, tensors are joined pair by pair, because
// they meet within a texel.
#include "nn/layers/concat.h"

#include <algorithm>

#include "nn/layers/axis_runs.h"
#include "nn/opencl/cl_net.h"

namespace {

constexpr ClKernel kPlace = {"mcPlace", "copy", 4, 1, 1, {8, 8, 8}};
constexpr ClKernel kJoinRows = {"mcJoinRows", "copy", 4, 1, 1, {8, 8, 8}};

struct ConcatCl final : ConcatRecord {
    void checkOutput() override;
    void addSteps(McnnClNet& net) override;

    bool alongRows() const { return iAxis == AXIS_VECTOR || iAxis == AXIS_MATRIX_COLUMNS || iAxis == AXIS_WIDTH; }
};

void ConcatCl::checkOutput() {
    const McnnTensorSlot& out = output();
    size_t length = 0;
    bool fits = out.iImgDims == uint32_t(iAxis) >> 8;
    for (const McnnTensorSlot& in : pstInpTens) {
        fits &= fitsBeside(in, out, iAxis);
        length += AxisRuns(in, iAxis).length;
    }
    if (!fits || !length || length != AxisRuns(out, iAxis).length)
        refuse(MCNN_BAD_DESCRIPTION, "Concat: the output is not as large as its inputs together\n");
    if (alongRows() && pstInpTens.size() > 2)
        scratch.assign(std::min<size_t>(pstInpTens.size() - 2, 2), scratchMap(out.iImgChnl, out.iImgHgt, out.iImgWth));
}

void ConcatCl::addSteps(McnnClNet& net) {
    if (!alongRows() || pstInpTens.size() == 1) {
        int32_t row = 0, channel = 0;
        for (const McnnTensorSlot& in : pstInpTens) {
            addLaunch(net, kPlace, in, {in, output(), row, channel, 1});
            (iAxis == AXIS_CHANNELS ? channel : row) += iAxis == AXIS_CHANNELS ? in.iImgChnl : in.iImgHgt;
        }
        return;
    }
    const McnnTensorSlot* soFar = &input(0);
    int32_t width = input(0).iImgWth;
    for (size_t i = 1; i < pstInpTens.size(); ++i) {
        const McnnTensorSlot& out = i + 1 == pstInpTens.size() ? output() : scratch[(i - 1) % 2];
        addLaunch(net, kJoinRows, out, {*soFar, input(i), out, width});
        width += input(i).iImgWth;
        soFar = &out;
    }
}

}  // namespace

std::unique_ptr<McnnLayerUnit> newConcat_cl() { return std::make_unique<ConcatCl>(); }
