// OpenCV's parallel loop on the library's own workers.
#pragma once

#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// Runs body over the range in at most 16 stripes (nstripes <= 0: as many as that allows).
void parallelEngineFor(ParallelEngine* pool, const cv::Range& range, const cv::ParallelLoopBody& body, double nstripes);
