// Bilinear resizing with source positions that are worked out once for a pair of sizes.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// Source positions for one pair of sizes: build once, then resize any number of planes of these sizes.
struct ResizeTables {
    std::vector<int32_t> table;  // empty until built
    uint32_t channels = 0;       // interleaved bytes an element: 1 or 2
};

// How exactly the source positions are worked out. It shows in a few pixels.
enum class ResizePositions { Single, Double };

// A failure leaves no table in t: QVX_BAD_ARGUMENT for a size below 1, QVX_UNSUPPORTED for a source side above 65536,
// QVX_NO_MEMORY.
uint32_t imgBuildResizeTables(int32_t srcWidth, int32_t srcHeight, uint32_t channels, int32_t dstWidth,
                              int32_t dstHeight, ResizeTables* t, ResizePositions positions = ResizePositions::Single);

// Bilinear. The sizes are the two headers', and must be those of the tables. QVX_BAD_ARGUMENT without tables,
// QVX_UNSUPPORTED for more than two channels.
uint32_t imgResizeBilinearBands(ParallelEngine* pool, int32_t threads, const cv::Mat* src, cv::Mat* dst,
                                const ResizeTables* t);
