// One walk over the destination for all formats; where their samples lie is data.
#include "kestrix/optional/resample.h"

#include <algorithm>

#include "platform/numeric.h"
#include "platform/yuv_pixel.h"

namespace {

// One value of a pixel: byte `offset` of an element (`size` bytes) of a plane.
struct Sample {
    uint8_t plane, size, shiftX, shiftY, offset;
    uint8_t add = 0;
};
enum class Result { Samples, Bgr, BgrFixedPoint };

struct Source {
    uint32_t format;
    bool centred;  // the destination lies in the source's middle, and what is outside is black; else at its origin
    Result result;
    Sample samples[3];  // for Bgr: luma and the two chroma values that make blue and red
};

constexpr uint32_t kPacked505 = 0x505, kPacked506 = 0x506;
constexpr Source kSources[] = {
    {PIXFMT_NV12, true, Result::Bgr, {{0, 1, 0, 0, 0}, {1, 2, 1, 1, 0}, {1, 2, 1, 1, 1}}},
    {PIXFMT_NV21, true, Result::Bgr, {{0, 1, 0, 0, 0}, {1, 2, 1, 1, 0}, {1, 2, 1, 1, 1}}},
    {PIXFMT_YV12, true, Result::Samples, {{0, 1, 0, 0, 0}, {1, 1, 1, 1, 0}, {2, 1, 1, 1, 0}}},
    {PIXFMT_I420, false, Result::Samples, {{0, 1, 0, 0, 0}, {1, 1, 1, 1, 0, 128}, {2, 1, 1, 1, 0, 128}}},
    {PIXFMT_BGR24, true, Result::Samples, {{0, 3, 0, 0, 0}, {0, 3, 0, 0, 1}, {0, 3, 0, 0, 2}}},
    {PIXFMT_YUV24, true, Result::Bgr, {{0, 3, 0, 0, 0}, {0, 3, 0, 0, 1}, {0, 3, 0, 0, 2}}},
    {PIXFMT_YUYV, false, Result::Samples, {{0, 4, 1, 0, 2}, {0, 4, 1, 0, 1}, {0, 4, 1, 0, 3}}},
    {PIXFMT_YVYU, false, Result::BgrFixedPoint, {{0, 4, 1, 0, 2}, {0, 4, 1, 0, 3}, {0, 4, 1, 0, 1}}},
    {kPacked505, false, Result::Samples, {{0, 4, 1, 0, 0}, {0, 4, 1, 0, 1, 128}, {0, 4, 1, 0, 3, 128}}},
    {kPacked506, false, Result::Samples, {{0, 4, 1, 0, 0}, {0, 4, 1, 0, 3, 128}, {0, 4, 1, 0, 1, 128}}},
};

// The mean of four pixels: (x, y) and those right of it and below by the given distances.
uint8_t meanOfFour(const ImageDesc& src, const Sample& s, int x, int y, int right, int below) {
    const int columns = std::max(src.width >> s.shiftX, 1), rows = std::max(src.height >> s.shiftY, 1);
    int sum = 0;
    for (int row : {y >> s.shiftY, (y >> s.shiftY) + (below >> s.shiftY)})
        for (int column : {x >> s.shiftX, (x + right) >> s.shiftX})
            sum += src.plane[s.plane][ptrdiff_t(std::clamp(row, 0, rows - 1)) * src.pitch[s.plane] +
                                      std::clamp(column, 0, columns - 1) * s.size + s.offset];
    return uint8_t((sum >> 2) + s.add);
}

void writePixel(Result result, const uint8_t (&v)[3], uint8_t* out) {
    if (result == Result::Samples) {
        std::copy_n(v, 3, out);
    } else if (result == Result::BgrFixedPoint) {
        yuvToBgr(v[0], v[1], v[2], out);
    } else {
        const double first = v[1] - 128, second = v[2] - 128;
        out[0] = clampToByte(int(v[0] + 1.732446 * first));
        out[1] = clampToByte(int(v[0] - 0.698001 * first - 0.703125 * second));
        out[2] = clampToByte(int(v[0] + 1.370705 * second));
    }
}

}  // namespace

int32_t kxResizeImage(const ImageDesc* src, const ImageDesc* dst, float scaleX, float scaleY) {
    if (!src || !dst || src->width < dst->width || src->height < dst->height) return QVX_BAD_ARGUMENT;
    const Source* source = std::find_if(std::begin(kSources), std::end(kSources),
                                        [&](const Source& s) { return s.format == src->format; });
    if (source == std::end(kSources)) return QVX_UNSUPPORTED;
    const int right = saturateToInt<int16_t>(scaleX * 0.5f), below = saturateToInt<int16_t>(scaleY * 0.5f);
    auto position = [&](int i, int srcSize, int dstSize, float scale) {
        return saturateToInt<int32_t>(source->centred ? float(srcSize / 2) + float(i - dstSize / 2) * scale
                                                      : float(i) * scale);
    };
    for (int i = 0; i < dst->height; ++i) {
        uint8_t* out = dst->plane[0] + ptrdiff_t(i) * dst->pitch[0];
        const int y = position(i, src->height, dst->height, scaleY);
        for (int j = 0; j < dst->width; ++j, out += 3) {
            const int x = position(j, src->width, dst->width, scaleX);
            const bool inside = x >= 0 && y >= 0 && x < src->width - right && y < src->height - below;
            if (source->centred && !inside) {
                std::fill_n(out, 3, uint8_t(0));
                continue;
            }
            uint8_t values[3];
            for (int c = 0; c < 3; ++c) values[c] = meanOfFour(*src, source->samples[c], x, y, right, below);
            writePixel(source->result, values, out);
        }
    }
    return QVX_OK;
}
