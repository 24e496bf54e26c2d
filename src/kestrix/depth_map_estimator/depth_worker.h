// The depth job: turns one rectified pair of views into the job map. Either by matching them, or, when all faces are
// small, by asking a network where the person is.
#pragma once

#include <cstdint>

struct KxDepthContext;

// Matches the job's views and gives the disparity of the nearest thing, times kxNearSign. Throws std::bad_alloc.
int32_t kxFindNearest(KxDepthContext* ctx);

// Runs the job. Its last write is ctx->jobFinished = 1, also when it fails: the job map is then as it was.
void kxDepthWorker(KxDepthContext* ctx);
