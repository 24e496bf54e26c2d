/*
 * Turns, flips, measures and binarizes masks on plain planes, and connects the tv library to a
 * memory manager. The functions share no state of their own. Most are thin layers over the mask
 * library or OpenCV; the bounds and the binarizing are loops of their own that go by the pitch and
 * leave row padding alone.
 */
#include "portrait/optional/mask_tools.h"

#include <algorithm>
#include <opencv2/core.hpp>

#include "portrait/area_reduce.h"
#include "portrait/mask_resize.h"
#include "tv/memory.h"

uint32_t pmaskTransposePlane(const uint8_t* src, int32_t srcPitch, int32_t bytesPerPixel, uint8_t* dst,
                             int32_t dstPitch, int32_t srcWidth, int32_t srcHeight) {
    if (src == dst || srcWidth < 1 || srcHeight < 1) return QVX_BAD_ARGUMENT;
    // Code 2 swaps x and y, so dst needs room for srcHeight pixels in each of srcWidth rows.
    return pmaskRotateImage(nullptr, src, srcWidth, srcHeight, srcPitch, bytesPerPixel, dst, dstPitch, 2, 0);
}

uint32_t pmaskFlipPlane(MHandle, const uint8_t* src, int32_t srcPitch, uint8_t* dst, int32_t dstPitch, int32_t width,
                        int32_t height, int32_t bytesPerPixel, int32_t mode) {
    if (!src || !dst || src == dst || width < 1 || height < 1 || mode < -1 || mode > 1) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        const int type = CV_8UC(bytesPerPixel);
        // Both matrices are headers over the caller's planes. This one already has the size and
        // type that cv::flip asks for, so OpenCV writes straight into dst instead of allocating.
        cv::Mat to(height, width, type, dst, size_t(dstPitch));
        cv::flip(cv::Mat(height, width, type, const_cast<uint8_t*>(src), size_t(srcPitch)), to, mode);
        return QVX_OK;
    });
}

void pmaskGetMaskBounds(const ImageDesc* gray, FaceRect* out) {
    // Starts inside out, so the first row with a pixel below 255 sets all sides. If there is none,
    // left stays at the width and right at 0, and the last test returns zeros.
    FaceRect box = {gray->width, gray->height, 0, 0};
    for (int32_t y = 0; y < gray->height; ++y) {
        const uint8_t* row = gray->plane[0] + int64_t(y) * gray->pitch[0];
        const uint8_t *end = row + gray->width, *first = std::find_if(row, end, [](uint8_t v) { return v < 255; });
        // Skipping all-white rows also guarantees that the scan from the right end stops at a
        // pixel of this row.
        if (first == end) continue;
        while (end[-1] == 255) --end;
        box.left = std::min(box.left, int32_t(first - row));
        // right and bottom lie one past the last pixel: dark pixels 2 to 5 give left 2 and right
        // 6. A single column 3 gives 3 and 4, which the last test turns into zeros.
        box.right = std::max(box.right, int32_t(end - row));
        box.top = std::min(box.top, y);
        box.bottom = y + 1;
    }
    *out = box.left < box.right - 1 ? box : FaceRect{0, 0, 0, 0};
}

void pmaskBinarize(ImageDesc* image, int32_t threshold) {
    // Tested while still signed, since a negative width would become a huge unsigned one.
    if (image->width > 0)
        pmaskBinarizePlane(image->plane[0], uint32_t(image->width), image->height, image->pitch[0], threshold);
}

void pmaskBinarizePlane(uint8_t* data, uint32_t width, int32_t height, int32_t pitch, int32_t threshold) {
    for (int32_t y = 0; y < height; ++y) {
        uint8_t* row = data + int64_t(y) * pitch;
        for (uint32_t x = 0; x < width; ++x) row[x] = row[x] < threshold ? 0 : 255;
    }
}

uint32_t pmaskConvertResize(MHandle, const ImageDesc* src, ImageDesc* dst) { return reduceToBgr(nullptr, src, dst); }

void pmaskAttachTvMemory(MHandle memory) {
    if (memory)
        tv::setMemoryManager(MMemAlloc, MMemFree, memory);
    else
        tv::setMemoryManager(nullptr, nullptr, nullptr);
}

void pmaskDetachTvMemory() { tv::releaseMemoryManager(); }
