/*
 * Swaps the images of a prepared renderer: both sizes are checked before anything changes, then
 * each image is replaced independently if its format is semi-planar.
 */
#include "render/optional/update_io.h"

#include "platform/rotate.h"

uint32_t bokehUpdateIO(BokehRenderer* r, const ImageDesc* src, ImageDesc* dst) {
    for (const ImageDesc* image : {src, static_cast<const ImageDesc*>(dst)})
        if (image->width != r->src.width || image->height != r->src.height) return QVX_BAD_ARGUMENT;
    if (isSemiPlanar420(src->format)) {
        // Needs the old format, so it must precede the replacement of r->src.
        if (src->format != r->src.format) imgSwapChromaBands(r->pool, 8, &r->workVU);
        r->src = *src;
        r->ownSrc.reset();
    }
    if (isSemiPlanar420(dst->format)) {
        r->dst = *dst;
        r->ownDst.reset();
    }
    return QVX_OK;
}
