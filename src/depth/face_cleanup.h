// Repairs the depth map around a subject whose face is known.
#pragma once

#include <opencv2/core.hpp>

#include "core/boxes.h"
#include "platform/task_pool.h"

// What repairs between the matching and the refinement read and change: disparities, and how much the refinement trusts
// them. Images of one size in working orientation.
struct CleanupImages {
    ParallelEngine* pool = nullptr;
    cv::Mat luma, chroma;  // CV_8UC1; CV_8UC2 at half size, V before U
    cv::Mat mask;          // CV_8UC1, 0 to 255: how likely a pixel belongs to the subject
    cv::Mat texture;       // CV_8UC1, 0 to 31: how much texture the matching had to go by
    cv::Mat rawDisparity;  // CV_8UC1: disparities before the matcher's checks, 0 none
    cv::Mat disparity;     // CV_8UC1, changed: 0 none, small near, 255 far
    cv::Mat confidence;    // CV_32SC1, changed
};

// Checks the disparities around the subject against the faces' and pulls the subject to the depth of its face.
// disparityRange: how many pixels of disparity the 255 steps of the map span. Whoever moved between the exposures of
// the two cameras gets the depth of the others, or, without others, one before what is around her. Changes nothing when
// the faces lie at different depths or only some have one, when whoever moved is far behind the others or before them,
// or when there are more detected subjects than faces. QVX_OK or QVX_NO_MEMORY.
uint32_t dispPostFaces(CleanupImages& images, const BoxList& faces, const BoxList& detectorBoxes,
                       int32_t disparityRange);
