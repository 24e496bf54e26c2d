// Results of the rectified geometry back into the main working image.
#pragma once

#include "calib/rectification.h"
#include "platform/image_desc.h"

// Each result pixel is written as a 2 x 2 block where the back maps point; pixels that nothing reaches become 0.
// Orientation 0, 90, 180 or 270: the quarter turn that the results are in; any other changes nothing. 8A, 8B and 8C
// have 8-bit elements, 32 has 32-bit ones; all of one size. 8B and 8C may be null.

// In place.
uint32_t caliSplatBackA(const RectificationMaps* maps, cv::Mat* result8A, cv::Mat* result32, cv::Mat* result8B,
                        cv::Mat* result8C, int32_t orientation, ParallelEngine* pool = nullptr);
// Only pixels inside maps->resultRowSpans. The destinations exist and have one size.
uint32_t caliSplatBackB(const RectificationMaps* maps, const cv::Mat* src8A, const cv::Mat* src32, const cv::Mat* src8B,
                        const cv::Mat* src8C, cv::Mat* dst8A, cv::Mat* dst32, cv::Mat* dst8B, cv::Mat* dst8C,
                        int32_t orientation, ParallelEngine* pool = nullptr);
