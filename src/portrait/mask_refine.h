// The two stages that make a clean mask of what a network saw, with edges that follow the photograph.
//
// Masks are gray and inverted here: 255 is the background.
#pragma once

#include "platform/task_pool.h"
#include "portrait/mask_image.h"
#include "tv/mat.h"

// All three images have the working size; the guide is BGR24.
uint32_t pmaskRefineCoarse(MHandle memory, ParallelEngine* pool, const ImageDesc* guide, const ImageDesc* workMask,
                           ImageDesc* out);

// Brings the mask to the size of the capture, `input` (NV21 or BGR24). flag 1 smooths it at its working size first;
// flag 0 first enlarges it along the capture's edges. mode is that of pmaskRefine.
uint32_t pmaskRefineFine(MHandle memory, ParallelEngine* pool, const ImageDesc* input, const ImageDesc* guide,
                         const ImageDesc* mask, uint32_t scaleShift, uint32_t mode, ImageDesc* out, int flag);
// The same with 255 for the subject in the result.
uint32_t refineFineInverted(MHandle memory, ParallelEngine* pool, const ImageDesc* input, const ImageDesc* guide,
                            const ImageDesc* mask, uint32_t scaleShift, uint32_t mode, ImageDesc* out, int flag);

// The tv library's view of an image; an empty matrix for a format that it can't see.
tv::Mat matOf(const ImageDesc& image);

// The median of each size x size window, in place. Throws tv::ErrorCode.
void pmaskMedian(ImageDesc* mask, int32_t size);

// A photograph in BGR24 at its full size. Throws what it can't do.
class ColourGuide {
public:
    ColourGuide(MHandle memory, const ImageDesc& photo);
    ImageDesc desc;

private:
    Buffer<uint8_t> pixels_;
};

// Smooths an 8-bit image along its own edges, in place. 2 when sigmaS / sigmaR is no whole number up to 255.
uint32_t pmaskDomainTransform(ParallelEngine* pool, ImageDesc* image, uint32_t iterations, float sigmaS, float sigmaR);
