// Results of the rectified geometry back into the main working image.
#pragma once

#include "calib/rectification.h"

// Each result pixel is written as a 2 x 2 block where the back maps point; pixels that nothing reaches become 0.
// Orientation 0, 90, 180 or 270: the quarter turn that the results are in; any other changes nothing. All results have
// one size, the confidence 32-bit elements, the others 8-bit ones. Raw disparities and texture may be null.

// The results are replaced by new images, which hold nothing of use after a failure.
uint32_t caliSplatBackA(const RectificationMaps* maps, cv::Mat* disparity, cv::Mat* confidence, cv::Mat* rawDisparity,
                        cv::Mat* texture, int32_t orientation, ParallelEngine* pool = nullptr);
// Only pixels inside maps->resultRowSpans. The destinations exist and have one size.
uint32_t caliSplatBackB(const RectificationMaps* maps, const cv::Mat* disparity, const cv::Mat* confidence,
                        const cv::Mat* rawDisparity, const cv::Mat* texture, cv::Mat* disparityOut,
                        cv::Mat* confidenceOut, cv::Mat* rawDisparityOut, cv::Mat* textureOut, int32_t orientation,
                        ParallelEngine* pool = nullptr);
