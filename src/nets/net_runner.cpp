#include "nets/net_runner.h"

#include <algorithm>
#include <new>

#include "nets/optional/runner_types.h"
#include "platform/status.h"

namespace {

Buffer<uint8_t> clearedMask(const NetRunner& runner) {
    Buffer<uint8_t> mask(size_t(runner.width) * runner.height, runner.memory);
    std::fill(mask.begin(), mask.end(), uint8_t(0));
    return mask;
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
