// Pooling: the largest or the mean value of each window, or of a whole plane. How many windows fit is a
// matter of the framework that the network was trained with.
#include "nn/layers/pooling.h"

#include <algorithm>
#include <cmath>

#include "nn/parallel.h"
#include "platform/numeric.h"

namespace {

// Reduces windows, or whole planes, to their maximum or mean. checkOutput compares the described
// output size with the framework's rounding, and forward picks global or windowed pooling. The
// windowed path validates the parameters, lets prepareInput build an enlarged copy where pads or
// overhanging windows need one, and then runs poolPlane for each channel. Later steps therefore
// read without bounds tests and depend on prepareInput having made the planes large enough.
constexpr uint32_t kNoMemory = 35, kRefused = 36;

struct PoolingLayer final : PoolingRecord {
    void checkOutput() override;
    uint32_t forward(int threads) override;

    // The pads that apply.
    McnnPadParam pads() const { return stPoolPad.enPadTerm == 1 ? stPoolPad : McnnPadParam(); }
};

// Windows along one axis of `size` values, pads included.
int32_t windowCount(int32_t framework, int64_t size, int32_t kernel, int32_t stride) {
    // Size 7, kernel 2 and stride 2 give 2.5 steps: Caffe rounds up to 3 and counts 4 windows, the
    // others take floor(3.5) = 3.
    const float steps = float(size - kernel) / float(stride);
    return saturateToInt<int32_t>(framework == MCNN_CAFFE ? double(std::ceil(steps)) + 1.0
                                                          : double(std::floor(steps + 1.f)));
}

// The input as the windows see it: with its pads, and with its last values repeated where windows reach
// beyond it. It is the input itself when there is neither.
uint32_t prepareInput(const PoolingLayer& layer, McnnTensorSlot* prepared, Scratch<float>* copy) {
    const McnnTensorSlot &in = layer.input(), &out = layer.output();
    const int32_t H = in.iImgHgt, W = in.iImgWth, sh = layer.iStrideHgt, sw = layer.iStrideWth;
    *prepared = in;
    if (layer.enFramework == MCNN_TENSORFLOW) {
        // TensorFlow has two output sizes. The first test is for windows that stay inside the
        // input, which needs no copy; the second is for one window per stride, with overhang.
        // Width 7, kernel 2 and stride 2 give ceil(6 / 2) = 3 and ceil(7 / 2) = 4. Other sizes are
        // refused.
        const auto count = [](int64_t size, int32_t step) { return std::ceil(float(size) / float(step)); };
        if (out.iImgWth == count(int64_t(W) - layer.iKernelWth + 1, sw) &&
            out.iImgHgt == count(int64_t(H) - layer.iKernelHgt + 1, sh))
            return MCNN_OK;
        if (out.iImgHgt != count(H, sh) || out.iImgWth != count(W, sw)) {
            mcnnLog("Pooling Shape error");
            return kRefused;
        }
    }
    McnnPadParam pad = layer.pads();
    // The larger of where the last window ends and where the input ends after its top pad. With 7
    // rows, no pad, kernel 2, stride 2 and 4 output rows this is max(2 + 3 * 2, 7) = 8.
    const int64_t height = std::max(layer.iKernelHgt + (int64_t(out.iImgHgt) - 1) * sh, int64_t(pad.iPadTop) + H);
    const int64_t width = std::max(layer.iKernelWth + (int64_t(out.iImgWth) - 1) * sw, int64_t(pad.iPadLeft) + W);
    // Multiplied in double because the product may not fit an integer; the casts to int32_t below
    // rely on this limit.
    if (double(height) * double(width) * in.iImgChnl > INT32_MAX) return kNoMemory;
    // The bottom and right pads are worked out anew from the reach of the windows, replacing the
    // described ones: 8 rows for an input of 7 without a top pad leave 1.
    pad.iPadBottom = int32_t(height - pad.iPadTop - H);
    pad.iPadRight = int32_t(width - pad.iPadLeft - W);
    if (pad.enPadTerm != 1) pad.enPadType = 1;
    if (!pad.any()) return MCNN_OK;

    prepared->iImgHgt = int32_t(height);
    prepared->iImgWth = int32_t(width);
    // The planes of the copy follow each other without a gap, whatever pitch the input has. Height
    // and width must be set before this, as the plane size follows from them.
    prepared->iImgPitch = prepared->planeSize();
    *copy = Scratch<float>(prepared->capacity());
    prepared->pfImgData = copy->data();
    if (!*copy) return kNoMemory;
    return mcPadFeatureMap(in.pfImgData, in.iImgChnl, H, W, in.iImgPitch, &pad, prepared->iImgPitch, copy->data());
}

// Step fixes the stride at compile time; 0 stands for a stride known only at run time, taken from
// step.
template <int Step, class Reduce>
void reduceRow(const float* in, float* out, int32_t count, int32_t step, const Reduce& reduce) {
    for (int32_t x = 0; x < count; ++x) out[x] = reduce(out[x], in[x * (Step ? Step : step)]);
}

// Turns the usual loops inside out: for each output row it visits the kernel's cells one at a time
// and folds that cell into all columns at once. The inner loop thus runs along a row of windows
// instead of within a single small window.
template <class Reduce>
void reduceWindows(const PoolingLayer& layer, const float* in, int32_t width, float* out, const Reduce& reduce) {
    const int32_t columns = layer.output().iImgWth, step = layer.iStrideWth;
    auto reduceOneRow = reduceRow<0, Reduce>;
    if (step == 1) reduceOneRow = reduceRow<1, Reduce>;
    if (step == 2) reduceOneRow = reduceRow<2, Reduce>;
    for (int32_t y = 0; y < layer.output().iImgHgt; ++y, out += columns) {
        const float* corner = in + int64_t(y) * layer.iStrideHgt * width;
        // Seeds each output with the top left value of its window, so reduce needs no neutral
        // start value.
        for (int32_t x = 0; x < columns; ++x) out[x] = corner[int64_t(x) * step];
        // The first kernel row starts at column 1 because the corner is already in; adding it
        // again would spoil the sum. A 2 x 2 kernel takes three passes.
        for (int32_t ky = 0; ky < layer.iKernelHgt; ++ky)
            for (int32_t kx = ky ? 0 : 1; kx < layer.iKernelWth; ++kx)
                reduceOneRow(corner + int64_t(ky) * width + kx, out, columns, step, reduce);
    }
}

// Windows with a fixed factor; the mean of others is a division.
bool hasFactor(const PoolingLayer& layer) {
    const int32_t h = layer.iKernelHgt, w = layer.iKernelWth, sh = layer.iStrideHgt, sw = layer.iStrideWth;
    // A 3 x 3 window with stride 1 or 2 is multiplied by 1 / 9, while one with stride 3 is divided
    // by 9. The two may round differently, so this choice affects the last bits of the result.
    return sh == sw &&
           ((h == 2 && w == 2 && sh == 2) || (h == 3 && w == 3 && sh <= 2) || (h == 5 && w == 4 && sh == 4));
}

void poolPlane(const PoolingLayer& layer, const float* in, int32_t width, float* out) {
    if (layer.enPoolMethod == kMaximum)
        return reduceWindows(layer, in, width, out, [](float a, float b) { return a < b ? b : a; });
    reduceWindows(layer, in, width, out, [](float a, float b) { return a + b; });
    // The divisor is the full kernel area, so padded cells count towards the mean too.
    const float area = float(layer.iKernelHgt) * float(layer.iKernelWth), factor = 1.f / area;
    const bool multiply = hasFactor(layer);
    for (int32_t i = 0; i < layer.output().planeSize(); ++i) out[i] = multiply ? out[i] * factor : out[i] / area;
}

uint32_t mcPoolingLayer(const PoolingLayer& layer, int threads) {
    const McnnTensorSlot &in = layer.input(), &out = layer.output();
    const McnnPadParam pad = layer.pads();
    // Strides are divisors in prepareInput and the kernel sizes set its reach, so values below 1
    // must be turned away before it is called.
    if (in.iImgChnl != out.iImgChnl || layer.iKernelHgt < 1 || layer.iKernelWth < 1 || layer.iStrideHgt < 1 ||
        layer.iStrideWth < 1) {
        mcnnLog(
            "iInH: %d, iInW: %d, iOutH: %d, iOutW: %d, iStrideWth: %d, iStrideHgt: %d, iKernelWth: %d, "
            "iKernelHgt: %d, iInCh: %d, iOutCh: %d\n",
            in.iImgHgt, in.iImgWth, out.iImgHgt, out.iImgWth, layer.iStrideWth, layer.iStrideHgt, layer.iKernelWth,
            layer.iKernelHgt, in.iImgChnl, out.iImgChnl);
        return kRefused;
    }
    // Refused only when the kernel is smaller than the stride in both directions: 1 x 1 with
    // stride 2 fails, but a kernel 1 wide and 3 high passes. TensorFlow networks are exempt.
    if (layer.enFramework != MCNN_TENSORFLOW && layer.iKernelWth < layer.iStrideWth &&
        layer.iKernelHgt < layer.iStrideHgt) {
        mcnnLog("iKernelWth: %d, iStrideWth: %d, iKernelHgt: %d, iStrideHgt: %d \n", layer.iKernelWth, layer.iStrideWth,
                layer.iKernelHgt, layer.iStrideHgt);
        return kRefused;
    }
    if (pad.enPadTerm == 1 && !pad.any()) {
        mcnnLog(
            "pstPoolParam->stPoolPad.iPadLeft: %d, pstPoolParam->stPoolPad.iPadRight: %d, "
            "pstPoolParam->stPoolPad.iPadTop: %d, pstPoolParam->stPoolPad.iPadBottom: %d,  "
            "pstPoolParam->stPoolPad.enPadTerm: %d\n",
            0, 0, 0, 0, 1);
        return kRefused;
    }
    if (layer.enPoolMethod != kMaximum && layer.enPoolMethod != kAverage) return kRefused;

    McnnTensorSlot prepared;
    // Owns the memory that prepared may point into, so it has to live until forChannels is done.
    Scratch<float> copy;
    const uint32_t status = prepareInput(layer, &prepared, &copy);
    if (status != MCNN_OK) return status;
    forChannels(threads, out, int64_t(layer.iKernelHgt) * layer.iKernelWth,
                [&](int32_t c, int) { poolPlane(layer, prepared.plane(c), prepared.iImgWth, out.plane(c)); });
    return MCNN_OK;
}

float largest(const float* values, int32_t count) {
    // Needs at least one value, as the first is read before the loop.
    float most = values[0];
#pragma omp simd reduction(max : most)
    for (int32_t i = 1; i < count; ++i) most = most < values[i] ? values[i] : most;
    return most;
}

// Four sums side by side, eight values at a time; then the rest.
float meanOf(const float* values, int32_t count) {
    float lanes[4] = {};
    // Rounds down to a multiple of 8: of 11 values, 8 go into the lanes, two to each, and 3 are
    // added afterwards. The grouping decides the rounding of the sum.
    const int32_t eights = count & ~7;
    for (int32_t i = 0; i < eights; i += 4)
        for (int j = 0; j < 4; ++j) lanes[j] += values[i + j];
    float sum = ((lanes[0] + lanes[1]) + lanes[2]) + lanes[3];
    for (int32_t i = eights; i < count; ++i) sum += values[i];
    return sum / float(count);
}

uint32_t mcGlobalPooling(const PoolingLayer& layer, int threads) {
    const McnnTensorSlot &in = layer.input(), &out = layer.output();
    // An output of rank 1 takes the channels' results side by side; a map takes each at the start
    // of that channel's plane.
    const bool vector = out.iImgDims == 1;
    if (in.iImgChnl != (vector ? out.iImgWth : out.iImgChnl)) {
        mcnnLog(vector ? "iInpOriHgt: %d, iInpOriWth: %d, size: %d, iInpOriChnl: %d, pstOutVec->iVectLenth: %d\n"
                       : "iInpOriHgt: %d, iInpOriWth: %d, size: %d, iInpOriChnl: %d, pstOutImg->iImgChnl: %d\n",
                in.iImgHgt, in.iImgWth, in.planeSize(), in.iImgChnl, vector ? out.iImgWth : out.iImgChnl);
        return kRefused;
    }
    // Only the two known methods may pass, since the loop below treats whatever is not kMaximum as
    // a mean.
    if (layer.enPoolMethod != kMaximum && layer.enPoolMethod != kAverage) return kRefused;
    forChannels(threads, in, 1, [&](int32_t c, int) {
        const float* values = in.plane(c);
        const int32_t count = in.planeSize();
        (vector ? out.pfImgData + c : out.plane(c))[0] =
            layer.enPoolMethod == kMaximum ? largest(values, count) : meanOf(values, count);
    });
    return MCNN_OK;
}

void PoolingLayer::checkOutput() {
    // Global pooling is compared with its output in mcGlobalPooling instead, and TensorFlow sizes
    // in prepareInput, both on each run.
    if (iGlobalPooling == 1 || enFramework == MCNN_TENSORFLOW) return;
    if (enFramework != MCNN_CAFFE && enFramework != MCNN_PYTORCH)
        refuse(kRefused, "ERROR: Training Frame Only Support (Caffe, Tensorflow, Pytorch, Maxnet) .\n");
    // All four described pads count towards the number of windows here, whereas prepareInput keeps
    // only the top and left ones as described.
    const McnnPadParam pad = pads();
    const int32_t height =
        windowCount(enFramework, int64_t(input().iImgHgt) + pad.iPadTop + pad.iPadBottom, iKernelHgt, iStrideHgt);
    const int32_t width =
        windowCount(enFramework, int64_t(input().iImgWth) + pad.iPadLeft + pad.iPadRight, iKernelWth, iStrideWth);
    if (output().iImgHgt != height || output().iImgWth != width)
        refuse(MCNN_BAD_DESCRIPTION,
               "POOL Feature-Map Size Err! %d %d %d %d %d %d Pad:%d %d %d %d Knl:%d %d Std: %d %d \n", input().iImgHgt,
               input().iImgWth, output().iImgHgt, output().iImgWth, height, width, pad.iPadTop, pad.iPadBottom,
               pad.iPadLeft, pad.iPadRight, iKernelWth, iKernelHgt, iStrideHgt, iStrideWth);
}

uint32_t PoolingLayer::forward(int threads) {
    return iGlobalPooling == 1 ? mcGlobalPooling(*this, threads) : mcPoolingLayer(*this, threads);
}

}  // namespace

std::unique_ptr<McnnLayerUnit> newPooling() { return std::make_unique<PoolingLayer>(); }
