// Resizing masks and pictures.
#include "portrait/mask_resize.h"

#include <algorithm>
#include <cstring>

#include "platform/mcv/resize_centered.h"
#include "platform/resize.h"
#include "portrait/area_reduce.h"
#include "portrait/optional/resize_yuyv.h"

namespace {

// The matrix borrows the plane's memory, so writing to it writes into the image, which has to
// outlive it. Width and height come from the caller because chroma planes are smaller than the
// image.
cv::Mat header(const ImageDesc& image, int plane, int channels, int width, int height) {
    return cv::Mat(height, width, CV_8UC(channels), image.plane[plane], size_t(image.pitch[plane]));
}

// dst arrives by value, but a cv::Mat copy shares its pixels, so the result still lands in the
// caller's memory. Three channels are split, sent through this function again one by one and
// merged; other counts go straight to the tables.
uint32_t resizePlane(ParallelEngine* pool, const cv::Mat& src, cv::Mat dst) {
    if (src.channels() == 3) {  // one at a time: only pictures smaller than the network's input come here
        cv::Mat planes[3], resized[3];
        cv::split(src, planes);
        for (int i = 0; i < 3; ++i) {
            // Allocated before the call: the callee gets a copy of the header, so memory that it
            // allocated itself would not come back here.
            resized[i].create(dst.size(), CV_8UC1);
            const uint32_t status = resizePlane(pool, planes[i], resized[i]);
            if (status != QVX_OK) return status;
        }
        // dst already has the size and type of the result, so merge keeps its memory and fills the
        // image's plane.
        cv::merge(resized, 3, dst);
        return QVX_OK;
    }
    ResizeTables tables;
    const uint32_t status = imgBuildResizeTables(src.cols, src.rows, uint32_t(src.channels()), dst.cols, dst.rows,
                                                 &tables, ResizePositions::Double);
    return status != QVX_OK ? status : imgResizeBilinearBands(pool, 8, &src, &dst, &tables);
}

// Means of two bytes: rounded down, or rounded up when the bytes are inverted.
template <bool kInverted>
uint8_t mean(int a, int b) {
    // Rounding up after inversion gives exactly the inverse of rounding down before it. For 10 and
    // 13 the mean is 11, whose inverse is 244; the inverted bytes 245 and 242 add up to 487, and
    // (487 + 1) >> 1 is 244 too.
    return uint8_t((a + b + kInverted) >> 1);
}

// Source pixels go to even positions and means between them: 10, 13 becomes 10, 11, 13, 13. The
// last pixel has no right neighbour and is repeated, which also covers a width of 1. Exclusive or
// with 255 equals 255 minus the byte.
template <bool kInverted>
void doubleRow(const uint8_t* in, int width, uint8_t* __restrict out) {
    constexpr int kFlip = kInverted ? 255 : 0;
    for (int x = 0; x < width - 1; ++x) {
        const int a = in[x] ^ kFlip, b = in[x + 1] ^ kFlip;
        out[2 * x] = uint8_t(a);
        out[2 * x + 1] = mean<kInverted>(a, b);
    }
    out[2 * width - 2] = out[2 * width - 1] = uint8_t(in[width - 1] ^ kFlip);
}

// Fills rows 2 * first to 2 * end - 1 of dst. Each source row is widened into an even row, and the
// odd row between is the mean of the even rows around it, so no source row is read twice within a
// band.
template <bool kInverted>
void doubleRows(const cv::Mat& src, cv::Mat& dst, int first, int end) {
    const int width = dst.cols;
    std::vector<uint8_t> behind(static_cast<size_t>(width));  // the first row of the next band, which that one writes
    // The loop widens only the row below the current one, so the band's first row has to be there
    // before it starts.
    doubleRow<kInverted>(src.ptr(first), src.cols, dst.ptr(2 * first));
    for (int y = first; y < end; ++y) {
        const uint8_t* above = dst.ptr(2 * y);
        uint8_t* __restrict between = dst.ptr(2 * y + 1);
        // The last source row has nothing below it, so its widened row is repeated.
        if (y == src.rows - 1) {
            std::memcpy(between, above, size_t(width));
            break;
        }
        // At the end of a band the row below belongs to another task, which may not have written
        // it yet. It is computed again in private memory, so bands neither wait for each other nor
        // write the same row.
        uint8_t* below = y + 1 < end ? dst.ptr(2 * y + 2) : behind.data();
        doubleRow<kInverted>(src.ptr(y + 1), src.cols, below);
        for (int x = 0; x < width; ++x) between[x] = mean<kInverted>(above[x], below[x]);
    }
}

// Bands are counted in source rows, so both output rows of a source row stay in one band.
template <bool kInverted>
void doublePlane(ParallelEngine* pool, const cv::Mat& src, cv::Mat dst) {
    runBands(pool, freeBands(pool, src.rows), src.rows, 1,
             [&](int, int first, int end) { doubleRows<kInverted>(src, dst, first, end); });
}

// Widened to 64 bits so that doubling a large side can't overflow.
bool isDoubled(const cv::Mat& src, const cv::Mat& dst) {
    return int64_t(src.cols) * 2 == dst.cols && int64_t(src.rows) * 2 == dst.rows;
}

}  // namespace

uint32_t pmaskCheckImage(const ImageDesc* image) {
    if (!image) return QVX_BAD_ARGUMENT;
    const bool oddWidth = image->width & 1, oddHeight = image->height & 1;
    bool odd = false;
    switch (image->format) {
        case PIXFMT_BGR24:
        case PIXFMT_RGB24:
        case PIXFMT_GRAY: break;
        case PIXFMT_YUYV:
        // Packed formats share chroma between two neighbours in a row, so only the width has to be
        // even.
        case PIXFMT_UYVY: odd = oddWidth; break;
        case PIXFMT_I420:
        case PIXFMT_I422H:
        case PIXFMT_YV12:
        case PIXFMT_NV12:
        case PIXFMT_NV21:
        case PIXFMT_NV16: odd = oddWidth || oddHeight; break;
        default: return QVX_UNSUPPORTED;
    }
    // Unsupported formats have returned by now. Only the planes that the format uses are tested;
    // the other pointers may be null.
    const int planes = formatGeometry(image->format)->planes;
    return odd || std::any_of(image->plane, image->plane + planes, [](uint8_t* p) { return !p; }) ? QVX_BAD_ARGUMENT
                                                                                                  : QVX_OK;
}

// Equal sizes are copied; otherwise each plane is scaled on its own. Some formats that pass the
// check, such as RGB24 and NV16, have no case in the switch, so a change of size gives
// QVX_UNSUPPORTED for them.
uint32_t pmaskResizeImage(MHandle memory, ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst) {
    if (!src || !dst || src->format != dst->format) return QVX_BAD_ARGUMENT;
    for (const ImageDesc* image : {src, static_cast<const ImageDesc*>(dst)})
        if (const uint32_t status = pmaskCheckImage(image)) return status;
    if (src->width == dst->width && src->height == dst->height) return pmaskCopyImage(src, dst);
    return guarded([&]() -> uint32_t {
        const auto plane = [&](int p, int channels, int divisor) -> uint32_t {
            const cv::Mat from = header(*src, p, channels, src->width / divisor, src->height / divisor);
            const cv::Mat to = header(*dst, p, channels, dst->width / divisor, dst->height / divisor);
            // The simple doubling rule reads single bytes as neighbours, which would mix the two
            // halves of a chroma pair. Interleaved planes therefore take the tables even at
            // exactly twice the size.
            if (channels > 1 || !isDoubled(from, to)) return resizePlane(pool, from, to);
            doublePlane<false>(pool, from, to);
            return QVX_OK;
        };
        switch (src->format) {
            case PIXFMT_BGR24: return plane(0, 3, 1);
            case PIXFMT_GRAY: return plane(0, 1, 1);
            case PIXFMT_NV12:
            // Both chroma bytes are scaled alike, so their order within the pair doesn't matter.
            case PIXFMT_NV21: {
                const uint32_t status = plane(0, 1, 1);
                return status != QVX_OK ? status : plane(1, 2, 2);
            }
            case PIXFMT_I420:
                for (int p = 0; p < 3; ++p)
                    if (const uint32_t status = plane(p, 1, p ? 2 : 1)) return status;
                return QVX_OK;
            case PIXFMT_YUYV:
                return pmaskResizeYuyv(memory, src->plane[0], src->width, src->height, src->pitch[0], dst->plane[0],
                                       dst->width, dst->height, dst->pitch[0]);
        }
        return QVX_UNSUPPORTED;
    });
}

uint32_t resizeInverted(ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst) {
    for (const ImageDesc* image : {src, static_cast<const ImageDesc*>(dst)})
        if (image->format != PIXFMT_GRAY || !image->plane[0]) return QVX_BAD_ARGUMENT;
    const cv::Mat from = header(*src, 0, 1, src->width, src->height), to = header(*dst, 0, 1, dst->width, dst->height);
    // Exact doubling inverts while it scales, and its rounding makes the bytes equal to those of
    // doubling first and inverting afterwards.
    if (isDoubled(from, to))
        return guarded([&]() -> uint32_t {
            doublePlane<true>(pool, from, to);
            return QVX_OK;
        });
    // The null memory handle is never used here, since only the YUYV case passes it on. The
    // inversion must wait for success, because a failed resize leaves no complete result.
    const uint32_t status = pmaskResizeImage(nullptr, pool, src, dst);
    if (status == QVX_OK) pmaskInvert(dst);
    return status;
}

uint32_t pmaskYuvToBgr(const ImageDesc* src, ImageDesc* dst) {
    if (!src || !dst || !dst->plane[0] || !src->plane[0] || src->width != dst->width || src->height != dst->height)
        return QVX_BAD_ARGUMENT;
    // An image with a side below 2 has no whole chroma sample; like an unknown format, it leaves
    // dst untouched and still returns QVX_OK.
    const bool known = src->format == PIXFMT_I420 || isSemiPlanar420(src->format);
    return known && src->width > 1 && src->height > 1 ? reduceToBgr(nullptr, src, dst) : uint32_t(QVX_OK);
}

uint32_t scaleGray(MHandle memory, const ImageDesc* src, ImageDesc* dst) {
    return guarded([&]() -> uint32_t {
        // The scaler's working memory: 32 bytes for each output column.
        const int32_t size = 32 * dst->width;
        const Buffer<uint8_t> buffer(size_t(size), memory);
        return uint32_t(mcvResizeGray(buffer.data(), size, src->plane[0], src->width, src->height, src->pitch[0],
                                      dst->plane[0], dst->width, dst->height, dst->pitch[0]));
    });
}
