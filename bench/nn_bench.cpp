// Networks on one thread, beside OpenCV's dnn module: a stack of the convolutions that small networks are
// made of, at 160 to 320 pixels, and each layer kind by itself.
#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <functional>
#include <opencv2/dnn.hpp>

#include "../tests/nn_network.h"
#include "nn/cpu_net.h"

namespace {

using cv::dnn::LayerParams;

// Wraps the values without copying them, as one batch of channels x height x width. The Mat is
// valid only as long as the vector lives and isn't resized.
cv::Mat blobOf(const Tensor& t, Floats& values) {
    const int shape[] = {1, t.channels, t.height, t.width};
    return cv::Mat(4, shape, CV_32F, values.data());
}

// One network in both libraries, given layer by layer.
struct Pair {
    Network ours;
    cv::dnn::Net theirs;
    std::vector<Floats> images;
    std::vector<std::string> names;  // of the inputs
    // Layer 0 is the input layer in OpenCV's network, so 0 also means that no layer has been added
    // yet.
    int last = 0;                    // layer of theirs

    // Names the inputs "a", "b" and so on, and keeps names and images in the same order. Add all
    // inputs before the first layer, because addTheirs connects only those that it finds at that
    // moment.
    Tensor input(const Tensor& tensor) {
        names.push_back(std::string(1, char('a' + names.size())));
        images.push_back(realNumbers(tensor.size(), unsigned(names.size())));
        return ours.input(names.back().c_str(), tensor);
    }

    void addTheirs(const std::string& type, LayerParams params) {
        // Layer names have to be unique in OpenCV's network. The previous layer's id makes them
        // so: "Convolution0" is followed by "Convolution1".
        const int id = theirs.addLayer(type + std::to_string(last), type, params);
        // The first layer takes every input, number i at its own input i. Later ones form a chain,
        // each fed by the single output of the one before.
        if (last)
            theirs.connect(last, 0, id, 0);
        else
            for (size_t i = 0; i < names.size(); ++i) theirs.connect(0, int(i), id, int(i));
        last = id;
    }

    // Describes the same convolution twice, with the same weights: as a run of words for our
    // network and as parameters for OpenCV's.
    void addConvolution(const Tensor& in, const Tensor& out, int kernel, int stride, int groups, int dilation = 1) {
        // This padding keeps the size at stride 1 for odd kernels. A kernel of 3 with dilation 2
        // spans 5 pixels and gets 1 * 2 = 2 on each side. With groups, a filter sees only its
        // share of the channels: one, when 32 channels are in 32 groups.
        const int pad = kernel / 2 * dilation, inputs = in.channels / groups, taps = kernel * kernel;
        Floats weights = realNumbers(out.channels * inputs * taps, unsigned(out.number)),
               bias = realNumbers(out.channels, unsigned(out.number));
        // Dividing by the root of the number of summed products keeps values from growing layer by
        // layer, which matters because agree() allows a fixed difference. 16 channels under a 3 x
        // 3 kernel make 144 products, so the divisor is 12.
        for (float& weight : weights) weight /= std::sqrt(float(inputs * taps));
        const float k = float(kernel), s = float(stride), d = float(dilation), p = float(pad);
        // The order of these sixteen words is fixed: kernel, stride and dilation for both axes,
        // then 1, the groups, four paddings, 0, whether there is padding at all, and two zeros.
        // Tensors, weights and bias follow in that order.
        ours.code(LAYER_CONVOLUTION).add({k, k, s, s, d, d, 1, float(groups), p, p, p, p, 0, float(pad > 0), 0, 0});
        ours.in(in).out(out).weightMatrix(weights).counted(bias);

        LayerParams params;
        params.set("kernel_size", kernel);
        params.set("stride", stride);
        params.set("dilation", dilation);
        params.set("pad", pad);
        params.set("num_output", out.channels);
        params.set("group", groups);
        params.set("bias_term", true);
        // Output channels first, then the channels in a group: 16 to 16 channels in 16 groups with
        // a 3 x 3 kernel gives 16 x 1 x 3 x 3.
        const int shape[] = {out.channels, inputs, kernel, kernel};
        // Cloned, because weights and bias are local and the Mats around them would point to freed
        // memory after the return.
        params.blobs = {cv::Mat(4, shape, CV_32F, weights.data()).clone(),
                        cv::Mat(1, out.channels, CV_32F, bias.data()).clone()};
        addTheirs("Convolution", params);
    }

    // Runs both once. False when one doesn't run, or they compute different things.
    bool agree() {
        // The names have to be known before runTheirs sets inputs by name.
        theirs.setInputsNames(names);
        theirs.setPreferableBackend(cv::dnn::DNN_BACKEND_OPENCV);
        // A setting for the whole process, so it also holds for the timed runs that follow.
        cv::setNumThreads(1);
        // Anything but 0 is a failure. The run also leaves ours.net ready, which timeOurs relies
        // on when it calls the layers directly.
        if (ours.run(images)) return false;
        const cv::Mat result = runTheirs();
        const Floats& expected = ours.results[0];
        if (result.total() != expected.size()) return false;
        // Written as "not smaller than the limit", so that a NaN on either side counts as a
        // disagreement too.
        for (size_t i = 0; i < expected.size(); ++i)
            if (!(std::fabs(result.ptr<float>()[i] - expected[i]) < 1e-3f)) return false;
        return true;
    }

    cv::Mat runTheirs() {
        for (size_t i = 0; i < names.size(); ++i) theirs.setInput(blobOf(ours.inputs[i].tensor, images[i]), names[i]);
        // Without a name, forward returns the output of the last layer.
        return theirs.forward();
    }
};

// ---- The stack ---------------------------------------------------------------------------

struct Layer {
    int channels, kernel, stride, groups;
};

// 3 x 320 x 320 in; the fourth layer halves it.
const Layer kStack[] = {{8, 3, 1, 1},  {8, 3, 1, 8},   {16, 1, 1, 1}, {16, 3, 2, 1}, {16, 3, 1, 16},
                        {32, 1, 1, 1}, {32, 3, 1, 32}, {16, 1, 1, 1}, {16, 3, 1, 1}, {2, 1, 1, 1}};

// Chains the layers: each output becomes the next input, and the tensor numbers run on from 12, so
// the tenth layer writes number 22.
void buildStack(Pair& net) {
    Tensor in = net.input(map(12, 3, 320, 320));
    for (const Layer& layer : kStack) {
        // Agrees with the padding chosen in addConvolution: a 3 x 3 kernel at stride 2 turns 320
        // into (320 + 2 - 3) / 2 + 1 = 160, which is 320 / 2.
        Tensor out = map(in.number + 1, layer.channels, in.height / layer.stride, in.width / layer.stride);
        // The last layer is recognised by its address, so the loop has to go by reference; with
        // copies no tensor would become the output.
        out.isOutput = &layer == std::end(kStack) - 1;
        net.addConvolution(in, out, layer.kernel, layer.stride, layer.groups);
        in = out;
    }
}

void BM_ConvolutionStack(benchmark::State& state) {
    Pair net;
    buildStack(net);
    if (!net.agree()) return state.SkipWithError("the two don't agree");
    for (auto _ : state) net.ours.run(net.images);
}

void BM_OpenCvDnn(benchmark::State& state) {
    Pair net;
    buildStack(net);
    // Called for what it sets up: the input names, OpenCV's own backend and a single thread.
    net.agree();
    for (auto _ : state) benchmark::DoNotOptimize(net.runTheirs().data);
}

BENCHMARK(BM_ConvolutionStack)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(BM_OpenCvDnn)->Unit(benchmark::kMillisecond)->UseRealTime();

// ---- Layer by layer ------------------------------------------------------------------------

// Only the last layer's own time counts, on both sides.
void timeOurs(benchmark::State& state, const std::function<void(Pair&)>& build) {
    Pair net;
    build(net);
    if (!net.agree()) return state.SkipWithError("the two don't agree");
    const auto& layers = net.ours.net->pstLayerUnitHead;
    for (auto _ : state) {
        // The earlier layers run again in each round, untimed, so the last one finds its input
        // freshly written. Comparing i + 1 avoids size() - 1, which would wrap around for an empty
        // list.
        for (size_t i = 0; i + 1 < layers.size(); ++i) layers[i]->forward(1);
        const auto start = std::chrono::steady_clock::now();
        layers.back()->forward(1);
        // In seconds. It takes effect because registerLayers asks for manual time.
        state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
}

void timeTheirs(benchmark::State& state, const std::function<void(Pair&)>& build) {
    Pair net;
    build(net);
    net.agree();
    std::vector<double> ticks;
    for (auto _ : state) {
        net.runTheirs();
        // Fills in the ticks of each layer from the latest forward call. The input layer is left
        // out, so the layer with id 1 is at index 0, hence the id minus one below.
        net.theirs.getPerfProfile(ticks);
        state.SetIterationTime(ticks[size_t(net.last) - 1] / cv::getTickFrequency());
    }
}

// Used by registerLayers, which runs while globals are initialised, so it must stay above that
// call in the file.
const Tensor kMap = map(12, 32, 80, 80);

std::function<void(Pair&)> convolution(const Tensor& in, int channels, int kernel, int stride, int groups,
                                       int dilation = 1) {
    // Captures by value, because the builder is called long after this function and its arguments
    // are gone: once for each network that a benchmark sets up.
    return [=](Pair& net) {
        const Tensor out = map(13, channels, in.height / stride, in.width / stride);
        net.addConvolution(net.input(in), result(out), kernel, stride, groups, dilation);
    };
}

// A layer with `inputs` equal inputs: its code, words before and after the tensors, and weights.
struct Words {
    int code;
    Floats before, after;
    // Does nothing by default, for layers without weights.
    std::function<void(Network&)> weights = [](Network&) {};
};
std::function<void(Pair&)> layer(const Words& words, const Tensor& in, const Tensor& out, int inputs, const char* type,
                                 const std::function<void(LayerParams&)>& set) {
    // Writes one layer in the order that our network reads: code, words before, inputs, output,
    // words after, weights. OpenCV's layer is added last, when the inputs it connects are known.
    return [=](Pair& net) {
        std::vector<Tensor> tensors;
        for (int i = 0; i < inputs; ++i) {
            Tensor tensor = in;
            // Keeps the numbers apart: two inputs made from number 12 get 12 and 32, clear of
            // output 13.
            tensor.number += i * 20;
            tensors.push_back(net.input(tensor));
        }
        net.ours.code(words.code);
        net.ours.words.insert(net.ours.words.end(), words.before.begin(), words.before.end());
        for (const Tensor& tensor : tensors) net.ours.in(tensor);
        net.ours.out(result(out));
        net.ours.words.insert(net.ours.words.end(), words.after.begin(), words.after.end());
        words.weights(net.ours);
        LayerParams params;
        set(params);
        net.addTheirs(type, params);
    };
}

int registerLayers() {
    // Registers two benchmarks for a layer, such as "relu/ours" and "relu/opencv", both from the
    // same builder.
    const auto add = [](const std::string& name, const std::function<void(Pair&)>& build) {
        for (const bool ours : {true, false})
            benchmark::RegisterBenchmark((name + (ours ? "/ours" : "/opencv")).c_str(),
                                         [=](benchmark::State& state) { (ours ? timeOurs : timeTheirs)(state, build); })
                ->Unit(benchmark::kMicrosecond)
                ->UseManualTime()
                ->MinTime(0.02);
    };
    const Tensor half = map(13, 32, 40, 40), same = map(13, 32, 80, 80), twice = map(13, 32, 160, 160);
    add("conv 3x3", convolution(kMap, 32, 3, 1, 1));
    add("conv 3x3, 3 to 16 at 320", convolution(map(12, 3, 320, 320), 16, 3, 1, 1));
    add("conv 3x3 stride 2", convolution(kMap, 32, 3, 2, 1));
    add("conv 3x3 dilation 2", convolution(kMap, 32, 3, 1, 1, 2));
    add("conv 3x3 depthwise", convolution(kMap, 32, 3, 1, 32));
    add("conv 3x3 depthwise stride 2", convolution(kMap, 32, 3, 2, 32));
    add("conv 5x5 depthwise", convolution(kMap, 32, 5, 1, 32));
    add("conv 5x5 depthwise stride 2", convolution(kMap, 32, 5, 2, 32));
    add("conv 1x1", convolution(kMap, 32, 1, 1, 1));
    add("conv 1x1, 128 to 32 at 10", convolution(map(12, 128, 10, 10), 32, 1, 1, 1));
    add("conv 1x1, 32 to 1", convolution(kMap, 1, 1, 1, 1));
    add("conv 5x5", convolution(kMap, 32, 5, 1, 1));
    add("conv 7x7 stride 2, 3 to 16 at 320", convolution(map(12, 3, 320, 320), 16, 7, 2, 1));

    const auto deconvolution = [&](const char* name, const Tensor& in, int channels, int k, int stride, int pad) {
        // Size of the enlarged map. 40 with a 4 x 4 kernel, stride 2 and padding 1 gives 39 * 2 +
        // 4 - 2 = 80. It serves as the width as well, so inputs have to be square.
        const int height = (in.height - 1) * stride + k - 2 * pad;
        Floats weights = realNumbers(in.channels * channels * k * k, 1), bias(size_t(channels), 1.f);
        // An output value sums over all input channels, so dividing by their number keeps it in
        // the range of a single one.
        for (float& w : weights) w /= float(in.channels);
        add(name, layer({LAYER_DECONVOLUTION,
                         {float(k), float(k), float(stride), float(stride), 1, 1, 1, 1, float(pad), float(pad),
                          float(pad), float(pad), float(pad > 0)},
                         {},
                         [=](Network& net) { net.weightMatrix(weights).counted(bias); }},
                        in, map(13, channels, height, height), 1, "Deconvolution", [=](LayerParams& p) {
                            p.set("kernel_size", k);
                            p.set("stride", stride);
                            p.set("pad", pad);
                            p.set("num_output", channels);
                            p.set("bias_term", true);
                            // Input channels come first here, the other way round than for a
                            // convolution.
                            const int shape[] = {in.channels, channels, k, k};
                            // The captured vector is const while Mat wants a plain pointer. The
                            // data is only read, and the clone keeps it unchanged for the next
                            // network built from it.
                            p.blobs = {cv::Mat(4, shape, CV_32F, const_cast<float*>(weights.data())).clone(),
                                       cv::Mat(1, channels, CV_32F, const_cast<float*>(bias.data())).clone()};
                        }));
    };
    deconvolution("deconv 2x2 stride 2, 32 to 2", kMap, 2, 2, 2, 0);
    deconvolution("deconv 2x2 stride 2", map(12, 32, 40, 40), 32, 2, 2, 0);
    deconvolution("deconv 4x4 stride 2", map(12, 32, 40, 40), 32, 4, 2, 1);
    deconvolution("deconv 3x3 stride 1", kMap, 16, 3, 1, 1);

    const auto pooling = [&](const char* name, int k, int s, int pad, bool mean, const Tensor& out) {
        // As floats, because a braced list of floats doesn't accept int variables. In these words
        // the strides stand before the kernel, unlike in a convolution.
        const float K = float(k), S = float(s), P = float(pad);
        add(name, layer({LAYER_POOLING, {S, S, K, K, 0, P, P, P, P, 1, float(pad > 0), float(mean)}, {}}, kMap, out, 1,
                        "Pooling", [=](LayerParams& p) {
                            p.set("pool", mean ? "ave" : "max");
                            p.set("kernel_size", k);
                            p.set("stride", s);
                            p.set("pad", pad);
                        }));
    };
    pooling("max pool 2x2", 2, 2, 0, false, half);
    // With padding k / 2 at stride 1 the map keeps its size: 80 + 2 - 3 + 1 = 80, and 80 + 4 - 5 +
    // 1 = 80 for the next.
    pooling("max pool 3x3 stride 1", 3, 1, 1, false, same);
    pooling("max pool 5x5 stride 1", 5, 1, 2, false, same);
    pooling("mean pool 2x2", 2, 2, 0, true, half);
    // For the whole map the fifth word is 1 and the tenth 0, the reverse of ordinary pooling.
    // Kernel and stride stay at 1 and don't tell the map's size; the output is one value per
    // channel.
    for (const int mean : {0, 1})
        add(mean ? "global mean" : "global max",
            layer({LAYER_POOLING, {1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, float(mean)}, {}}, kMap, map(13, 32, 1, 1), 1,
                  "Pooling", [=](LayerParams& p) {
                      p.set("pool", mean ? "ave" : "max");
                      p.set("global_pooling", true);
                  }));

    // One row of 32 equal values, to match the 32 channels of kMap.
    const auto perChannel = [](float value) { return cv::Mat(1, 32, CV_32F, cv::Scalar(value)); };
    add("relu", layer({LAYER_RELU, {0, 1}, {}, [](Network& n) { n.weights({0}); }}, kMap, kMap, 1, "ReLU",
                      [](LayerParams&) {}));
    // The first word selects the kind: 0 is plain, 1 has a slope, which comes as a weight, and 3
    // stops at 6.
    add("relu with slope", layer({LAYER_RELU, {1, 1}, {}, [](Network& n) { n.weights({0.1f}); }}, kMap, kMap, 1, "ReLU",
                                 [](LayerParams& p) { p.set("negative_slope", 0.1f); }));
    add("relu 6", layer({LAYER_RELU, {3, 1}, {}, [](Network& n) { n.weights({0}); }}, kMap, kMap, 1, "ReLU6",
                        [](LayerParams&) {}));
    add("sigmoid", layer({LAYER_SIGMOID, {}, {}}, kMap, kMap, 1, "Sigmoid", [](LayerParams&) {}));
    // The factors are fixed, so OpenCV's counterpart is a Scale layer with bias: both compute 2 *
    // x + 1.
    add("batch norm",
        layer({LAYER_BATCH_NORM, {}, {}, [](Network& n) { n.counted(Floats(32, 2.f)).counted(Floats(32, 1.f)); }}, kMap,
              kMap, 1, "Scale", [=](LayerParams& p) {
                  p.set("bias_term", true);
                  p.blobs = {perChannel(2), perChannel(1)};
              }));
    add("scale", layer({LAYER_SCALE, {0}, {}, [](Network& n) { n.counted(Floats(32, 2.f)); }}, kMap, kMap, 1, "Scale",
                       [=](LayerParams& p) { p.blobs = {perChannel(2)}; }));

    const char* const operations[] = {"prod", "sum", "max"};
    // The number is our word for the operation and also the index of OpenCV's name for it, so the
    // list must keep its order.
    for (const int operation : {0, 1, 2})
        add(std::string("eltwise ") + operations[operation],
            layer({LAYER_ELTWISE,
                   {float(operation), 2},
                   {},
                   [=](Network& n) {
                       // Only the sum gets a further counted list, and it is empty.
                       if (operation == 1) n.counted({});
                   }},
                  kMap, same, 2, "Eltwise", [=](LayerParams& p) { p.set("operation", operations[operation]); }));
    // Two inputs of 32 channels make 64. Axis 1 is the channels, after the batch.
    add("concat", layer({LAYER_CONCAT, {2}, {768}}, kMap, map(13, 64, 80, 80), 2, "Concat",
                        [](LayerParams& p) { p.set("axis", 1); }));
    add("softmax over channels",
        layer({LAYER_SOFTMAX, {}, {768}}, kMap, kMap, 1, "Softmax", [](LayerParams& p) { p.set("axis", 1); }));
    add("lrn", layer({LAYER_LRN, {5, 1, 0.75f, 0}, {}}, kMap, kMap, 1, "LRN", [](LayerParams& p) {
            p.set("local_size", 5);
            p.set("alpha", 1);
            p.set("beta", 0.75);
        }));
    // The last word, 1 instead of 0, moves the window of 5 from neighbouring channels to
    // neighbouring pixels; OpenCV needs the region named, as across channels is its default.
    add("lrn within channel", layer({LAYER_LRN, {5, 1, 0.75f, 1}, {}}, kMap, kMap, 1, "LRN", [](LayerParams& p) {
            p.set("norm_region", "WITHIN_CHANNEL");
            p.set("local_size", 5);
            p.set("alpha", 1);
            p.set("beta", 0.75);
        }));
    add("permute", layer({LAYER_PERMUTE, {3}, {}}, kMap, map(13, 80, 80, 32), 1, "Permute", [](LayerParams& p) {
            // Moves the channels to the end: 32 x 80 x 80 becomes 80 x 80 x 32, and the batch
            // stays first.
            const int order[] = {0, 2, 3, 1};
            p.set("order", cv::dnn::DictValue::arrayInt(order, 4));
        }));
    add("shuffle", layer({LAYER_SHUFFLE_CHANNEL, {4}, {}}, kMap, same, 1, "ShuffleChannel",
                         [](LayerParams& p) { p.set("group", 4); }));
    add("upsample", layer({LAYER_UPSAMPLE, {2, 1}, {}, [](Network& n) { n.counted({1}); }}, kMap, twice, 1, "Resize",
                          [](LayerParams& p) {
                              p.set("interpolation", "nearest");
                              p.set("zoom_factor", 2);
                          }));
    for (const int aligned : {0, 1})
        add(aligned ? "resize, aligned corners" : "resize",
            layer({LAYER_RESIZE_BILINEAR, {float(aligned)}, {}}, kMap, twice, 1, "Resize", [=](LayerParams& p) {
                p.set("interpolation", "bilinear");
                p.set("align_corners", aligned);
                p.set("width", 160);
                p.set("height", 160);
            }));
    // Normalises over the channels at each pixel, with one shared scale of 1, so that only the
    // normalising shows.
    add("normalize", layer({LAYER_NORMALIZE, {0, 1, 1, 1e-10f}, {}, [](Network& n) { n.counted({1}); }}, kMap, same, 1,
                           "Normalize", [](LayerParams& p) {
                               p.set("across_spatial", false);
                               p.set("channel_shared", true);
                               p.blobs = {cv::Mat(1, 1, CV_32F, cv::Scalar(1))};
                           }));
    // 32 channels of 10 x 10 are 3200 inputs for each of the 64 outputs. The small weights keep
    // such long sums, and so their rounding differences, small.
    const Floats dense = realNumbers(64 * 3200, 1, -0.02f, 0.02f);
    add("fully connected",
        layer({LAYER_FULLY_CONNECTED, {1}, {}, [=](Network& n) { n.weightMatrix(dense).counted(Floats(64, 1.f)); }},
              map(12, 32, 10, 10), vec(13, 64), 1, "InnerProduct", [=](LayerParams& p) {
                  p.set("num_output", 64);
                  p.blobs = {cv::Mat(64, 3200, CV_32F, const_cast<float*>(dense.data())).clone(),
                             cv::Mat(1, 64, CV_32F, cv::Scalar(1))};
              }));
    return 0;
}

// Initialising this constant runs the registration before main starts, which is why the function
// returns a value.
const int registered = registerLayers();

}  // namespace
