// The road from a captured pair to the engine's depth map.
#pragma once

#include "depth/depth.h"

// Finds the subject of a capture with faces while the views are matched.
class SubjectMaskFinder {
public:
    virtual ~SubjectMaskFinder() = default;
    // angle: the clockwise turn into working orientation, in which the engine's faces are already. Its detected
    // subjects still lie in the picture as it came; they are turned before finish(). False: this capture gets no mask.
    virtual bool start(const ImageDesc& main, int32_t angle) = 0;
    // Waits for the search that start() began; called once for each. mask has the working size and orientation: 0 to
    // 255, how likely a pixel belongs to the subject. Null when the call has failed meanwhile. False without a mask.
    virtual bool finish(cv::Mat* mask) = 0;
};

// Both pipelines. finder may be null. A capture whose subject was not found is treated as one without faces; the
// engine keeps the face list all the same.
uint32_t dispRunPipeline(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux,
                         const DisparityRequest* request, bool anyAngle, SubjectMaskFinder* finder);
