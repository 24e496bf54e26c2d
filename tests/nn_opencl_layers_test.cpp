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

TEST_F(OpenCl, LayersOfOneInput) {
    const Tensor x = map(12, 6, 5, 7), y = map(13, 6, 5, 7), v = vec(12, 7), w = vec(13, 7);
    const Floats six = realNumbers(6, 8), seven = realNumbers(7, 9);
    const auto pool = [&](int window, int stride, int pad, int repeats, int isMean, int height, int width) {
        const float k = float(window), s = float(stride), p = float(pad);
        return layer(0x5506, {s, s, k, k, 0, p, p, p, p, float(repeats), p > 0 ? 1.f : 0.f, float(isMean)}, x,
                     map(13, 6, height, width));
    };
    struct {
        const char* what;
        std::function<void(Network&)> layers;
        int framework = 170;
    } cases[] = {
        {"batch norm", layer(0x5500, {}, x, y, {six, six}), 187},
        {"batch norm of a vector", layer(0x5500, {}, v, w, {seven, seven}), 187},
        {"dropout", layer(0x5502, {0.3f}, x, x)},
        {"LRN across channels", layer(0x5505, {5, 1, 0.75f, 0}, x, x)},
        {"LRN within", layer(0x5505, {3, 1, 0.75f, 1}, x, x)},
        {"sigmoid", layer(0x550E, {}, x, y), 187},
        {"sigmoid of a vector", layer(0x550E, {}, v, w), 187},
        {"pooling 2 x 2, step 2", pool(2, 2, 0, 0, 0, 3, 4)},
        {"pooling 3 x 3, step 2, mean", pool(3, 2, 0, 0, 1, 2, 3)},
        {"pooling 3 x 3, pads of zeros", pool(3, 1, 1, 0, 1, 5, 7)},
        {"pooling 3 x 3, pads repeat", pool(3, 1, 1, 1, 0, 5, 7)},
        {"global pooling", layer(0x5506, {1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 1}, x, map(13, 6, 1, 1))},
        {"global pooling to a vector", layer(0x5506, {1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0}, x, vec(13, 6))},
        {"flatten", layer(0x5513, {0, 2}, x, vec(13, 210))},
        {"reshape", layer(0x5515, {}, x, map(13, 5, 14, 3))},
        {"shuffle", layer(0x5518, {2}, x, y)},
        {"permute 1", layer(0x551A, {1}, x, map(13, 6, 7, 5))},
        {"permute 3", layer(0x551A, {3}, x, map(13, 5, 7, 6))},
        {"permute 4", layer(0x551A, {4}, x, map(13, 7, 6, 5))},
    };
    for (const auto& c : cases) expectSameOnBoth(c.layers, c.what, c.framework);
}

// In place on the CPU.
TEST_F(OpenCl, ScaleAndSoftmax) {
    const Tensor x = map(12, 6, 5, 7);
    for (const bool bias : {false, true})
        expectSameOnBoth(
            [&](Network& net) {
                addCopy(net, net.input("x", x), map(13, 6, 5, 7));
                net.code(0x550C).add({float(bias)}).in(map(13, 6, 5, 7)).out(result(map(13, 6, 5, 7)));
                net.counted(realNumbers(6, 1));
                if (bias) net.counted(realNumbers(6, 2));
            },
            "scale");
    // The two back ends count a map's rows and columns the other way round.
    for (const int axis : {0x300, 0x301, 0x302})
        expectSameOnBoth(
            [&](Network& net) {
                addCopy(net, net.input("x", x), map(13, 6, 5, 7));
                net.code(0x5508).in(map(13, 6, 5, 7)).out(result(map(13, 6, 5, 7)));
                net.add({float(net.forGpu || axis == 0x300 ? axis : axis ^ 3)});
            },
            "softmax " + std::to_string(axis));
}

TEST_F(OpenCl, SliceAndFullyConnected) {
    const auto slice = [](int axis, const Tensor& a, const Tensor& b, const Tensor& c) {
        return [=](Network& net) {
            const Tensor x = net.input("x", map(12, 6, 5, 7));
            net.code(0x5511).in(x).add({3}).out(result(a)).out(result(b)).out(result(c)).add({float(axis)});
        };
    };
    expectSameOnBoth(slice(0x300, map(13, 1, 5, 7), map(14, 2, 5, 7), map(15, 3, 5, 7)), "channels");
    expectSameOnBoth(slice(0x301, map(13, 6, 1, 7), map(14, 6, 2, 7), map(15, 6, 2, 7)), "rows");
    expectSameOnBoth(slice(0x302, map(13, 6, 5, 1), map(14, 6, 5, 2), map(15, 6, 5, 4)), "columns");
    for (const Tensor& x : {map(12, 6, 5, 7), vec(12, 210)})
        expectSameOnBoth(
            [&](Network& net) {
                net.input("x", x);
                net.code(0x5504).add({1}).in(x).out(result(vec(13, 6)));
                net.weightMatrix(realNumbers(6 * 210, 3)).counted(realNumbers(6, 4));
            },
            "fully connected");
}

TEST_F(OpenCl, Boxes) {
    expectSameOnBoth(
        [](Network& net) {
            const Tensor x = net.input("x", map(12, 4, 4, 4)), scores = net.input("scores", map(13, 1, 1, 128));
            const Tensor offsets = net.input("offsets", map(14, 1, 1, 256)), priors = map(15, 1, 2, 256);
            net.code(0x5517).add({1, 1, 1, 1, 1, 0.1f, 0.1f, 0.2f, 0.2f, -123, -123, -123, -123, 0.5f, 2}).in(x).in(x);
            net.out(result(priors)).counted({1}).counted({2}).counted({2});
            net.code(0x5514).add({2, 0, 0.5f, 20, 9, 0.3f, 3}).in(offsets).in(scores).in(priors);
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

TEST_F(OpenCl, KindsThatOnlyTheGpuHas) {
    const ByHand cases[] = {
        {"clamp", 0x5503, {6, 1}, vec(12, 4), vec(13, 4), {{2, 3}}, {2, 2, 3, 3}},
        {"scale and add", 0x5503, {7, 1}, map(12, 2, 1, 2), map(13, 2, 1, 2), {{2, 3}, {10, 20}}, {12, 14, 29, 32}},
        {"instance norm", 0x5520, {}, map(12, 2, 1, 2), map(13, 2, 1, 2), {{5, 0}, {2, 1}}, {3, 7, -1, 1}},
        {"depth to space", 0x5521, {1}, map(12, 4, 1, 1), map(13, 1, 2, 2), {}, {1, 2, 3, 4}},
        {"space to depth", 0x5521, {0}, map(12, 1, 2, 2), map(13, 4, 1, 1), {}, {1, 2, 3, 4}},
        {"tanh", 0x5522, {}, vec(12, 4), vec(13, 4), {}, {0.761594f, 0.964028f, 0.995055f, 0.999329f}},
    };
    for (const ByHand& c : cases) {
        ClNetwork net;
        layer(c.code, c.words, c.in, c.out, c.counted)(net);
        ASSERT_EQ(net.run({{1, 2, 3, 4}}), 0u) << c.what;
        for (size_t i = 0; i < c.expected.size(); ++i) EXPECT_NEAR(net.results[0][i], c.expected[i], 1e-4) << c.what;
    }

    ClNetwork stack;
    const Tensor x = stack.input("x", map(12, 1, 1, 2));
    stack.code(0x551D).add({0, 3}).in(x).in(x).in(x).out(result(map(13, 3, 1, 2))).add({1});
    ASSERT_EQ(stack.run({{1, 2}}), 0u);
    EXPECT_EQ(stack.results[0], (Floats{1, 2, 1, 2, 1, 2}));

    ClNetwork dealt;  // stack, transpose, reshape: the channels of two maps one by one
    const Tensor a = dealt.input("a", map(12, 3, 1, 1)), b = dealt.input("b", map(13, 3, 1, 1));
    dealt.code(0x551D).add({0, 2}).in(a).in(b).out(map(14, 2, 1, 1)).add({3});
    dealt.code(0x551E).add({0, 0, 0, 0, 0, 0}).in(map(14, 2, 1, 1)).add({3}).out(map(15, 3, 1, 1)).add({2});
    dealt.code(0x5515).in(map(15, 6, 1, 1)).out(result(vec(16, 6)));
    ASSERT_EQ(dealt.run({{1, 2, 3}, {4, 5, 6}}), 0u);
    EXPECT_EQ(dealt.results[0], (Floats{1, 4, 2, 5, 3, 6}));

    ClNetwork unpooled;
    const Tensor values = unpooled.input("values", map(12, 1, 1, 3)), places = unpooled.input("places", map(13, 1, 1, 3));
    unpooled.code(0x5519).add({2, 2, 2, 2, 0, 0}).in(values).in(places).out(result(map(14, 1, 2, 5)));
    ASSERT_EQ(unpooled.run({{7, 8, 9}, {1, 2, 0}}), 0u);
    EXPECT_EQ(unpooled.results[0], (Floats{0, 7, 0, 0, 9, 0, 0, 8, 0, 0}));

    ClNetwork product;  // the map comes last
    const Tensor factor = product.input("a", map(12, 1, 1, 1)), three = product.input("b", map(13, 1, 1, 1));
    const Tensor row = product.input("c", map(14, 1, 1, 2));
    product.eltwise(0, {factor, three, row}, result(map(15, 1, 1, 2)));
    ASSERT_EQ(product.run({{2}, {3}, {1, 10}}), 0u);
    EXPECT_EQ(product.results[0], (Floats{6, 60}));

    ClNetwork mix;  // a matrix at every place
    const Tensor two = mix.input("x", map(12, 2, 1, 2));
    mix.code(0x5504).add({1}).in(two).out(result(map(13, 1, 1, 2)));
    mix.weightMatrix({10, 1}).counted({100});
    ASSERT_EQ(mix.run({{1, 2, 3, 4}}), 0u);
    EXPECT_EQ(mix.results[0], (Floats{113, 124}));
}

}  // namespace
