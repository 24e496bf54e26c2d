// Convolution: reads its record, and computes it on the CPU.
#include "nn/layers/convolution.h"

#include "nn/convolve.h"
#include "nn/parallel.h"

namespace {

// Loads a convolution's record and weights and runs it on one of two paths. With iGlobalConv at 1,
// mcConvGlobal reduces each channel to one value by itself. Otherwise mcConvolution validates the
// parameters, lists the kernel's taps, lets mcConvSelect choose the order of additions and leaves
// the sums to convolve. The strides it divides by were already tested in checkOutput, which
// therefore has to run before forward.
struct ConvolutionLayer final : ConvolutionRecord {
    void checkOutput() override {
        // A window also reads inputs around its own position, so writing results over the input
        // would change values that later windows still need.
        if (!iIsOutPlace) refuse(MCNN_BAD_DESCRIPTION, "Conv Do Not Support Feature-Map InPlace Err!\n");
        ConvolutionRecord::checkOutput();
    }
    uint32_t forward(int threads) override;
};

// Shapes with an order of additions of their own. Rows end in up to columnStep - 1 columns that are added
// differently.
struct DirectKernel {
    int32_t height, width, stride, dilation;
    SumOrder order;
    int32_t columnStep;
};

constexpr DirectKernel kDirectKernels[] = {
    {1, 1, 1, 1, SumOrder::FusedPlane, 8}, {1, 1, 2, 1, SumOrder::FusedPlane, 8}, {2, 2, 1, 1, SumOrder::Pairs2x2, 4},
    {3, 3, 1, 1, SumOrder::Fused3x3, 4},   {3, 3, 1, 2, SumOrder::Columns3x3, 4}, {3, 3, 1, 4, SumOrder::Columns3x3, 4},
    {3, 3, 1, 8, SumOrder::Columns3x3, 4}, {3, 3, 2, 1, SumOrder::Fused, 4},      {4, 4, 4, 1, SumOrder::Lanes4x4, 4},
    {5, 5, 1, 1, SumOrder::Fused, 4},      {5, 5, 2, 1, SumOrder::Fused, 4},      {7, 7, 1, 1, SumOrder::Fused, 4},
    {7, 7, 2, 1, SumOrder::Fused, 4},      {1, 7, 1, 1, SumOrder::Separate, 8},   {1, 5, 1, 1, SumOrder::Separate, 4},
    {1, 3, 1, 1, SumOrder::Separate, 4},   {7, 1, 1, 1, SumOrder::Separate, 4},   {5, 1, 1, 1, SumOrder::Separate, 4},
    {3, 1, 1, 1, SumOrder::Separate, 4},
};
// A columnStep of 1 leaves no columns to be added differently, so a whole row uses the same order.
constexpr DirectKernel kAnyOther = {0, 0, 0, 0, SumOrder::BiasLast, 1};

// A table entry has one stride and one dilation for both directions. A 3x3 kernel with strides 1
// and 2 therefore matches none and gets kAnyOther.
DirectKernel mcConvSelect(const ConvolutionLayer& layer) {
    for (const DirectKernel& kernel : kDirectKernels)
        if (layer.iKnlSize_h == kernel.height && layer.iKnlSize_w == kernel.width && layer.stride_h == kernel.stride &&
            layer.stride_w == kernel.stride && layer.iDilation_h == kernel.dilation &&
            layer.iDilation_w == kernel.dilation)
            return kernel;
    return kAnyOther;
}

// What can still be wrong once the network is built: tensor sizes and strides are not among it.
uint32_t qvxParamCheck(const ConvolutionLayer& layer) {
    const int32_t inputs = layer.input().iImgChnl, outputs = layer.output().iImgChnl, groups = layer.iGroupNum;
    if (!layer.kernel.pfMatData) {
        mcnnLog(" %p %p %p ", static_cast<const void*>(layer.input().pfImgData), nullptr,
                static_cast<const void*>(layer.output().pfImgData));
        return 2;
    }
    if (layer.iKnlSize_w < 1 || layer.iKnlSize_h < 1) {
        mcnnLog("k_width: %d, k_height: %d \n", layer.iKnlSize_w, layer.iKnlSize_h);
        return 4;
    }
    if (layer.hasNegativePad()) {
        const McnnPadParam& pad = layer.stPad;
        mcnnLog("pad_w_lft: %d, pad_w_rgt: %d, pad_h_top: %x, pad_h_dwn: %x  \n", pad.iPadLeft, pad.iPadRight,
                pad.iPadTop, pad.iPadBottom);
        return 4;
    }
    // This also turns away a group count of 0 or less, which has to happen before the remainders
    // below divide by it.
    if (groups != 1 && (groups < 2 || groups > outputs || groups > inputs)) {
        mcnnLog("iGroupNum: %d, channel_num: %d,  output_num: %d\n", groups, inputs, outputs);
        return 4;
    }
    if (inputs % groups != 0 || outputs % groups != 0) {
        mcnnLog("%d, %d \n", inputs % groups, outputs % groups);
        return 4;
    }
    if (layer.iDilation_h < 1 || layer.iDilation_w < 1) {
        mcnnLog("iDilation_h: %d, iDilation_w: %d \n", layer.iDilation_h, layer.iDilation_w);
        return 4;
    }
    // Each direction is judged by itself: an even size goes only with dilation 1 there. A 3x3
    // kernel with dilation 2 passes, a 2x2 one does not.
    const bool evenHeight = layer.iKnlSize_h % 2 == 0, evenWidth = layer.iKnlSize_w % 2 == 0;
    if ((evenHeight && layer.iDilation_h >= 2) || (evenWidth && layer.iDilation_w >= 2)) {
        mcnnLog("iDilation_h: %d, iDilation_w: %d, (k_height / 2): %d, (k_width  / 2): %d   \n", layer.iDilation_h,
                layer.iDilation_w, !evenHeight, !evenWidth);
        return 4;
    }
    return MCNN_OK;
}

uint32_t mcConvolution(const ConvolutionLayer& layer, int threads) {
    const uint32_t status = qvxParamCheck(layer);
    if (status != MCNN_OK) return status;
    const McnnTensorSlot &in = layer.input(), &out = layer.output();
    // Pads count only when enPadTerm is 1; otherwise a default McnnPadParam stands in for them
    // here, although checkOutput has used the recorded pads.
    const McnnPadParam pad = layer.stPad.enPadTerm == 1 ? layer.stPad : McnnPadParam();
    // How far the window can move.
    const int64_t down = int64_t(pad.iPadTop) + in.iImgHgt + pad.iPadBottom - layer.spanHgt();
    const int64_t across = int64_t(pad.iPadLeft) + in.iImgWth + pad.iPadRight - layer.spanWth();
    // An input 7 high with pads of 1 and 1 and a span of 3 lets the window move down by 6; at
    // stride 2 that makes 6 / 2 + 1 = 4 rows.
    const int64_t height = down / layer.stride_h + 1, width = across / layer.stride_w + 1;
    // The signs need a test of their own because division rounds toward zero: a window one row too
    // tall gives -1 / 2 + 1 = 1, which would pass for a valid height.
    if (down < 0 || across < 0 || out.iImgWth != width || out.iImgHgt != height) {
        mcnnLog("iOutImgW: %d, iOutImgW_: %d, iOutImgH: %d, iOutImgH_: %d \n", out.iImgWth, int(width), out.iImgHgt,
                int(height));
        return 4;
    }
    // A pad type above 1 matters only if there is something to pad. Type 1 repeats the border, and
    // type 0 fills it with fPadValue.
    if (pad.any() && pad.enPadType > 1) return 290;

    Convolution conv;
    conv.input = in;
    conv.output = out;
    conv.groups = layer.iGroupNum;
    conv.top = pad.iPadTop;
    conv.left = pad.iPadLeft;
    conv.strideY = layer.stride_h;
    conv.strideX = layer.stride_w;
    conv.repeatBorder = pad.enPadType == 1;
    conv.borderValue = pad.fPadValue;
    // Taps are listed row by row, as the weights are stored, so that each tap meets its own
    // weight. With size 3 and dilation 2 the offsets along an axis are 0, 2 and 4.
    for (int64_t y = 0; y < layer.iKnlSize_h; ++y)
        for (int64_t x = 0; x < layer.iKnlSize_w; ++x)
            conv.taps.push_back({y * layer.iDilation_h, x * layer.iDilation_w});
    conv.weights = layer.kernel.pfMatData;
    conv.bias = layer.bias.pfVectData;
    const DirectKernel kernel = mcConvSelect(layer);
    conv.order = kernel.order;
    conv.columnStep = kernel.columnStep;
    if (convolve(conv, threads)) return MCNN_OK;
    mcnnLog("NULL == pfTmpBorderImg \n");
    return 3;
}

// One value for each channel, from a kernel as large as its plane.
uint32_t mcConvGlobal(const ConvolutionLayer& layer, int threads) {
    const McnnTensorSlot &in = layer.input(), &out = layer.output();
    if (layer.iKnlSize_h != in.iImgHgt || layer.iKnlSize_w != in.iImgWth) {
        mcnnLog("input size or kernel error iKnlSize_h: %d,  iInpImgHgt: %d, iKnlSize_w: %d, iInpImgWth: %d \n",
                layer.iKnlSize_h, in.iImgHgt, layer.iKnlSize_w, in.iImgWth);
        return 100;
    }
    const int32_t outputs = out.iImgDims == 1 ? out.iImgWth : out.iImgChnl;
    // Each channel is a group of its own with one output, so channel c finds its weights at c *
    // size and no sum crosses channels.
    if (!layer.kernel.pfMatData || layer.iGroupNum != in.iImgChnl || outputs != in.iImgChnl) return 100;

    const int32_t size = in.planeSize();
    forChannels(threads, in, 1, [&](int32_t c, int) {
        const float *x = in.plane(c), *w = layer.kernel.pfMatData + size_t(c) * size;
        float lanes[4] = {};
        int32_t i = 0;
        for (; i + 4 <= size; i += 4)
            for (int j = 0; j < 4; ++j) lanes[j] += x[i + j] * w[i + j];
        // The order of these additions fixes how the result is rounded: four running sums, then
        // the bias, then the values left over. For a plane of 10 values the lanes take 0 to 7, and
        // 8 and 9 are added after the bias.
        float sum = ((lanes[0] + lanes[1]) + lanes[2]) + lanes[3];
        if (layer.bias.pfVectData) sum += layer.bias.pfVectData[c];
        for (; i < size; ++i) sum += x[i] * w[i];
        (out.iImgDims == 1 ? out.pfImgData + c : out.plane(c))[0] = sum;
    });
    return MCNN_OK;
}

uint32_t ConvolutionLayer::forward(int threads) {
    return iGlobalConv == 1 ? mcConvGlobal(*this, threads) : mcConvolution(*this, threads);
}

}  // namespace

void ConvolutionRecord::read(DescriptionReader& words) {
    readKernelWords(words);
    // Words are taken in sequence, so these reads must keep the order of the record.
    stPad.enPadType = words.code();
    stPad.enPadTerm = words.integer();
    stPad.fPadValue = float(words.integer());
    iGlobalConv = words.integer();
    readInOutInPlace(words);
}

void ConvolutionRecord::readWeights(WeightReader& weights) {
    const int32_t outputs = output().iImgChnl;
    const int32_t values = iGlobalConv == 1 && output().iImgDims == 1 ? output().iImgWth : outputs;
    // Weights are read before qvxParamCheck can refuse a group count of 0, so the division is
    // guarded here and yields an empty size.
    const auto ofGroup = [&](int64_t all) { return iGroupNum ? all / iGroupNum : 0; };
    // The two paths put the group division on different sides. With 64 output channels in 2
    // groups, the usual kernel has 32 rows, each as long as the weights of all inputs; a global
    // one keeps a row for every output and divides the row length instead.
    const int64_t rows = iGlobalConv == 1 ? values : ofGroup(outputs);
    const int64_t columns = iGlobalConv == 1 ? ofGroup(weightsOfAllInputs()) : weightsOfAllInputs();
    kernel = weights.matrix(rows, columns, [&](int n) {
        mcnnLog("iInpC: %d, iOutC : %d, iKnlH: %d, iKnlW: %d, iGroup: %d  \n", input().iImgChnl, outputs, iKnlSize_h,
                iKnlSize_w, iGroupNum);
        mcnnLog("iKnlMatHgt: %d, iKnlMatWth: %d, iKnlSize: %d \n", int(rows), int(columns), n);
    });
    if (iBiasTerm == 1)
        bias = weights.vector(values, [&](int n) { mcnnLog("iOutC: %d iBiasSize: %d \n", outputs, n); });
}

void ConvolutionRecord::checkOutput() {
    // A vector output has no height and width to compare with a moving window; mcConvGlobal checks
    // the kernel against the input plane instead.
    if (iGlobalConv == 1 && output().iImgDims == 1) return;
    // The stride tests stand first so that a stride of 0 is refused before it can divide.
    if (stride_h < 1 || stride_w < 1 || output().iImgHgt != (paddedHgt() - spanHgt()) / stride_h + 1 ||
        output().iImgWth != (paddedWth() - spanWth()) / stride_w + 1)
        refuse(MCNN_BAD_DESCRIPTION, "CONV Feature-Map Size Err!\n");
}

std::unique_ptr<McnnLayerUnit> newConvolution() { return std::make_unique<ConvolutionLayer>(); }
