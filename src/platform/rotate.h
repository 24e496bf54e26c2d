// Right-angle turns of planes, and the exchange of the two chroma bytes.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/image_desc.h"
#include "platform/task_pool.h"

// Clockwise turns by 90, 180 or 270 degrees of one-byte elements, chroma pairs and three-byte pixels; QVX_UNSUPPORTED
// for another angle. imgRotateBands also takes 0, which copies. The destination has the turned size.
uint32_t imgRotatePlaneBands(ParallelEngine* pool, int32_t threads, int32_t angle, const uint8_t* src, int32_t srcPitch,
                             int32_t srcWidth, int32_t srcHeight, uint8_t* dst, int32_t dstPitch, int32_t dstWidth,
                             int32_t dstHeight);
uint32_t imgRotatePairsBands(ParallelEngine* pool, int32_t threads, int32_t angle, const uint8_t* src, int32_t srcPitch,
                             int32_t srcWidth, int32_t srcHeight, uint8_t* dst, int32_t dstPitch, int32_t dstWidth,
                             int32_t dstHeight);
uint32_t imgRotateBands(ParallelEngine* pool, int32_t threads, int32_t angle, const uint8_t* src, int32_t srcPitch,
                        int32_t srcWidth, int32_t srcHeight, uint8_t* dst, int32_t dstPitch, int32_t dstWidth,
                        int32_t dstHeight);

// Exchanges the two bytes of every chroma pair in place: NV12 order to NV21 order and back.
uint32_t imgSwapChromaBands(ParallelEngine* pool, int32_t threads, cv::Mat* plane);
