// Largest and smallest values of windows, which are cut at the borders.
#pragma once

#include <opencv2/core.hpp>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// Squares by their side, and a disc of radius 4.
enum class Window { Square3 = 1, Square5, Square7, Disc4 };
// How far a window reaches from its middle.
constexpr int reachOf(Window window) { return static_cast<int>(window); }

void maxFilter(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, Window window);
void minFilter(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, Window window);
