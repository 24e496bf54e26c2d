// Block means and colour conversions of the depth job.
#include "kestrix/depth_map_estimator/image_process.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstring>
#include <vector>

#include "platform/numeric.h"
#include "platform/status.h"

namespace {

struct Sample {
    int column, row;
};

// The mean of four pixels of each block.
template <int kChannels>
void meanOfFour(const uint8_t* src, uint8_t* __restrict dst, int width, int height, int b, size_t pitch,
                const Sample (&samples)[4]) {
    for (int y = 0; y < height; ++y, dst += size_t(width) * kChannels) {
        const uint8_t* from[4];
        for (int i = 0; i < 4; ++i)
            from[i] = src + (size_t(y) * b + samples[i].row) * pitch + samples[i].column * kChannels;
        const uint8_t *p = from[0], *q = from[1], *r = from[2], *s = from[3];
        const size_t step = size_t(b) * kChannels;
        for (size_t x = 0, at = 0; x < size_t(width); ++x, at += step)
            for (int c = 0; c < kChannels; ++c)
                dst[x * kChannels + c] = uint8_t((p[at + c] + q[at + c] + r[at + c] + s[at + c]) >> 2);
    }
}

void meanOfMany(const uint8_t* src, uint8_t* dst, int width, int height, int b, int channels, size_t pitch) {
    const int step = b / 3, side = (b + step - 1) / step;
    const uint32_t scale = 4096 / (side * side);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int c = 0; c < channels; ++c) {
                uint32_t sum = 0;
                for (int j = 0; j < side; ++j)
                    for (int i = 0; i < side; ++i)
                        sum += src[(size_t(y) * b + j * step) * pitch + (size_t(x) * b + i * step) * channels + c];
                *dst++ = uint8_t(sum * scale >> 12);
            }
}

// How the three bytes of a pixel lie.
struct Order {
    int blue, green, red;
};
bool orderOf(uint32_t format, Order* order) {
    *order = format == PIXFMT_BGR24 ? Order{0, 1, 2} : Order{2, 1, 0};
    return format == PIXFMT_BGR24 || format == PIXFMT_RGB24;
}

}  // namespace

void DownScale_Area(MHandle memory, const uint8_t* pSrcImg, uint8_t* pDstImg, int32_t srcWidth, int32_t srcHeight,
                    int32_t b, int32_t channels) {
    assert(pSrcImg&&pDstImg);
    if (b < 1) return;
    const size_t pitch = size_t(srcWidth) * channels;
    const int width = srcWidth / b, height = srcHeight / b;
    constexpr Sample kSamples[3][4] = {
        {{0, 0}, {1, 0}, {0, 1}, {1, 1}}, {{0, 0}, {2, 0}, {0, 2}, {2, 2}}, {{1, 1}, {3, 1}, {0, 2}, {2, 2}}};
    if (b == 1)
        std::memcpy(pDstImg, pSrcImg, pitch * srcHeight);
    else if (b <= 4 && channels == 1)
        meanOfFour<1>(pSrcImg, pDstImg, width, height, b, pitch, kSamples[b - 2]);
    else if (b <= 4 && channels == 3)
        meanOfFour<3>(pSrcImg, pDstImg, width, height, b, pitch, kSamples[b - 2]);
    else if (b <= 4)
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width * channels; ++x) {
                uint32_t sum = 0;
                for (const Sample& s : kSamples[b - 2])
                    sum += pSrcImg[(size_t(y) * b + s.row) * pitch + (x / channels * b + s.column) * channels +
                                   x % channels];
                *pDstImg++ = uint8_t(sum >> 2);
            }
    else
        meanOfMany(pSrcImg, pDstImg, width, height, b, channels, pitch);
}

void kxConvertWorkImage(MHandle memory, const ImageDesc* src, ImageDesc* dst, int32_t b) {
    const int width = src->width, height = src->height;
    guarded([&] {
        switch (src->format) {
            case PIXFMT_BGR24:
            case PIXFMT_RGB24:
            case PIXFMT_YUV24:
                dst->format = src->format;
                dst->pitch[0] = dst->width * 3;
                DownScale_Area(memory, src->plane[0], dst->plane[0], width, height, b, 3);
                break;
            case PIXFMT_GRAY: {
                dst->format = PIXFMT_RGB24;
                dst->pitch[0] = dst->width * 3;
                const Buffer<uint8_t> gray(size_t(dst->width) * dst->height, memory);
                DownScale_Area(memory, src->plane[0], gray.data(), width, height, b, 1);
                for (size_t i = 0; i < gray.size(); ++i) std::memset(dst->plane[0] + 3 * i, gray[i], 3);
                break;
            }
            case PIXFMT_NV12:
            case PIXFMT_NV21: {
                dst->format = PIXFMT_BGR24;
                dst->pitch[0] = dst->width * 3;
                const Buffer<uint8_t> bgr(size_t(width) * height * 3, memory);
                kxNvToBgr24(src->plane[0], bgr.data(), width, height);
                DownScale_Area(memory, bgr.data(), dst->plane[0], width, height, b, 3);
                break;
            }
        }
        return QVX_OK;
    });
}

void kxNvToBgr24(const uint8_t* nv, uint8_t* bgr, int32_t width, int32_t height) {
    auto toByte = [](float v) { return clampToByte(int(v)); };
    for (int y = 0; y < height; ++y) {
        const uint8_t* luma = nv + size_t(y) * width;
        const uint8_t* chroma = nv + size_t(width) * (height + y / 2);
        for (int x = 0; x < width; ++x, bgr += 3) {
            const float level = (std::max<int>(luma[x], 16) - 16) * 1.164f;
            const float v = float(chroma[x & ~1] - 128), u = float(chroma[x | 1] - 128);
            bgr[0] = toByte(level + 2.018f * u);
            bgr[1] = toByte((level - 0.813f * v) - 0.391f * u);
            bgr[2] = toByte(1.596f * v + level);
        }
    }
}

void kxBgrToLuv(const ImageDesc* src, float* out) {
    for (int y = 0; y < src->height; ++y) {
        const uint8_t* p = src->plane[0] + ptrdiff_t(y) * src->pitch[0];
        for (int x = 0; x < src->width; ++x, p += 3, out += 3) {
            const float b = p[0], g = p[1], r = p[2];
            const float X = 0.4125f * r + 0.3576f * g + 0.1804f * b;
            const float Y = 0.2125f * r + 0.7154f * g + 0.0721f * b;
            const float Z = 0.0193f * r + 0.1192f * g + 0.9502f * b;
            const float t = Y / 255.f, d = X + 15 * Y + 3 * Z;
            const float L = t > 0.008856f ? 116 * float(std::pow(double(t), 0.3333333432674408)) - 16 : 903.3f * t;
            out[0] = L;
            out[1] = d != 0 ? 13 * L * (4 * X / d - 0.19784978f) : 0.f;
            out[2] = d != 0 ? 13 * L * (9 * Y / d - 0.46834508f) : 0.f;
        }
    }
}

const ImageDesc* kxImageToGray(const ImageDesc* src, uint8_t* out) {
    Order order;
    const bool colour = orderOf(src->format, &order);
    const bool luma = isSemiPlanar420(src->format) || src->format == PIXFMT_GRAY;
    if (!colour && !luma && src->format != PIXFMT_YUV24) return src;
    for (int y = 0; y < src->height; ++y, out += src->width) {
        const uint8_t* p = src->plane[0] + ptrdiff_t(y) * src->pitch[0];
        if (luma)
            std::memcpy(out, p, src->width);
        else
            for (int x = 0; x < src->width; ++x, p += 3)
                out[x] = colour ? uint8_t((119538 * p[order.blue] + 615514 * p[order.green] + 313524 * p[order.red] +
                                           0x80000) >> 20)
                                : p[0];
    }
    return src;
}

const ImageDesc* kxImageToYCrCbPlanes(const ImageDesc* src, uint8_t* luma, uint8_t* cr, uint8_t* cb) {
    if (src->format == PIXFMT_GRAY) return kxImageToGray(src, luma);
    Order order;
    const bool colour = orderOf(src->format, &order);
    if (!colour && src->format != PIXFMT_YUV24) return src;
    for (int y = 0; y < src->height; ++y) {
        const uint8_t* p = src->plane[0] + ptrdiff_t(y) * src->pitch[0];
        for (int x = 0; x < src->width; ++x, p += 3, ++luma, ++cr, ++cb) {
            if (!colour) {
                *luma = p[0], *cb = p[1], *cr = p[2];
                continue;
            }
            const int b = p[order.blue], r = p[order.red];
            const int level = (1868 * b + 9617 * p[order.green] + 4899 * r + 8192) >> 14;
            *luma = uint8_t(level);
            *cr = clampToByte(128 + (((r - level) * 11682 + 8192) >> 14));
            *cb = clampToByte(128 + (((b - level) * 9241 + 8192) >> 14));
        }
    }
    return src;
}
