// Block means and colour conversions of the depth job.
#include "kestrix/depth_map_estimator/image_process.h"

#include <algorithm>
#include <cassert>
#include <cstring>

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

}  // namespace

void DownScale_Area(MHandle memory, const uint8_t* pSrcImg, uint8_t* pDstImg, int32_t srcWidth, int32_t srcHeight,
                    int32_t b, int32_t channels) {
    assert(pSrcImg && pDstImg);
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

void kxEnlargeBlocks(const uint8_t* blocks, int32_t gridWidth, int32_t gridHeight, int32_t blockWidth,
                     int32_t blockHeight, uint8_t* map, int32_t width, int32_t height) {
    for (int y = 0; y < height; ++y, map += width) {
        if (y % blockHeight != 0 || y / blockHeight >= gridHeight) {
            std::memcpy(map, map - width, width);
            continue;
        }
        const uint8_t* row = blocks + size_t(y / blockHeight) * gridWidth;
        if (blockWidth == 2)
            for (int x = 0; x < gridWidth; ++x) map[2 * x] = map[2 * x + 1] = row[x];
        else
            for (int x = 0; x < gridWidth * blockWidth; ++x) map[x] = row[x / blockWidth];
        for (int x = gridWidth * blockWidth; x < width; ++x) map[x] = row[gridWidth - 1];
    }
}
