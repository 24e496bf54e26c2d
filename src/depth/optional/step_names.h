// Further names for the depth pipeline, with the way the phone was held settled, and for one of its steps.
#pragma once

#include "depth/face_region.h"
#include "depth/pipeline.h"

// A: 0, 90, 180 or 270 degrees, else QVX_BAD_ARGUMENT. B: any angle.
inline uint32_t dispRunPipelineA(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux,
                                 const DisparityRequest* request) {
    if (request && !isRightAngle(request->orientation)) return QVX_BAD_ARGUMENT;
    return dispRunPipeline(engine, main, aux, request);
}
inline constexpr auto dispRunPipelineB = dispRunPipeline;

inline constexpr auto dispPostFaceHelper = dispRepairAroundFace;
