// Every other layer kind: closed forms and plain loops.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "nn/padding.h"
#include "nn_network.h"

namespace {

// Tests that loop over this run once on one thread and once on three, so a result that depends on
// how the work is split shows up as a mismatch.
constexpr int kThreads[] = {1, 3};

// Values that name their place.
Floats places(const Tensor& t) {
    // Channel 1, row 2, column 3 becomes 123. The digits name one place only while height and
    // width are at most 10; beyond that the values repeat, but they still grow evenly along each
    // axis, which the resize test relies on.
    Floats values;
    for (int c = 0; c < t.channels; ++c)
        for (int y = 0; y < t.height; ++y)
            for (int x = 0; x < t.width; ++x) values.push_back(float(100 * c + 10 * y + x));
    return values;
}

// One layer that reads `in` and writes `out`, in place when both have one number.
struct OneLayer {
    // The fields follow the order in which `run` writes them: code, `before`, the two tensors,
    // `after`. The weights go to the other blob.
    int code;
    Floats before;  // words before the tensors
    Tensor in, out;
    Floats after = {};
    int framework = 170;
    // An empty `counted` writes nothing at all, not a count of zero. A layer that expects a count
    // even for an empty list has to be written with Network itself, as the eltwise test does for
    // sums.
    Floats counted = {}, plain = {};  // weights with and without a count

    // Builds a fresh network of two layers, the input and the one under test, and returns the
    // status of building or running it. On a status other than 0, `*result` keeps what it held.
    uint32_t run(const Floats& image, Floats* result, int threads = 1) const {
        Network net(framework);
        const Tensor x = net.input("x", in);
        net.code(code);
        net.words.insert(net.words.end(), before.begin(), before.end());
        // The parameter `result` hides the function of that name, hence the `::`.
        net.in(x).out(::result(out));
        net.words.insert(net.words.end(), after.begin(), after.end());
        if (!counted.empty()) net.counted(counted);
        net.weights(plain);
        const uint32_t status = net.run({image}, threads);
        if (!status) *result = net.results[0];
        return status;
    }

    // For cases that must succeed. A failure is recorded without ending the test, and the returned
    // list is then empty.
    Floats operator()(const Floats& image, int threads = 1) const {
        Floats result;
        EXPECT_EQ(run(image, &result, threads), 0u);
        return result;
    }
};

// The assertions leave this function only, so the calling test goes on after a mismatch. The sizes
// are compared first because the loop reads `expected` by the length of `actual`.
void expectNear(const Floats& actual, const Floats& expected, float tolerance = 1e-6f) {
    ASSERT_EQ(actual.size(), expected.size());
    for (size_t i = 0; i < actual.size(); ++i) ASSERT_NEAR(actual[i], expected[i], tolerance) << "at " << i;
}

// ---- Borders ------------------------------------------------------------------------

TEST(PadFeatureMap, HoldsAValueOrRepeatsTheEdge) {
    const Floats plane = {1, 2, 3, 4};
    const auto pad = [&](McnnPadParam pads, uint32_t status) {
        // The -99 marks values that were not written, which lets the same lambda check both the
        // padded result and calls that must leave the target alone.
        Floats padded(16, -99.f);
        EXPECT_EQ(mcPadFeatureMap(plane.data(), 1, 2, 2, 4, &pads, 16, padded.data()), status);
        return padded;
    };
    // Kind 1 repeats the edge: the row 1 2 becomes 1 1 2 2 and is itself repeated above, and 3 4
    // is treated likewise below. Kind 0, in the next check, surrounds the same plane with 0.5.
    EXPECT_EQ(pad({1, 1, 1, 1, 1}, 0), (Floats{1, 1, 2, 2, 1, 1, 2, 2, 3, 3, 4, 4, 3, 3, 4, 4}));
    EXPECT_EQ(pad({1, 1, 1, 1, 0, 1, 0.5f}, 0),
              (Floats{0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 1, 2, 0.5f, 0.5f, 3, 4, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f}));
    // With all pads zero the call succeeds yet writes nothing, so a caller can't count on a copy.
    // The unknown kind 2 and a negative pad both give 292 and also leave the target untouched.
    for (const auto& [pads, status] :
         {std::pair(McnnPadParam{}, 0u), {{1, 1, 1, 1, 2}, 292u}, {{1, 1, -1, 1, 1}, 292u}})
        EXPECT_EQ(pad(pads, status), Floats(16, -99.f));
}

// ---- Pooling ------------------------------------------------------------------------

Floats poolingWords(int kernel, int stride, int method, int pad = 0) {
    // The tests patch this list by position: word 4 switches to global pooling and the last word
    // is the method, 0 for the maximum and 1 for the mean. The word before the method is 1 only
    // when there is a pad.
    const float k = float(kernel), s = float(stride), p = float(pad);
    return {s, s, k, k, 0, p, p, p, p, 1, pad ? 1.f : 0.f, float(method)};
}

// Framework 170 rounds the number of windows up and 17 rounds it down: size 5 with kernel 2 and
// stride 2 gives 3 or 2. 187 takes either count, so 7 with kernel 3 and stride 2 may give 3 or 4.
// Under 170, size 6 with kernel 1 and stride 2 rounds up to 4, but the last window would start at
// 6, outside the input, and is refused with 36. Framework 99 is refused as well.
TEST(Pooling, FrameworksCountWindowsDifferently) {
    struct {
        int framework, size, kernel, stride, pad, out;
        uint32_t status;
    } cases[] = {
        {170, 5, 2, 2, 0, 3, 0},  {170, 5, 2, 2, 0, 2, 0x1004}, {170, 4, 2, 2, 0, 2, 0}, {170, 9, 3, 1, 1, 9, 0},
        {17, 5, 2, 2, 0, 2, 0},   {17, 5, 2, 2, 0, 3, 0x1004},  {187, 7, 3, 2, 0, 3, 0}, {187, 7, 3, 2, 0, 4, 0},
        {187, 7, 3, 2, 0, 5, 36}, {170, 6, 1, 2, 0, 4, 36},     {99, 4, 2, 2, 0, 2, 36},
    };
    for (const auto& c : cases)
        for (const int method : {0, 1}) {
            // On an input of ones both the maximum and the mean must be 1, even where a window
            // hangs over the border, so a mean that counted outside places as zeros would fail
            // here.
            const OneLayer pool{LAYER_POOLING,
                                poolingWords(c.kernel, c.stride, method, c.pad),
                                map(12, 2, c.size, c.size),
                                map(13, 2, c.out, c.out),
                                {},
                                c.framework};
            Floats result;
            ASSERT_EQ(pool.run(Floats(2 * c.size * c.size, 1.f), &result), c.status) << c.framework << ' ' << c.size;
            if (!c.status) {
                EXPECT_EQ(result, Floats(2 * c.out * c.out, 1.f));
            }
        }
}

// Recomputes each window with coordinates clamped into the plane, so places outside count as the
// nearest edge value. The mean still divides by the full kernel area. For size 11, kernel 2 and
// stride 2, the sixth window starts at 10 and reads index 10 twice.
TEST(Pooling, EqualsThePlainWindow) {
    struct {
        int framework, size, kernel, stride, pad, out;
    } cases[] = {{170, 11, 2, 2, 0, 6}, {170, 10, 3, 2, 0, 5}, {170, 9, 5, 1, 2, 9}, {170, 17, 4, 3, 0, 6},
                 {17, 6, 3, 3, 1, 2},   {17, 6, 3, 3, 0, 2},   {187, 8, 3, 2, 0, 4}};
    for (const auto& c : cases)
        for (const int method : {0, 1})
            for (const int threads : kThreads) {
                const Floats x = wholeNumbers(3 * c.size * c.size, 1);
                Floats expected;
                for (int m = 0; m < 3; ++m)
                    for (int at = 0; at < c.out * c.out; ++at) {
                        // Starting at -99 is low enough because the inputs lie between -3 and 3.
                        float most = -99.f, sum = 0.f;
                        for (int tap = 0; tap < c.kernel * c.kernel; ++tap) {
                            // `at` counts output places row by row and `tap` counts kernel places
                            // the same way: division gives the row and the remainder the column.
                            const int y = std::clamp(at / c.out * c.stride + tap / c.kernel - c.pad, 0, c.size - 1);
                            const int column =
                                std::clamp(at % c.out * c.stride + tap % c.kernel - c.pad, 0, c.size - 1);
                            const float value = x[(m * c.size + y) * c.size + column];
                            most = std::max(most, value);
                            sum += value;
                        }
                        expected.push_back(method ? sum / float(c.kernel * c.kernel) : most);
                    }
                const OneLayer pool{LAYER_POOLING,
                                    poolingWords(c.kernel, c.stride, method, c.pad),
                                    map(12, 3, c.size, c.size),
                                    map(13, 3, c.out, c.out),
                                    {},
                                    c.framework};
                expectNear(pool(x, threads), expected);
            }
}

TEST(Pooling, GlobalReducesWholePlanes) {
    // The first plane sums to 36 + 12 = 48, so its maximum is 12 and its mean 48/9. The second is
    // all negative, so a maximum that started from 0 would be caught: it must be -1, with mean -5.
    const Floats x = {1, 2, 3, 4, 5, 6, 7, 8, 12, -1, -2, -3, -4, -5, -6, -7, -8, -9};
    for (const Tensor& out : {vec(13, 2), map(13, 2, 1, 1)}) {
        Floats words = poolingWords(3, 1, 0);
        words[4] = 1;
        EXPECT_EQ((OneLayer{LAYER_POOLING, words, map(12, 2, 3, 3), out})(x), (Floats{12, -1}));
        words.back() = 1;
        expectNear((OneLayer{LAYER_POOLING, words, map(12, 2, 3, 3), out})(x), {48.f / 9, -5});
        // Method 2 is neither maximum nor mean and is refused with 36.
        words.back() = 2;
        Floats result;
        EXPECT_EQ((OneLayer{LAYER_POOLING, words, map(12, 2, 3, 3), out}).run(x, &result), 36u);
    }
}

// ---- Value by value -----------------------------------------------------------------

TEST(Relu, Types) {
    const Floats x = {-1, 0, 2.5f, 3, 7, -2, 1, -1, -1, -1};
    // The second word announces how many slopes follow, and the slopes themselves go in as plain
    // weights, without a count of their own. The output takes `number`, so 12 means in place.
    const auto relu = [&](int type, Floats slopes, const Tensor& tensor, int framework, int number) {
        Tensor out = tensor;
        out.number = number;
        return OneLayer{LAYER_RELU, {float(type), float(slopes.size())}, tensor, out, {}, framework, {}, slopes}(x, 2);
    };
    // Framework 170 is run in place only, while 187 is tried both in place and with a tensor of
    // its own. The last check of this test shows 170 refusing a separate output with 0x1004.
    for (const auto& [framework, number] : {std::pair(170, 12), {187, 12}, {187, 13}}) {
        EXPECT_EQ(relu(0, {0}, map(12, 2, 1, 5), framework, number), (Floats{0, 0, 2.5f, 3, 7, 0, 1, 0, 0, 0}));
        // Type 3 also cuts off at 6, which is why the 7 becomes 6.
        EXPECT_EQ(relu(3, {0}, map(12, 2, 1, 5), framework, number), (Floats{0, 0, 2.5f, 3, 6, 0, 1, 0, 0, 0}));
        // Type 1 has one slope for each channel: -1 in the first becomes -2, and -2 in the second
        // becomes -6.
        EXPECT_EQ(relu(1, {2, 3}, map(12, 2, 1, 5), framework, number), (Floats{-2, 0, 2.5f, 3, 7, -6, 1, -3, -3, -3}));
        // Type 2 has one slope for each value, so the slopes under positive values don't matter:
        // the -2 at index 5 meets slope 2 and gives -4.
        EXPECT_EQ(relu(2, {1, 0, 0, 0, 0, 2, 0, 3, 4, 5}, vec(12, 10), framework, number),
                  (Floats{-1, 0, 2.5f, 3, 7, -4, 1, -3, -4, -5}));
    }
    Floats result;
    // Three slopes for two channels are refused with 0x100A.
    EXPECT_EQ(
        (OneLayer{LAYER_RELU, {1, 3}, map(12, 2, 1, 5), map(12, 2, 1, 5), {}, 170, {}, {1, 2, 3}}).run(x, &result),
        0x100Au);
    EXPECT_EQ((OneLayer{LAYER_RELU, {0, 1}, map(12, 2, 1, 5), map(13, 2, 1, 5), {}, 170, {}, {0}}).run(x, &result),
              0x1004u);
}

TEST(Sigmoid, IsOneHalfAtZeroAndNeverOverflows) {
    // e to the power of 100 is about 2.7e43, more than a float can hold, so the large inputs check
    // that the result settles at 0 or 1 instead of turning into something that is not a number.
    const Floats x = {0, -100, 100, 1, -1, 0, -200};
    for (const Tensor& tensor : {map(12, 1, 1, 7), vec(12, 7)}) {
        const Floats y = OneLayer{LAYER_SIGMOID, {}, tensor, tensor}(x);
        expectNear(y, {0.5f, 0, 1, 0.7310586f, 0.2689414f, 0.5f, 0});
        // Zero must give one half exactly, not just within the tolerance, at both places where it
        // occurs.
        EXPECT_EQ(y[0], 0.5f);
        EXPECT_EQ(y[5], 0.5f);
    }
}

TEST(BatchNorm, AddsAndMultiplies) {
    Network net;
    const Tensor x = net.input("x", map(12, 3, 1, 5)), v = net.input("v", vec(13, 3));
    // The first list multiplies and the second adds, one value for each channel: 1 becomes 1 * 2 +
    // 1 = 3 in channel 0, while channel 2 has factor 0 and is -1 throughout. For the vector each
    // element counts as a channel, so 5 becomes 11.
    net.code(LAYER_BATCH_NORM).in(x).out(result(x)).counted({2, 1, 0}).counted({1, 0, -1});
    net.code(LAYER_BATCH_NORM).in(v).out(result(v)).counted({2, 1, 0}).counted({1, 0, -1});
    ASSERT_EQ(net.run({{1, 2, 3, 4, 5, 1, 2, 3, 4, 5, 1, 2, 3, 4, 5}, {5, 6, 7}}), 0u);
    EXPECT_EQ(net.results[0], (Floats{3, 5, 7, 9, 11, 1, 2, 3, 4, 5, -1, -1, -1, -1, -1}));
    EXPECT_EQ(net.results[1], (Floats{11, 6, -1}));
}

TEST(ScaleAndDropOut, MultiplyInPlace) {
    const Tensor t = map(12, 2, 1, 5);
    const Floats x = {1, 2, 3, 4, 5, 1, 2, 3, 4, 5};
    EXPECT_EQ((OneLayer{LAYER_SCALE, {0}, t, t, {}, 170, {3, -1}})(x), (Floats{3, 6, 9, 12, 15, -1, -2, -3, -4, -5}));
    EXPECT_EQ((OneLayer{LAYER_DROPOUT, {0.5f}, t, t})(x), (Floats{0.5f, 1, 1.5f, 2, 2.5f, 0.5f, 1, 1.5f, 2, 2.5f}));
    Network net;
    const Tensor v = net.input("v", vec(12, 2));
    // The word 1 announces a second list, which is added after the multiplication: 2 * 3 + 1 = 7
    // and 2 * 2 - 1 = 3. With the word 0, as above, only the factors follow.
    net.code(LAYER_SCALE).add({1}).in(v).out(result(v)).counted({3, 2}).counted({1, -1});
    ASSERT_EQ(net.run({{2, 2}}), 0u);
    EXPECT_EQ(net.results[0], (Floats{7, 3}));
}

TEST(Eltwise, Operations) {
    const Floats a = {1, -2, 3, 4, 5, 6}, b = {2, 2, -2, 1, 1, 7}, c = {1, 1, 1, 1, 1, 9};
    struct {
        int operation;
        Floats coefficients;
        // The last column tells the operations apart: 6, 7 and 9 give the product 378, the sum 22,
        // the weighted sum 0.5 * 6 + 2 * 7 + 9 = 26 and the maximum 9.
        Floats expected;
    } cases[] = {{0, {}, {2, -4, -6, 4, 5, 378}},
                 {1, {}, {4, 1, 2, 6, 7, 22}},
                 {1, {0.5f, 2, 1}, {5.5f, 4, -1.5f, 5, 5.5f, 26}},
                 {2, {}, {2, 2, 3, 4, 5, 9}}};
    for (const auto& test : cases) {
        Network net;
        const Tensor x = net.input("x", map(12, 2, 1, 3)), y = net.input("y", map(13, 2, 1, 3));
        const Tensor z = net.input("z", map(14, 2, 1, 3));
        net.code(LAYER_ELTWISE).add({float(test.operation), 3}).in(x).in(y).in(z).out(result(map(15, 2, 1, 3)));
        // Only the sum carries a coefficient list here. Its count is written even when the list is
        // empty, and a count of 0 means that every input weighs 1.
        if (test.operation == 1) net.counted(test.coefficients);
        for (const int threads : kThreads) {
            ASSERT_EQ(net.run({a, b, c}, threads), 0u);
            EXPECT_EQ(net.results[0], test.expected) << test.operation;
        }
    }
    const Tensor t = map(12, 2, 1, 3), out = map(13, 2, 1, 3);
    // Operations 3 and 4 take a single tensor and a list with one value for each channel: 3
    // multiplies by it, so 4 * 3 = 12, and 4 adds it, so 4 + 3 = 7.
    EXPECT_EQ((OneLayer{LAYER_ELTWISE, {3, 1}, t, out, {}, 170, {2, 3}})(a), (Floats{2, -4, 6, 12, 15, 18}));
    EXPECT_EQ((OneLayer{LAYER_ELTWISE, {4, 1}, t, out, {}, 170, {2, 3}})(a), (Floats{3, 0, 5, 7, 8, 9}));
    Floats result;
    // Refused with 260: a maximum of a single input, the unknown operation 5, and a list of one
    // value for two channels.
    EXPECT_EQ((OneLayer{LAYER_ELTWISE, {2, 1}, t, out}).run(a, &result), 260u);
    EXPECT_EQ((OneLayer{LAYER_ELTWISE, {5, 1}, t, out}).run(a, &result), 260u);
    EXPECT_EQ((OneLayer{LAYER_ELTWISE, {4, 1}, t, out, {}, 170, {1}}).run(a, &result), 260u);
}

TEST(Eltwise, ProductSpreadsSmallerInputs) {
    const auto multiply = [](const Tensor& small, const Floats& values) {
        Network net;
        const Tensor x = net.input("x", map(12, 1, 3, 4)), y = net.input("y", small);
        net.code(LAYER_ELTWISE).add({0, 2}).in(x).in(y).out(result(map(14, 1, 3, 4)));
        EXPECT_EQ(net.run({Floats(12, 2.f), values}), small.height > 3 ? 292u : 0u);
        return net.results[0];
    };
    EXPECT_EQ(multiply(map(13, 1, 1, 1), {3}), Floats(12, 6.f));
    // Where the smaller plane ends, its last column and row go on: the values 1 2 3 serve four
    // columns as 1 2 3 3, and the second row serves the third as well. Every result is doubled
    // because x holds 2. A plane larger than the output, as in the next call, gives 292.
    EXPECT_EQ(multiply(map(13, 1, 2, 3), {1, 2, 3, 4, 5, 6}), (Floats{2, 4, 6, 6, 8, 10, 12, 12, 8, 10, 12, 12}));
    multiply(map(13, 1, 4, 4), Floats(16));
}

// ---- Movers ---------------------------------------------------------------------------

TEST(ConcatAndSlice, TakeATensorApartAndTogether) {
    // The axis codes in these cases are 256 times the number of dimensions plus the place of the
    // axis, counted from the outermost. So 513 is the columns of a matrix, and 768, 769 and 770
    // are the channels, rows and columns of a map.
    struct {
        Tensor whole, first, second;
        int axis;
    } cases[] = {
        {vec(12, 8), vec(13, 3), vec(14, 5), 256},
        {matrix(12, 5, 3), matrix(13, 2, 3), matrix(14, 3, 3), 512},
        {matrix(12, 3, 5), matrix(13, 3, 1), matrix(14, 3, 4), 513},
        {map(12, 5, 3, 3), map(13, 1, 3, 3), map(14, 4, 3, 3), 768},
        {map(12, 3, 5, 3), map(13, 3, 2, 3), map(14, 3, 3, 3), 769},
        {map(12, 3, 3, 5), map(13, 3, 3, 2), map(14, 3, 3, 3), 770},
    };
    for (const auto& c : cases) {
        Network net;
        const Tensor x = net.input("x", c.whole);
        Tensor joined = c.whole;
        // A number of its own makes the joined tensor separate from x. Otherwise the check could
        // pass on the input's untouched values.
        joined.number = 15;
        // The two layers place their count differently: a slice has it after the input, before its
        // outputs, and a concat has it before its inputs. The axis comes last in both.
        net.code(LAYER_SLICE).in(x).add({2}).out(result(c.first)).out(c.second).add({float(c.axis)});
        net.code(LAYER_CONCAT).add({2}).in(c.first).in(c.second).out(result(joined)).add({float(c.axis)});
        ASSERT_EQ(net.run({places(c.whole)}), 0u) << c.axis;
        // Outputs are numbered in the order they were written, so the joined tensor is 1 and the
        // first part 0. The first part starts at index 0 on its axis, so `places` of its own shape
        // describes it; the second part is checked only through the joined result.
        EXPECT_EQ(net.results[1], places(c.whole)) << c.axis;
        EXPECT_EQ(net.results[0], places(c.first)) << c.axis;
    }
}

TEST(ConcatAndSlice, RefuseWhatDoesNotFit) {
    const auto status = [](int code, const Tensor& a, const Tensor& b, int axis) {
        Network net;
        const Tensor x = net.input("x", a);
        if (code == LAYER_CONCAT)
            net.code(code).add({2}).in(x).in(x).out(result(b)).add({float(axis)});
        else
            net.code(code).in(x).add({1}).out(result(b)).add({float(axis)});
        return net.run({Floats(a.size())});
    };
    EXPECT_EQ(status(LAYER_CONCAT, map(12, 1, 3, 4), map(13, 2, 3, 4), 768), 0u);
    EXPECT_EQ(status(LAYER_CONCAT, map(12, 1, 3, 4), map(13, 1, 3, 4), 768), 644u);  // too small for both
    // Refused because the widths differ, 4 against 5; the next case uses an axis of a matrix on
    // maps.
    EXPECT_EQ(status(LAYER_CONCAT, map(12, 1, 3, 4), map(13, 2, 3, 5), 768), 644u);
    EXPECT_EQ(status(LAYER_CONCAT, map(12, 1, 3, 4), map(13, 2, 3, 4), 513), 644u);
    // A single part with one of the two channels does not cover the input. In the next case 771
    // lies past the last axis of a map.
    EXPECT_EQ(status(LAYER_SLICE, map(12, 2, 3, 4), map(13, 1, 3, 4), 768), 660u);
    EXPECT_EQ(status(LAYER_SLICE, map(12, 2, 3, 4), map(13, 2, 3, 4), 771), 660u);
}

TEST(Permute, EachOrderHasItsInverse) {
    const int orders[6][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};
    // Orders 3 and 4 undo each other and each of the others undoes itself. Three different sizes
    // make a wrong order show in the shape as well as in the values.
    const int inverse[6] = {0, 1, 2, 4, 3, 5}, sizes[3] = {2, 3, 5};
    const Floats x = places(map(12, 2, 3, 5));
    for (int order = 0; order < 6; ++order) {
        const int* a = orders[order];
        // Axis k of the output is axis a[k] of the input: order 3 is {1, 2, 0} and turns 2 x 3 x 5
        // into 3 x 5 x 2.
        const Tensor turned = map(13, sizes[a[0]], sizes[a[1]], sizes[a[2]]);
        Network net;
        const Tensor input = net.input("x", map(12, 2, 3, 5));
        net.code(LAYER_PERMUTE).add({float(order)}).in(input).out(result(turned));
        net.code(LAYER_PERMUTE).add({float(inverse[order])}).in(turned).out(result(map(14, 2, 3, 5)));
        ASSERT_EQ(net.run({x}, 3), 0u) << order;
        EXPECT_EQ(net.results[1], x) << order;
        // Value (1, 0, 2) of the output is the input's with these indices in the order's places.
        int at[3];
        at[a[0]] = 1;
        at[a[1]] = 0;
        at[a[2]] = 1;
        // The index read is channel 1, row 0, column 1, which exists in every turned shape because
        // the smallest size is 2. For order 3 it is index 11 and comes from channel 1, row 1,
        // column 0 of the input, so 110 is expected. This check is needed because the round trip
        // alone would also pass if both layers did nothing but copy.
        EXPECT_EQ(net.results[0][turned.height * turned.width + 1], float(100 * at[0] + 10 * at[1] + at[2])) << order;
    }
    Floats result;
    EXPECT_EQ((OneLayer{LAYER_PERMUTE, {6}, map(12, 2, 3, 5), map(13, 2, 3, 5)}).run(x, &result), 772u);
}

TEST(FlattenReshapeShuffle, MoveValuesBetweenPaddedPlanes) {
    const Tensor t = map(12, 3, 3, 3);
    const Floats x = places(t);
    Floats result;
    EXPECT_EQ((OneLayer{LAYER_FLATTEN, {0, 2}, t, vec(13, 27)})(x), x);
    // Flattening is accepted from axis 0 to axis 2 and refused with 804 for the range 1 to 1. A
    // target one value short gives 0x1004 instead.
    EXPECT_EQ((OneLayer{LAYER_FLATTEN, {1, 1}, t, vec(13, 27)}).run(x, &result), 804u);
    EXPECT_EQ((OneLayer{LAYER_FLATTEN, {0, 2}, t, vec(13, 26)}).run(x, &result), 0x1004u);
    for (const Tensor& shape : {map(13, 9, 3, 1), map(13, 1, 27, 1), vec(13, 27), matrix(13, 9, 3)})
        EXPECT_EQ((OneLayer{LAYER_RESHAPE, {}, t, shape})(x), x);
    EXPECT_EQ((OneLayer{LAYER_RESHAPE, {}, t, map(13, 3, 3, 4)}).run(x, &result), 852u);

    const Tensor six = map(12, 6, 1, 3);
    const Floats shuffled = OneLayer{LAYER_SHUFFLE_CHANNEL, {2}, six, map(13, 6, 1, 3)}(places(six));
    // With two groups the channels are dealt out in the order 0, 3, 1, 4, 2, 5. A plane holds
    // three values, so 3 * c is the first of channel c. Four groups don't divide six channels and
    // give 100.
    for (int c = 0; c < 6; ++c) EXPECT_EQ(shuffled[3 * c], float(100 * (c % 2 * 3 + c / 2)));
    EXPECT_EQ((OneLayer{LAYER_SHUFFLE_CHANNEL, {4}, six, map(13, 6, 1, 3)}).run(places(six), &result), 100u);
}

TEST(UpSample, RepeatsAndScales) {
    const Floats x = {1, 2, 3, 4, 5, 6};
    // The words are the enlarging factor and the number of scales. One scale serves all channels,
    // and two scales, as in the next check, serve one channel each.
    EXPECT_EQ((OneLayer{LAYER_UPSAMPLE, {2, 1}, map(12, 1, 2, 3), map(13, 1, 4, 6), {}, 170, {0.5f}})(x),
              (Floats{0.5f, 0.5f, 1,    1,    1.5f, 1.5f, 0.5f, 0.5f, 1,    1,    1.5f, 1.5f,
                      2,    2,    2.5f, 2.5f, 3,    3,    2,    2,    2.5f, 2.5f, 3,    3}));
    EXPECT_EQ((OneLayer{LAYER_UPSAMPLE, {3, 2}, map(12, 2, 1, 1), map(13, 2, 3, 3), {}, 170, {2, 3}})({1, 1}),
              (Floats{2, 2, 2, 2, 2, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 3}));
    Floats result;
    EXPECT_EQ((OneLayer{LAYER_UPSAMPLE, {1, 1}, map(12, 1, 2, 3), map(13, 1, 4, 6), {}, 170, {1}}).run(x, &result),
              100u);
}

TEST(ResizeBilinear, WithAndWithoutAlignedCorners) {
    const Floats x = {0, 4, 8, 20};
    // With aligned corners the step is (2 - 1) / (3 - 1) = 0.5, so the middle value is the mean of
    // all four, 8. Without them it is 2 / 4 = 0.5 for four columns, and the place 1.5 is held at
    // the last column, which gives 0 2 4 4.
    expectNear((OneLayer{LAYER_RESIZE_BILINEAR, {1}, map(12, 1, 2, 2), map(13, 1, 3, 3)})(x),
               {0, 2, 4, 4, 8, 12, 8, 14, 20});
    const Floats plain = OneLayer{LAYER_RESIZE_BILINEAR, {0}, map(12, 1, 2, 2), map(13, 1, 4, 4)}(x);
    expectNear(Floats(plain.begin(), plain.begin() + 4), {0, 2, 4, 4});
    Floats result;
    EXPECT_EQ((OneLayer{LAYER_RESIZE_BILINEAR, {0}, map(12, 1, 2, 2), map(13, 1, 4, 1)}).run(x, &result), 900u);

    // A slope stays a slope, but for the last values: enlarged, reduced, and by odd factors.
    for (const auto& [from, to] : {std::pair(5, 13), {13, 5}, {40, 7}, {6, 12}, {1, 3}})
        for (const int aligned : {0, 1}) {
            const Tensor in = map(12, 2, from, from + 1), out = map(13, 2, to, to + 2);
            // Gives the fractional place in the input that output index i reads. From 5 to 13 with
            // aligned corners, index 6 reads 4 / 12 * 6 = 2. Since `places` is linear in row and
            // column, interpolating it must give the same formula at that place.
            const auto at = [&](int i, int size, int newSize) {
                return std::min(float(size - aligned) / float(newSize - aligned) * float(i), float(size - 1));
            };
            Floats expected;
            for (int i = 0; i < out.size(); ++i)
                expected.push_back(100 * float(i / (to * (to + 2))) + 10 * at(i / (to + 2) % to, from, to) +
                                   at(i % (to + 2), from + 1, to + 2));
            // The values reach several hundred, where neighbouring floats already lie further
            // apart than the default tolerance, so a wider one is needed.
            expectNear((OneLayer{LAYER_RESIZE_BILINEAR, {float(aligned)}, in, out})(places(in), 2), expected, 1e-3f);
        }
}

// ---- Sums and normalisation -------------------------------------------------------------

TEST(FullyConnected, MultipliesTheFlattenedInput) {
    for (const Tensor& in : {vec(12, 21), matrix(12, 3, 7), map(12, 21, 1, 1), map(12, 1, 3, 7), map(12, 3, 1, 7)})
        for (const bool hasBias : {true, false}) {
            // Small whole numbers keep the sums exact, so the comparison needs no tolerance,
            // whatever order the values are added in.
            const Floats x = wholeNumbers(21, 1), weights = wholeNumbers(21 * 5, 2), bias = {1, 2, 3, 4, 5};
            Network net;
            const Tensor input = net.input("x", in);
            net.code(LAYER_FULLY_CONNECTED)
                .add({float(hasBias)})
                .in(input)
                .out(result(vec(13, 5)))
                .weightMatrix(weights);
            if (hasBias) net.counted(bias);
            // The network is built by the first run and used again by the second, so this also
            // checks that a run leaves the weights usable.
            for (const int threads : kThreads) {
                ASSERT_EQ(net.run({x}, threads), 0u);
                for (int i = 0; i < 5; ++i) {
                    float sum = hasBias ? bias[i] : 0.f;
                    // The weights hold one row of 21 for each output, and the input is read in
                    // storage order whatever its shape.
                    for (int k = 0; k < 21; ++k) sum += x[k] * weights[i * 21 + k];
                    EXPECT_EQ(net.results[0][i], sum);
                }
            }
        }
}

TEST(Softmax, SharesAlongEachAxis) {
    const Floats shares = {0.09003057f, 0.24472848f, 0.66524094f};
    const Tensor v = vec(12, 3);
    expectNear((OneLayer{LAYER_SOFTMAX, {}, v, v, {256}})({1, 2, 3}), shares);
    // In floats the exponential of -1000 is 0, so dividing plain exponentials would give 0 / 0.
    // Equal inputs must still share equally.
    expectNear((OneLayer{LAYER_SOFTMAX, {}, v, v, {256}})({-1000, -1000, -1000}), Floats(3, 1.f / 3));

    struct {
        Tensor tensor;
        // For maps, 769 shares out neighbours within a row and 770 shares out the rows of a
        // column, the other way round from the axis codes in the slice and concat cases.
        int axis, stride;  // of values that are shared out together
    } cases[] = {{matrix(12, 3, 6), 512, 6},
                 {matrix(12, 6, 3), 513, 1},
                 {map(12, 3, 2, 5), 768, 10},
                 {map(12, 2, 5, 3), 769, 1},
                 {map(12, 2, 3, 7), 770, 7}};
    for (const auto& c : cases) {
        Floats x(c.tensor.size()), expected(x.size());
        for (int i = 0; i < int(x.size()); ++i) {
            // Lays 0, 1, 2 along the axis under test. They have the same shares as 1, 2, 3 because
            // adding a constant to all inputs changes nothing. Sharing along another axis would
            // give other values.
            x[i] = float(i / c.stride % 3);
            expected[i] = shares[i / c.stride % 3];
        }
        expectNear((OneLayer{LAYER_SOFTMAX, {}, c.tensor, c.tensor, {float(c.axis)}})(x), expected);
    }
    const Tensor m = matrix(12, 1, 3);
    EXPECT_EQ((OneLayer{LAYER_SOFTMAX, {}, m, m, {768}})({1, 2, 3}), (Floats{1, 2, 3}));  // no such axis
}

TEST(Lrn, DividesByTheSquaresAround) {
    const Tensor t = map(12, 3, 3, 5);
    const Floats x = realNumbers(t.size(), 1);
    for (const int region : {0, 1, 2})
        for (const int n : {1, 3, 4}) {
            const float alpha = 2.f, beta = 0.75f;
            Floats expected = x;
            // Region 0 sums over neighbouring channels and region 1 over a square within the
            // plane. Region 2 skips the loop, so the expected result is the input itself.
            for (int c = 0; c < 3 && region < 2; ++c)
                for (int y = 0; y < 3; ++y)
                    for (int column = 0; column < 5; ++column) {
                        double sum = 0;
                        const auto add = [&](int cc, int yy, int xx) {
                            if (cc < 0 || cc >= 3 || yy < 0 || yy >= 3 || xx < 0 || xx >= 5) return;
                            const double value = x[(cc * 3 + yy) * 5 + xx];
                            sum += value * value;
                        };
                        // An even size reaches one further back than forward: 4 covers -2 to 1,
                        // while 3 covers -1 to 1. Places outside add nothing, yet `scale` still
                        // divides by the full n or n * n.
                        for (int r = -(n / 2); r < n - n / 2; ++r) {
                            if (region == 0) add(c + r, y, column);
                            for (int q = -(n / 2); region == 1 && q < n - n / 2; ++q) add(c, y + r, column + q);
                        }
                        const double scale = alpha / (region ? n * n : n);
                        expected[(c * 3 + y) * 5 + column] *= float(std::pow(1 + scale * sum, -beta));
                    }
            const OneLayer lrn{LAYER_LRN, {float(n), alpha, beta, float(region)}, t, t};
            for (const int threads : kThreads) expectNear(lrn(x, threads), expected);
        }
    Floats result;
    EXPECT_EQ((OneLayer{LAYER_LRN, {0, 1, 1, 0}, t, t}).run(x, &result), 322u);
}

TEST(Normalize, GivesTheMapALength) {
    // Places hold 3 and 4, or 6 and 8.
    const Tensor in = map(12, 2, 1, 2), out = map(13, 2, 1, 2);
    const Floats x = {3, 6, 4, 8};
    // The first two words choose what the length spans, the plane and the channels, and the third
    // chooses one factor for all. Here it spans the channels: 3 and 4 have length 5, so factor 10
    // gives 6 and 8. In the next check the second channel has its own factor 20 and gives 16.
    expectNear((OneLayer{LAYER_NORMALIZE, {0, 1, 1, 0}, in, out, {}, 170, {10}})(x), {6, 6, 8, 8});
    expectNear((OneLayer{LAYER_NORMALIZE, {0, 1, 0, 0}, in, out, {}, 170, {10, 20}})(x), {6, 6, 16, 16});
    // `a` and `b` are the lengths of the single channels, 9 + 36 and 16 + 64 under the root, and
    // `all` is the length of the whole map. The second channel has factor 2, hence 8 and 16 above
    // the line.
    const float a = std::sqrt(45.f), b = std::sqrt(80.f), all = std::sqrt(125.f);
    expectNear((OneLayer{LAYER_NORMALIZE, {1, 0, 0, 0}, in, out, {}, 170, {1, 2}})(x), {3 / a, 6 / a, 8 / b, 16 / b});
    expectNear((OneLayer{LAYER_NORMALIZE, {1, 1, 0, 0}, in, out, {}, 170, {1, 2}})(x),
               {3 / all, 6 / all, 8 / all, 16 / all});
    Floats result;
    // A length that spans neither plane nor channels is refused, and so is a single factor where
    // the third word asks for one for each channel.
    EXPECT_EQ((OneLayer{LAYER_NORMALIZE, {0, 0, 1, 0}, in, out, {}, 170, {1}}).run(x, &result), 0x334u);
    EXPECT_EQ((OneLayer{LAYER_NORMALIZE, {1, 1, 0, 0}, in, out, {}, 170, {1}}).run(x, &result), 0x334u);
}

}  // namespace
