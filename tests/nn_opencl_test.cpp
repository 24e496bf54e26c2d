// GPU networks: convolutions agree with the CPU's, fused or not; what a device can't do is a status.
#include <sched.h>
#include <unistd.h>

#include <thread>

#include "nn_opencl.h"

namespace {

struct ConvolutionCase {
    int height, width, stride, dilation, inputs, outputs, groups;
};

// One convolution, with or without a ReLU behind it. Odd sizes catch writes beyond an edge.
void addConvolution(Network& net, const ConvolutionCase& c, int reluKind) {
    const int H = 21, W = 23, top = c.height / 2 * c.dilation, left = c.width / 2 * c.dilation;
    const auto size = [&](int n, int pads, int kernel) {
        return (n + pads - c.dilation * (kernel - 1) - 1) / c.stride + 1;
    };
    const Tensor x = net.input("x", map(12, c.inputs, H, W));
    const Tensor y = map(13, c.outputs, size(H, 2 * top, c.height), size(W, 2 * left, c.width));
    const float s = float(c.stride), d = float(c.dilation), t = float(top), l = float(left);
    net.code(LAYER_CONVOLUTION).add({float(c.height), float(c.width), s, s, d, d, 1, float(c.groups), t, t, l, l, 0});
    net.add({top + left > 0 ? 1.f : 0.f, 2, 0}).in(x).out(reluKind < 0 ? result(y) : y);
    net.weightMatrix(realNumbers(c.height * c.width * c.inputs / c.groups * c.outputs, 3));
    net.counted(realNumbers(c.outputs, 4));
    if (reluKind < 0) return;
    const int slopes = reluKind == 2 ? c.outputs : 1;
    net.code(LAYER_RELU)
        .add({float(reluKind), float(slopes)})
        .in(y)
        .out(result(y))
        .weights(realNumbers(slopes, 5, 0, 1));
}

TEST_F(OpenClLayers, EveryConvolution) {
    // Many kernels, each for a few numbers: PoCL would take longer to optimise them than for all the rest.
    device.api.BuildProgram = [](cl_program program, cl_uint count, const cl_device_id* devices, const char* options,
                                 void (*notify)(cl_program, void*), void* data) {
        const std::string all = std::string(options) + " -cl-opt-disable";
        return AnyDevice::installed()->BuildProgram(program, count, devices, all.c_str(), notify, data);
    };
    const ConvolutionCase cases[] = {
        {1, 1, 1, 1, 6, 7, 1},
        {1, 1, 2, 1, 6, 7, 1},
        {2, 2, 1, 1, 3, 5, 1},
        {2, 2, 2, 1, 3, 5, 1},
        {4, 4, 2, 1, 3, 5, 1},
        {3, 3, 1, 1, 3, 5, 1},
        {3, 3, 2, 1, 3, 5, 1},
        {5, 5, 1, 1, 3, 5, 1},
        {5, 5, 2, 1, 3, 5, 1},
        {7, 7, 1, 1, 3, 5, 1},
        {7, 7, 2, 1, 3, 5, 1},
        {3, 3, 1, 2, 3, 5, 1},
        {3, 3, 1, 4, 3, 5, 1},
        {3, 3, 1, 8, 3, 5, 1},
        {3, 3, 1, 16, 3, 5, 1},
        {1, 3, 1, 1, 3, 5, 1},
        {3, 1, 1, 1, 3, 5, 1},
        {1, 7, 1, 1, 3, 5, 1},
        {7, 1, 1, 1, 3, 5, 1},
        {1, 5, 1, 1, 3, 5, 1},
        {5, 1, 1, 1, 3, 5, 1},
        // In groups; each channel by itself; two outputs for each.
        {3, 3, 1, 1, 6, 9, 3},
        {1, 1, 1, 1, 6, 9, 3},
        {3, 3, 1, 1, 5, 5, 5},
        {3, 3, 2, 1, 5, 5, 5},
        {1, 1, 1, 1, 5, 5, 5},
        {3, 3, 1, 2, 5, 5, 5},
        {5, 5, 1, 1, 3, 6, 3},
    };
    for (const ConvolutionCase& c : cases) {
        const int relu = c.height == c.width && c.height < 4 ? -1 : 2;  // the same source, with and without a ReLU
        const std::string what = testing::PrintToString(
            std::vector<int>{c.height, c.width, c.stride, c.dilation, c.inputs, c.outputs, c.groups, relu});
        expectSameOnBoth([&](Network& net) { addConvolution(net, c, relu); }, what);
    }
    for (const int relu : {0, 1, 3})
        expectSameOnBoth([&](Network& net) { addConvolution(net, cases[5], relu); }, "ReLU " + std::to_string(relu));
}

TEST_F(OpenClLayers, Deconvolutions) {
    struct {
        int size, stride, inputs, outputs, groups, pad;
    } cases[] = {{2, 2, 3, 5, 1, 0}, {3, 1, 3, 5, 1, 1}, {4, 2, 3, 5, 1, 1}, {3, 2, 6, 4, 2, 0},
                 {4, 2, 4, 4, 4, 1}, {4, 2, 8, 4, 4, 1}, {8, 4, 2, 3, 1, 2}, {3, 3, 2, 3, 1, 0}};
    for (const auto& c : cases)
        for (const int framework : {170, 187})
            expectSameOnBoth(
                [&](Network& net) {
                    const int H = 5, W = 7, less = c.size - 2 * c.pad;
                    const float k = float(c.size), s = float(c.stride), p = float(c.pad);
                    const Tensor x = net.input("x", map(12, c.inputs, H, W));
                    net.code(LAYER_DECONVOLUTION)
                        .add({k, k, s, s, 1, 1, 1, float(c.groups), p, p, p, p, p > 0 ? 1.f : 0.f})
                        .in(x);
                    net.out(result(map(13, c.outputs, (H - 1) * c.stride + less, (W - 1) * c.stride + less)));
                    net.weightMatrix(realNumbers(c.size * c.size * c.inputs / c.groups * c.outputs, 3));
                    net.counted(realNumbers(c.outputs, 4));
                },
                testing::PrintToString(std::vector<int>{c.size, c.stride, c.inputs, c.groups, framework}), framework);
}

TEST_F(OpenClLayers, KernelAsLargeAsThePlane) {
    for (const bool vector : {false, true})
        expectSameOnBoth(
            [&](Network& net) {
                const Tensor x = net.input("x", map(12, 6, 5, 7));
                net.code(LAYER_CONVOLUTION).add({5, 7, 1, 1, 1, 1, 1, 6, 0, 0, 0, 0, 0, 0, 0, 1}).in(x);
                net.out(result(vector ? vec(13, 6) : map(13, 6, 1, 1)));
                net.weightMatrix(realNumbers(6 * 35, 3)).counted(realNumbers(6, 4));
            },
            vector ? "to a vector" : "to a map");
}

TEST_F(OpenClLayers, Borders) {
    const Floats row = {1, 2, 3, 4, 5};
    struct {
        int type;
        Floats padded;
    } cases[] = {{0, {9, 9, 1, 2, 3, 4, 5, 9}}, {1, {1, 1, 1, 2, 3, 4, 5, 5}}, {2, {3, 2, 1, 2, 3, 4, 5, 4}}};
    for (const auto& c : cases) {
        ClNetwork net;
        const Tensor x = net.input("x", map(12, 1, 1, 5));
        net.code(LAYER_CONVOLUTION).add({1, 1, 1, 1, 1, 1, 0, 1, 0, 0, 2, 1, float(c.type), 1, 9, 0}).in(x);
        net.out(result(map(13, 1, 1, 8))).weightMatrix({1});
        ASSERT_EQ(net.run({row}), 0u);
        EXPECT_EQ(net.results[0], c.padded) << c.type;
    }
}

// The layers of the carried networks that stand between convolutions.
TEST_F(OpenClLayers, LayersBetweenConvolutions) {
    struct {
        const char* what;
        std::function<void(Network&)> layers;
    } cases[] = {
        {"sum of four with factors",
         [](Network& net) {
             std::vector<Tensor> in;
             for (int i = 0; i < 4; ++i)
                 in.push_back(net.input(std::string(1, char('a' + i)).c_str(), map(12 + i, 6, 5, 7)));
             net.eltwise(1, in, result(map(20, 6, 5, 7)), {1, 2, 3, 4});
         }},
        {"sum of single values with factors",
         [](Network& net) {
             const Tensor a = net.input("a", map(12, 6, 1, 1)), b = net.input("b", map(13, 6, 1, 1));
             net.eltwise(1, {a, b}, result(map(14, 6, 1, 1)), {2, 3});
         }},
        {"product with one value a channel",
         [](Network& net) {
             const Tensor a = net.input("a", map(12, 6, 5, 7)), b = net.input("b", map(13, 6, 1, 1));
             net.eltwise(0, {a, b}, result(map(14, 6, 5, 7)));
         }},
        {"maximum",
         [](Network& net) {
             const Tensor a = net.input("a", map(12, 6, 5, 7)), b = net.input("b", map(13, 6, 5, 7));
             net.eltwise(2, {a, b}, result(map(14, 6, 5, 7)));
         }},
        {"concat of channels",
         [](Network& net) {
             const Tensor a = net.input("a", map(12, 3, 5, 7)), b = net.input("b", map(13, 2, 5, 7));
             net.code(LAYER_CONCAT).add({3}).in(a).in(b).in(a).out(result(map(14, 8, 5, 7))).add({0x300});
         }},
        {"concat of rows",
         [](Network& net) {
             const Tensor a = net.input("a", map(12, 3, 5, 7)), b = net.input("b", map(13, 3, 2, 7));
             net.code(LAYER_CONCAT).add({2}).in(a).in(b).out(result(map(14, 3, 7, 7))).add({0x301});
         }},
        {"concat of columns",
         [](Network& net) {
             const Tensor a = net.input("a", map(12, 3, 5, 7)), b = net.input("b", map(13, 3, 5, 1));
             net.code(LAYER_CONCAT).add({4}).in(a).in(b).in(b).in(a).out(result(map(14, 3, 5, 16))).add({0x302});
         }},
        {"upsample",
         [](Network& net) {
             const Tensor a = net.input("a", map(12, 3, 5, 7));
             net.code(LAYER_UPSAMPLE).add({2, 3}).in(a).out(result(map(13, 3, 10, 14))).counted({1, 2, 3});
         }},
        {"resize, corners on each other",
         [](Network& net) {
             const Tensor a = net.input("a", map(12, 3, 5, 7));
             net.code(LAYER_RESIZE_BILINEAR).add({1}).in(a).out(result(map(13, 3, 11, 13)));
         }},
        {"resize",
         [](Network& net) {
             const Tensor a = net.input("a", map(12, 3, 8, 12));
             net.code(LAYER_RESIZE_BILINEAR).add({0}).in(a).out(result(map(13, 3, 5, 6)));
         }},
    };
    for (const auto& c : cases) expectSameOnBoth(c.layers, c.what);
}

Tensor addRelu(Network& net, const Tensor& in, const Tensor& out) {
    net.code(LAYER_RELU).add({0, 1}).in(in).out(out).weights({0});
    return out;
}

// A ReLU only joins the layer before it when it alone reads that layer. Frameworks other than 187 have the CPU's ReLUs
// in place.
TEST_F(OpenClLayers, ReluOfAnotherTensor) {
    const auto x = [](Network& net) { return net.input("x", map(12, 4, 5, 7)); };
    const auto m = [](int number) { return map(number, 4, 5, 7); };
    expectSameOnBoth(
        [&](Network& net) {
            const Tensor in = x(net);
            addCopy(net, in, result(m(13)));
            addRelu(net, in, result(m(14)));
        },
        "reads the input", 187);
    expectSameOnBoth(
        [&](Network& net) {
            const Tensor in = x(net);
            addCopy(net, in, m(13));
            addRelu(net, m(13), m(14));
            net.eltwise(1, {m(13), m(14)}, result(m(15)));
        },
        "isn't the only reader", 187);
    expectSameOnBoth(
        [&](Network& net) {
            const Tensor in = x(net);
            net.eltwise(0, {in, in}, m(13));
            addRelu(net, m(13), m(14));
            net.eltwise(1, {in, m(14), in}, m(15), {1, -2, 1});
            addRelu(net, m(15), result(m(16)));
        },
        "behind a product and a weighted sum", 187);
    expectSameOnBoth(
        [&](Network& net) {
            const Tensor in = x(net);
            addCopy(net, in, m(13));
            addRelu(net, m(13), m(13));
            addCopy(net, m(13), result(m(14)));
        },
        "in place");
}

TEST_F(OpenCl, RunsAgainAndSharesTheDevice) {
    const Floats image = realNumbers(4 * 35, 1);
    ClNetwork one, other;
    for (ClNetwork* net : {&one, &other}) addCopy(*net, net->input("x", map(12, 4, 5, 7)), result(map(13, 4, 5, 7)));
    EXPECT_FALSE(clEnvExists());
    ASSERT_TRUE(one.build() && other.build());
    device.api.CreateKernel = nullptr;  // a run makes no kernels
    for (int run = 0; run < 2; ++run) {
        ASSERT_EQ(one.run({image}), 0u);
        EXPECT_EQ(one.results[0], image);
    }
    mcDestroyNets_cl(1, one.nets);
    one.nets = nullptr;
    ASSERT_EQ(other.run({image}), 0u);
    EXPECT_EQ(other.results[0], image);

    ClNetwork bad;
    bad.input("x", map(12, 4, 5, 7));
    bad.code(LAYER_NORMALIZE);
    EXPECT_FALSE(bad.build());
    EXPECT_TRUE(clEnvExists());
    mcDestroyNets_cl(1, other.nets);
    other.nets = nullptr;
    EXPECT_FALSE(clEnvExists());
}

TEST_F(OpenCl, WhatTheDeviceRefusesIsAStatus) {
    const ClApi working = device.api;
    const Floats image = realNumbers(4 * 35, 1);
    const auto builds = [] {
        ClNetwork net;
        addCopy(net, net.input("x", map(12, 4, 5, 7)), result(map(13, 4, 5, 7)));
        return net.build();
    };
    ASSERT_TRUE(builds());

    replaceClApi(nullptr);
    EXPECT_FALSE(builds()) << "no OpenCL";
    replaceClApi(&device.api);
    device.api.GetDeviceIDs = [](cl_platform_id, cl_device_type, cl_uint, cl_device_id*, cl_uint*) {
        return cl_int(CL_DEVICE_NOT_FOUND);
    };
    EXPECT_FALSE(builds()) << "no GPU";
    device.api = working;
    device.api.CreateContext = [](const cl_context_properties*, cl_uint, const cl_device_id*,
                                  void (*)(const char*, const void*, size_t, void*), void*, cl_int* status) {
        *status = CL_OUT_OF_HOST_MEMORY;
        return cl_context();
    };
    EXPECT_FALSE(builds()) << "no context";
    device.api = working;
    device.api.BuildProgram = [](cl_program, cl_uint, const cl_device_id*, const char*, void (*)(cl_program, void*),
                                 void*) { return cl_int(CL_BUILD_PROGRAM_FAILURE); };
    EXPECT_FALSE(builds()) << "a kernel that doesn't compile";
    device.api = working;
    device.api.CreateImage = [](cl_context, cl_mem_flags, const cl_image_format*, const cl_image_desc*, void*,
                                cl_int* status) {
        *status = CL_MEM_OBJECT_ALLOCATION_FAILURE;
        return cl_mem();
    };
    EXPECT_FALSE(builds()) << "no memory for images";
    device.api = working;
    EXPECT_FALSE(clEnvExists());

    // In the middle of a run: the network gives everything back and stays dead.
    ClNetwork net;
    addCopy(net, net.input("x", map(12, 4, 5, 7)), result(map(13, 4, 5, 7)));
    ASSERT_EQ(net.run({image}), 0u);
    device.api.EnqueueNDRangeKernel = [](cl_command_queue, cl_kernel, cl_uint, const size_t*, const size_t*,
                                         const size_t*, cl_uint, const cl_event*,
                                         cl_event*) { return cl_int(CL_MEM_OBJECT_ALLOCATION_FAILURE); };
    EXPECT_EQ(int(net.run({image})), CL_MEM_OBJECT_ALLOCATION_FAILURE);
    device.api = working;
    EXPECT_FALSE(clEnvExists());
    EXPECT_NE(net.run({image}), 0u);
}

// Work group sizes behind the names replace the kernels' own, one launch after the other; with a 0 the device chooses.
TEST_F(OpenCl, LocalSizesFromTheDescription) {
    static std::vector<std::vector<size_t>> sizes;
    device.api.EnqueueNDRangeKernel = [](cl_command_queue queue, cl_kernel kernel, cl_uint dims, const size_t* offset,
                                         const size_t* global, const size_t* local, cl_uint count,
                                         const cl_event* events, cl_event* event) {
        sizes.push_back(local ? std::vector<size_t>(local, local + 3) : std::vector<size_t>());
        return AnyDevice::installed()->EnqueueNDRangeKernel(queue, kernel, dims, offset, global, local, count, events,
                                                            event);
    };
    const std::vector<size_t> own = {8, 8, 8}, listed = {2, 4, 1}, none;
    struct {
        Floats trailer;
        std::vector<std::vector<size_t>> expected;  // of the border and the convolution
    } cases[] = {{{}, {own, own}},
                 {{1, 2, 4, 1}, {listed, own}},
                 {{2, 2, 4, 1, 0, 8, 8}, {listed, none}},
                 {{2, 2, 4, 1, 8, 8}, {own, own}}};
    for (const auto& c : cases) {
        ClNetwork net;
        addCopy(net, net.input("x", map(12, 4, 5, 7)), result(map(13, 4, 5, 7)));
        net.finish();
        net.words.insert(net.words.end(), c.trailer.begin(), c.trailer.end());
        sizes.clear();
        ASSERT_EQ(net.run({Floats(4 * 35, 1.f)}), 0u);
        EXPECT_EQ(sizes, c.expected);
    }
}

TEST_F(OpenCl, FastProcessorsFeedAGpu) {
    device.api.GetDeviceInfo = [](cl_device_id id, cl_device_info what, size_t room, void* value, size_t* size) {
        const cl_int status = AnyDevice::installed()->GetDeviceInfo(id, what, room, value, size);
        if (what == CL_DEVICE_TYPE && value) *static_cast<cl_device_type*>(value) = CL_DEVICE_TYPE_GPU;
        return status;
    };
    cpu_set_t before, after;
    std::thread([&] {
        sched_getaffinity(0, sizeof before, &before);
        std::shared_ptr<McnnClEnv> env;
        EXPECT_EQ(acquireClEnv(&env), 0u);
        sched_getaffinity(0, sizeof after, &after);
    }).join();
    if (sysconf(_SC_NPROCESSORS_CONF) < 5 || !CPU_ISSET(4, &before)) GTEST_SKIP() << "No processor 4";
    for (int i = 0; i < 4; ++i) EXPECT_FALSE(CPU_ISSET(i, &after));
    EXPECT_TRUE(CPU_ISSET(4, &after));
}

// Without the tests' table only a GPU counts.
TEST(OpenClDevice, AProcessorDoesNotCount) {
    if (!clApi()) GTEST_SKIP() << "OpenCL isn't installed";
    ClNetwork net;
    addCopy(net, net.input("x", map(12, 4, 5, 7)), result(map(13, 4, 5, 7)));
    if (!net.build()) return;
    std::shared_ptr<McnnClEnv> env;
    cl_device_type type = 0;
    ASSERT_EQ(acquireClEnv(&env), 0u);
    clApi()->GetDeviceInfo(env->device, CL_DEVICE_TYPE, sizeof type, &type, nullptr);
    EXPECT_EQ(type & CL_DEVICE_TYPE_GPU, cl_device_type(CL_DEVICE_TYPE_GPU));
}

}  // namespace
