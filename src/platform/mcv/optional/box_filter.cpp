/*
 * Checks the arguments, fits the window to the image and runs the shared ring filter over single
 * bytes.
 */
#include "platform/mcv/optional/box_filter.h"

#include "platform/mcv/optional/box_ring.h"

int32_t mcvBoxFilter(const uint8_t* src, uint8_t* dst, uint32_t* buffer, uint32_t k, uint32_t width, uint32_t height,
                     int32_t pitch) {
    if (!src || !dst || !buffer) return MCV_NULL;
    if (width < 4 || height < 4 || k < 3 || k % 2 == 0) return MCV_REFUSED;
    // Keeps k odd: a width of 6 or 5 gives 5.
    if (width < k) k = (width - 1) | 1;
    mcv::boxFilter<1>(src, dst, buffer, reinterpret_cast<uint16_t*>(buffer + width), int(k), int(width), int(height),
                      pitch);
    return MCV_OK;
}
