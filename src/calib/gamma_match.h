// Brings the second view's luma to the main view's brightness, in place.
#pragma once

#include <opencv2/core.hpp>

#include "calib/records.h"
#include "platform/task_pool.h"

// Counts and changes only the valid spans of the rows.
void stereoGammaMatchB(const cv::Mat* mainLuma, cv::Mat* auxLuma, const ValidSpan* mainSpans, const ValidSpan* auxSpans,
                       ParallelEngine* pool = nullptr);
// Measures only roi of the second view.
void stereoGammaMatchRoiA(const cv::Mat* mainLuma, cv::Mat* auxLuma, const cv::Rect* roi,
                          ParallelEngine* pool = nullptr);
