// Memory that the depth worker keeps from job to job: fresh pages would cost as much as some of its stages.
#pragma once

#include "kestrix/depth_context.h"
#include "platform/memory.h"

struct KxWorkerScratch {
    explicit KxWorkerScratch(size_t size) : block(size), manager(MMemMgrCreate(block.data(), size)) {}
    KxWorkerScratch(const KxWorkerScratch&) = delete;
    ~KxWorkerScratch() { MMemMgrDestroy(manager); }
    const Buffer<uint8_t> block;
    const MHandle manager;  // hands out pieces of the block, and heap memory when that is full
};

inline MHandle kxWorkMemory(const KxDepthContext& ctx) {
    return ctx.workerScratch ? ctx.workerScratch->manager : nullptr;
}
