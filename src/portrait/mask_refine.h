// The two stages that make a clean mask of what a network saw, with edges that follow the photograph.
//
// Masks are gray and inverted here: 255 is the background.
#pragma once

#include <algorithm>

#include "platform/task_pool.h"
#include "portrait/mask_image.h"
#include "tv/mat.h"

// All three images have the working size; the guide is BGR24.
uint32_t pmaskRefineCoarse(MHandle memory, ParallelEngine* pool, const ImageDesc* guide, const ImageDesc* workMask,
                           ImageDesc* out);

// Smooths the mask, and writes it into out at the photograph's size, where 255 is the person.
uint32_t finishMask(MHandle memory, ParallelEngine* pool, ImageDesc* mask, ImageDesc* out);

// ---- Their steps. Those without a status throw. ----

// In place, over `reach` pixels and half of that; the curve shapes what comes out.
void smoothMask(MHandle memory, ParallelEngine* pool, ImageDesc& mask, int32_t reach, const uint8_t curve[256]);

constexpr double kEps = 65.025;  // what counts as flat in a photograph: 0.001 of the full range squared

// A share of the image's shorter side, in pixels.
inline int32_t shareOf(const ImageDesc& image, double share) {
    return int32_t(share * std::min(image.width, image.height) + 0.5);
}

// The tv library's view of an image; an empty matrix for a format that it can't see.
tv::Mat matOf(const ImageDesc& image);

// The median of each size x size window, in place.
void pmaskMedian(ImageDesc* mask, int32_t size);

// Smooths an 8-bit image along its own edges, in place. sigmaS / sigmaR is a whole number up to 255.
uint32_t pmaskDomainTransform(ParallelEngine* pool, ImageDesc* image, uint32_t iterations, float sigmaS, float sigmaR);
