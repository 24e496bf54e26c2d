#include "nets/net_runner.h"

#include <algorithm>
#include <new>

#include "nets/runner_types.h"
#include "platform/status.h"

namespace {

bool isNetId(int32_t netId) { return netId >= 1 && netId <= kLastNetId; }

Buffer<uint8_t> clearedMask(const NetRunner& runner) {
    Buffer<uint8_t> mask(size_t(runner.width) * runner.height, runner.memory);
    std::fill(mask.begin(), mask.end(), uint8_t(0));
    return mask;
}

}  // namespace

uint32_t netRunnerCreate(MHandle memory, int32_t netId, NetLoader loader, NetRunner** out) {
    if (!out || *out || !isNetId(netId) || !loader) return QVX_BAD_ARGUMENT;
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

uint32_t netRunnerGetNetSize(int32_t netId, int32_t* width, int32_t* height, int32_t* outChannels) {
    if (!isNetId(netId)) return QVX_BAD_ARGUMENT;
    const NetSize size = netSizeOf(netId);
    *width = *height = size.side;
    *outChannels = size.outChannels;
    return QVX_OK;
}

uint32_t netRunnerGetInputSize(int32_t netId, int32_t* width, int32_t* height) {
    int32_t outChannels;
    return netRunnerGetNetSize(netId, width, height, &outChannels);
}

uint32_t netRunnerIdToType(uint32_t netId) { return netSizeOf(int32_t(netId)).type; }

uint32_t netRunnerSetThreadNum(NetRunner* runner, int32_t n) {
    if (!runner || n < 1) return QVX_BAD_ARGUMENT;
    runner->threadCount = n;
    return QVX_OK;
}

uint32_t netRunnerSetRegions(NetRunner* runner, const RegionList* regions) {
    if (!runner || !regions || regions->count > kNetRegions || (regions->count > 0 && !regions->rects))
        return QVX_BAD_ARGUMENT;
    runner->regionCount = regions->count;
    std::copy_n(regions->rects, std::max(regions->count, 0), runner->regions);
    return netRunnerFillRegionMask(runner->regions, runner->width, runner->height, runner->regionCount,
                                   runner->regionMask.data());
}

uint32_t netRunnerFillRegionMask(const FaceRect* rects, int32_t width, int32_t height, int32_t count, uint8_t* mask) {
    std::fill_n(mask, size_t(width) * height, uint8_t(0));
    for (int32_t i = 0; i < count; ++i) {
        const int32_t left = std::max(rects[i].left, 0), right = std::min(rects[i].right, width - 1);
        const int32_t top = std::max(rects[i].top, 0), bottom = std::min(rects[i].bottom, height - 1);
        for (int32_t y = top; y <= bottom && left <= right; ++y)
            std::fill(mask + size_t(y) * width + left, mask + size_t(y) * width + right + 1, uint8_t(255));
    }
    return QVX_OK;
}

uint32_t netRunnerPrepareWorkImage(NetRunner* runner, const uint8_t* data, int32_t pitch) {
    if (!runner || !data || pitch < runner->width) return QVX_BAD_ARGUMENT;
    for (int32_t y = 0; y < runner->height; ++y)
        std::copy_n(data + size_t(y) * size_t(pitch), runner->width, runner->priorMask.data() + y * runner->width);
    return QVX_OK;
}
