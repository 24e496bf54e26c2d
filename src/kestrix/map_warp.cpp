// Perspective warps of the disparity map and of colour images.
#include "kestrix/map_warp.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <type_traits>

namespace {

// Walks the destination's rows; pixel(x, X, Y, Z) gets running sums of the homogeneous position.
template <class Pixel>
void walk(int dstW, int dstH, const KxMatrix3& H, int xOffset, int yOffset, Pixel&& pixel) {
    float h[9];
    for (int i = 0; i < 9; ++i) h[i] = static_cast<float>(H.data()[i]);
    for (int y = 0; y < dstH; ++y) {
        const float fx = static_cast<float>(-xOffset), fy = static_cast<float>(y - yOffset);
        float X = h[2] + fx * h[0] + h[1] * fy;
        float Y = h[5] + fx * h[3] + h[4] * fy;
        float Z = h[8] + fx * h[6] + h[7] * fy;
        for (int x = 0; x < dstW; ++x, X += h[0], Y += h[3], Z += h[6]) pixel(x, y, X, Y, Z);
    }
}

constexpr float kOne = 4096;  // fixed point: 12 fractional bits

// Truncates; what lies far outside any image stays there.
inline int fixedPoint(float v) {
    v = v > -1e9f ? v : -1e9f;
    return static_cast<int>(v < 1e9f ? v : 1e9f);
}

// Channel c of a pixel of n interleaved ones, between four pixels.
inline uint8_t interpolate(const uint8_t* p, int64_t pitch, int n, int fx, int fy) {
    const uint8_t* q = p + pitch;
    const int top = 4096 * p[0] + fx * (p[n] - p[0]), bottom = 4096 * q[0] + fx * (q[n] - q[0]);
    return static_cast<uint8_t>((top + static_cast<int>(int64_t(bottom - top) * fy >> 12)) >> 12);
}

}  // namespace

void kxWarpPerspectiveU8(const uint8_t* src, int32_t srcPitch, int32_t srcW, int32_t srcH, uint8_t* dst,
                         int32_t dstPitch, int32_t dstW, int32_t dstH, const KxMatrix3* H, int32_t mode,
                         int32_t xOffset, int32_t yOffset, const uint8_t* fill) {
    if (srcW < 2 || srcH < 2 || mode < 1) return;
    const int64_t pitch = srcPitch;
    if (mode != 1 && mode != 3) {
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
        return;
    }

    auto fixed = [&](auto affine) {
        // One division a row where the depth doesn't change along it.
        float k = 0;
        auto position = [&](int dx, float X, float Y, float Z, int& u, int& v) {
            if (!affine || dx == 0) k = static_cast<float>(fixedPoint(kOne / Z));
            u = fixedPoint(k * X);
            v = fixedPoint(k * Y);
        };
        if (mode == 1) {
            const int right = srcW - 2, bottom = srcH - 2, left = std::min(1, right), top = std::min(1, bottom);
            walk(dstW, dstH, *H, xOffset, yOffset, [&](int dx, int dy, float X, float Y, float Z) {
                int u, v;
                position(dx, X, Y, Z, u, v);
                const int x = std::min(std::max(u >> 12, left), right), y = std::min(std::max(v >> 12, top), bottom);
                dst[int64_t(dy) * dstPitch + dx] = interpolate(src + y * pitch + x, pitch, 1, u & 4095, v & 4095);
            });
            return;
        }
        walk(dstW, dstH, *H, xOffset, yOffset, [&](int dx, int dy, float X, float Y, float Z) {
            int u, v;
            position(dx, X, Y, Z, u, v);
            const int x = u >> 12, y = v >> 12;
            uint8_t* out = dst + int64_t(dy) * dstPitch + 3 * int64_t(dx);
            const bool inside = x >= 0 && x < srcW - 1 && y >= 0 && y < srcH - 1;
            for (int c = 0; c < 3; ++c)
                out[c] = inside ? interpolate(src + y * pitch + 3 * x + c, pitch, 3, u & 4095, v & 4095) : fill[c];
        });
    };
    if (std::abs(static_cast<float>((*H)(2, 0))) < 1e-7f)
        fixed(std::true_type());
    else
        fixed(std::false_type());
}

void kxDepthPostProcess(KxDepthContext* ctx) {
    const int width = ctx->jobWidth, height = ctx->jobHeight;
    const uint8_t* map = ctx->carriedMap.data();
    ImageDesc& out = ctx->disparityImage;
    if (!ctx->rescaleFlag) {
        kxWarpPerspectiveU8(map, width, width, height, out.plane[0], out.pitch[0], out.width, out.height,
                            &ctx->mainHomography, 1, 0, 0, nullptr);
        return;
    }
    const int rectW = ctx->rectifiedWidth, rectH = ctx->rectifiedHeight;
    std::vector<uint8_t> rectified(size_t(rectW) * rectH);
    kxWarpPerspectiveU8(map, width, width, height, rectified.data(), rectW, rectW, rectH, &ctx->mainHomography, 1, 0, 0,
                        nullptr);
    for (size_t i = 0; i < ctx->warpX.size(); ++i) {
        const int u = fixedPoint(kOne * ctx->warpX[i]), v = fixedPoint(kOne * ctx->warpY[i]);
        const int x = std::min(u >> 12, rectW - 2), y = std::min(v >> 12, rectH - 2);
        out.plane[0][i] = interpolate(&rectified[size_t(y) * rectW + x], rectW, 1, u - (x << 12), v - (y << 12));
    }
}

void kxDepthPrepareStrides(KxDepthContext* ctx) {
    auto prepare = [](ImageDesc& image, uint32_t format) {
        image.format = format;
        image.pitch[0] = (format == PIXFMT_GRAY ? 1 : 3) * image.width;
    };
    prepare(ctx->mainWorkColour, ctx->rectifiedMainColour.format);
    prepare(ctx->auxWorkImage, ctx->rectifiedAuxColour.format);
}

void kxRectifyWorkPair(KxDepthContext* ctx) {
    kxDepthPrepareStrides(ctx);
    const uint8_t yuvBlack[3] = {0, 0x80, 0x80}, black[3] = {0, 0, 0};
    const uint8_t* fill = ctx->rectifiedMainColour.format == PIXFMT_YUV24 ? yuvBlack : black;
    auto warp = [&](const ImageDesc& src, const ImageDesc& dst, const KxMatrix3& H) {
        kxWarpPerspectiveU8(src.plane[0], src.pitch[0], src.width, src.height, dst.plane[0], dst.pitch[0], dst.width,
                            dst.height, &H, ctx->colourInput ? 3 : 1, 0, 0, fill);
    };
    warp(ctx->rectifiedMainColour, ctx->mainWorkColour, ctx->inverseMainHomography);

    // The second view's scale and row offset come first: one more step of its homography.
    KxMatrix3 toAux = KxMatrix3::Identity();
    toAux(0, 0) = 1 / ctx->auxScaleX;
    toAux(1, 1) = 1 / ctx->auxScaleY;
    toAux(1, 2) = -ctx->auxRowOffset / ctx->auxScaleY;
    warp(ctx->rectifiedAuxColour, ctx->auxWorkImage, toAux * ctx->inverseAuxHomography);
}

void kxWarpMapInPlace(KxDepthContext* ctx) {
    const int width = ctx->jobWidth, height = ctx->jobHeight;
    const std::vector<uint8_t> map = ctx->jobMap;
    kxWarpPerspectiveU8(map.data(), width, width, height, ctx->jobMap.data(), width, width, height,
                        &ctx->mainHomography, 1, 0, 0, nullptr);
}
