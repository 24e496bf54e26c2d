// What a pixel format looks like in memory, and the operations on images that only need to know that.
//
// What holds for every operation on planes in this folder: widths count elements (a pixel, or a chroma pair), pitches
// bytes. Source and destination are different memory, and only the pixels of a destination are written, never its
// row padding. A null pool does the work on the calling thread; `threads` (or n) above 1 lets it spread over the pool,
// and the result never depends on it. Never call them from a task of the same pool. Statuses are the QVX_ codes; sizes
// below 1 write nothing.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/memory.h"
#include "quorvex_velantra.h"

// Right and bottom are exclusive.
using ImgRect = FaceRect;

// One plane of a format. A row holds (width >> shiftX) * bytes bytes, the plane height >> shiftY rows.
struct PlaneGeometry {
    uint8_t bytes;   // of a column: a pixel, or half a chroma pair, since rows of an odd width end in one
    uint8_t shiftX;  // columns = width >> shiftX
    uint8_t shiftY;
};

struct FormatGeometry {
    uint32_t format;
    uint8_t planes;
    PlaneGeometry plane[3];
};

// Null for a code that is no pixel format.
const FormatGeometry* formatGeometry(uint32_t format);

// Whether every plane that the format has is there, with rows that hold the width. Of an unknown format: true.
bool hasPlanes(const ImageDesc& image);

// Rows of an odd width end with half a chroma pair, which work on whole pairs leaves out: it becomes like the one
// before. Does nothing to other images.
void imgCompleteChromaRows(const ImageDesc& image);

inline bool isSemiPlanar420(uint32_t format) { return format == PIXFMT_NV12 || format == PIXFMT_NV21; }
inline bool isRgb24(uint32_t format) { return format == PIXFMT_BGR24 || format == PIXFMT_RGB24; }  // in either order

// Fills out with the planes of one new block (pitch: the width rounded up to a multiple of 4; not cleared).
// Release it with MMemFree(memory, out->plane[0]). NV12, NV21, I420, YV12 and gray; QVX_UNSUPPORTED for others.
uint32_t imgDescAlloc(MHandle memory, int32_t width, int32_t height, uint32_t format, ImageDesc* out);

// Copies every pixel; padding stays untouched. QVX_BAD_ARGUMENT when size or format differ, QVX_UNSUPPORTED for a
// format outside BGR24, RGB24, YUYV, UYVY, I420, I422H, gray, GRAY32, NV12, NV21, NV16 and NV61.
uint32_t imgCopyByFormat(ImageDesc* dst, const ImageDesc* src);

// The same for a rectangle, which must lie inside both images. BGR24 and RGB24 answer QVX_UNSUPPORTED.
uint32_t imgCopyRectByFormat(ImageDesc* dst, const ImgRect* dstRect, const ImageDesc* src, const ImgRect* srcRect);

// Fillers: they describe memory that stays its owner's, and write no other field.
void imgDescGrayFromMat(ImageDesc* out, const cv::Mat* m);
void imgDescBGR24FromMat(ImageDesc* out, const cv::Mat* m);
void imgDescNV21FromPlanes(ImageDesc* out, uint8_t* y, int32_t yPitch, uint8_t* vu, int32_t vuPitch, int32_t height,
                           int32_t width);
void imgDescGrayFromPlane(ImageDesc* out, uint8_t* plane, int32_t pitch, int32_t height, int32_t width);

// The way back, without copying: plane 0 of a gray or YUV image, and the chroma pairs of NV12 or NV21.
cv::Mat lumaOf(const ImageDesc& image);
cv::Mat chromaOf(const ImageDesc& image);
