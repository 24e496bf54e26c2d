#include "kestrix/optional/rectified_views.h"

#include <cmath>
#include <cstring>

#include "kestrix/map_warp.h"
#include "kestrix/perspective.h"

using namespace perspective;

namespace {

ImageDesc* toNv21(ImageDesc* image) {
    if (image->format != PIXFMT_YUV24 || !image->plane[0]) return image;
    const int width = image->width, height = image->height, pitch = image->pitch[0];
    const std::vector<uint8_t> packed(image->plane[0], image->plane[0] + size_t(pitch) * height);
    uint8_t *luma = image->plane[0], *chroma = luma + size_t(width) * height;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const uint8_t* pixel = &packed[size_t(y) * pitch + 3 * x];
            luma[size_t(y) * width + x] = pixel[0];
            if (y % 2 || x % 2 || x + 1 >= width) continue;
            chroma[size_t(y / 2) * width + x] = pixel[1];
            chroma[size_t(y / 2) * width + x + 1] = pixel[2];
        }
    imgDescNV21FromPlanes(image, luma, width, chroma, width, height, width);
    return image;
}

}  // namespace

void kxRectifyWorkPair(KxDepthContext* ctx, KxColourViews* views) {
    const uint8_t yuvBlack[3] = {0, 0x80, 0x80}, black[3] = {0, 0, 0};
    auto warp = [&](const ImageDesc& src, ImageDesc& dst, const KxMatrix3& H) {
        const int bytes = src.format == PIXFMT_GRAY ? 1 : 3;
        dst.format = src.format;
        dst.pitch[0] = bytes * dst.width;
        kxWarpPerspectiveU8(src.plane[0], src.pitch[0], src.width, src.height, dst.plane[0], dst.pitch[0], dst.width,
                            dst.height, &H, bytes, 0, 0, src.format == PIXFMT_YUV24 ? yuvBlack : black);
    };
    warp(views->main, ctx->mainWorkColour, mat3Inverse(ctx->mainHomography));

    // The second view's row offset comes first: one more step of its homography, which takes out the scale, too.
    KxMatrix3 toAux = KxMatrix3::Identity();
    toAux(1, 2) = -views->auxRowOffset;
    warp(views->aux, views->auxWork, toAux * mat3Inverse(ctx->auxHomography));
}

ImageDesc* kxMainColourToNv21(KxColourViews* views) { return toNv21(&views->main); }
ImageDesc* kxAuxColourToNv21(KxColourViews* views) { return toNv21(&views->aux); }

void kxWarpMapInPlace(KxDepthContext* ctx) {
    const int width = ctx->jobWidth, height = ctx->jobHeight;
    const std::vector<uint8_t> map = ctx->jobMap;
    kxWarpPlane(map.data(), width, width, height, ctx->jobMap.data(), width, width, height, ctx->mainHomography);
}

void kxWarpPerspectiveU8(const uint8_t* src, int32_t srcPitch, int32_t srcW, int32_t srcH, uint8_t* dst,
                         int32_t dstPitch, int32_t dstW, int32_t dstH, const KxMatrix3* H, int32_t mode,
                         int32_t xOffset, int32_t yOffset, const uint8_t* fill) {
    if (srcW < 2 || srcH < 2 || mode < 1) return;
    const int64_t pitch = srcPitch;
    if (mode == 1) return kxWarpPlane(src, srcPitch, srcW, srcH, dst, dstPitch, dstW, dstH, *H, xOffset, yOffset);
    if (mode == 3) {
        walkFixed(dstW, dstH, *H, xOffset, yOffset, [&](int dx, int dy, int u, int v) {
            const int x = u >> 12, y = v >> 12;
            uint8_t* out = dst + int64_t(dy) * dstPitch + 3 * int64_t(dx);
            const bool inside = x >= 0 && x < srcW - 1 && y >= 0 && y < srcH - 1;
            for (int c = 0; c < 3; ++c)
                out[c] = inside ? interpolate(src + y * pitch + 3 * x + c, pitch, 3, u & 4095, v & 4095) : fill[c];
        });
        return;
    }
    walk(dstW, dstH, *H, xOffset, yOffset, [&](int dx, int dy, float X, float Y, float Z) {
        const float x = std::floor(X / Z), y = std::floor(Y / Z);
        uint8_t* out = dst + int64_t(dy) * dstPitch + int64_t(dx) * mode;
        if (!(x >= 0 && x < static_cast<float>(srcW - 1) && y >= 0 && y < static_cast<float>(srcH - 1))) {
            if (fill) std::memcpy(out, fill, mode);
            return;
        }
        const float fx = X / Z - x, fy = Y / Z - y;
        const uint8_t* p = src + static_cast<int64_t>(y) * pitch + static_cast<int64_t>(x) * mode;
        for (int c = 0; c < mode; ++c) {
            const uint8_t *a = p + c, *b = a + pitch;
            const float top = a[0] + fx * (a[mode] - a[0]), bottom = b[0] + fx * (b[mode] - b[0]);
            out[c] = static_cast<uint8_t>(top + fy * (bottom - top));
        }
    });
}
