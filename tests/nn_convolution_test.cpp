// Convolution and deconvolution against plain loops.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "nn_network.h"

namespace {

// Filled by position in the tests, as in {3, 3, 1, 2, 4, 6, 2}, so the order of the fields matters
// and new ones belong at the end.
struct Case {
    int kh, kw, stride, dilation;
    int in = 3, out = 5, groups = 1;
    int strideX = 0, dilationX = 0;  // 0: as down
    int pad[4] = {0, 0, 0, 0};       // top, bottom, left, right
    int padType = 0;

    int sx() const { return strideX ? strideX : stride; }
    int dx() const { return dilationX ? dilationX : dilation; }
    // The padded height less the window's reach, in whole strides, plus one. For 3 rows, stride 2,
    // height 83 and a pad of 1 on both sides: (85 - 2 - 1) / 2 + 1 = 42.
    int outHeight(int h) const { return (pad[0] + h + pad[1] - (kh - 1) * dilation - 1) / stride + 1; }
    int outWidth(int w) const { return (pad[2] + w + pad[3] - (kw - 1) * dx() - 1) / sx() + 1; }
};

// Not 0, so that a kernel which fills the border with zeros is caught, and a whole number, so that
// the exact comparisons stay exact.
constexpr float kBorder = 2.f;

void convolutionWords(Network& net, const Case& c, int bias = 1) {
    // The layer has a word of its own that switches the pads on; without it pads in the other
    // words don't apply, as RefusesWhatCannotBe shows. The last word, 0 here, is the one that
    // GlobalTakesOneValueFromEachPlane sets.
    const bool pads = std::any_of(c.pad, c.pad + 4, [](int p) { return p != 0; });
    net.code(LAYER_CONVOLUTION)
        .add({float(c.kh), float(c.kw), float(c.stride), float(c.sx()), float(c.dilation), float(c.dx()), float(bias),
              float(c.groups), float(c.pad[0]), float(c.pad[1]), float(c.pad[2]), float(c.pad[3]), float(c.padType),
              float(pads), kBorder, 0});
}

// The input value, or what lies around it.
float valueAt(const Floats& x, int channel, int h, int w, int row, int column, const Case& c) {
    // Type 1 repeats the nearest edge value. After clamping the place is always inside, so the
    // border value below is left to type 0.
    if (c.padType == 1) {
        row = std::clamp(row, 0, h - 1);
        column = std::clamp(column, 0, w - 1);
    }
    if (row < 0 || row >= h || column < 0 || column >= w) return kBorder;
    return x[(channel * h + row) * w + column];
}

// The reference result. Sum is float where whole numbers make the sums exact, and double where the
// reference has to be more precise than the kernels under test.
template <class Sum = double>
std::vector<Sum> naive(const Case& c, const Floats& x, const Floats& weights, const Floats& bias, int h, int w) {
    // inputs and outputs are counted within one group. With 4 channels in, 6 out and 2 groups they
    // are 2 and 3, so output 4 belongs to group 1 and reads input channels 2 and 3.
    const int H = c.outHeight(h), W = c.outWidth(w), inputs = c.in / c.groups, outputs = c.out / c.groups;
    std::vector<Sum> y;
    for (int m = 0; m < c.out; ++m)
        for (int row = 0; row < H; ++row)
            for (int column = 0; column < W; ++column) {
                Sum sum = bias[m];
                // Starts over for every place; the loops below take the weights in storage order:
                // input channel, row, column. The window isn't mirrored, so its first tap meets
                // the topmost, leftmost value.
                const float* weight = &weights[m * inputs * c.kh * c.kw];
                for (int i = 0; i < inputs; ++i)
                    for (int ky = 0; ky < c.kh; ++ky)
                        for (int kx = 0; kx < c.kw; ++kx)
                            sum += Sum(*weight++) * valueAt(x, m / outputs * inputs + i, h, w,
                                                            row * c.stride + ky * c.dilation - c.pad[0],
                                                            column * c.sx() + kx * c.dx() - c.pad[2], c);
                y.push_back(sum);
            }
    return y;
}

// The output slot gets the size that Case computes, so a layer that reckons its size otherwise
// refuses to run. Bias numbers are always given, matching the default bias word of
// convolutionWords.
void buildConvolution(Network& net, const Case& c, int h, int w, const Floats& weights, const Floats& bias) {
    const Tensor x = net.input("x", map(12, c.in, h, w));
    convolutionWords(net, c);
    net.in(x).out(result(map(13, c.out, c.outHeight(h), c.outWidth(w)))).weightMatrix(weights).counted(bias);
}

// For failure messages. Pads, border type and the separate sideways stride and dilation aren't in
// it, so cases that differ only in these read alike.
std::string name(const Case& c, int h, int w) {
    return std::to_string(c.kh) + "x" + std::to_string(c.kw) + " stride " + std::to_string(c.stride) + " dilation " +
           std::to_string(c.dilation) + ", " + std::to_string(c.in) + " to " + std::to_string(c.out) + " in " +
           std::to_string(c.groups) + ", " + std::to_string(h) + " x " + std::to_string(w);
}

// Whole numbers add up in float without rounding while the sums stay below 2^24. The order in
// which a kernel adds then can't matter, and the results can be compared for equality.
void expectExact(const Case& c, int h, int w) {
    // Combinations that leave no output are skipped, not failed.
    if (c.outHeight(h) < 1 || c.outWidth(w) < 1) return;
    Network net;
    const Floats weights = wholeNumbers(c.out * c.in / c.groups * c.kh * c.kw, 1), bias = wholeNumbers(c.out, 2);
    const Floats x = wholeNumbers(c.in * h * w, 3);
    buildConvolution(net, c, h, w, weights, bias);
    ASSERT_EQ(net.run({x}), 0u) << name(c, h, w);
    const std::vector<float> expected = naive<float>(c, x, weights, bias, h, w);
    ASSERT_EQ(net.results[0], expected) << name(c, h, w);
}

// Window height and width, stride, dilation. Both of the next two tests go through this list, so a
// shape added here is also run with pads and groups.
const Case kShapes[] = {{1, 1, 1, 1}, {1, 1, 2, 1}, {2, 2, 1, 1}, {3, 3, 1, 1}, {3, 3, 1, 2}, {3, 3, 1, 4},
                        {3, 3, 1, 8}, {3, 3, 2, 1}, {4, 4, 4, 1}, {5, 5, 1, 1}, {5, 5, 2, 1}, {7, 7, 1, 1},
                        {7, 7, 2, 1}, {1, 7, 1, 1}, {1, 5, 1, 1}, {1, 3, 1, 1}, {7, 1, 1, 1}, {5, 1, 1, 1},
                        {3, 1, 1, 1}, {3, 3, 1, 3}, {9, 9, 1, 1}, {3, 5, 1, 1}, {3, 3, 3, 1}, {1, 1, 3, 1}};

TEST(Convolution, EveryShapeEqualsThePlainSum) {
    // A copy, because the channel counts are changed below.
    for (Case c : kShapes)
        for (const auto& [in, out] : {std::pair(1, 1), {2, 2}, {3, 5}, {5, 3}}) {
            c.in = in;
            c.out = out;
            // The height always gives five output rows. The width gives 1 to 9 output columns, so
            // kernels that work on several columns at once meet different remainders, including
            // rows shorter than one step.
            for (int extra = 0; extra < 9; ++extra)
                expectExact(c, (c.kh - 1) * c.dilation + 1 + 4 * c.stride,
                            (c.kw - 1) * c.dilation + 1 + extra * c.stride);
        }
}

TEST(Convolution, PadsGroupsAndUnequalSides) {
    for (const Case& shape : kShapes)
        for (const int padType : {0, 1}) {
            Case c = shape;
            c.padType = padType;
            // Top, bottom, left, right, mostly unequal so that swapped sides show. A 3x3 window
            // with dilation 8 gets 8, 1, 2, 8.
            const int pads[] = {c.kh / 2 * c.dilation, 1, 2, c.kw / 2 * c.dilation};
            std::copy(pads, pads + 4, c.pad);
            expectExact(c, 17, 18);
            // One channel in each group.
            c.in = c.out = c.groups = 6;
            expectExact(c, 18, 17);
            // Groups of two channels in and four out, neither one channel each nor all channels
            // together.
            c.out = 12;
            c.groups = 3;
            expectExact(c, 9, 13);
        }
    // Down: stride 1 and dilation 2; across: stride 2 and dilation 1. A 12 x 15 map gives 8 x 7,
    // so mixing up the two directions changes even the size.
    Case unequal{3, 3, 1, 2, 4, 6, 2};
    unequal.strideX = 2;
    unequal.dilationX = 1;
    expectExact(unequal, 12, 15);
}

// Rows taller than a band, channels that don't come in fours, and every way of adding in one go.
TEST(Convolution, RealNumbersOnAnyNumberOfThreads) {
    for (Case c :
         {Case{3, 3, 1, 1, 7, 9}, Case{1, 1, 1, 1, 33, 10}, Case{3, 3, 2, 1, 16, 16, 16}, Case{3, 3, 1, 1, 16, 16, 16},
          Case{5, 5, 2, 1, 4, 3}, Case{3, 3, 1, 2, 3, 3}, Case{3, 5, 1, 1, 5, 6}}) {
        std::fill_n(c.pad, 4, 1);
        const int h = 83, w = 75;
        Network net;
        // These sums do round, so the comparison with the reference needs a tolerance.
        const Floats weights = realNumbers(c.out * c.in / c.groups * c.kh * c.kw, 1), bias = realNumbers(c.out, 2);
        const Floats x = realNumbers(c.in * h * w, 3);
        buildConvolution(net, c, h, w, weights, bias);
        ASSERT_EQ(net.run({x}, 1), 0u);
        // The result on one thread is the standard for the others.
        const Floats one = net.results[0];
        const std::vector<double> expected = naive(c, x, weights, bias, h, w);
        for (size_t i = 0; i < one.size(); ++i) ASSERT_NEAR(one[i], expected[i], 2e-5) << name(c, h, w) << " at " << i;
        // Exact equality is asked for here: however the work is split, each output value has to be
        // added up in the same order. The network is built once, so the runs also must not spoil
        // its prepared weights.
        for (const int threads : {2, 3, 8}) {
            ASSERT_EQ(net.run({x}, threads), 0u);
            ASSERT_EQ(net.results[0], one) << name(c, h, w) << " on " << threads;
        }
    }
}

#if defined(__FMA__) || defined(__aarch64__)
// The common kernel, as it is defined: channel by channel, fused, but for an odd last output channel and
// the last columns.
TEST(Convolution, AddsInAFixedOrder) {
    // Three outputs, so that channels 0 and 1 can go as a pair and channel 2 is the odd one.
    const Case c{3, 3, 1, 1, 3, 3};
    // An output width of 13 makes three steps of four columns and leaves column 12 over.
    const int h = 7, w = 15, H = 5, W = 13;
    const Floats weights = realNumbers(c.in * c.out * 9, 1), bias = realNumbers(c.out, 2),
                 x = realNumbers(c.in * h * w, 3);
    Floats expected;
    for (int m = 0; m < c.out; ++m)
        for (int y = 0; y < H; ++y)
            for (int column = 0; column < W; ++column) {
                float sum = bias[m];
                // One running sum goes through all input channels; it isn't summed for each
                // channel and then joined.
                for (int i = 0; i < c.in; ++i) {
                    const float* k = &weights[(m * c.in + i) * 9];
                    // Tap t of the nine lies t / 3 rows down and t % 3 columns across.
                    const auto in = [&](int t) { return x[(i * h + y + t / 3) * w + column + t % 3]; };
                    // The columns left over: one lane for each column of the window, adding taps
                    // j, j + 3 and j + 6 with separate multiplications. The old sum joins the
                    // third lane before the two halves meet.
                    if (column >= W / 4 * 4) {
                        float lane[3];
                        for (int j = 0; j < 3; ++j)
                            lane[j] = (k[j] * in(j) + k[j + 3] * in(j + 3)) + k[j + 6] * in(j + 6);
                        sum = (lane[0] + lane[1]) + (lane[2] + sum);
                    } else if (m == 2) {
                        // The odd channel keeps two sums: even taps go on from the running sum,
                        // odd taps start afresh from tap 1. They are joined once for each input
                        // channel.
                        float other = k[1] * in(1);
                        for (int t = 0; t < 9; t += 2) sum = std::fma(k[t], in(t), sum);
                        for (int t = 3; t < 9; t += 2) other = std::fma(k[t], in(t), other);
                        sum += other;
                    } else {
                        // Fused steps round once instead of twice, so replacing them with a
                        // product and a sum could change the last bits.
                        for (int t = 0; t < 9; ++t) sum = std::fma(k[t], in(t), sum);
                    }
                }
                expected.push_back(sum);
            }
    Network net;
    buildConvolution(net, c, h, w, weights, bias);
    ASSERT_EQ(net.run({x}), 0u);
    // Equality to the last bit. A kernel that adds in another order can fail here and still be
    // within the tolerance of the test before.
    EXPECT_EQ(net.results[0], expected);
}
#endif

TEST(Convolution, GlobalTakesOneValueFromEachPlane) {
    Network net;
    const Tensor x = net.input("x", map(12, 3, 7, 7));
    const Floats weights = wholeNumbers(3 * 49, 1), bias = {1, 2, 3}, values = wholeNumbers(3 * 49, 2);
    // A window as large as the map, one group for each plane, and the last word set to 1; the
    // output is a plain vector of three values instead of a map.
    net.code(LAYER_CONVOLUTION).add({7, 7, 1, 1, 1, 1, 1, 3, 0, 0, 0, 0, 0, 0, 0, 1}).in(x).out(result(vec(13, 3)));
    net.weightMatrix(weights).counted(bias);
    ASSERT_EQ(net.run({values}), 0u);
    for (int c = 0; c < 3; ++c) {
        float sum = bias[c];
        for (int i = 0; i < 49; ++i) sum += values[c * 49 + i] * weights[c * 49 + i];
        EXPECT_EQ(net.results[0][c], sum);
    }
}

TEST(Convolution, RefusesWhatCannotBe) {
    struct {
        const char* what;
        // In the order of convolutionWords: window, strides, dilations, bias, groups, four pads,
        // border type, pads switch, border value, global.
        std::initializer_list<float> words;
        uint32_t status;
        // The output slot has the size that would otherwise fit, so each case fails for its own
        // reason. Pads of 3 and -1 still add up to a side of 8. For the large window, 9 wide on a
        // map of 8, (8 - 8 - 1) / 2 + 1 is 1 in whole numbers, so the size formula alone wouldn't
        // stop it.
        int side = 8;  // of the output
    } cases[] = {
        {"no groups", {3, 3, 1, 1, 1, 1, 0, 0, 1, 1, 1, 1, 0, 1, 0, 0}, 0x100A},
        {"groups that don't divide", {3, 3, 1, 1, 1, 1, 0, 4, 1, 1, 1, 1, 0, 1, 0, 0}, 0x100A},
        {"pads that don't apply", {3, 3, 1, 1, 1, 1, 0, 1, 1, 1, 1, 1, 0, 0, 0, 0}, 4},
        {"a stride of 0", {3, 3, 0, 1, 1, 1, 0, 1, 1, 1, 1, 1, 0, 1, 0, 0}, 0x1004},
        {"an unknown border", {3, 3, 1, 1, 1, 1, 0, 1, 1, 1, 1, 1, 2, 1, 0, 0}, 290},
        {"a negative pad", {3, 3, 1, 1, 1, 1, 0, 1, 3, -1, 1, 1, 0, 1, 0, 0}, 4},
        {"a window larger than the map", {3, 3, 2, 2, 4, 4, 0, 1, 0, 1, 0, 1, 0, 0, 0, 0}, 4, 1},
    };
    for (const auto& c : cases) {
        Network net;
        const Tensor x = net.input("x", map(12, 6, 8, 8));
        net.code(LAYER_CONVOLUTION).add(c.words).in(x).out(result(map(13, 6, c.side, c.side)));
        // Enough weights for a single group of 6 by 6 channels. The bias word is 0, so no bias
        // follows.
        net.weightMatrix(Floats(6 * 6 * 9));
        EXPECT_EQ(net.run({Floats(6 * 64)}), c.status) << c.what;
    }
}

// ---- Deconvolution ----------------------------------------------------------------

struct Spread {
    int k, stride, dilation, in = 3, out = 5, groups = 1;
    int pad[4] = {0, 0, 0, 0};
    // The reverse of the convolution's size. Five rows with a window of 4, stride 2 and one row
    // cropped at each end give 4 * 2 + 3 + 1 - 2 = 10.
    int size(int n, int before, int after) const { return (n - 1) * stride + dilation * (k - 1) + 1 - before - after; }
};

TEST(Deconvolution, SpreadsEveryValueOverItsWindow) {
    const int h = 5, w = 6;
    // The two values differ in how the blocks of weights are ordered, see block below; everything
    // else has to come out the same.
    for (const int framework : {170, 187})
        for (const Spread& c : {Spread{2, 2, 1}, Spread{3, 1, 1}, Spread{3, 2, 1}, Spread{4, 1, 1}, Spread{4, 2, 1},
                                Spread{4, 4, 1}, Spread{3, 3, 1}, Spread{3, 2, 2}, Spread{2, 3, 1}, Spread{1, 1, 1},
                                Spread{4, 2, 1, 6, 4, 2}, Spread{4, 2, 1, 4, 4, 4, {3, 3, 3, 3}},
                                Spread{4, 2, 1, 3, 2, 1, {1, 1, 1, 1}}, Spread{3, 1, 1, 2, 3, 1, {1, 0, 0, 2}}}) {
            const int H = c.size(h, c.pad[0], c.pad[1]), W = c.size(w, c.pad[2], c.pad[3]);
            const int inputs = c.in / c.groups, outputs = c.out / c.groups, taps = c.k * c.k;
            const Floats weights = wholeNumbers(c.in * outputs * taps, 1), bias = wholeNumbers(c.out, 2);
            const Floats x = wholeNumbers(c.in * h * w, 3);
            Floats expected;
            // Each output plane starts at its bias, and the input values are then added on top.
            for (const float b : bias) expected.insert(expected.end(), H * W, b);
            for (int i = 0; i < c.in; ++i)
                for (int o = 0; o < outputs; ++o) {
                    const int group = i / inputs, channel = i % inputs, m = group * outputs + o;
                    // With 170 the blocks go by input channel first, otherwise by output channel
                    // first. For 6 channels in, 4 out and 2 groups, input 4 and its group's output
                    // 1 are block 4 * 2 + 1 = 9 in one order and 3 * 3 + 1 = 10 in the other.
                    const int block = framework == 170 ? i * outputs + o : m * inputs + channel;
                    // One counter for every pair of input place and window tap.
                    for (int at = 0; at < h * w * taps; ++at) {
                        const int tap = at % taps, place = at / taps;
                        const int row = place / w * c.stride + tap / c.k * c.dilation - c.pad[0];
                        const int column = place % w * c.stride + tap % c.k * c.dilation - c.pad[2];
                        // What falls on the cropped margin is lost. Here pads take away from the
                        // output, they don't add to the input.
                        if (row < 0 || row >= H || column < 0 || column >= W) continue;
                        expected[(m * H + row) * W + column] += x[i * h * w + place] * weights[block * taps + tap];
                    }
                }
            Network net(framework);
            const Tensor input = net.input("x", map(12, c.in, h, w));
            const float k = float(c.k), s = float(c.stride), d = float(c.dilation);
            // 1 or 0: like the convolution, the layer has a word that switches the pads on.
            const float crop = std::any_of(c.pad, c.pad + 4, [](int p) { return p != 0; });
            net.code(LAYER_DECONVOLUTION)
                .add({k, k, s, s, d, d, 1, float(c.groups), float(c.pad[0]), float(c.pad[1]), float(c.pad[2]),
                      float(c.pad[3]), crop});
            net.in(input).out(result(map(13, c.out, H, W))).weightMatrix(weights).counted(bias);
            // Windows that overlap write to the same output rows, so the split between threads
            // must neither lose nor repeat a contribution.
            for (const int threads : {1, 3}) {
                ASSERT_EQ(net.run({x}, threads), 0u) << c.k << " stride " << c.stride;
                ASSERT_EQ(net.results[0], expected) << framework << ": " << c.k << " stride " << c.stride;
            }
        }
}

TEST(Deconvolution, RefusesAnOutputThatIsNotItsOwn) {
    // (4 - 1) * 2 + 1 + 1 = 8. A slot that is too small and one that is too large are refused with
    // different statuses.
    for (const int height : {7, 9}) {  // 8 it would be
        Network net;
        const Tensor x = net.input("x", map(12, 1, 4, 4));
        net.code(LAYER_DECONVOLUTION).add({2, 2, 2, 2, 1, 1, 0, 1, 0, 0, 0, 0, 0});
        net.in(x).out(result(map(13, 1, height, 8))).weightMatrix(Floats(4));
        EXPECT_EQ(net.run({Floats(16)}), height == 7 ? 532u : 0x1004u);
    }
}

}  // namespace
