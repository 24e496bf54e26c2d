// Largest and smallest values of windows, which are cut at the borders.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// Squares by their side, and a disc of radius 4.
enum class Window { Square3, Square5, Square7, Disc4 };

void maxFilter(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, Window window);
void minFilter(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, Window window);

// The same under a name for each window; always 0. A: 7 x 7. B: the disc. C: 3 x 3. D: 5 x 5.
inline uint32_t imgMaxFilterBandsA(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    return maxFilter(n < 2 ? nullptr : pool, *src, *dst, Window::Square7), QVX_OK;
}
inline uint32_t imgMinFilterBandsA(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    return minFilter(n < 2 ? nullptr : pool, *src, *dst, Window::Square7), QVX_OK;
}
inline uint32_t imgMaxFilterBandsB(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    return maxFilter(n < 2 ? nullptr : pool, *src, *dst, Window::Disc4), QVX_OK;
}
inline uint32_t imgMinFilterBandsB(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    return minFilter(n < 2 ? nullptr : pool, *src, *dst, Window::Disc4), QVX_OK;
}
inline uint32_t imgMaxFilterBandsD(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    return maxFilter(n < 2 ? nullptr : pool, *src, *dst, Window::Square5), QVX_OK;
}
inline uint32_t imgMinFilterBandsD(ParallelEngine* pool, int32_t n, const cv::Mat* src, cv::Mat* dst) {
    return minFilter(n < 2 ? nullptr : pool, *src, *dst, Window::Square5), QVX_OK;
}
inline uint32_t imgMaxFilterBandsC(ParallelEngine* pool, int32_t n, const uint8_t* src, int32_t width, int32_t height,
                                   int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                                   int32_t dstPitch) {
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
