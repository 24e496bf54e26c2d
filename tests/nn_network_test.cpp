// Building and running whole networks: what is refused, what a failure leaves behind, who gets which buffer.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <new>

#include "nn/cpu_net.h"
#include "nn_network.h"

// Every allocation of this program comes through here, so that a test can make one of them fail.
static int allocationsUntilFailure = 0;

static bool failsNow() { return allocationsUntilFailure > 0 && --allocationsUntilFailure == 0; }

extern "C" int posix_memalign(void** block, size_t alignment, size_t size) noexcept {
    static const auto real = reinterpret_cast<int (*)(void**, size_t, size_t)>(dlsym(RTLD_NEXT, "posix_memalign"));
    return failsNow() ? ENOMEM : real(block, alignment, size);
}
__attribute__((noinline)) void* operator new(size_t size) {
    void* block = failsNow() ? nullptr : std::malloc(size ? size : 1);
    if (!block) throw std::bad_alloc();
    return block;
}
__attribute__((noinline)) void* operator new(size_t size, const std::nothrow_t&) noexcept {
    return failsNow() ? nullptr : std::malloc(size ? size : 1);
}
__attribute__((noinline)) void operator delete(void* block) noexcept { std::free(block); }
__attribute__((noinline)) void operator delete(void* block, size_t) noexcept { std::free(block); }

namespace {

TEST(Network, RunsAgainAndAgain) {
    Network net;
    addEveryLayer(net);
    const Floats image = realNumbers(256, 1, 0, 1);
    ASSERT_EQ(net.run({image}), 0u);
    const Floats first = net.results[0];
    float most = 0;
    for (const int at : {0, 1, 8, 9}) most = std::max(most, 5 * image[at]);
    EXPECT_FLOAT_EQ(first[0], most);
    for (const int threads : {2, 1}) {
        ASSERT_EQ(net.run({image}, threads), 0u);
        EXPECT_EQ(net.results[0], first);
    }
}

TEST(Network, CutBlobsAreRefused) {
    Network net;
    addEveryLayer(net);
    ASSERT_EQ(net.build(), 0u);
    const Floats words = net.words, blob = net.blob;
    for (size_t length = 0; length < words.size(); ++length) {
        net.words.assign(words.begin(), words.begin() + length);
        ASSERT_NE(net.build(), 0u) << length;
        ASSERT_EQ(net.net, nullptr);
    }
    net.words = words;
    for (size_t length = 1; length < blob.size(); ++length) {
        net.blob.assign(blob.begin(), blob.begin() + length);
        ASSERT_EQ(net.build(), 0x100Au) << length;
    }
}

TEST(Network, DescriptionsThatLieAreRefused) {
    struct {
        const char* what;
        int word;
        float value;
        uint32_t status;
    } cases[] = {{"another platform", 5, 0, 0xFFFFFFFF},
                 {"a layer more than there is", 6, 10, 0x1004},
                 {"a layer less", 6, 8, 0x1004},
                 {"a layer that nobody knows", 7, 0x550F, 0x1004},
                 {"a parameter that looks like a layer", 27, LAYER_UPSAMPLE, 0x1004},
                 {"an input that is not a number", 10, std::nanf(""), 0x1004},
                 {"a tensor of more than 2 GB", 10, 1e9f, 0x1004},
                 {"a first layer that reads", 7, LAYER_SIGMOID, 0x1004},
                 {"a reader with another size than its writer", 32, 5, 0x1004},
                 {"a tensor that nobody writes", 30, float(0x88000 + 99), 0x1004}};
    for (const auto& c : cases) {
        Network net;
        addEveryLayer(net);
        net.words[c.word] = c.value;
        EXPECT_EQ(net.build(), c.status) << c.what;
        EXPECT_EQ(net.net, nullptr) << c.what;
    }
    Network two;
    addEveryLayer(two);
    two.inputs.push_back({"y", map(99, 1, 1, 1)});  // named, but no layer takes it
    EXPECT_EQ(two.build(), 0u);
    two.inputs.pop_back();
    EXPECT_EQ(two.build(), 0x1004u);

    Network headless;
    headless.code(LAYER_BATCH_NORM).in(map(12, 1, 1, 1)).out(map(12, 1, 1, 1)).counted({1}).counted({1});
    EXPECT_EQ(headless.build(), 0x1005u);
}

TEST(Network, AFailedRunLeavesItUsable) {
    Network net;
    addEveryLayer(net);
    const Floats image = realNumbers(256, 1, 0, 1);
    ASSERT_EQ(net.run({image}), 0u);
    const Floats expected = net.results[0];

    Network::Named& input = net.inputs[0];
    input.name = "z";
    EXPECT_EQ(net.run({image}), 0x1007u);
    input.name = "x";
    input.tensor.width = 7;
    EXPECT_EQ(net.run({image}), 0x244u);
    input.tensor.width = 8;
    const Network::Named last = net.outputs.back();
    net.outputs.pop_back();
    EXPECT_EQ(net.run({image}), 0x1009u);
    net.outputs.push_back(last);
    net.outputs[0].tensor.width = 15;
    EXPECT_EQ(net.run({image}), 0x1009u);
    net.outputs[0].tensor.width = 16;

    ASSERT_EQ(net.run({image}), 0u);
    EXPECT_EQ(net.results[0], expected);
}

TEST(Network, LackOfMemoryIsAStatus) {
    Network net;
    addEveryLayer(net);
    const Floats image = realNumbers(256, 1, 0, 1);
    ASSERT_EQ(net.run({image}), 0u);
    const Floats expected = net.results[0];

    // One allocation after the other fails: first of building, then of a run.
    std::vector<Floats> outputs = net.results;
    McnnRunRecord record = {};
    record.iInpImgNum = 1;
    record.iOutImgNum = int32_t(outputs.size());
    record.iThreadNum = 1;
    Floats pixels = image;
    record.inputs[0] = Network::image(net.inputs[0], pixels);
    for (size_t i = 0; i < outputs.size(); ++i) record.outputs[i] = Network::image(net.outputs[i], outputs[i]);
    SuperNetInf descriptor = {};
    descriptor.iInpImgNum = 1;
    descriptor.iProtoLen = int32_t(net.words.size());
    descriptor.iWeightSize = uint32_t(net.blob.size() * sizeof(float));
    descriptor.pfProto = net.words.data();
    descriptor.pfWeight = net.blob.data();
    descriptor.astInpImg[0].szImgName[0] = 'x';
    descriptor.astInpImg[0].enPixelFormat = PIXEL_R_G_B;

    int failures = 0;
    PST_MCNNNETCL nets = nullptr;
    while (!nets) {
        allocationsUntilFailure = ++failures;
        nets = mcCreateNets(1, &descriptor);
        ASSERT_EQ(allocationsUntilFailure == 0, nets == nullptr) << failures;
        allocationsUntilFailure = 0;
    }
    EXPECT_GT(failures, 30);
    for (failures = 1;; ++failures) {
        allocationsUntilFailure = failures;
        const uint32_t status = mcForwardNets(nets, 1, &record);
        const bool failed = allocationsUntilFailure == 0;
        allocationsUntilFailure = 0;
        ASSERT_EQ(status != 0, failed) << failures;
        if (!failed) break;
    }
    EXPECT_GT(failures, 10);
    EXPECT_EQ(outputs[0], expected);
    mcDestroyNets(1, nets);
}

TEST(Network, TensorsShareBuffers) {
    Network chain;
    const Tensor x = chain.input("x", map(12, 2, 6, 6)), a = map(13, 2, 6, 6);
    addCopy(chain, x, a);
    chain.code(LAYER_RELU).add({0, 1}).in(a).out(a).weights({0});
    chain.code(LAYER_POOLING).add({2, 2, 2, 2, 0, 0, 0, 0, 0, 0, 0, 0}).in(a).out(result(map(14, 2, 3, 3)));
    ASSERT_EQ(chain.build(), 0u);
    EXPECT_EQ(chain.net->pstPond.size(), 2u);  // the pooled map lies where the input was

    // Read by a late layer, an early tensor keeps its buffer; so does an output that is read again.
    Network shortcut;
    const Tensor y = shortcut.input("x", map(12, 1, 4, 4));
    addCopy(shortcut, y, result(map(13, 1, 4, 4)));
    addCopy(shortcut, map(13, 1, 4, 4), map(14, 1, 4, 4));
    addCopy(shortcut, map(14, 1, 4, 4), map(15, 1, 4, 4));
    addCopy(shortcut, map(15, 1, 4, 4), map(16, 1, 4, 4));
    shortcut.code(LAYER_ELTWISE).add({1, 2}).in(map(16, 1, 4, 4)).in(y).out(result(map(17, 1, 4, 4))).counted({3, 1});
    const Floats image = wholeNumbers(16, 1);
    Floats sum = image;
    for (float& value : sum) value *= 4;
    for (int run = 0; run < 2; ++run) {
        ASSERT_EQ(shortcut.run({image}), 0u);
        EXPECT_EQ(shortcut.results[0], image);
        EXPECT_EQ(shortcut.results[1], sum);
    }
}

TEST(Network, OutputsMayBeLargerOrTurned) {
    const auto copyTo = [](const Tensor& from, const Tensor& to) {
        Network net;
        const Tensor x = net.input("x", from);
        Tensor out = from;
        out.number = 13;
        net.code(LAYER_RESHAPE).in(x).out(result(out));
        Floats image(from.size());
        for (size_t i = 0; i < image.size(); ++i) image[i] = float(i + 1);
        EXPECT_EQ(net.build(), 0u);
        net.outputs[0].tensor = to;
        EXPECT_EQ(net.run({image}), 0u);
        return net.results[0];
    };
    EXPECT_EQ(copyTo(map(12, 1, 2, 2), map(0, 1, 3, 3)), (Floats{1, 2, -99, 3, 4, -99, -99, -99, -99}));
    EXPECT_EQ(copyTo(map(12, 3, 1, 1), map(0, 1, 1, 3)), (Floats{1, 2, 3}));
    EXPECT_EQ(copyTo(vec(12, 3), map(0, 3, 1, 1)), (Floats{1, 2, 3}));
    EXPECT_EQ(copyTo(vec(12, 3), vec(0, 4)), (Floats{1, 2, 3, -99}));
}

// Maps that are large enough to be spread over threads.
TEST(Network, ThreadsDontShowInAnyLayer) {
    const Tensor x = map(12, 9, 67, 75), y = map(13, 9, 67, 75);
    struct {
        int code;
        Floats words;
        Tensor out;
        Floats counted, plain;
    } layers[] = {
        {LAYER_BATCH_NORM, {}, x, Floats(9, 2.f), {}},
        {LAYER_DROPOUT, {0.3f}, x, {}, {}},
        {LAYER_LRN, {5, 1, 0.75f, 0}, x, {}, {}},
        {LAYER_LRN, {3, 1, 0.75f, 1}, x, {}, {}},
        {LAYER_POOLING, {1, 1, 3, 3, 0, 1, 1, 1, 1, 1, 1, 1}, y, {}, {}},
        {LAYER_POOLING, {1, 1, 3, 3, 1, 0, 0, 0, 0, 0, 0, 1}, map(13, 9, 1, 1), {}, {}},
        {LAYER_RELU, {1, 1}, x, {}, {0.3f}},
        {LAYER_SCALE, {0}, x, Floats(9, 0.3f), {}},
        {LAYER_SIGMOID, {}, x, {}, {}},
        {LAYER_UPSAMPLE, {2, 1}, map(13, 9, 134, 150), {0.3f}, {}},
        {LAYER_NORMALIZE, {0, 1, 1, 0}, y, {0.3f}, {}},
        {LAYER_NORMALIZE, {1, 0, 1, 0}, y, {0.3f}, {}},
        {LAYER_PERMUTE, {3}, map(13, 67, 75, 9), {}, {}},
        {LAYER_RESIZE_BILINEAR, {0}, map(13, 9, 80, 90), {}, {}},
    };
    const Floats image = realNumbers(x.size(), 1);
    for (const auto& layer : layers) {
        Network net;
        net.input("x", x);
        net.code(layer.code).weights({});
        net.words.insert(net.words.end(), layer.words.begin(), layer.words.end());
        net.in(x).out(result(layer.out));
        if (!layer.counted.empty()) net.counted(layer.counted);
        if (layer.code == LAYER_BATCH_NORM) net.counted(Floats(9, 0.7f));
        net.weights(layer.plain);
        ASSERT_EQ(net.run({image}, 1), 0u) << std::hex << layer.code;
        const Floats expected = net.results[0];
        for (const int threads : {2, 3, 8, 0}) {
            ASSERT_EQ(net.run({image}, threads), 0u);
            ASSERT_EQ(net.results[0], expected) << std::hex << layer.code << " on " << threads;
        }
    }
}

}  // namespace
