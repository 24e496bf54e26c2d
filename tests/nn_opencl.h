// Runs networks on whatever speaks OpenCL here, be it no GPU, and compares them with the CPU's.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>

#include "nn/nn_cl.h"
#include "nn/opencl/environment.h"
#include "nn_network.h"

// PoCL and the compiler in it lose a little memory of their own.
extern "C" __attribute__((used, visibility("default"))) inline const char* __lsan_default_suppressions() {
    return "leak:libpocl\nleak:libLLVM\nleak:libclang\n";
}

// Takes any device for a GPU while it lives. Tests may change the table.
struct AnyDevice {
    AnyDevice() : real(clApi()) {
        if (!real) return;
        api = *real;
        installed() = real;
        api.GetDeviceIDs = [](cl_platform_id platform, cl_device_type, cl_uint room, cl_device_id* ids,
                              cl_uint* count) {
            return installed()->GetDeviceIDs(platform, CL_DEVICE_TYPE_ALL, room, ids, count);
        };
        replaceClApi(&api);
    }
    ~AnyDevice() { replaceClApi(real); }

    static const ClApi*& installed() {
        static const ClApi* api = nullptr;
        return api;
    }
    const ClApi* real;
    ClApi api;
};

struct OpenCl : testing::Test {
    void SetUp() override {
        if (!device.real) GTEST_SKIP() << "OpenCL isn't installed";
    }
    AnyDevice device;
};

// For tests of layers: all their networks use one environment, because PoCL takes a second to make each.
struct OpenClLayers : OpenCl {
    void SetUp() override {
        OpenCl::SetUp();
        acquireClEnv(&env);
    }
    static void TearDownTestSuite() { env.reset(); }
    static inline std::shared_ptr<McnnClEnv> env;
};

// A network for the GPU out of the same calls that write one for the CPU.
class ClNetwork : public Network {
public:
    explicit ClNetwork(int framework = 170) : Network(framework, true) {}
    ~ClNetwork() { mcDestroyNets_cl(1, nets); }

    bool build() {
        finish();
        SuperNetCLInf inf = {};
        inf.iInpImgNum = int32_t(inputs.size());
        inf.iProtoLen = int32_t(words.size());
        inf.iWeightSize = uint32_t(blob.size() * sizeof(float));
        inf.pfProto = words.data();
        inf.pfWeight = blob.data();
        for (size_t i = 0; i < inputs.size(); ++i) {
            inputs[i].name.copy(inf.astInpImg[i].szImgName, sizeof inf.astInpImg[i].szImgName);
            inf.astInpImg[i].enPixelFormat = pixelFormat;
            inf.astInpImg[i].iIsSubMean = isSubMean;
        }
        mcDestroyNets_cl(1, nets);
        nets = mcCreateNets_cl(1, &inf);
        return nets != nullptr;
    }

    uint32_t run(std::vector<Floats> images) {
        if (!nets && !build()) return ~0u;
        McnnClRunRecord record = {};
        record.iInpImgNum = int32_t(inputs.size());
        record.iOutImgNum = int32_t(outputs.size());
        for (size_t i = 0; i < inputs.size(); ++i) record.inputs[i] = image<McnnClNetImage>(inputs[i], images[i]);
        results.clear();
        for (const Named& output : outputs) results.emplace_back(output.tensor.size(), -99.f);
        for (size_t i = 0; i < outputs.size(); ++i) record.outputs[i] = image<McnnClNetImage>(outputs[i], results[i]);
        return mcForwardNets_cl(nets, 1, &record);
    }

    McnnClNet** nets = nullptr;
    uint32_t pixelFormat = PIXEL_R_G_B, isSubMean = 0;
};

// Writes the layers for both back ends and runs them on the same images: values agree within 1e-4 of the largest.
inline void expectSameOnBoth(const std::function<void(Network&)>& layers, const std::string& what,
                             int framework = 170) {
    Network cpu(framework);
    ClNetwork gpu(framework);
    layers(cpu);
    layers(gpu);
    std::vector<Floats> images;
    for (const Network::Named& input : cpu.inputs)
        images.push_back(realNumbers(input.tensor.size(), unsigned(images.size() + 1)));
    ASSERT_EQ(cpu.run(images), 0u) << what;
    ASSERT_EQ(gpu.run(images), 0u) << what;
    for (size_t i = 0; i < cpu.results.size(); ++i) {
        const Floats &expected = cpu.results[i], &found = gpu.results[i];
        float largest = 0;
        for (const float value : expected) largest = std::max(largest, std::fabs(value));
        for (size_t k = 0; k < expected.size(); ++k)
            ASSERT_LE(std::fabs(found[k] - expected[k]), 1e-4f * largest)
                << what << ", output " << i << ", value " << k;
    }
}
