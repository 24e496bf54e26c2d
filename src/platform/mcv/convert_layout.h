// Where each pixel format keeps its samples.
#pragma once

#include <cstdint>

#include "quorvex_velantra.h"

namespace mcv {

enum class ColorModel : uint8_t { Rgb, Rgb565, Yuv };

// One channel's samples lie `step` bytes apart, the first at `offset` of its row. In 16-bit pixels, offset is the
// channel's lowest bit.
struct ChannelSite {
    uint8_t plane, step, offset;
};

struct PixelLayout {
    uint32_t format;
    ColorModel model;
    ChannelSite channel[3];  // R, G, B or Y, U, V
    // Chroma has half the columns or rows. One sample then serves two pixels, and is made from the even one.
    bool halfColumns, halfRows;
};

constexpr auto Rgb = ColorModel::Rgb;
constexpr auto Rgb565 = ColorModel::Rgb565;
constexpr auto Yuv = ColorModel::Yuv;

constexpr PixelLayout kPixelLayouts[] = {
    {PIXFMT_BGR565, Rgb565, {{0, 2, 0}, {0, 2, 5}, {0, 2, 11}}, false, false},
    {PIXFMT_RGB565, Rgb565, {{0, 2, 11}, {0, 2, 5}, {0, 2, 0}}, false, false},
    {PIXFMT_BGR24, Rgb, {{0, 3, 2}, {0, 3, 1}, {0, 3, 0}}, false, false},
    {PIXFMT_RGB24, Rgb, {{0, 3, 0}, {0, 3, 1}, {0, 3, 2}}, false, false},
    {PIXFMT_BGRA32, Rgb, {{0, 4, 2}, {0, 4, 1}, {0, 4, 0}}, false, false},
    {PIXFMT_ARGB32, Rgb, {{0, 4, 1}, {0, 4, 2}, {0, 4, 3}}, false, false},
    {PIXFMT_RGBA32, Rgb, {{0, 4, 0}, {0, 4, 1}, {0, 4, 2}}, false, false},
    {PIXFMT_YUV24, Yuv, {{0, 3, 0}, {0, 3, 1}, {0, 3, 2}}, false, false},
    {PIXFMT_YUYV, Yuv, {{0, 2, 0}, {0, 4, 1}, {0, 4, 3}}, true, false},
    {PIXFMT_YVYU, Yuv, {{0, 2, 0}, {0, 4, 3}, {0, 4, 1}}, true, false},
    {PIXFMT_UYVY, Yuv, {{0, 2, 1}, {0, 4, 0}, {0, 4, 2}}, true, false},
    {PIXFMT_VYUY, Yuv, {{0, 2, 1}, {0, 4, 2}, {0, 4, 0}}, true, false},
    {PIXFMT_I420, Yuv, {{0, 1, 0}, {1, 1, 0}, {2, 1, 0}}, true, true},
    {PIXFMT_I422V, Yuv, {{0, 1, 0}, {1, 1, 0}, {2, 1, 0}}, false, true},
    {PIXFMT_I422H, Yuv, {{0, 1, 0}, {1, 1, 0}, {2, 1, 0}}, true, false},
    {PIXFMT_I444, Yuv, {{0, 1, 0}, {1, 1, 0}, {2, 1, 0}}, false, false},
    {PIXFMT_YV12, Yuv, {{0, 1, 0}, {2, 1, 0}, {1, 1, 0}}, true, true},
    {PIXFMT_YV24, Yuv, {{0, 1, 0}, {2, 1, 0}, {1, 1, 0}}, false, false},
    {PIXFMT_NV12, Yuv, {{0, 1, 0}, {1, 2, 0}, {1, 2, 1}}, true, true},
    {PIXFMT_NV21, Yuv, {{0, 1, 0}, {1, 2, 1}, {1, 2, 0}}, true, true},
    {PIXFMT_NV16, Yuv, {{0, 1, 0}, {1, 2, 0}, {1, 2, 1}}, true, false},
};

constexpr const PixelLayout& pixelLayout(uint32_t format) {
    int i = 0;
    while (kPixelLayouts[i].format != format) ++i;  // every format that a converter names has one
    return kPixelLayouts[i];
}

}  // namespace mcv
