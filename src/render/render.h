// Renders a photograph from its disparity map as a wide-aperture lens would have taken it. What other folders
// call; everything else in this folder is its own.
#pragma once

#include <cstdint>

#include "quorvex_velantra.h"

struct RefocusEngine;
struct BokehRenderer;  // kept in RefocusEngine::renderer from one render to the next call's clean-up

// Renders src into dst (NV21, NV12, BGR24 or RGB24, of equal size) on the engine's poolWide.
//
// A QVX_FULL engine uses its own disparity map and ignores the blob. A QVX_RENDER_ONLY engine reads the blob
// (see still/disparity_blob.h) when it has no map yet.
//
//   QVX_OK            rendered; or a plain copy, when the intensity is 0 or the map has no depth to speak of
//   QVX_BAD_ARGUMENT  null argument or plane, no blob, src and dst differ in size or are below 2 x 2: dst isn't written
//   QVX_NOT_READY     no disparity map yet: dst isn't written
//   others, and QVX_NOT_READY for a blob that doesn't fit its header: dst is a copy of src, if its format allows
uint32_t bokehRender(RefocusEngine* engine, const uint8_t* blob, int32_t blobSize, const ImageDesc* src,
                     const RenderParam* param, ImageDesc* dst);

// How strongly the last render blurred each pixel (after effect mode 6: the subject mask, 255 on the subject),
// into plane 0 of a gray image. QVX_BAD_ARGUMENT for a null argument or an image that isn't twice the renderer's
// working size, which is the size of the last source if that had even sides and was no smaller than its disparity map.
uint32_t bokehAlphaMatte(BokehRenderer* renderer, ImageDesc* out);
