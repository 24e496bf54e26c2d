// The ways to refine a mask that photographs don't take: by landmarks of the face, and by the bilateral solver.
#pragma once

#include "portrait/mask_pipeline.h"

// Writes a mask of 0 and 255 at the working size, 255 the background. useLandmarks: all within the outline that the
// context's first 37 points make belongs to the subject; 2 when there are fewer points.
uint32_t prepareByLandmarks(const PortraitMaskContext& context, bool useLandmarks, ImageDesc* result);

// Writes the mask of the photograph, 255 the background. scratch has the working size.
uint32_t refineBySolver(const PortraitMaskContext& context, const ImageDesc& input, ImageDesc* scratch,
                        ImageDesc* outMask);

// Smooths src along the edges of the guide into dst, which has the guide's size. eps counts in squares of the full
// range, but for scale 1, where it counts squared levels. Throws tv::ErrorCode.
void pmaskGuidedFilter(const ImageDesc* guide, const ImageDesc* src, ImageDesc* dst, int32_t radius, int32_t scale,
                       double eps);
