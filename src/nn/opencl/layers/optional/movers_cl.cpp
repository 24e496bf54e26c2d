// GPU layers that only move values: flatten, reshape, permute, shuffle channel, transpose, slice, stack, depth to space
// and back.
#include <algorithm>

#include "nn/layers/axis_runs.h"
#include "nn/layers/optional/flatten.h"
#include "nn/layers/optional/permute.h"
#include "nn/layers/optional/reshape.h"
#include "nn/layers/optional/shuffle_channel.h"
#include "nn/layers/optional/slice.h"
#include "nn/opencl/fuse.h"

namespace {

constexpr ClKernel kGather = {"mcGather", "gather", 4, 1, 1, {8, 8, 8}};
constexpr ClKernel kPlace = {"mcPlace", "copy", 4, 1, 1, {8, 8, 8}};

// How many values of a digit there are, and how far apart they lie in the input.
struct Digit {
    int32_t count, stride;
};

// The output's values in their order, each found by the digits of its number. The input begins at `first`.
void addGather(McnnClNet& net, const McnnTensorSlot& in, const McnnTensorSlot& out, std::initializer_list<Digit> digits,
               int32_t first = 0) {
    cl_int8 counts, strides;
    std::fill_n(counts.s, 8, 1);
    std::fill_n(strides.s, 8, 0);
    size_t at = 8 - digits.size();
    for (const Digit& digit : digits) {
        counts.s[at] = digit.count;
        strides.s[at++] = digit.stride;
    }
    addLaunch(net, kGather, out, {in, out, counts, strides, first, in.iImgWth, in.iImgHgt});
}

struct FlattenCl final : FlattenRecord {
    void addSteps(McnnClNet& net) override {
        if (iAxis < 0 || iAxis >= iEndAxis || iEndAxis > 2)
            refuse(0x1100324, "iAxis: %d, iEndAxis: %d\n", iAxis, iEndAxis);
        addGather(net, input(), output(), {{output().iImgChnl * output().planeSize(), 1}});
    }
};

struct ReshapeCl final : ReshapeRecord {
    void checkOutput() override {
        if (int64_t(input().iImgChnl) * input().planeSize() != int64_t(output().iImgChnl) * output().planeSize())
            refuse(MCNN_BAD_DESCRIPTION, "Error: Reshape iInCh*iInH*iInW != iOutCh*iOutH*iOutW.\n");
    }
    void addSteps(McnnClNet& net) override {
        addGather(net, input(), output(), {{output().iImgChnl * output().planeSize(), 1}});
    }
};

struct PermuteCl final : PermuteRecord {
    void addSteps(McnnClNet& net) override {
        if (enPermuteOrder < 0 || enPermuteOrder > 5) refuse(0x1100304, "premute op not supported \n");
        const int32_t strides[] = {input().planeSize(), input().iImgWth, 1};
        const int* axes = kPermuteOrders[enPermuteOrder];
        const McnnTensorSlot& out = output();
        addGather(net, input(), out,
                  {{out.iImgChnl, strides[axes[0]]}, {out.iImgHgt, strides[axes[1]]}, {out.iImgWth, strides[axes[2]]}});
    }
};

struct ShuffleChannelCl : ShuffleChannelRecord {
    void addSteps(McnnClNet& net) override {
        if (iGroupNum < 1 || input().iImgChnl % iGroupNum) refuse(0x1100100, "group number error  \n");
        const int32_t plane = input().planeSize(), groups = iGroupNum, members = input().iImgChnl / groups;
        addGather(net, input(), output(), {{members, plane}, {groups, members * plane}, {plane, 1}});
    }
};

// A tensor of transpose or stack, whose number of channels is written as a product: id, dimensions, outer count,
// height, width, inner count.
McnnTensorSlot readProductTensor(DescriptionReader& words, int32_t* outer = nullptr) {
    McnnTensorSlot slot = words.tensor();
    slot.iImgDims = 3;  // may be written as 4, for the two factors
    if (outer) *outer = slot.iImgChnl;
    const int64_t channels = int64_t(slot.iImgChnl) * words.integer();
    if (channels < 1 || channels * slot.iImgPitch > INT32_MAX / int64_t(sizeof(float)))
        throw BadBlob{MCNN_BAD_DESCRIPTION};
    slot.iImgChnl = int32_t(channels);
    return slot;
}

// Transpose: the channels are a matrix, whose rows become columns. That is a shuffle with a group for each row.
struct TransposeCl final : ShuffleChannelCl {
    void read(DescriptionReader& words) override {
        for (int i = 0; i < 6; ++i) words.real();  // the two tensors say it all
        int32_t columns;
        pstInpTens = {readProductTensor(words, &iGroupNum)};
        pstOutTens = {readProductTensor(words, &columns)};
        if (int64_t(iGroupNum) * columns != input().iImgChnl)
            refuse(MCNN_BAD_DESCRIPTION, "Transpose of %d x %d\n", iGroupNum, columns);
    }
};

// Stack: joins tensors along their channels. A transpose and a reshape behind it deal them out, the first of each input
// first; the stack does that itself where nothing else reads what lies between the three.
struct StackCl final : McnnLayerUnit {
    void read(DescriptionReader& words) override {
        words.real();
        pstInpTens = words.tensors(1);
        pstOutTens = {readProductTensor(words)};
    }
    void join(McnnLayers& layers, size_t place) override {
        if (!feedsOnlyNext(layers, place) || !feedsOnlyNext(layers, place + 1)) return;
        const auto* transpose = dynamic_cast<const ShuffleChannelRecord*>(layers[place + 1].get());
        const auto* reshape = dynamic_cast<const ReshapeRecord*>(layers[place + 2].get());
        if (!transpose || !reshape || transpose->iGroupNum != int32_t(pstInpTens.size()) ||
            !transpose->output().sameSize(output()) || !reshape->output().sameSize(output()))
            return;
        for (const McnnTensorSlot& in : pstInpTens)
            if (in.iImgChnl != input().iImgChnl) return;
        pstOutTens = reshape->pstOutTens;
        const auto next = layers.begin() + ptrdiff_t(place) + 1;
        layers.erase(next, next + 2);
        isDealt_ = true;
    }
    void checkOutput() override {
        int64_t channels = 0;
        bool fits = true;
        for (const McnnTensorSlot& in : pstInpTens) {
            fits &= fitsBeside(in, output(), AXIS_CHANNELS);
            channels += in.iImgChnl;
        }
        if (!fits || channels != output().iImgChnl)
            refuse(MCNN_BAD_DESCRIPTION, "Stack: the output is not as large as its inputs together\n");
    }
    void addSteps(McnnClNet& net) override {
        const int32_t count = int32_t(pstInpTens.size());
        int32_t channel = 0;
        for (int32_t i = 0; i < count; ++i) {
            addLaunch(net, kPlace, input(i), {input(i), output(), 0, isDealt_ ? i : channel, isDealt_ ? count : 1});
            channel += input(i).iImgChnl;
        }
    }

private:
    bool isDealt_ = false;
};

struct SliceCl final : SliceRecord {
    void checkOutput() override {
        size_t length = 0;
        bool fits = input().iImgDims == uint32_t(iAxis) >> 8;
        for (const McnnTensorSlot& out : pstOutTens) {
            fits &= fitsBeside(out, input(), iAxis);
            length += AxisRuns(out, iAxis).length;
        }
        if (!fits || !length || length != AxisRuns(input(), iAxis).length)
            refuse(MCNN_BAD_DESCRIPTION, "Slice: the pieces together are not as large as the input\n");
    }
    void addSteps(McnnClNet& net) override {
        const McnnTensorSlot& in = input();
        const int32_t plane = in.planeSize(), width = in.iImgWth;
        int32_t first = 0;
        for (const McnnTensorSlot& out : pstOutTens) {
            addGather(net, in, out, {{out.iImgChnl, plane}, {out.iImgHgt, width}, {out.iImgWth, 1}}, first);
            first += iAxis == AXIS_CHANNELS                              ? out.iImgChnl * plane
                     : iAxis == AXIS_HEIGHT || iAxis == AXIS_MATRIX_ROWS ? out.iImgHgt * width
                                                                         : out.iImgWth;
        }
    }
};

// Squares of 2 x 2 values become four channels, row by row, or the other way round.
struct DepthSpaceCl final : McnnLayerUnit {
    void read(DescriptionReader& words) override {
        toDepth_ = words.integer() == 0;
        readInOut(words);
    }
    void checkOutput() override {
        const McnnTensorSlot &deep = toDepth_ ? output() : input(), &wide = toDepth_ ? input() : output();
        if (wide.iImgHgt != 2 * deep.iImgHgt || wide.iImgWth != 2 * deep.iImgWth || deep.iImgChnl != 4 * wide.iImgChnl)
            refuse(MCNN_BAD_OUTPUT, "Depth and space don't fit\n");
    }
    void addSteps(McnnClNet& net) override {
        const McnnTensorSlot &in = input(), &out = output();
        const int32_t plane = in.planeSize(), width = in.iImgWth;
        if (toDepth_)
            addGather(net, in, out,
                      {{in.iImgChnl, plane}, {2, width}, {2, 1}, {out.iImgHgt, 2 * width}, {out.iImgWth, 2}});
        else
            addGather(net, in, out,
                      {{out.iImgChnl, 4 * plane}, {in.iImgHgt, width}, {2, 2 * plane}, {width, 1}, {2, plane}});
    }

private:
    bool toDepth_ = false;
};

}  // namespace

std::unique_ptr<McnnLayerUnit> newFlatten_cl() { return std::make_unique<FlattenCl>(); }
std::unique_ptr<McnnLayerUnit> newReshape_cl() { return std::make_unique<ReshapeCl>(); }
std::unique_ptr<McnnLayerUnit> newPermute_cl() { return std::make_unique<PermuteCl>(); }
std::unique_ptr<McnnLayerUnit> newTranspose_cl() { return std::make_unique<TransposeCl>(); }
std::unique_ptr<McnnLayerUnit> newShuffleChannel_cl() { return std::make_unique<ShuffleChannelCl>(); }
std::unique_ptr<McnnLayerUnit> newStack_cl() { return std::make_unique<StackCl>(); }
std::unique_ptr<McnnLayerUnit> newSlice_cl() { return std::make_unique<SliceCl>(); }
std::unique_ptr<McnnLayerUnit> newDepthSpace_cl() { return std::make_unique<DepthSpaceCl>(); }
