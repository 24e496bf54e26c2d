// The table of pixel formats, and allocation and copies driven by it.
#include "platform/image_desc.h"

#include <algorithm>
#include <initializer_list>

namespace {

// A new format gets a row here, and one in mcv/convert_layout.h to be converted.
constexpr FormatGeometry kFormats[] = {
    {PIXFMT_BGR565, 1, {{2, 0, 0}}},
    {PIXFMT_RGB565, 1, {{2, 0, 0}}},
    {PIXFMT_BGR24, 1, {{3, 0, 0}}},
    {PIXFMT_RGB24, 1, {{3, 0, 0}}},
    {PIXFMT_BGRA32, 1, {{4, 0, 0}}},
    {PIXFMT_ARGB32, 1, {{4, 0, 0}}},
    {PIXFMT_RGBA32, 1, {{4, 0, 0}}},
    {PIXFMT_YUV24, 1, {{3, 0, 0}}},
    {PIXFMT_YUYV, 1, {{2, 0, 0}}},
    {PIXFMT_YVYU, 1, {{2, 0, 0}}},
    {PIXFMT_UYVY, 1, {{2, 0, 0}}},
    {PIXFMT_VYUY, 1, {{2, 0, 0}}},
    {PIXFMT_I420, 3, {{1, 0, 0}, {1, 1, 1}, {1, 1, 1}}},
    {PIXFMT_I422V, 3, {{1, 0, 0}, {1, 0, 1}, {1, 0, 1}}},
    {PIXFMT_I422H, 3, {{1, 0, 0}, {1, 1, 0}, {1, 1, 0}}},
    {PIXFMT_I444, 3, {{1, 0, 0}, {1, 0, 0}, {1, 0, 0}}},
    {PIXFMT_YV12, 3, {{1, 0, 0}, {1, 1, 1}, {1, 1, 1}}},
    {PIXFMT_YV24, 3, {{1, 0, 0}, {1, 0, 0}, {1, 0, 0}}},
    {PIXFMT_GRAY, 1, {{1, 0, 0}}},
    {PIXFMT_GRAY32, 1, {{4, 0, 0}}},
    // A row of chroma pairs is as long as a row of luma, odd widths included: one byte a column.
    {PIXFMT_NV12, 2, {{1, 0, 0}, {1, 0, 1}}},
    {PIXFMT_NV21, 2, {{1, 0, 0}, {1, 0, 1}}},
    {PIXFMT_NV16, 2, {{1, 0, 0}, {1, 0, 0}}},
    {PIXFMT_NV61, 2, {{1, 0, 0}, {1, 0, 0}}},
    {PIXFMT_NV21_410, 2, {{1, 0, 0}, {1, 1, 2}}},
};

bool oneOf(uint32_t format, std::initializer_list<uint32_t> set) {
    return std::find(set.begin(), set.end(), format) != set.end();
}

bool copiesRect(uint32_t format) {
    return oneOf(format, {PIXFMT_YUYV, PIXFMT_UYVY, PIXFMT_I420, PIXFMT_I422H, PIXFMT_GRAY, PIXFMT_GRAY32, PIXFMT_NV12,
                          PIXFMT_NV21, PIXFMT_NV16, PIXFMT_NV61});
}

void copyRows(uint8_t* dst, int32_t dstPitch, const uint8_t* src, int32_t srcPitch, int32_t rows, int32_t bytes) {
    if (rows < 1 || bytes < 1) return;
    if (dstPitch == bytes && srcPitch == bytes) {
        MMemCpy(dst, src, size_t(rows) * bytes);
        return;
    }
    for (int32_t y = 0; y < rows; ++y) MMemCpy(dst + int64_t(y) * dstPitch, src + int64_t(y) * srcPitch, bytes);
}

}  // namespace

const FormatGeometry* formatGeometry(uint32_t format) {
    for (const FormatGeometry& f : kFormats)
        if (f.format == format) return &f;
    return nullptr;
}

bool hasPlanes(const ImageDesc& image) {
    const FormatGeometry* format = formatGeometry(image.format);
    for (int i = 0; format && i < format->planes; ++i) {
        const PlaneGeometry& plane = format->plane[i];
        if (!image.plane[i] || image.pitch[i] < int64_t(image.width >> plane.shiftX) * plane.bytes) return false;
    }
    return true;
}

void imgCompleteChromaRows(const ImageDesc& image) {
    if (!isSemiPlanar420(image.format) || image.width % 2 == 0 || image.width < 3) return;
    for (int32_t y = 0; y < image.height / 2; ++y) {
        uint8_t* last = image.plane[1] + int64_t(y) * image.pitch[1] + image.width - 1;
        *last = last[-2];
    }
}

uint32_t imgDescAlloc(MHandle memory, int32_t width, int32_t height, uint32_t format, ImageDesc* out) {
    out->format = format;
    out->width = width;
    out->height = height;
    if (!oneOf(format, {PIXFMT_NV12, PIXFMT_NV21, PIXFMT_I420, PIXFMT_YV12, PIXFMT_GRAY}) || width < 0 || height < 0)
        return QVX_UNSUPPORTED;
    const int64_t pitch = (int64_t(width) + 3) & ~int64_t(3);
    const int64_t luma = pitch * height;
    int64_t size = luma;
    if (isSemiPlanar420(format)) size += pitch * (height / 2);
    if (format == PIXFMT_I420 || format == PIXFMT_YV12) size = luma * 3 / 2;
    if (pitch > INT32_MAX || size > INT32_MAX) return QVX_NO_MEMORY;
    auto* block = static_cast<uint8_t*>(MMemAlloc(memory, size_t(size)));
    if (!block) return QVX_NO_MEMORY;
    out->plane[0] = block;
    out->pitch[0] = static_cast<int32_t>(pitch);
    if (isSemiPlanar420(format)) {
        out->plane[1] = block + luma;
        out->pitch[1] = out->pitch[0];
    } else if (format != PIXFMT_GRAY) {
        out->pitch[1] = out->pitch[2] = out->pitch[0] / 2;
        out->plane[1] = block + luma;
        out->plane[2] = out->plane[1] + int64_t(out->pitch[1]) * (height / 2);
    }
    return QVX_OK;
}

uint32_t imgCopyByFormat(ImageDesc* dst, const ImageDesc* src) {
    if (!dst || !src || dst->width != src->width || dst->height != src->height || dst->format != src->format)
        return QVX_BAD_ARGUMENT;
    if (!copiesRect(src->format) && !oneOf(src->format, {PIXFMT_BGR24, PIXFMT_RGB24})) return QVX_UNSUPPORTED;
    const FormatGeometry* f = formatGeometry(src->format);
    for (int p = 0; p < f->planes; ++p)
        copyRows(dst->plane[p], dst->pitch[p], src->plane[p], src->pitch[p], src->height >> f->plane[p].shiftY,
                 (src->width >> f->plane[p].shiftX) * f->plane[p].bytes);
    return QVX_OK;
}

uint32_t imgCopyRectByFormat(ImageDesc* dst, const ImgRect* dstRect, const ImageDesc* src, const ImgRect* srcRect) {
    if (!dst || !dstRect || !src || !srcRect || dst->width != src->width || dst->height != src->height ||
        dst->format != src->format)
        return QVX_BAD_ARGUMENT;
    const int32_t width = srcRect->right - srcRect->left, height = srcRect->bottom - srcRect->top;
    if (dstRect->right - dstRect->left != width || dstRect->bottom - dstRect->top != height) return QVX_BAD_ARGUMENT;
    if (!copiesRect(src->format)) return QVX_UNSUPPORTED;
    const FormatGeometry* f = formatGeometry(src->format);
    const bool pairs = f->planes == 2;
    for (int p = 0; p < f->planes; ++p) {
        const PlaneGeometry& g = f->plane[p];
        // Chroma pairs stay whole: an odd left edge starts at the pair it lies in, an odd width leaves the last out.
        const int32_t even = pairs && p == 1 ? ~1 : ~0;
        auto at = [&](const ImageDesc* image, const ImgRect* r) {
            return image->plane[p] + int64_t(r->top >> g.shiftY) * image->pitch[p] +
                   int64_t((r->left & even) >> g.shiftX) * g.bytes;
        };
        copyRows(at(dst, dstRect), dst->pitch[p], at(src, srcRect), src->pitch[p], height >> g.shiftY,
                 ((width & even) >> g.shiftX) * g.bytes);
    }
    return QVX_OK;
}

void imgDescGrayFromMat(ImageDesc* out, const cv::Mat* m) {
    imgDescGrayFromPlane(out, m->data, static_cast<int32_t>(m->step[0]), m->rows, m->cols);
}

void imgDescBGR24FromMat(ImageDesc* out, const cv::Mat* m) {
    imgDescGrayFromMat(out, m);
    out->format = PIXFMT_BGR24;
}

void imgDescNV21FromPlanes(ImageDesc* out, uint8_t* y, int32_t yPitch, uint8_t* vu, int32_t vuPitch, int32_t height,
                           int32_t width) {
    imgDescGrayFromPlane(out, y, yPitch, height, width);
    out->format = PIXFMT_NV21;
    out->plane[1] = vu;
    out->pitch[1] = vuPitch;
}

void imgDescGrayFromPlane(ImageDesc* out, uint8_t* plane, int32_t pitch, int32_t height, int32_t width) {
    out->format = PIXFMT_GRAY;
    out->width = width;
    out->height = height;
    out->plane[0] = plane;
    out->pitch[0] = pitch;
}

cv::Mat lumaOf(const ImageDesc& image) {
    return cv::Mat(image.height, image.width, CV_8U, image.plane[0], size_t(image.pitch[0]));
}

cv::Mat chromaOf(const ImageDesc& image) {
    return cv::Mat(image.height / 2, image.width / 2, CV_8UC2, image.plane[1], size_t(image.pitch[1]));
}
