/*
 * Bilinear scaling of three-byte pixels: the arguments are checked first, then resizePixels writes
 * dst row by row.
 */
#include "platform/mcv/optional/resize_stepped.h"

#include "platform/mcv/optional/stepped_resizer.h"

using namespace mcv::stepped;

int32_t mcvResizeBGR24(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                       int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch) {
    const Samples from = {src, srcWidth, srcHeight, srcPitch};
    // 16 is 4 bytes for position and weight, plus two held rows of three uint16_t.
    const int32_t status = check(buffer, bufferSize, 16, from, dst, dstWidth);
    return status != MCV_OK ? status : resizePixels<3>(buffer, from, dst, dstWidth, dstHeight, dstPitch);
}
