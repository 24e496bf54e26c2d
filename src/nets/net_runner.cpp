#include "nets/net_runner.h"

#include <algorithm>
#include <new>

#include "nets/optional/other_nets.h"
#include "nets/optional/runner_types.h"
#include "nets/run_images.h"
#include "nn/layers/vector_math.h"
#include "platform/status.h"

namespace {

Buffer<uint8_t> clearedMask(const NetRunner& runner) {
    Buffer<uint8_t> mask(size_t(runner.width) * runner.height, runner.memory);
    std::fill(mask.begin(), mask.end(), uint8_t(0));
    return mask;
}

// The picture becomes the network's input; its two planes of scores come out.
uint32_t runNet(NetRunner& runner, const uint8_t* picture, float* scores) {
    const bool ofVideos = runner.netId == kVideoPersonNet;
    if (!ofVideos && runner.netId != kPhotoPersonNet) return runOtherNet(runner, picture, scores);
    RunImages images(runner.width, runner.height);
    if (ofVideos) {
        images.input(runner.inputName[0], picture, 3);
        images.input(runner.inputName[1], runner.labelMask.data(), 1);
    } else {
        images.input(runner.inputName[0], scaledPlanes(runner, picture));
    }
    const uint32_t status = images.run(&runner.net, runner.outputName, runner.outChannels, scores, runner.threadCount);
    if (status == QVX_OK && ofVideos) labelPerson(runner, scores);
    return status;
}

}  // namespace

uint32_t netRunnerCreate(MHandle memory, int32_t netId, NetLoader loader, NetRunner** out) {
    if (!out || *out || netId < 1 || netId > kLastNetId || !loader) return QVX_BAD_ARGUMENT;
    void* block = MMemAlloc(memory, sizeof(NetRunner));
    if (!block) return QVX_NO_MEMORY;
    NetRunner* runner = new (block) NetRunner;
    const uint32_t status = guarded([&]() -> uint32_t {
        runner->memory = memory;
        runner->netId = netId;
        const NetSize size = netSizeOf(netId);
        runner->width = runner->height = size.side;
        runner->outChannels = size.outChannels;
        const uint32_t loaded = loader(runner);
        if (loaded != QVX_OK) return loaded;
        runner->priorMask = clearedMask(*runner);
        runner->labelMask = clearedMask(*runner);
        runner->regionMask = clearedMask(*runner);
        return QVX_OK;
    });
    if (status == QVX_OK)
        *out = runner;
    else
        netRunnerDestroy(&runner);
    return status;
}

void netRunnerDestroy(NetRunner** inout) {
    if (!inout || !*inout) return;
    NetRunner* runner = *inout;
    const MHandle memory = runner->memory;
    destroyDeviceNet(&runner->net);
    destroyDeviceNet(&runner->secondNet);
    runner->~NetRunner();
    MMemFree(memory, runner);
    *inout = nullptr;
}

int32_t netRunnerRun(NetRunner* runner, const uint8_t* image, int32_t, uint8_t* out, int32_t) {
    if (!runner || !image || !out) return QVX_BAD_ARGUMENT;
    return int32_t(guarded([&]() -> uint32_t {
        const size_t size = size_t(runner->width) * runner->height;
        Planes scores(size * std::max(runner->outChannels, 2));
        const uint32_t status = runNet(*runner, image, scores.data());
        if (status != QVX_OK || maskOfOtherNet(runner->netId, scores.data(), size, out)) return status;
        const float *background = scores.data(), *person = background + size;
        Planes likely(size);
        for (size_t i = 0; i < size; ++i) likely[i] = 1.f / (1.f + mcVecExp(background[i] - person[i]));
        stretch(likely.data(), size, out);
        return QVX_OK;
    }));
}

uint32_t netRunnerRunForScores(NetRunner* runner, const uint8_t* image, float* out) {
    if (!runner || !image || !out) return QVX_BAD_ARGUMENT;
    return guarded([&] { return runNet(*runner, image, out); });
}
