// Differences between planes, and the sums of one optical-flow step. The results are McvStatus values.
#pragma once

#include <cstdint>

#include "platform/mcv/mcv_status.h"

// |a - b|. All three planes have the same pitch.
int32_t mcvAbsDiff(const uint8_t* a, const uint8_t* b, uint32_t width, uint32_t height, int32_t pitch, uint8_t* dst);

// The smaller of |a - c| and |b - c|.
int32_t mcvMinAbsDiff3(const uint8_t* a, int32_t aPitch, const uint8_t* b, int32_t bPitch, const uint8_t* c,
                       int32_t cPitch, int32_t width, int32_t height, uint8_t* dst, int32_t dstPitch);
// The same inside a rectangle (left, top, right, bottom, inclusive; null: everywhere), and 0 outside.
int32_t mcvMinAbsDiff3Rect(const uint8_t* a, int32_t aPitch, const uint8_t* b, int32_t bPitch, const uint8_t* c,
                           int32_t cPitch, int32_t width, int32_t height, uint8_t* dst, int32_t dstPitch,
                           const int32_t* rect);

// Sums of brightness mismatch times gradient over a window of I and its match in J, for a Lucas-Kanade step. J is
// read one column and row further; wx and wy (256ths) weigh its left and upper samples. grad holds gx, gy for each
// pixel, gradStride values a row. The sums wrap around.
int32_t mcvFlowMismatch(const uint8_t* I, const uint8_t* J, int32_t pitch, uint32_t width, uint32_t height,
                        const int32_t* grad, uint32_t gradStride, uint32_t wx, uint32_t wy, int32_t* bx, int32_t* by);
// Also sums the products of the gradients.
int32_t mcvFlowMismatchTensor(const uint8_t* I, const uint8_t* J, int32_t pitch, uint32_t width, uint32_t height,
                              const int32_t* grad, uint32_t gradStride, uint32_t wx, uint32_t wy, int32_t* bx,
                              int32_t* by, int32_t* gxx, int32_t* gxy, int32_t* gyy);
