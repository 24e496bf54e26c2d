/*
 * Offers the gray case of the resizeGray template as a plain function, with Linear sampling, the
 * source packed into one argument and the status returned unchanged.
 */
#include "platform/mcv/resize_centered.h"

#include "platform/mcv/centered_resizer.h"

using namespace mcv::centered;

int32_t mcvResizeGray(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                      int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch) {
    return resizeGray<Linear>(buffer, bufferSize, {src, srcWidth, srcHeight, srcPitch}, dst, dstWidth, dstHeight,
                              dstPitch, 0, dstHeight);
}
