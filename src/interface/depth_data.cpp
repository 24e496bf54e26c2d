// Hands out the map of the last capture: as a container to store, or as an image.
#include "interface/disparity_container.h"
#include "interface/still_context.h"
#include "platform/image_desc.h"
#include "platform/status.h"
#include "still/disparity_blob.h"

namespace {

// Size of the engine's map as a blob that a container can take.
uint32_t packableSize(const StillContext& context, uint32_t* raw) {
    const uint32_t status = bkimEngineDisparitySize(context.engine.get(), raw);
    if (status != QVX_OK) return status;
    return *raw < kSmallestPackedBlob ? QVX_UNSUPPORTED : QVX_OK;
}

}  // namespace

uint32_t QVX_BKIM_GetDisparityDataSize(StillContext* handle, uint32_t* size) {
    if (!handle || !size) return QVX_BAD_ARGUMENT;
    if (handle->maskReady) {
        *size = 0;
        return QVX_OK;
    }
    uint32_t raw;
    const uint32_t status = packableSize(*handle, &raw);
    if (status != QVX_OK) return status;
    handle->rawDisparitySize = raw;
    *size = bkimContainerSize(raw);
    return QVX_OK;
}

uint32_t QVX_BKIM_GetDisparityData(StillContext* handle, uint8_t* data) {
    if (!handle || !data) return QVX_BAD_ARGUMENT;
    if (handle->maskReady) return QVX_OK;
    uint32_t raw;
    const uint32_t status = packableSize(*handle, &raw);
    if (status != QVX_OK) return status;
    // The app's buffer is as large as the size it was last told.
    if (raw > handle->rawDisparitySize) return QVX_BAD_ARGUMENT;
    try {
        Buffer<uint8_t> blob(raw);
        bkimEngineCopyDisparity(handle->engine.get(), blob.data());
        return bkimPackDisparity(blob.data(), raw, data, bkimContainerSize(raw));
    } catch (const std::bad_alloc&) {
        return QVX_FAILED;
    }
}

uint32_t QVX_BKIM_GetGDepthData(StillContext* handle, DepthImage* depth) {
    if (!handle || !depth) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        DisparityBlobView map;
        Buffer<uint8_t> blob;
        if (handle->maskReady) {
            // A copy: the next capture's mask takes the place of this one, and the app may still be storing it.
            const ImageDesc& mask = handle->maskImage;
            blob = Buffer<uint8_t>(handle->maskPixels.size());
            MMemCpy(blob.data(), mask.plane[0], blob.size());
            map.width = mask.width;
            map.height = mask.height;
            map.pitch = mask.pitch[0];
            map.rows = blob.data();
        } else {
            uint32_t size;
            const uint32_t status = bkimEngineDisparitySize(handle->engine.get(), &size);
            if (status != QVX_OK) return status;
            blob = Buffer<uint8_t>(size);
            bkimEngineCopyDisparity(handle->engine.get(), blob.data());
            readDisparityBlob(blob.data(), size, &map);
        }
        const size_t faceBytes = size_t(map.faceCount) * sizeof(DisparityFace);
        Buffer<uint32_t> extra(2 + faceBytes / sizeof(uint32_t));
        extra[0] = kDepthExtraTag;
        extra[1] = map.faceCount;
        MMemCpy(&extra[2], map.faces, faceBytes);

        depth->image = {};  // also the planes that a gray image doesn't have
        imgDescGrayFromPlane(&depth->image, const_cast<uint8_t*>(map.rows), map.pitch, map.height, map.width);
        depth->extra = extra.data();
        depth->extraSize = static_cast<int32_t>(extra.size() * sizeof(uint32_t));
        handle->extraBlock = std::move(extra);
        handle->blobBuffer = std::move(blob);
        return QVX_OK;
    });
}
