// The ways to refine a mask that photographs don't take: by landmarks of the face, and by the bilateral solver.
#pragma once

#include "portrait/mask_pipeline.h"

// refineMask in several ways. mode 0: the network's answer as it is; 1: refined at full size; 2: refineMask; 3: by the
// bilateral solver; 4 to 7: by colour and large pieces. flags, for those: 1 grows the subject by the hint (modes 5 to
// 7), 2 uses the landmarks. Reports what went wrong before, too.
uint32_t pmaskRefine(PortraitMaskContext* context, const ImageDesc* input, uint32_t mode, uint32_t flags,
                     ImageDesc* outMask);

// Brings the mask to the size of the capture, `input` (NV21 or BGR24). flag 1 smooths it at its working size first;
// flag 0 first enlarges it along the capture's edges. mode is that of pmaskRefine.
uint32_t pmaskRefineFine(MHandle memory, ParallelEngine* pool, const ImageDesc* input, const ImageDesc* guide,
                         const ImageDesc* mask, uint32_t scaleShift, uint32_t mode, ImageDesc* out, int flag);

// Writes a mask of 0 and 255 at the working size, 255 the background. useLandmarks: all within the outline that the
// context's first 37 points make belongs to the subject.
uint32_t prepareByLandmarks(const PortraitMaskContext& context, bool useLandmarks, ImageDesc* result);

// Writes the mask of the photograph, 255 the background. scratch has the working size.
uint32_t refineBySolver(const PortraitMaskContext& context, const ImageDesc& input, ImageDesc* scratch,
                        ImageDesc* outMask);

// Smooths src along the edges of the guide into dst, which has the guide's size. eps counts in squares of the full
// range, but for scale 1, where it counts squared levels. Throws tv::ErrorCode.
void pmaskGuidedFilter(const ImageDesc* guide, const ImageDesc* src, ImageDesc* dst, int32_t radius, int32_t scale,
                       double eps);
