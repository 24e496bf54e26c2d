/*
 * Rescales and samples images by walking over the target's pixels and working out where each one
 * lies in the source. The functions don't depend on each other and differ mainly at the border:
 * kxResizeBilinear and kxZoomCrop repeat the last pixels, kxScaleInPlace writes 0, and
 * kxSampleGrayCentred leaves the target as it was. Only kxZoomCrop allocates, and its caller owns
 * the result; the others need buffers that are large enough already.
 */
#include "kestrix/optional/further_resamplers.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/numeric.h"

namespace {

bool hasThreeBytes(uint32_t format) { return isRgb24(format) || format == PIXFMT_YUV24; }

}  // namespace

void kxResizeBilinear(const ImageDesc* src, ImageDesc* dst) {
    constexpr int64_t kOne = 65536;
    if (src->width < 1 || src->height < 1 || dst->width < 1) return;
    // Source pixels per target pixel, with 16 fractional bits. It comes from the widths alone and
    // serves both axes, so dst->height only decides how many rows are made. From 640 to 320 it is
    // 131072, and target pixel 3 reads source position 6.
    const int64_t step = src->width * kOne / dst->width;
    const uint32_t format = dst->format = src->format;
    const bool isYuyv = format == PIXFMT_YUYV;
    const int bytes = hasThreeBytes(format) || isYuyv ? 3 : 1;
    if (step == kOne) {
        // A YUYV row ends on a whole group of four bytes: five pixels take 12 bytes, four take 8.
        const int row = isYuyv ? (src->width + 1) * 2 / 4 * 4 : src->width * bytes;
        for (int y = 0; y < std::min(src->height, dst->height); ++y)
            std::memcpy(dst->plane[0] + ptrdiff_t(y) * dst->pitch[0], src->plane[0] + ptrdiff_t(y) * src->pitch[0],
                        row);
        return;
    }
    auto sample = [&](int x, int y, int c) -> int64_t {
        const uint8_t* row = src->plane[0] + ptrdiff_t(y) * src->pitch[0];
        if (!isYuyv) return row[x * bytes + c];
        // Two neighbours share U and V: pixel 5 has its luma in byte 10, U in byte 9 and V in byte
        // 11.
        return c == 0 ? row[2 * x] : row[x / 2 * 4 + (c == 1 ? 1 : 3)];
    };
    for (int y = 0; y < dst->height; ++y)
        for (int x = 0; x < dst->width; ++x) {
            // Beyond the last pixels they are repeated.
            const int64_t atX = std::min(x * step, (src->width - 1) * kOne);
            const int64_t atY = std::min(y * step, (src->height - 1) * kOne);
            const int x0 = int(atX / kOne), y0 = int(atY / kOne);
            const int x1 = std::min(x0 + 1, src->width - 1), y1 = std::min(y0 + 1, src->height - 1);
            for (int c = 0; c < bytes; ++c) {
                auto across = [&](int row) {
                    const int64_t left = sample(x0, row, c), right = sample(x1, row, c);
                    return (left * kOne + (right - left) * (atX % kOne)) / kOne;
                };
                const int64_t top = across(y0);
                dst->plane[0][ptrdiff_t(y) * dst->pitch[0] + x * bytes + c] =
                    uint8_t((top * kOne + (across(y1) - top) * (atY % kOne)) / kOne);
            }
        }
}

void kxScaleInPlace(uint8_t* image, int32_t width, int32_t height, int32_t channels, int32_t pitch, float fx,
                    float fy) {
    // Goes through the items in an order in which none is overwritten before it is read.
    auto scale = [](int count, float factor, const auto& clear, const auto& mix) {
        auto item = [&](int i) {
            const float at = float(i) * factor;
            if (!(at < float(count - 1))) return clear(i);
            mix(i, int(at), at - float(int(at)));
        };
        // With a factor of 1 or more an item reads at or after its own place, so the walk goes up;
        // below 1 it reads at or before it, so the walk goes down. There item 0 also reads the
        // overwritten item 1, but with a part of 0, which has no effect. The last item becomes 0
        // whatever the factor.
        if (factor >= 1)
            for (int i = 0; i < count; ++i) item(i);
        else
            for (int i = count - 1; i >= 0; --i) i == count - 1 ? clear(i) : item(i);
    };
    auto between = [](uint8_t a, uint8_t b, float part) { return uint8_t(float(a) + part * float(b - a) + 0.5f); };
    for (int y = 0; y < height; ++y) {
        uint8_t* row = image + ptrdiff_t(y) * pitch;
        scale(
            width, fx, [&](int x) { std::memset(row + x * channels, 0, channels); },
            [&](int x, int from, float part) {
                for (int c = 0; c < channels; ++c)
                    row[x * channels + c] = between(row[from * channels + c], row[(from + 1) * channels + c], part);
            });
    }
    scale(
        height, fy, [&](int y) { std::memset(image + ptrdiff_t(y) * pitch, 0, size_t(width) * channels); },
        [&](int y, int from, float part) {
            const uint8_t* row = image + ptrdiff_t(from) * pitch;
            for (int x = 0; x < width * channels; ++x)
                image[ptrdiff_t(y) * pitch + x] = between(row[x], row[x + pitch], part);
        });
}

const ImageDesc* kxSampleGrayCentred(const ImageDesc* src, const ImageDesc* dst, float scale) {
    const uint32_t format = src->format;
    const bool isColour = isRgb24(format);
    const bool isLuma = format == PIXFMT_I420 || format == PIXFMT_GRAY || isSemiPlanar420(format);
    const int step = isColour || format == PIXFMT_YUV24 ? 3 : format == PIXFMT_YUYV ? 2 : isLuma ? 1 : 0;
    // A format with no known pixel step leaves dst untouched.
    if (step == 0) return src;
    // Four pixels this far apart are averaged, at the corners of a square: half the scale, but at
    // least 1. For a scale of 4 it is 2.
    const int far = std::max<int>(saturateToInt<int16_t>(scale * 0.5f), 1), rest = isColour ? 1 : 0;
    for (int i = 0; i < dst->height - rest; ++i)
        for (int j = 0; j < dst->width - rest; ++j) {
            const auto x = saturateToInt<int32_t>(float(src->width / 2) + float(j - dst->width / 2) * scale);
            const auto y = saturateToInt<int32_t>(float(src->height / 2) + float(i - dst->height / 2) * scale);
            // The margin of far keeps the square's other corners inside the image too.
            if (x < 0 || y < 0 || x >= src->width - far || y >= src->height - far) continue;
            int sum = 0;
            for (int row : {y, y + far})
                for (int column : {x, x + far}) {
                    const uint8_t* p = src->plane[0] + ptrdiff_t(row) * src->pitch[0] + ptrdiff_t(column) * step;
                    sum += isColour ? p[0] + p[1] + p[2] : p[0];
                }
            // Four pixels of three channels make twelve values, and the 6 rounds to nearest.
            dst->plane[0][ptrdiff_t(i) * dst->pitch[0] + j] = uint8_t(isColour ? (sum + 6) / 12 : sum >> 2);
        }
    return src;
}

ImageDesc* kxZoomCrop(const ImageDesc* sizeSource, const ImageDesc* pixelSource, float zoomX, float zoomY) {
    const int width = sizeSource->width, height = sizeSource->height;
    auto* image = static_cast<ImageDesc*>(std::calloc(1, sizeof(ImageDesc)));
    auto* pixels = static_cast<uint8_t*>(std::malloc(size_t(width) * height * 3));
    if (!image || !pixels) {
        std::free(image);
        std::free(pixels);
        return nullptr;
    }
    *image = {PIXFMT_BGR24, width, height, {pixels}, {3 * width}};
    // The factor 1.15 shifts the part to the right: at a zoom of 2 a width of 640 gives 184
    // instead of 160. Zooms of 1 or more keep both offsets from being negative, so only the far
    // edges need clamping, for a pixelSource smaller than sizeSource.
    const int left = int((1 - 1.0 / zoomX) * 0.5 * width * 1.15), top = int((1 - 1.0 / zoomY) * 0.5 * height);
    for (int y = 0; y < height; ++y) {
        const int row = std::min(int(top + y / double(zoomY)), pixelSource->height - 1);
        for (int x = 0; x < width; ++x, pixels += 3) {
            const int column = std::min(int(left + x / double(zoomX)), pixelSource->width - 1);
            std::memcpy(pixels, pixelSource->plane[0] + ptrdiff_t(row) * pixelSource->pitch[0] + 3 * column, 3);
        }
    }
    return image;
}
