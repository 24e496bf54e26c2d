// The render calls, and the matte of the last render.
#include <algorithm>
#include <climits>

#include "interface/disparity_container.h"
#include "interface/still_context.h"
#include "platform/image_desc.h"
#include "platform/status.h"
#include "portrait/backdrop.h"
#include "portrait/mask_resize.h"
#include "render/render.h"
#include "still/disparity_blob.h"

namespace {

void beginRender(StillContext& context, const ImageDesc& source) {
    context.sourceWidth = source.width;
    context.sourceHeight = source.height;
    context.engine->renderer.reset();  // of the last render nothing may be asked for any more
}

// A blob of size 0 stands for data that can't be used: the renderer refuses it with a copy of the source. An
// engine that has a map of its own doesn't look at the blob.
uint32_t render(StillContext& context, const uint8_t* blob, uint32_t size, const ImageDesc* source,
                const RenderParam* param, ImageDesc* result) {
    return bokehRender(context.engine.get(), blob, size <= INT_MAX ? static_cast<int32_t>(size) : 0, source, param,
                       result);
}

bool readsCallersData(const StillContext& context) { return context.engine->mode == QVX_RENDER_ONLY; }

// Everything about a depth image that can be checked without reading it.
bool plausible(const DepthImage& depth) {
    const ImageDesc& image = depth.image;
    return image.format == PIXFMT_GRAY && image.plane[0] && image.width >= 1 && image.height >= 1 &&
           image.pitch[0] >= 1 && depth.extra && depth.extraSize >= 8 &&
           int64_t(image.height) * image.pitch[0] + depth.extraSize + 8 <= INT_MAX;
}

// Lights the subject of the mask. A failure after the checks leaves a copy of the source.
uint32_t lightPortrait(StillContext& context, const ImageDesc& mask, const ImageDesc& source, const ImageDesc* result) {
    if (!result || !hasPlanes(mask) || !hasPlanes(source) || !hasPlanes(*result)) return QVX_BAD_ARGUMENT;
    if (!isSemiPlanar420(source.format)) return QVX_UNSUPPORTED;
    if (std::min(source.width, source.height) < 2 || result->format != source.format || result->width < source.width ||
        result->height < source.height)
        return QVX_BAD_ARGUMENT;
    const uint32_t status = context.lightsPortraits ? putOnBlack(context.engine->poolWide.get(), source, mask, *result)
                                                    : uint32_t(QVX_FAILED);
    ImageDesc written = *result;
    written.width = source.width;
    written.height = source.height;
    if (status == QVX_OK)
        imgCompleteChromaRows(written);
    else
        imgCopyByFormat(&written, &source);
    return status;
}

// At the size of `to`: portraits may be rendered smaller than they were captured.
uint32_t copyMask(const ImageDesc& mask, ImageDesc* to) {
    const bool fits = mask.width == to->width && mask.height == to->height;
    return fits ? imgCopyByFormat(to, &mask) : scaleGray(nullptr, &mask, to);
}

uint32_t bkimEngineGetAlphaMatte(RefocusEngine* engine, ImageDesc* out) {
    return engine->renderer ? bokehAlphaMatte(engine->renderer.get(), out) : uint32_t(QVX_BAD_ARGUMENT);
}

}  // namespace

uint32_t QVX_BKIM_Process(StillContext* handle, const uint8_t* data, uint32_t size, const ImageDesc* source,
                          const RenderParam* param, ImageDesc* result) {
    if (!handle || !data || !source || !param) return QVX_BAD_ARGUMENT;
    if (!handle->ready()) return QVX_NOT_READY;
    return guarded([&] {
        beginRender(*handle, *source);
        if (handle->maskReady && !readsCallersData(*handle))
            return lightPortrait(*handle, handle->maskImage, *source, result);
        if (!readsCallersData(*handle) || !bkimIsContainer(data, size))
            return render(*handle, data, size, source, param, result);
        uint32_t raw = bkimContainerRawSize(data, size);
        Buffer<uint8_t> blob(raw);
        if (bkimUnpackDisparity(data, size, blob.data(), raw) != QVX_OK) raw = 0;
        return render(*handle, blob.data(), raw, source, param, result);
    });
}

uint32_t QVX_BKIM_GProcess(StillContext* handle, const DepthImage* depth, const ImageDesc* source,
                           const RenderParam* param, ImageDesc* result) {
    if (!handle || !depth || !source || !param || !plausible(*depth)) return QVX_BAD_ARGUMENT;
    if (!handle->ready()) return QVX_NOT_READY;
    return guarded([&]() -> uint32_t {
        beginRender(*handle, *source);
        if (handle->maskReady) return lightPortrait(*handle, depth->image, *source, result);
        if (wordAt(depth->extra) != kDepthExtraTag) return QVX_BAD_ARGUMENT;
        if (!readsCallersData(*handle)) return render(*handle, nullptr, 0, source, param, result);

        DisparityBlobView map;
        map.width = depth->image.width;
        map.height = depth->image.height;
        map.pitch = depth->image.pitch[0];
        map.rows = depth->image.plane[0];
        map.faceCount = wordAt(depth->extra + 1);
        map.faces = reinterpret_cast<const uint8_t*>(depth->extra + 2);
        const bool fits =
            map.pitch >= map.width && uint64_t(map.faceCount) * sizeof(DisparityFace) + 8 == uint64_t(depth->extraSize);
        Buffer<uint8_t> blob(fits ? disparityBlobSize(map) : 0);
        if (fits) writeDisparityBlob(map, blob.data());
        return render(*handle, blob.data(), static_cast<uint32_t>(blob.size()), source, param, result);
    });
}

uint32_t QVX_BKIM_GetAlphaMatte(StillContext* handle, ImageDesc* matte) {
    if (!handle || !matte) return QVX_BAD_ARGUMENT;
    const int32_t width = handle->sourceWidth, height = handle->sourceHeight;
    const bool fill = matte->width == width && matte->height == height && matte->format == PIXFMT_GRAY &&
                      matte->pitch[0] == width && matte->plane[0];
    const ImageDesc& mask = handle->maskImage;
    RefocusEngine* engine = handle->engine.get();
    return guarded([&]() -> uint32_t {
        const auto write = [&](ImageDesc* to) {
            return handle->maskReady ? copyMask(mask, to) : bkimEngineGetAlphaMatte(engine, to);
        };
        if (fill) return write(matte);
        if (!handle->maskReady && !engine->renderer) return QVX_BAD_ARGUMENT;
        // The same memory as long as the size stays: apps come back with the image they were given.
        const int32_t w = handle->maskReady ? mask.width : width, h = handle->maskReady ? mask.height : height;
        ImageDesc& own = handle->matteImage;
        if (own.width != w || own.height != h) {
            Buffer<uint8_t> pixels(size_t(w) * size_t(h));
            handle->mattePixels = std::move(pixels);
            own = {};
            imgDescGrayFromPlane(&own, handle->mattePixels.data(), w, h, w);
        }
        const uint32_t status = write(&own);
        if (status == QVX_OK) *matte = own;
        return status;
    });
}
