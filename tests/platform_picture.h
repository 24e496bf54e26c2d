// Images of any pixel format for testing: noise or one value, with guard bytes around every plane.
#pragma once

#include "platform/image_desc.h"
#include "platform_plane.h"

// What the bytes of each plane's groups hold, by letter. The chroma planes are subX and subY times smaller.
struct Pattern {
    uint32_t format;
    const char* name;
    std::vector<std::string> planes;
    int subX = 1, subY = 1;
};

inline const Pattern& patternOf(uint32_t format) {
    static const Pattern patterns[] = {
        {PIXFMT_BGR565, "BGR565", {"lh"}},
        {PIXFMT_RGB565, "RGB565", {"lh"}},
        {PIXFMT_BGR24, "BGR24", {"BGR"}},
        {PIXFMT_RGB24, "RGB24", {"RGB"}},
        {PIXFMT_BGRA32, "BGRA32", {"BGRA"}},
        {PIXFMT_ARGB32, "ARGB32", {"ARGB"}},
        {PIXFMT_RGBA32, "RGBA32", {"RGBA"}},
        {PIXFMT_YUV24, "YUV24", {"YUV"}},
        {PIXFMT_YUYV, "YUYV", {"YUyV"}},  // y: the second pixel's luma
        {PIXFMT_YVYU, "YVYU", {"YVyU"}},
        {PIXFMT_UYVY, "UYVY", {"UYVy"}},
        {PIXFMT_VYUY, "VYUY", {"VYUy"}},
        {PIXFMT_I420, "I420", {"Y", "U", "V"}, 2, 2},
        {PIXFMT_I422V, "I422V", {"Y", "U", "V"}, 1, 2},
        {PIXFMT_I422H, "I422H", {"Y", "U", "V"}, 2, 1},
        {PIXFMT_I444, "I444", {"Y", "U", "V"}},
        {PIXFMT_YV12, "YV12", {"Y", "V", "U"}, 2, 2},
        {PIXFMT_YV24, "YV24", {"Y", "V", "U"}},
        {PIXFMT_NV12, "NV12", {"Y", "UV"}, 2, 2},
        {PIXFMT_NV21, "NV21", {"Y", "VU"}, 2, 2},
        {PIXFMT_NV16, "NV16", {"Y", "UV"}, 2, 1},
        {PIXFMT_NV21_410, "NV21_410", {"Y", "VU"}, 4, 4},
    };
    return *std::find_if(std::begin(patterns), std::end(patterns), [=](auto& p) { return p.format == format; });
}

class Picture {
public:
    static constexpr uint8_t kOld = 77;

    // roundedDown: an odd last column and row have no chroma.
    Picture(uint32_t format, int width, int height, bool noise, bool roundedDown = false) : pattern(patternOf(format)) {
        desc = {format, width, height, {}, {}};
        for (size_t p = 0; p < pattern.planes.size(); ++p) {
            const int x = subX(int(p)), y = subY(int(p)), up = p > 0 && roundedDown ? 0 : 1;
            const int columns = (width + up * (x - 1)) / x, rows = (height + up * (y - 1)) / y;
            const int bytes = int(pattern.planes[p].size());
            planes.push_back(noise ? Plane::noise(columns, rows, bytes, 7 + uint32_t(p))
                                   : Plane(columns, rows, bytes, kOld));
        }
        for (size_t p = 0; p < planes.size(); ++p) {
            desc.plane[p] = planes[p].data();
            desc.pitch[p] = planes[p].pitch;
        }
    }
    Picture(const Picture&) = delete;  // desc points into it

    int subX(int plane) const {
        return plane > 0 ? pattern.subX : pattern.planes[0].find('y') != std::string::npos ? 2 : 1;
    }
    int subY(int plane) const { return plane > 0 ? pattern.subY : 1; }

    // The channel that pixel (x, y) has; the nearest one where its chroma is missing.
    int channel(char letter, int x, int y) const {
        for (size_t p = 0; p < planes.size(); ++p) {
            const bool second = letter == 'Y' && x % 2 && subX(int(p)) == 2;
            const size_t byte = pattern.planes[p].find(second ? 'y' : letter);
            if (byte != std::string::npos) return planes[p].at(x / subX(int(p)), y / subY(int(p)), int(byte));
        }
        ADD_FAILURE() << pattern.name << " has no " << letter;
        return 0;
    }

    const Pattern& pattern;
    std::vector<Plane> planes;
    ImageDesc desc;
};
