// Deconvolution: reads its record, and computes it on the CPU. Seen from the output, rows and columns that
// are equally far beyond a multiple of the stride meet the same taps, so each such share of the output is a
// small convolution of its own.
#include "nn/layers/deconvolution.h"

#include "nn/convolve.h"
#include "platform/numeric.h"

namespace {

// Computes a deconvolution as up to stride_h * stride_w ordinary convolutions. After one check of
// the parameters, mcDeconvolution calls computeShare for each starting row and column below the
// strides. There AxisTaps finds the kernel rows and columns that this share meets,
// mcDeconvReorderKernel packs their weights, and convolve fills a small buffer that is then spread
// over the output. Shares never overlap, and together they cover the output.
constexpr uint32_t kNoMemory = 531, kRefused = 532;

struct DeconvolutionLayer final : DeconvolutionRecord {
    uint32_t forward(int threads) override;
};

uint32_t checkParameters(const DeconvolutionLayer& layer) {
    const int32_t groups = layer.iGroupNum;
    const McnnPadParam& pad = layer.stPad;
    const McnnTensorSlot &in = layer.input(), &out = layer.output();
    // Groups below 1 must be refused first, since the next test takes remainders by this number.
    if (groups < 1) {
        mcnnLog("groups: %d \n", groups);
        return kRefused;
    }
    if (in.iImgChnl % groups != 0 || out.iImgChnl % groups != 0) {
        mcnnLog("InCh/group: %d, OutCh/group: %d\n", in.iImgChnl % groups, out.iImgChnl % groups);
        return kRefused;
    }
    // The framework decides how mcDeconvReorderKernel finds a block of weights, and it knows just
    // these two layouts.
    if (layer.enFramework != MCNN_CAFFE && layer.enFramework != MCNN_TENSORFLOW) {
        mcnnLog("Deconv Net Frame Error \n");
        return kRefused;
    }
    if (!layer.kernel.pfMatData) return kNoMemory;
    // The limits on the strides keep later int32_t sums in range: computeShare adds a stride to a
    // row or column index and to the output size when it rounds up. Nonzero pads are accepted only
    // with enPadTerm at 1.
    if (layer.iKnlSize_h < 1 || layer.iKnlSize_w < 1 || layer.stride_h < 1 || layer.stride_w < 1 ||
        layer.iDilation_h < 1 || layer.iDilation_w < 1 || layer.hasNegativePad() || (pad.enPadTerm != 1 && pad.any()) ||
        layer.stride_h > INT32_MAX - out.iImgHgt || layer.stride_w > INT32_MAX - out.iImgWth)
        return kRefused;
    // An input of height 4 with stride 2 and span 3 gives 3 * 2 + 3 = 9 full rows; pads of 1 and 1
    // leave exactly 7.
    const bool fits = out.iImgHgt == layer.fullHgt() - pad.iPadTop - pad.iPadBottom &&
                      out.iImgWth == layer.fullWth() - pad.iPadLeft - pad.iPadRight;
    return fits ? uint32_t(MCNN_OK) : kRefused;
}

// The taps of one axis that reach the outputs `residue` beyond a multiple of the stride, in the order of
// the inputs they belong to.
struct AxisTaps {
    struct Tap {
        int32_t index;  // in the kernel
        int64_t shift;  // inputs back from the first one
    };
    std::vector<Tap> taps;
    int64_t first;  // the input that meets tap 0 at the first output

    // For size 3, stride 2 and dilation 1, residue 0 gets kernel indices 2 and 0 with shifts 1 and
    // 0, while residue 1 gets index 1 alone. The residue may exceed the stride, because it
    // includes the pad; the whole strides in it go into first.
    AxisTaps(int32_t size, int32_t stride, int32_t dilation, int64_t residue) : first(residue / stride) {
        // Counting down puts the largest shift, and so the earliest input, at the front, where
        // reach() looks for it.
        for (int32_t k = size - 1; k >= 0; --k) {
            const int64_t at = int64_t(k) * dilation;
            if (at % stride == residue % stride) taps.push_back({k, at / stride});
        }
    }
    // A share can be without taps: size 2 at stride 3 and dilation 1 has none for residue 2.
    int64_t reach() const { return taps.empty() ? 0 : taps.front().shift; }
};

// [output channel][input channel of its group][tap], from the layout that the framework stores.
void mcDeconvReorderKernel(const DeconvolutionLayer& layer, const AxisTaps& rows, const AxisTaps& columns, float* to) {
    const int32_t inputs = layer.input().iImgChnl / layer.iGroupNum;
    const int32_t outputs = layer.output().iImgChnl / layer.iGroupNum;
    const size_t size = size_t(layer.iKnlSize_h) * layer.iKnlSize_w;
    for (int32_t g = 0; g < layer.iGroupNum; ++g)
        for (int32_t o = 0; o < outputs; ++o)
            for (int32_t c = 0; c < inputs; ++c) {
                // Caffe keeps all outputs of one input channel together, TensorFlow all inputs of
                // one output channel. With 3 inputs and 2 outputs per group, input 1 of output 0
                // is block 2 for the former and block 1 for the latter.
                const size_t block = layer.enFramework == MCNN_CAFFE ? size_t(c) * outputs + o : size_t(o) * inputs + c;
                const float* from = layer.kernel.pfMatData + (size_t(g) * inputs * outputs + block) * size;
                for (const AxisTaps::Tap& row : rows.taps)
                    for (const AxisTaps::Tap& column : columns.taps)
                        *to++ = from[size_t(row.index) * layer.iKnlSize_w + column.index];
            }
}

// The outputs at rows y, y + stride, ... and columns x, x + stride, ...
uint32_t computeShare(const DeconvolutionLayer& layer, int32_t y, int32_t x, int threads) {
    const McnnTensorSlot& out = layer.output();
    // Output row y is row y + iPadTop of the full result, since the pad cut off the rows above it.
    const AxisTaps rows(layer.iKnlSize_h, layer.stride_h, layer.iDilation_h, int64_t(y) + layer.stPad.iPadTop);
    const AxisTaps columns(layer.iKnlSize_w, layer.stride_w, layer.iDilation_w, int64_t(x) + layer.stPad.iPadLeft);
    const int64_t inputs = layer.input().iImgChnl / layer.iGroupNum;
    // conv keeps only a pointer to these weights, so the buffer has to live until convolve
    // returns.
    const Scratch<float> weights(out.iImgChnl * inputs * rows.taps.size() * columns.taps.size());
    if (!weights) {
        mcnnLog("stKnlMat_mcnn.pfMatData: %p \n", static_cast<void*>(nullptr));
        return kNoMemory;
    }
    mcDeconvReorderKernel(layer, rows, columns, weights.data());

    Convolution conv;
    conv.input = layer.input();
    conv.output = out;
    conv.groups = layer.iGroupNum;
    // This makes a tap read input first - shift at the first output. With size 3, stride 2 and pad
    // 1, row 1 has residue 2, so first and reach are both 1, top is 0, and the taps read inputs 0
    // and 1. A large pad makes top negative, and the window then starts inside the input.
    conv.top = rows.reach() - rows.first;
    conv.left = columns.reach() - columns.first;
    for (const AxisTaps::Tap& row : rows.taps)
        for (const AxisTaps::Tap& column : columns.taps)
            conv.taps.push_back({rows.reach() - row.shift, columns.reach() - column.shift});
    conv.weights = weights.data();
    conv.bias = layer.bias.pfVectData;
    conv.order = layer.stride_h == 1 && layer.stride_w == 1 ? SumOrder::Fused : SumOrder::Separate;
    // With both strides at 1 the single share is the whole output, so it is written in place
    // without a buffer.
    if (layer.stride_h == 1 && layer.stride_w == 1) return convolve(conv, threads) ? uint32_t(MCNN_OK) : kNoMemory;

    // Rounds up to count the rows from y on: of 7 rows at stride 2, the share at 0 has 4 and the
    // share at 1 has 3.
    conv.output.iImgHgt = (out.iImgHgt - y + layer.stride_h - 1) / layer.stride_h;
    conv.output.iImgWth = (out.iImgWth - x + layer.stride_w - 1) / layer.stride_w;
    // A pitch equal to the plane size packs the channels without gaps, which lets the copy below
    // read the share with one advancing pointer.
    conv.output.iImgPitch = conv.output.planeSize();
    const Scratch<float> share(size_t(conv.output.iImgPitch) * out.iImgChnl);
    conv.output.pfImgData = share.data();
    if (!share || !convolve(conv, threads)) {
        mcnnLog("stBorderOutImg.pfImgData: %p \n", static_cast<void*>(nullptr));
        return kNoMemory;
    }
    const float* from = share.data();
    for (int32_t c = 0; c < out.iImgChnl; ++c)
        for (int32_t row = y; row < out.iImgHgt; row += layer.stride_h) {
            float* to = out.plane(c) + size_t(row) * out.iImgWth;
            for (int32_t column = x; column < out.iImgWth; column += layer.stride_w) to[column] = *from++;
        }
    return MCNN_OK;
}

uint32_t mcDeconvolution(const DeconvolutionLayer& layer, int threads) {
    uint32_t status = checkParameters(layer);
    // A stride larger than the output has no more shares than there are rows: stride 4 on 3 rows
    // gives 3.
    const int32_t rows = std::min(layer.stride_h, layer.output().iImgHgt);
    const int32_t columns = std::min(layer.stride_w, layer.output().iImgWth);
    // The status in the inner condition keeps failed checks from computing anything and stops
    // further shares after the first failure.
    for (int32_t y = 0; y < rows; ++y)
        for (int32_t x = 0; x < columns && status == MCNN_OK; ++x) status = computeShare(layer, y, x, threads);
    return status;
}

uint32_t DeconvolutionLayer::forward(int threads) { return mcDeconvolution(*this, threads); }

}  // namespace

void DeconvolutionRecord::read(DescriptionReader& words) {
    readKernelWords(words);
    stPad.enPadTerm = words.integer();
    readInOut(words);
}

void DeconvolutionRecord::readWeights(WeightReader& weights) {
    const int32_t outputs = output().iImgChnl;
    const int64_t columns = iGroupNum ? weightsOfAllInputs() / iGroupNum : 0;
    kernel = weights.matrix(outputs, columns, [&](int n) {
        mcnnLog("iKnlBufWth*iKnlBufHgt: %d, iKnlTtl: %d \n", saturateToInt<int32_t>(double(outputs) * double(columns)),
                n);
    });
    if (iBiasTerm == 1)
        bias = weights.vector(outputs, [&](int n) { mcnnLog("iOutChnl: %d, iBiasTtl: %d \n", outputs, n); });
}

void DeconvolutionRecord::checkOutput() {
    const int32_t height = output().iImgHgt, width = output().iImgWth;
    const bool full = height == fullHgt() && width == fullWth();
    // Pads may make the output smaller than the full result, so for a full 9 by 9, 7 by 7 passes
    // and 10 by 10 is refused. The exact size is compared in checkParameters.
    if (!full && fullHgt() <= height && fullWth() <= width)
        refuse(MCNN_BAD_DESCRIPTION, "DECONV Feature-Map Size Err!\n");
}

std::unique_ptr<McnnLayerUnit> newDeconvolution() { return std::make_unique<DeconvolutionLayer>(); }
