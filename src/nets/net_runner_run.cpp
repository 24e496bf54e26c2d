// A run: the picture and the masks become the network's inputs, its two planes of scores a mask.
#include <algorithm>
#include <cmath>

#include "nets/optional/two_nets.h"
#include "nets/run_images.h"
#include "nets/runner_types.h"
#include "nn/layers/vector_math.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

void addInput(const NetRunner& runner, RunnerInput kind, const char* name, const uint8_t* picture, RunImages& images) {
    const size_t size = size_t(runner.width) * runner.height;
    switch (kind) {
        case RunnerInput::None: return;
        case RunnerInput::Picture: return images.input(name, picture, 3);
        case RunnerInput::Label: return images.input(name, runner.labelMask.data(), 1);
        case RunnerInput::Regions: return images.input(name, runner.regionMask.data(), 1);
        case RunnerInput::Prior: return images.input(name, runner.priorMask.data(), 1);
        case RunnerInput::ScaledPlanes:
            return images.input(
                name, toPlanes<3>(picture, size, [&](int byte) { return (float(byte) - runner.mean) / runner.scale; }));
        case RunnerInput::UnitPlanes: return images.input(name, toPlanes<3>(picture, size, toUnit));
        case RunnerInput::SignedPlanes:
            return images.input(name,
                                toPlanes<3>(picture, size, [](int byte) { return float(2. * byte / 255. - 1.); }));
        case RunnerInput::LabelFloats:
            return images.input(name, toPlanes<1>(runner.labelMask.data(), size, [](int byte) { return float(byte); }));
        case RunnerInput::RegionFloats: return images.input(name, toPlanes<1>(runner.regionMask.data(), size, toUnit));
    }
}

void updateLabels(const NetRunner& runner, LabelRule rule, const float* scores) {
    const size_t size = runner.labelMask.size();
    const float *f0 = scores, *f1 = scores + size;
    uint8_t* labels = runner.labelMask.data();
    if (rule == LabelRule::Background127)
        for (size_t i = 0; i < size; ++i) labels[i] = f0[i] - f1[i] <= 0.f ? 127 : 0;
    if (rule == LabelRule::Larger1)
        for (size_t i = 0; i < size; ++i) labels[i] = f0[i] > f1[i] ? 1 : 0;
}

uint32_t runNet(NetRunner& runner, const uint8_t* picture, float* out) {
    const uint32_t typeCode = netRunnerIdToType(uint32_t(runner.netId));
    if (typeCode == kTwoNetsType) return runTwoNets(runner, picture, out);
    const RunnerType& type = runnerType(typeCode);
    if (!type.supported || (type.needsRegions && runner.regionCount < 1)) return QVX_BAD_ARGUMENT;
    RunImages images(runner.width, runner.height);
    for (int i = 0; i < 3; ++i) addInput(runner, type.inputs[i], runner.inputName[i], picture, images);
    const int32_t threads =
        type.inputs[0] == RunnerInput::UnitPlanes ? 0 : runner.threadCount;  // 0: as many as it likes
    const uint32_t status = images.run(&runner.net, runner.outputName, runner.outChannels, out, threads);
    if (status == QVX_OK) updateLabels(runner, type.label, out);
    return status;
}

// Networks whose first plane, not the second, is the person.
bool personFirst(int32_t netId) { return netId == 25 || netId == 28 || netId == 29 || netId == 30; }

// Stretches values of 0 and above to 0 .. 255; equal ones become 0.
void stretch(const float* values, size_t count, uint8_t* out) {
    float low = INFINITY, high = 0.f;
    for (size_t i = 0; i < count; ++i) {
        low = values[i] < low ? values[i] : low;
        high = values[i] > high ? values[i] : high;
    }
    const float scale = high > low ? 255.f / (high - low) : 0.f;
    for (size_t i = 0; i < count; ++i) {
        const float value = scale * (values[i] - low);
        out[i] = value == value ? uint8_t(std::min(value, 255.f)) : 0;
    }
}

void toMask(int32_t netId, float* scores, size_t count, uint8_t* out) {
    if (netId == 18) {
        for (size_t i = 0; i < count; ++i) out[i] = clampToByte(saturateToInt<int>(scores[i] * 255.f));
        return;
    }
    if (netId == 17) return stretch(scores + count, count, out);
    const float* person = scores + (personFirst(netId) ? 0 : count);
    const float* other = scores + (personFirst(netId) ? count : 0);
    std::vector<float> likely(count);
    for (size_t i = 0; i < count; ++i) likely[i] = 1.f / (1.f + mcVecExp(other[i] - person[i]));
    stretch(likely.data(), count, out);
}

}  // namespace

int32_t netRunnerRun(NetRunner* runner, const uint8_t* image, int32_t, uint8_t* out, int32_t) {
    if (!runner || !image || !out) return QVX_BAD_ARGUMENT;
    return int32_t(guarded([&]() -> uint32_t {
        const size_t size = size_t(runner->width) * runner->height;
        std::vector<float> scores(size * std::max(runner->outChannels, 2));
        const uint32_t status = runNet(*runner, image, scores.data());
        if (status == QVX_OK) toMask(runner->netId, scores.data(), size, out);
        return status;
    }));
}

uint32_t netRunnerRunForScores(NetRunner* runner, const uint8_t* image, float* out) {
    if (!runner || !image || !out) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        const uint32_t status = runNet(*runner, image, out);
        const size_t size = size_t(runner->width) * runner->height;
        if (status == QVX_OK && personFirst(runner->netId)) std::swap_ranges(out, out + size, out + size);
        return status;
    });
}
