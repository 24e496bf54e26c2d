// Plain loops over two or three planes.
#include "platform/mcv/optional/differences.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

// Compares planes pixel by pixel, or sums up how far a window differs from its shifted match. The
// rectangle version clears its output and then hands the cut-out to the plain three-plane loop.
// Both flow functions end in one summing loop, whose totals travel in this struct and reach the
// caller's pointers only after the null checks have passed.
struct FlowSums {
    uint32_t bx = 0, by = 0, gxx = 0, gxy = 0, gyy = 0;  // unsigned, because they wrap around
};

FlowSums flowSums(const uint8_t* I, const uint8_t* J, int pitch, uint32_t width, uint32_t height, const int32_t* grad,
                  uint32_t gradStride, int wx, int wy) {
    FlowSums s;
    // The steps count elements: bytes in the planes, but int32_t values in grad.
    for (uint32_t y = 0; y < height; ++y, I += pitch, J += pitch, grad += gradStride)
        for (uint32_t x = 0; x < width; ++x) {
            // The index is widened before pitch is added; in 32 bits a negative pitch would become
            // a huge unsigned number.
            auto column = [&](uint32_t at) { return wy * J[at] + (256 - wy) * J[int64_t(at) + pitch]; };
            // Still in 256ths of a grey level. With 100 on the left, 200 on the right and wx =
            // 192, this is (192 * 25600 + 64 * 51200) >> 8 = 32000, which is 125 * 256.
            const int moved = (wx * column(x) + (256 - wx) * column(x + 1)) >> 8;
            const auto mismatch = uint32_t((I[x] << 8) - moved), gx = uint32_t(grad[2 * x]),
                       gy = uint32_t(grad[2 * x + 1]);
            s.bx += mismatch * gx;
            s.by += mismatch * gy;
            s.gxx += gx * gx;
            s.gxy += gx * gy;
            s.gyy += gy * gy;
        }
    return s;
}

}  // namespace

int32_t mcvAbsDiff(const uint8_t* a, const uint8_t* b, uint32_t width, uint32_t height, int32_t pitch, uint8_t* dst) {
    if (!a || !b || !dst) return MCV_NULL;
    for (uint32_t y = 0; y < height; ++y, a += pitch, b += pitch, dst += pitch)
        for (uint32_t x = 0; x < width; ++x) dst[x] = uint8_t(std::abs(a[x] - b[x]));
    return MCV_OK;
}

int32_t mcvMinAbsDiff3(const uint8_t* a, int32_t aPitch, const uint8_t* b, int32_t bPitch, const uint8_t* c,
                       int32_t cPitch, int32_t width, int32_t height, uint8_t* dst, int32_t dstPitch) {
    if (!a || !b || !c || !dst) return MCV_NULL;
    if (width < 1 || height < 1) return MCV_REFUSED;
    for (int y = 0; y < height; ++y, a += aPitch, b += bPitch, c += cPitch, dst += dstPitch)
        for (int x = 0; x < width; ++x) dst[x] = uint8_t(std::min(std::abs(a[x] - c[x]), std::abs(b[x] - c[x])));
    return MCV_OK;
}

int32_t mcvMinAbsDiff3Rect(const uint8_t* a, int32_t aPitch, const uint8_t* b, int32_t bPitch, const uint8_t* c,
                           int32_t cPitch, int32_t width, int32_t height, uint8_t* dst, int32_t dstPitch,
                           const int32_t* rect) {
    if (!a || !b || !c || !dst) return MCV_NULL;
    // An empty image counts as done here, while mcvMinAbsDiff3 refuses it.
    if (width < 1 || height < 1) return MCV_OK;
    const int32_t whole[] = {0, 0, width - 1, height - 1};
    if (!rect) rect = whole;
    // No input may share memory with dst, which is cleared before any of them is read.
    for (int y = 0; y < height; ++y) std::memset(dst + int64_t(y) * dstPitch, 0, size_t(width));
    // An inverted rectangle selects nothing and leaves the zeros. Passed on, it would give a size
    // below 1 and be refused.
    if (rect[0] > rect[2] || rect[1] > rect[3]) return MCV_OK;
    auto first = [&](auto* plane, int pitch) { return plane + int64_t(rect[1]) * pitch + rect[0]; };
    return mcvMinAbsDiff3(first(a, aPitch), aPitch, first(b, bPitch), bPitch, first(c, cPitch), cPitch,
                          rect[2] - rect[0] + 1, rect[3] - rect[1] + 1, first(dst, dstPitch), dstPitch);
}

int32_t mcvFlowMismatch(const uint8_t* I, const uint8_t* J, int32_t pitch, uint32_t width, uint32_t height,
                        const int32_t* grad, uint32_t gradStride, uint32_t wx, uint32_t wy, int32_t* bx, int32_t* by) {
    // The gradient products are computed all the same and then dropped. They need real targets,
    // because null would be refused.
    int32_t gxx, gxy, gyy;
    return mcvFlowMismatchTensor(I, J, pitch, width, height, grad, gradStride, wx, wy, bx, by, &gxx, &gxy, &gyy);
}

int32_t mcvFlowMismatchTensor(const uint8_t* I, const uint8_t* J, int32_t pitch, uint32_t width, uint32_t height,
                              const int32_t* grad, uint32_t gradStride, uint32_t wx, uint32_t wy, int32_t* bx,
                              int32_t* by, int32_t* gxx, int32_t* gxy, int32_t* gyy) {
    if (!I || !J || !grad || !bx || !by || !gxx || !gxy || !gyy) return MCV_NULL;
    const FlowSums s = flowSums(I, J, pitch, width, height, grad, gradStride, int(wx), int(wy));
    *bx = int32_t(s.bx);
    *by = int32_t(s.by);
    *gxx = int32_t(s.gxx);
    *gxy = int32_t(s.gxy);
    *gyy = int32_t(s.gyy);
    return MCV_OK;
}
