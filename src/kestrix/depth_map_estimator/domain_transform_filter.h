// Domain-transform smoothing of a map, guided by itself (see core/domain_transform.h).
#pragma once

#include <cstdint>

#include "platform/memory.h"
#include "platform/task_pool.h"

// In place, rows without padding. sigmaS / sigmaR, truncated, is what a step of one level counts in pixels; at most
// 128. Runs on the calling thread. Always 0; without memory the map stays as it is.
int32_t kxDomainTransformFilter(MHandle memory, uint8_t* map, int32_t width, int32_t height, int32_t iterations,
                                ParallelEngine* pool, float sigmaS, float sigmaR);

// How far a window reaches in iteration k, which counts down to 0.
int32_t kxDomainTransformRadius(int32_t k, int32_t iterations, float sigmaS);
