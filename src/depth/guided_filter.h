// Smooths an image while the edges of another one, the guide, stay sharp in it: in every window the output is a linear
// function of the guide.
//
//     gfCreate(&ctx, GF_FAST);  gfSetGuide(pool, ctx, guide, param, 1);  gfFilter(pool, ctx, mask, mask);
//     gfDestroy(&ctx);
//
// Guides and images are PIXFMT_GRAY or PIXFMT_BGR24. A null pool works on the calling thread. The last bit of a result
// may depend on whether there is a pool, never on how many workers it has.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

enum GuidedFilterMode { GF_FULL = 1, GF_FAST = 2 };  // fast: the windows are measured on reduced images

struct GuidedFilterParam {
    int32_t radius;     // of the window, in pixels of the guide
    float eps;          // in squared levels: contrasts of the guide below its root are smoothed away
    int32_t subsample;  // how much smaller the reduced images are
};

struct GuidedFilterCtx;

// Statuses: QVX_BAD_ARGUMENT, QVX_UNSUPPORTED for another pixel format, QVX_NO_MEMORY.
uint32_t gfCreate(GuidedFilterCtx** out, int32_t mode);
uint32_t gfDestroy(GuidedFilterCtx** ctx);
uint32_t gfDefaultParam(GuidedFilterParam* param);
// srcChannels: of the images that will be filtered. A later guide replaces an earlier one. The pool must outlive the
// guide: filtering works on it too.
uint32_t gfSetGuide(ParallelEngine* pool, GuidedFilterCtx* ctx, const ImageDesc* guide, const GuidedFilterParam* param,
                    int32_t srcChannels);
// dst may be src.
uint32_t gfFilter(ParallelEngine* pool, GuidedFilterCtx* ctx, const ImageDesc* src, ImageDesc* dst);
