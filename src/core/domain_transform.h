// Edge-preserving smoothing by domain transform: along each line, then down each column, a pixel becomes the mean
// of the pixels within a radius of it, where a step of d levels between neighbours counts as 1 + k * d pixels
// (k = sigmaS / sigmaR). Windows so stop at edges.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/task_pool.h"

// Filters an 8-bit image in place, guided by itself. 2 when sigmaS / sigmaR is no whole number, 4 when memory runs
// out; the image is unchanged then.
uint32_t dtfFilter(ParallelEngine* pool, cv::Mat* image, uint32_t iterations, float sigmaS, float sigmaR);

// Filters a one-channel image of any type in place, in single precision, guided by another of its size. Throws
// std::bad_alloc or cv::Exception when memory runs out.
void dtfFilterMat(const cv::Mat& guide, cv::Mat* image, uint32_t iterations, float sigmaS, float sigmaR);
