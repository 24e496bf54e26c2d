// Further names for what min_max.h, median.h, rotate.h, scale.h and tones.h do, with the window or the threads settled.
#pragma once

#include "platform/median.h"
#include "platform/min_max.h"
#include "platform/rotate.h"
#include "platform/scale.h"
#include "platform/tones.h"

// Largest and smallest values, a name for each window; always 0. A: 7 x 7. B: the disc. C: 3 x 3. D: 5 x 5.
inline uint32_t imgMaxFilterBandsA(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    // The filter returns void, so the comma adds the status. dst must already have the size of
    // src, because filterRow writes src.cols bytes into each row and allocates nothing. It must be
    // another image too: rows above the current one are read again after their output is written.
    return maxFilter(n < 2 ? nullptr : pool, *src, *dst, Window::Square7), QVX_OK;
}
// Pixels beyond the border count as 255, which can't win a minimum, so in a corner only 4 x 4 of
// the 7 x 7 decide.
inline uint32_t imgMinFilterBandsA(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    return minFilter(n < 2 ? nullptr : pool, *src, *dst, Window::Square7), QVX_OK;
}
// The disc covers 57 pixels: three rows of 9, four of 7 and two of 1.
inline uint32_t imgMaxFilterBandsB(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    return maxFilter(n < 2 ? nullptr : pool, *src, *dst, Window::Disc4), QVX_OK;
}
// The disc isn't the same turned on its side: a pixel 4 columns and 1 row away counts, one 1
// column and 4 rows away doesn't.
inline uint32_t imgMinFilterBandsB(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    return minFilter(n < 2 ? nullptr : pool, *src, *dst, Window::Disc4), QVX_OK;
}
inline uint32_t imgMaxFilterBandsD(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    return maxFilter(n < 2 ? nullptr : pool, *src, *dst, Window::Square5), QVX_OK;
}
inline uint32_t imgMinFilterBandsD(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    return minFilter(n < 2 ? nullptr : pool, *src, *dst, Window::Square5), QVX_OK;
}
// The loops go by the source's width and height. The destination's sizes only shape its header, so
// they must be no smaller.
inline uint32_t imgMaxFilterBandsC(ParallelEngine* pool, int32_t n, const uint8_t* src, int32_t width, int32_t height,
                                   int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                                   int32_t dstPitch) {
    // Both headers merely wrap the caller's memory, with pitches in bytes; nothing is copied or
    // owned here.
    cv::Mat out(dstHeight, dstWidth, CV_8U, dst, size_t(dstPitch));
    const cv::Mat in(height, width, CV_8U, const_cast<uint8_t*>(src), size_t(srcPitch));
    return maxFilter(n < 2 ? nullptr : pool, in, out, Window::Square3), QVX_OK;
}
inline uint32_t imgMinFilterBandsC(ParallelEngine* pool, int32_t n, const uint8_t* src, int32_t width, int32_t height,
                                   int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                                   int32_t dstPitch) {
    cv::Mat out(dstHeight, dstWidth, CV_8U, dst, size_t(dstPitch));
    const cv::Mat in(height, width, CV_8U, const_cast<uint8_t*>(src), size_t(srcPitch));
    return minFilter(n < 2 ? nullptr : pool, in, out, Window::Square3), QVX_OK;
}

// The 3 x 3 median.
inline uint32_t imgWindowFilterBands(ParallelEngine* pool, int32_t n, const uint8_t* src, int32_t srcPitch,
                                     uint8_t* dst, int32_t dstPitch, int32_t width, int32_t height) {
    // Refused before the median is called, with dst untouched. pool and n are passed on as they
    // are, since imgMedianFilter takes the thread count itself.
    if (width < 1 || height < 1) return QVX_BAD_ARGUMENT;
    return imgMedianFilter(pool, n, src, srcPitch, dst, dstPitch, width, height, 3);
}

// One plane on the calling thread. Another angle, or a null pointer, writes nothing.
inline void mcvRotate(uint32_t angle, const uint8_t* src, int32_t srcPitch, int32_t srcWidth, int32_t srcHeight,
                      uint8_t* dst, int32_t dstPitch, int32_t dstWidth, int32_t dstHeight) {
    if (!src || !dst) return;
    // The angle must be exactly 90, 180 or 270: 0 and 450 are refused, and the status is dropped.
    // After 90 or 270 the destination is srcHeight wide and srcWidth high.
    imgRotatePlaneBands(nullptr, 1, int32_t(angle), src, srcPitch, srcWidth, srcHeight, dst, dstPitch, dstWidth,
                        dstHeight);
}

// Fixed scales: halves of bytes and of chroma pairs, quarters of both, and bytes doubled.
inline void imgDownscaleNV21Bands(ParallelEngine* pool, int32_t n, const uint8_t* src, int32_t width, int32_t height,
                                  int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                                  int32_t dstPitch) {
    // The header declares single bytes, so pairs need a two-channel header, which
    // imgDownscaleHalfBands can be given.
    cv::Mat out(dstHeight, dstWidth, CV_8U, dst, size_t(dstPitch));
    imgHalve(n < 2 ? nullptr : pool, cv::Mat(height, width, CV_8U, const_cast<uint8_t*>(src), size_t(srcPitch)), out);
}
inline void imgDownscaleHalfBands(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    imgHalve(n < 2 ? nullptr : pool, *src, *dst);
}
inline void imgDownscaleQuarterBands(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    imgQuarter(n < 2 ? nullptr : pool, *src, *dst);
}
// The same call as in imgDownscaleQuarterBands, so the results are identical.
inline void imgDownscaleQuarterAltBands(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    imgQuarter(n < 2 ? nullptr : pool, *src, *dst);
}
inline void imgByteFilterBands(ParallelEngine* pool, int32_t n, const uint8_t* src, int32_t width, int32_t height,
                               int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch) {
    // With no status to return, an empty source just leaves dst as it was.
    if (width < 1 || height < 1) return;
    cv::Mat out(dstHeight, dstWidth, CV_8U, dst, size_t(dstPitch));
    imgDouble(n < 2 ? nullptr : pool, cv::Mat(height, width, CV_8U, const_cast<uint8_t*>(src), size_t(srcPitch)), out);
}

// A constant that stands for the function itself, so it takes the same arguments, but default
// arguments wouldn't carry over.
inline constexpr auto imgHistPercentile = imgKnownPercentileRange;
