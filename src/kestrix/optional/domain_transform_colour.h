// The domain transform pass by pass, and a filter of several channels that a colour picture guides (compare
// domain_transform_filter.h).
#pragma once

#include <cstdint>

#include "platform/memory.h"

// One pass over the rows [firstRow, endRow). coords: a rising coordinate for each pixel. A pixel becomes the mean of
// those within the radius (1 to 100) of its coordinate. The result is transposed: a row becomes a column.
struct KxDomainTransformRowsArgs {
    const int16_t* src;
    uint16_t* dst;
    const int32_t* coords;
    uint32_t width, height;  // of the source
    uint32_t radius;
    uint32_t firstRow, endRow;
};
void kxDomainTransformRows(const KxDomainTransformRowsArgs* args);
void kxDomainTransformWhole(const int16_t* src, uint16_t* dst, const int32_t* coords, uint32_t width, uint32_t height,
                            uint32_t radius);
// The same for several bytes a pixel, all rows.
void kxDomainTransformRowsAlt(const uint8_t* src, uint8_t* dst, const int32_t* coords, int32_t width, int32_t height,
                              int32_t channels, int32_t radius);

// Filters data in place. guide: three bytes a pixel. Always 0; without memory the data stays as it is.
int32_t kxDomainTransformFilterAlt(MHandle memory, const uint8_t* guide, uint8_t* data, int32_t width, int32_t height,
                                   int32_t guidePitch, int32_t channels, int32_t iterations, float sigmaS,
                                   float sigmaR);
