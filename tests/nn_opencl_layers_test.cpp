// Every other layer kind of GPU networks beside the CPU's; those that only the GPU has beside values worked out by
// hand.
#include "nn_opencl.h"

namespace {

// One layer from x to an output.
std::function<void(Network&)> layer(int code, const Floats& words, const Tensor& in, const Tensor& out,
                                    const std::vector<Floats>& counted = {}) {
    return [=](Network& net) {
        const Tensor x = net.input("x", in);
        net.code(code);
        net.words.insert(net.words.end(), words.begin(), words.end());
        net.in(x).out(result(out));
        for (const Floats& values : counted) net.counted(values);
    };
}

TEST_F(OpenClLayers, LayersOfOneInput) {
    const Tensor x = map(12, 6, 5, 7), y = map(13, 6, 5, 7), v = vec(12, 7), w = vec(13, 7);
    const Floats six = realNumbers(6, 8), seven = realNumbers(7, 9);
    const auto pool = [&](int window, int stride, int pad, int repeats, int isMean, int height, int width) {
        const float k = float(window), s = float(stride), p = float(pad);
        return layer(LAYER_POOLING, {s, s, k, k, 0, p, p, p, p, float(repeats), p > 0 ? 1.f : 0.f, float(isMean)}, x,
                     map(13, 6, height, width));
    };
    struct {
        const char* what;
        std::function<void(Network&)> layers;
        int framework = 170;
    } cases[] = {
        {"batch norm", layer(LAYER_BATCH_NORM, {}, x, y, {six, six}), 187},
        {"batch norm of a vector", layer(LAYER_BATCH_NORM, {}, v, w, {seven, seven}), 187},
        {"dropout", layer(LAYER_DROPOUT, {0.3f}, x, x)},
        {"LRN across channels", layer(LAYER_LRN, {5, 1, 0.75f, 0}, x, x)},
        {"LRN within", layer(LAYER_LRN, {3, 1, 0.75f, 1}, x, x)},
        {"sigmoid", layer(LAYER_SIGMOID, {}, x, y), 187},
        {"sigmoid of a vector", layer(LAYER_SIGMOID, {}, v, w), 187},
        {"pooling 2 x 2, step 2", pool(2, 2, 0, 0, 0, 3, 4)},
        {"pooling 3 x 3, step 2, mean", pool(3, 2, 0, 0, 1, 2, 3)},
        {"pooling 6 x 6, higher than the map", pool(6, 2, 0, 0, 1, 1, 2)},
        {"pooling 3 x 3, pads of zeros", pool(3, 1, 1, 0, 1, 5, 7)},
        {"pooling 3 x 3, pads repeat", pool(3, 1, 1, 1, 0, 5, 7)},
        {"global pooling", layer(LAYER_POOLING, {1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 1}, x, map(13, 6, 1, 1))},
        {"global pooling to a vector", layer(LAYER_POOLING, {1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0}, x, vec(13, 6))},
        {"flatten", layer(LAYER_FLATTEN, {0, 2}, x, vec(13, 210))},
        {"reshape", layer(LAYER_RESHAPE, {}, x, map(13, 5, 14, 3))},
        {"shuffle", layer(LAYER_SHUFFLE_CHANNEL, {2}, x, y)},
        {"permute 1", layer(LAYER_PERMUTE, {1}, x, map(13, 6, 7, 5))},
        {"permute 3", layer(LAYER_PERMUTE, {3}, x, map(13, 5, 7, 6))},
        {"permute 4", layer(LAYER_PERMUTE, {4}, x, map(13, 7, 6, 5))},
    };
    for (const auto& c : cases) expectSameOnBoth(c.layers, c.what, c.framework);
}

// In place on the CPU.
TEST_F(OpenClLayers, ScaleAndSoftmax) {
    const Tensor x = map(12, 6, 5, 7);
    for (const bool bias : {false, true})
        expectSameOnBoth(
            [&](Network& net) {
                addCopy(net, net.input("x", x), map(13, 6, 5, 7));
                net.code(LAYER_SCALE).add({float(bias)}).in(map(13, 6, 5, 7)).out(result(map(13, 6, 5, 7)));
                net.counted(realNumbers(6, 1));
                if (bias) net.counted(realNumbers(6, 2));
            },
            "scale");
    // The two back ends count a map's rows and columns the other way round.
    for (const int axis : {0x300, 0x301, 0x302})
        expectSameOnBoth(
            [&](Network& net) {
                addCopy(net, net.input("x", x), map(13, 6, 5, 7));
                net.code(LAYER_SOFTMAX).in(map(13, 6, 5, 7)).out(result(map(13, 6, 5, 7)));
                net.add({float(net.forGpu || axis == 0x300 ? axis : axis ^ 3)});
            },
            "softmax " + std::to_string(axis));
}

TEST_F(OpenClLayers, SliceAndFullyConnected) {
    const auto slice = [](int axis, const Tensor& a, const Tensor& b, const Tensor& c) {
        return [=](Network& net) {
            const Tensor x = net.input("x", map(12, 6, 5, 7));
            net.code(LAYER_SLICE).in(x).add({3}).out(result(a)).out(result(b)).out(result(c)).add({float(axis)});
        };
    };
    expectSameOnBoth(slice(0x300, map(13, 1, 5, 7), map(14, 2, 5, 7), map(15, 3, 5, 7)), "channels");
    expectSameOnBoth(slice(0x301, map(13, 6, 1, 7), map(14, 6, 2, 7), map(15, 6, 2, 7)), "rows");
    expectSameOnBoth(slice(0x302, map(13, 6, 5, 1), map(14, 6, 5, 2), map(15, 6, 5, 4)), "columns");
    for (const Tensor& x : {map(12, 6, 5, 7), vec(12, 210)})
        expectSameOnBoth(
            [&](Network& net) {
                net.input("x", x);
                net.code(LAYER_FULLY_CONNECTED).add({1}).in(x).out(result(vec(13, 6)));
                net.weightMatrix(realNumbers(6 * 210, 3)).counted(realNumbers(6, 4));
            },
            "fully connected");
}

TEST_F(OpenClLayers, Boxes) {
    expectSameOnBoth(
        [](Network& net) {
            const Tensor x = net.input("x", map(12, 4, 4, 4)), scores = net.input("scores", map(13, 1, 1, 128));
            const Tensor offsets = net.input("offsets", map(14, 1, 1, 256)), priors = map(15, 1, 2, 256);
            net.code(LAYER_PRIOR_BOX)
                .add({1, 1, 1, 1, 1, 0.1f, 0.1f, 0.2f, 0.2f, -123, -123, -123, -123, 0.5f, 2})
                .in(x)
                .in(x);
            net.out(result(priors)).counted({1}).counted({2}).counted({2});
            net.code(LAYER_DETECTION_OUTPUT).add({2, 0, 0.5f, 20, 9, 0.3f, 3}).in(offsets).in(scores).in(priors);
            net.out(result(matrix(16, 9, 6)));
        },
        "priors and detection output");
}

struct ByHand {
    const char* what;
    int code;
    Floats words;
    Tensor in, out;
    std::vector<Floats> counted;
    Floats expected;
};

TEST_F(OpenClLayers, KindsThatOnlyTheGpuHas) {
    const ByHand cases[] = {
        {"clamp", LAYER_ELTWISE, {6, 1}, vec(12, 4), vec(13, 4), {{2, 3}}, {2, 2, 3, 3}},
        {"scale and add",
         LAYER_ELTWISE,
         {7, 1},
         map(12, 2, 1, 2),
         map(13, 2, 1, 2),
         {{2, 3}, {10, 20}},
         {12, 14, 29, 32}},
        {"instance norm", LAYER_INSTANCE_NORM, {}, map(12, 2, 1, 2), map(13, 2, 1, 2), {{5, 0}, {2, 1}}, {3, 7, -1, 1}},
        {"depth to space", LAYER_DEPTH_SPACE, {1}, map(12, 4, 1, 1), map(13, 1, 2, 2), {}, {1, 2, 3, 4}},
        {"space to depth", LAYER_DEPTH_SPACE, {0}, map(12, 1, 2, 2), map(13, 4, 1, 1), {}, {1, 2, 3, 4}},
        {"resize to one value", LAYER_RESIZE_BILINEAR, {0}, map(12, 1, 2, 2), map(13, 1, 1, 1), {}, {1}},
        {"tanh", LAYER_TANH, {}, vec(12, 4), vec(13, 4), {}, {0.761594f, 0.964028f, 0.995055f, 0.999329f}},
    };
    for (const ByHand& c : cases) {
        ClNetwork net;
        layer(c.code, c.words, c.in, c.out, c.counted)(net);
        ASSERT_EQ(net.run({{1, 2, 3, 4}}), 0u) << c.what;
        for (size_t i = 0; i < c.expected.size(); ++i) EXPECT_NEAR(net.results[0][i], c.expected[i], 1e-4) << c.what;
    }

    ClNetwork mix;  // a matrix at every place
    const Tensor two = mix.input("x", map(12, 2, 1, 2));
    mix.code(LAYER_FULLY_CONNECTED).add({1}).in(two).out(result(map(13, 1, 1, 2)));
    mix.weightMatrix({10, 1}).counted({100});
    ASSERT_EQ(mix.run({{1, 2, 3, 4}}), 0u);
    EXPECT_EQ(mix.results[0], (Floats{113, 124}));

    ClNetwork spread;  // a vector has no places
    const Tensor four = spread.input("x", vec(12, 4));
    spread.code(LAYER_FULLY_CONNECTED).add({0}).in(four).out(result(map(13, 1, 1, 2))).weightMatrix(Floats(8, 1.f));
    EXPECT_FALSE(spread.build());
}

// A stack, a transpose and a reshape behind each other deal the channels out one by one. They are joined where nobody
// sees what lies between them.
TEST_F(OpenClLayers, StackedChannelsAreDealtOut) {
    static int launches;
    device.api.EnqueueNDRangeKernel = [](cl_command_queue queue, cl_kernel kernel, cl_uint dims, const size_t* offset,
                                         const size_t* global, const size_t* local, cl_uint count,
                                         const cl_event* events, cl_event* event) {
        ++launches;
        return AnyDevice::installed()->EnqueueNDRangeKernel(queue, kernel, dims, offset, global, local, count, events,
                                                            event);
    };
    constexpr int kMaps = 3, kChannels = 2, kAll = kMaps * kChannels, kPlane = 3 * 5;
    const Floats image = wholeNumbers(kMaps * kChannels * kPlane, 1);
    Floats dealt;
    for (int c = 0; c < kChannels; ++c)
        for (int i = 0; i < kMaps; ++i) {
            const auto plane = image.begin() + (i * kChannels + c) * kPlane;
            dealt.insert(dealt.end(), plane, plane + kPlane);
        }
    struct {
        Tensor stacked, transposed, out;
        int launches;
    } cases[] = {
        {map(15, kMaps, 3, 5), map(16, kChannels, 3, 5), map(17, kAll, 3, 5), kMaps},
        {{15, 4, kMaps, 3, 5}, {16, 4, kChannels, 3, 5}, vec(17, kAll * kPlane), kMaps + 2},
        {result(map(15, kMaps, 3, 5)), map(16, kChannels, 3, 5), map(17, kAll, 3, 5), kMaps + 2},
        {map(15, kMaps, 3, 5), result(map(16, kChannels, 3, 5)), map(17, kAll, 3, 5), kMaps + 2},
    };
    for (const auto& c : cases) {
        ClNetwork net;
        std::vector<Floats> images;
        for (int i = 0; i < kMaps; ++i) {
            net.input(std::string(1, char('a' + i)).c_str(), map(12 + i, kChannels, 3, 5));
            const auto first = image.begin() + i * kChannels * kPlane;
            images.emplace_back(first, first + kChannels * kPlane);
        }
        net.code(LAYER_STACK).add({0, kMaps});
        for (int i = 0; i < kMaps; ++i) net.in(map(12 + i, kChannels, 3, 5));
        net.out(c.stacked).add({kChannels});
        net.code(LAYER_TRANSPOSE).add({0, 0, 0, 0, 0, 0}).in(c.stacked).add({kChannels}).out(c.transposed).add({kMaps});
        Tensor all = c.transposed;
        all.channels = kAll;
        net.code(LAYER_RESHAPE).in(all).out(result(c.out));
        // Stack and transpose write their channels as a product, of which a tensor here has one part.
        for (Network::Named& output : net.outputs) output.tensor.channels = output.tensor.dims == 1 ? 1 : kAll;
        launches = 0;
        ASSERT_EQ(net.run(images), 0u);
        EXPECT_EQ(net.results.back(), dealt);
        EXPECT_EQ(launches, c.launches);
    }
}

TEST_F(OpenClLayers, UnpoolingPutsValuesInTheirPlaces) {
    constexpr int kChannels = 2, kHeight = 5, kWidth = 7;  // of the result
    const Tensor small = map(12, kChannels, 3, 4);
    const Floats values = realNumbers(small.size(), 1);
    Floats places, expected;
    for (int i = 0; i < small.size(); ++i) places.push_back(float(i * 7 % 5 % 4));
    for (int c = 0; c < kChannels; ++c)
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const int from = (c * 3 + y / 2) * 4 + x / 2;
                expected.push_back(places[from] == y % 2 * 2 + x % 2 ? values[from] : 0.f);
            }
    ClNetwork net;
    const Tensor a = net.input("values", small), b = net.input("places", map(13, kChannels, 3, 4));
    net.code(LAYER_UNPOOLING).add({2, 2, 2, 2, 0, 0}).in(a).in(b).out(result(map(14, kChannels, kHeight, kWidth)));
    ASSERT_EQ(net.run({values, places}), 0u);
    EXPECT_EQ(net.results[0], expected);
}

TEST_F(OpenClLayers, PoolingBehindMirroredBorders) {
    constexpr int kChannels = 2, kWidth = 6;
    struct {
        int height, window, stride, top, bottom, left, right, isMean;
    } cases[] = {
        {5, 3, 1, 1, 1, 1, 1, 0}, {5, 3, 2, 2, 0, 1, 2, 1}, {4, 4, 3, 3, 2, 0, 3, 0}, {1, 3, 1, 1, 1, 2, 0, 1}};
    const auto mirrored = [](int at, int size) {
        if (size == 1) return 0;
        while (at < 0 || at >= size) at = at < 0 ? -at : 2 * (size - 1) - at;
        return at;
    };
    for (const auto& c : cases) {
        const auto steps = [&](int size) { return (size - c.window + c.stride - 1) / c.stride + 1; };
        const int height = steps(c.height + c.top + c.bottom), width = steps(kWidth + c.left + c.right);
        const Floats image = realNumbers(kChannels * c.height * kWidth, 1);
        Floats expected;
        for (int k = 0; k < kChannels; ++k)
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    float most = -9, sum = 0;
                    for (int i = 0; i < c.window * c.window; ++i) {
                        const int row = mirrored(y * c.stride + i / c.window - c.top, c.height);
                        const int column = mirrored(x * c.stride + i % c.window - c.left, kWidth);
                        const float value = image[(k * c.height + row) * kWidth + column];
                        most = std::max(most, value);
                        sum += value;
                    }
                    expected.push_back(c.isMean ? sum / float(c.window * c.window) : most);
                }
        ClNetwork net;
        const float s = float(c.stride), w = float(c.window);
        const Tensor x = net.input("x", map(12, kChannels, c.height, kWidth));
        net.code(LAYER_POOLING)
            .add({s, s, w, w, 0, float(c.top), float(c.bottom), float(c.left), float(c.right), 2, 1});
        net.add({float(c.isMean)}).in(x).out(result(map(13, kChannels, height, width)));
        ASSERT_EQ(net.run({image}), 0u);
        for (size_t i = 0; i < expected.size(); ++i) ASSERT_NEAR(net.results[0][i], expected[i], 1e-5) << c.window << i;
    }
}

TEST_F(OpenClLayers, IntegralSumsEachChannel) {
    constexpr int kChannels = 5, kPlane = 3 * 7;
    const Floats image = wholeNumbers(kChannels * kPlane, 1);
    Floats expected(2 * kChannels, 0.f);
    for (int i = 0; i < kChannels * kPlane; ++i) {
        expected[i / kPlane * 2] += image[i];
        expected[i / kPlane * 2 + 1] += image[i] * image[i];
    }
    ClNetwork net;
    const Tensor x = net.input("x", map(12, kChannels, 3, 7));
    net.code(LAYER_INTEGRAL).add({1}).in(x).out(result(vec(13, 2 * kChannels)));
    ASSERT_EQ(net.run({image}), 0u);
    EXPECT_EQ(net.results[0], expected);
}

// What a caller hands in as floats: pixel by pixel, or plane by plane.
TEST_F(OpenClLayers, ImagesOfFloats) {
    const Floats image = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18};
    struct {
        uint32_t format;
        Floats planes;
    } cases[] = {{PIXEL_RGB, {1, 4, 7, 10, 13, 16, 2, 5, 8, 11, 14, 17, 3, 6, 9, 12, 15, 18}}, {PIXEL_GRAY, image}};
    for (const auto& c : cases) {
        ClNetwork net;
        net.pixelFormat = c.format;
        const Tensor x = net.input("x", map(12, 3, 2, 3));
        net.code(LAYER_RESHAPE).in(x).out(result(map(13, 3, 2, 3)));
        ASSERT_EQ(net.run({image}), 0u);
        EXPECT_EQ(net.results[0], c.planes);
    }
    ClNetwork net;
    net.isSubMean = 2;
    addCopy(net, net.input("x", map(12, 3, 2, 3)), result(map(13, 3, 2, 3)));
    EXPECT_EQ(net.run({image}), 0x1101144u);
}

TEST_F(OpenClLayers, ProductWhoseMapComesLast) {
    ClNetwork net;
    const Tensor a = net.input("a", map(12, 1, 1, 1)), b = net.input("b", map(13, 1, 1, 1));
    net.eltwise(0, {a, b, net.input("c", map(14, 1, 1, 2))}, result(map(15, 1, 1, 2)));
    ASSERT_EQ(net.run({{2}, {3}, {1, 10}}), 0u);
    EXPECT_EQ(net.results[0], (Floats{6, 60}));
}

}  // namespace
