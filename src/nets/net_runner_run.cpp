// A run: the picture becomes the network's input, its two planes of scores a mask.
#include <algorithm>

#include "nets/optional/other_nets.h"
#include "nets/run_images.h"
#include "nn/layers/vector_math.h"
#include "platform/status.h"

static uint32_t runNet(NetRunner& runner, const uint8_t* picture, float* scores) {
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
