// Scaling by fixed factors: 2:1 and 4:1 block means and 2x enlargement, of whole planes and of single rows.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// Half the sides: the mean of each 2 x 2 block, of bytes or of chroma pairs (two channels). Odd sides are rounded down.
void imgHalve(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst);
// A quarter of the sides: the mean of each 4 x 4 block; of chroma pairs that of its middle 2 x 2.
void imgQuarter(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst);
// 2x bilinear enlargement of bytes. Each side of the destination is twice the source's, or one more; the extra row or
// column repeats its neighbour.
void imgDouble(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst);

// ---- Single rows, for callers that go on with a row while it is in the cache ---------------------------
// Widths count source elements for enlargements and destination elements for reductions.

// Mean of 2 x 2: rows a and b hold twice the width. Bytes, and chroma pairs.
void imgHalveRow(const uint8_t* a, const uint8_t* b, int width, uint8_t* out);
void imgHalvePairsRow(const uint8_t* a, const uint8_t* b, int width, uint8_t* out);

// The two rows between source rows a and b when each sample becomes the middle of a 2 x 2 block. Above the first
// and below the last row give that row twice: both results are then the same.
void imgDoubleRows(const uint8_t* a, const uint8_t* b, int width, uint8_t* upper, uint8_t* lower);

// The rows that source row a becomes when each sample lands on every second column and row, with means between them;
// below is the next source row, or a itself at the end. Bytes, and chroma pairs.
void imgDoubleOntoRows(const uint8_t* a, const uint8_t* below, int width, uint8_t* even, uint8_t* odd);
void imgDoublePairsOntoRows(const uint8_t* a, const uint8_t* below, int width, uint8_t* even, uint8_t* odd);
