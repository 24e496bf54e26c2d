// The way back from the job's geometry.
#include "kestrix/map_warp.h"

#include <algorithm>

#include "kestrix/perspective.h"

using namespace perspective;

void kxWarpPlane(const uint8_t* src, int32_t srcPitch, int32_t srcW, int32_t srcH, uint8_t* dst, int32_t dstPitch,
                 int32_t dstW, int32_t dstH, const KxMatrix3& H, int32_t xOffset, int32_t yOffset) {
    if (srcW < 2 || srcH < 2) return;
    const int64_t pitch = srcPitch;
    const int right = srcW - 2, bottom = srcH - 2, left = std::min(1, right), top = std::min(1, bottom);
    walkFixed(dstW, dstH, H, xOffset, yOffset, [&](int dx, int dy, int u, int v) {
        const int x = std::min(std::max(u >> 12, left), right), y = std::min(std::max(v >> 12, top), bottom);
        dst[int64_t(dy) * dstPitch + dx] = interpolate(src + y * pitch + x, pitch, 1, u & 4095, v & 4095);
    });
}

void kxWarpMapToFrame(KxDepthContext* ctx) {
    const int width = ctx->jobWidth, height = ctx->jobHeight;
    const uint8_t* map = ctx->carriedMap.data();
    ImageDesc& out = ctx->disparityImage;
    if (!ctx->hasOwnShape) {
        kxWarpPlane(map, width, width, height, out.plane[0], out.pitch[0], out.width, out.height, ctx->mainHomography);
        return;
    }
    const int rectW = ctx->rectifiedWidth, rectH = ctx->rectifiedHeight;
    std::vector<uint8_t> rectified(size_t(rectW) * rectH);
    kxWarpPlane(map, width, width, height, rectified.data(), rectW, rectW, rectH, ctx->mainHomography);
    for (size_t i = 0; i < ctx->warpX.size(); ++i) {
        const int u = fixedPoint(kOne * ctx->warpX[i]), v = fixedPoint(kOne * ctx->warpY[i]);
        const int x = std::min(u >> 12, rectW - 2), y = std::min(v >> 12, rectH - 2);
        out.plane[0][i] = interpolate(&rectified[size_t(y) * rectW + x], rectW, 1, u - (x << 12), v - (y << 12));
    }
}
