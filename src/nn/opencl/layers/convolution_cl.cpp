// Convolution on the GPU: one kernel source, made for each of the shapes that networks use.
#include "nn/layers/convolution.h"

#include <algorithm>

#include "nn/opencl/fuse.h"
#include "nn/opencl/pad.h"

namespace {

constexpr uint32_t kNoSuchShape = 0x1100004;

struct ConvolutionCl final : ConvolutionRecord {
    void join(McnnLayers& layers, size_t place) override {
        if (iGlobalConv != 1) relu = takeRelu(layers, place);
    }
    void checkOutput() override {
        ConvolutionRecord::checkOutput();
        if (iGlobalConv != 1 && stPad.enPadTerm == 1 && stPad.any())
            scratch = {scratchMap(input().iImgChnl, int32_t(paddedHgt()), int32_t(paddedWth()))};
    }
    void readWeights(WeightReader& reader) override {
        ConvolutionRecord::readWeights(reader);
        if (relu) relu->readWeights(reader);
    }
    void addSteps(McnnClNet& net) override;

    std::unique_ptr<ReluRecord> relu;  // null: the result stays as it is
};

// A shape, and how many rows and output channels a work item computes.
struct Shape {
    int32_t height, width, stride, dilation;
    int rows, channels;
    size_t local[3];
};

constexpr Shape kShapes[] = {
    {1, 1, 1, 1, 1, 4, {16, 4, 16}}, {1, 1, 2, 1, 1, 4, {2, 4, 16}}, {2, 2, 1, 1, 2, 2, {8, 8, 8}},
    {2, 2, 2, 1, 1, 1, {8, 8, 8}},   {4, 4, 2, 1, 2, 2, {4, 4, 8}},  {3, 3, 1, 1, 2, 2, {8, 8, 8}},
    {3, 3, 2, 1, 2, 2, {4, 4, 4}},   {5, 5, 1, 1, 3, 1, {4, 8, 8}},  {5, 5, 2, 1, 2, 2, {4, 4, 4}},
    {7, 7, 1, 1, 4, 1, {8, 8, 8}},   {7, 7, 2, 1, 2, 1, {4, 8, 8}},  {3, 3, 1, 2, 2, 2, {8, 8, 8}},
    {3, 3, 1, 4, 2, 2, {4, 8, 8}},   {3, 3, 1, 8, 2, 2, {4, 8, 8}},  {3, 3, 1, 16, 2, 2, {4, 8, 8}},
    {1, 3, 1, 1, 1, 2, {8, 8, 8}},   {3, 1, 1, 1, 2, 2, {8, 4, 8}},  {1, 7, 1, 1, 1, 2, {8, 8, 8}},
    {7, 1, 1, 1, 2, 2, {8, 8, 8}},   {1, 5, 1, 1, 1, 2, {8, 8, 8}},  {5, 1, 1, 1, 2, 2, {8, 8, 8}},
};

constexpr ClKernel kFullDepth = {"mcConvFullDepth", "plane", 4, 1, 1, {8, 1, 1}};

const Shape& mcConvSelect_cl(const ConvolutionRecord& layer) {
    for (const Shape& shape : kShapes)
        if (layer.iKnlSize_h == shape.height && layer.iKnlSize_w == shape.width && layer.stride_h == shape.stride &&
            layer.stride_w == shape.stride && layer.iDilation_h == shape.dilation &&
            layer.iDilation_w == shape.dilation)
            return shape;
    refuse(kNoSuchShape, "No convolution %d x %d, stride %d %d, dilation %d %d\n", layer.iKnlSize_h, layer.iKnlSize_w,
           layer.stride_h, layer.stride_w, layer.iDilation_h, layer.iDilation_w);
}

// One value for each channel, from a kernel as large as its plane.
void mcConvGlobal_cl(McnnClNet& net, const ConvolutionRecord& layer) {
    const McnnTensorSlot &in = layer.input(), &out = layer.output();
    const int32_t outputs = out.iImgDims == 1 ? out.iImgWth : out.iImgChnl, width = in.iImgWth, height = in.iImgHgt;
    if (!layer.kernel.pfMatData || layer.iGroupNum != in.iImgChnl || outputs != in.iImgChnl ||
        layer.iKnlSize_h != height || layer.iKnlSize_w != width)
        refuse(kNoSuchShape, "A global convolution that is not depthwise\n");
    const cl_mem weights = mcCreateImage_cl(net, outputs, height, width, layer.kernel.pfMatData);
    const cl_mem bias = mcCreateBufferWithData_cl(net, layer.bias.pfVectData, size_t(outputs));
    addLaunch(net, kFullDepth, scratchMap(1, 1, outputs),
              {in, out, weights, bias, width, height, int32_t(out.iImgDims == 1)});
}

void mcConvolution_cl(McnnClNet& net, const ConvolutionCl& layer) {
    const McnnTensorSlot &in = layer.input(), &out = layer.output();
    const int32_t groups = layer.iGroupNum, inputs = in.iImgChnl, outputs = out.iImgChnl;
    if (layer.iGlobalConv == 1) return mcConvGlobal_cl(net, layer);
    if (!layer.kernel.pfMatData || groups < 1 || inputs % groups || outputs % groups)
        refuse(kNoSuchShape, "A convolution of %d to %d channels in %d groups\n", inputs, outputs, groups);
    if ((layer.stPad.enPadTerm != 1 && layer.stPad.any()) || layer.hasNegativePad() ||
        layer.paddedHgt() < layer.spanHgt() || layer.paddedWth() < layer.spanWth())
        refuse(kNoSuchShape, "Pads that don't apply, or a kernel larger than the map\n");
    const Shape& shape = mcConvSelect_cl(layer);

    const McnnTensorSlot& padded = layer.scratch.empty() ? in : layer.scratch[0];
    if (!layer.scratch.empty()) mcAddPad_cl(net, layer.stPad, in, padded);

    const bool depthwise = groups > 1 && groups == inputs, single = layer.iKnlSize_h * layer.iKnlSize_w == 1;
    ClKernel kernel = {"convolve", single && !depthwise ? "pointwise" : "convolution", 4, shape.rows, shape.channels,
                       {}};
    std::copy_n(shape.local, 3, kernel.local);
    if (depthwise) kernel.channels = 1;
    std::string options;
    const auto define = [&](const char* name, int value) {
        options += std::string(" -D") + name + "=" + std::to_string(value);
    };
    define("STRIDE", shape.stride);
    if (depthwise || !single) {
        define("KERNEL_H", shape.height);
        define("KERNEL_W", shape.width);
        define("DILATION", shape.dilation);
        define("ROWS", kernel.rows);
        define("CHANNELS", kernel.channels);
    }
    if (depthwise) options += " -DDEPTHWISE";
    if (layer.relu) options += " -DRELU";

    // A row for each output channel, with the taps of its input channels; single taps lie side by side.
    const int32_t taps = layer.iKnlSize_h * layer.iKnlSize_w, sources = inputs / groups;
    const cl_mem weights =
        mcCreateImage_cl(net, outputs, taps == 1 ? 1 : sources, taps == 1 ? sources : taps, layer.kernel.pfMatData);
    const cl_mem bias = mcCreateBufferWithData_cl(net, layer.bias.pfVectData, size_t(outputs));
    const ReluArgs relu = layer.relu ? reluArgs(net, *layer.relu) : ReluArgs();
    const auto launch = [&](const McnnTensorSlot& range, std::initializer_list<int32_t> numbers) {
        std::vector<ClArg> args = {padded, out, weights, bias};
        if (layer.relu) args.insert(args.end(), {relu.slopes, relu.most});
        args.insert(args.end(), numbers.begin(), numbers.end());
        addLaunch(net, kernel, range, args, options);
    };
    if (depthwise) return launch(out, {outputs / groups});
    McnnTensorSlot range = out;
    range.iImgChnl = outputs / groups;
    for (int32_t g = 0; g < groups; ++g) launch(range, {g * sources, g * range.iImgChnl, sources});
}

void ConvolutionCl::addSteps(McnnClNet& net) { mcConvolution_cl(net, *this); }

}  // namespace

std::unique_ptr<McnnLayerUnit> newConvolution_cl() { return std::make_unique<ConvolutionCl>(); }
