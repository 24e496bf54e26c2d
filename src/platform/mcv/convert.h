// The core of all colour converters. A converter is a record that says what it converts, and is called like a
// function; converters.h has one for each name.
#pragma once

#include "platform/image_desc.h"
#include "platform/mcv/mcv_status.h"

namespace mcv {

// The equations between RGB and YUV (convert_sets.h).
enum Colors : uint8_t {
    SameColors,  // only arranged differently
    IntegerForward,
    CoarseForward,
    MixedForward,
    DecimalForward,
    IntegerInverse,
    RoundedInverse,
    DecimalInverse,
};

// What becomes of an odd last column or row where chroma is halved.
enum class Odd : uint8_t {
    Converted,  // it has chroma samples of its own, for which the planes must have room
    Shared,     // it takes its neighbour's, as in images whose chroma size is rounded down
    Left,       // the destination keeps what it had there
};

struct Extent {
    Odd columns, rows;
    int minWidth = 2, minHeight = 2;
};
inline constexpr Extent EveryPixel{Odd::Converted, Odd::Converted};
inline constexpr Extent AnySize{Odd::Converted, Odd::Converted, 1, 1};
inline constexpr Extent RoundedDown{Odd::Shared, Odd::Shared};
// The same where only columns are halved. Rows of packed 4:2:2 are 2 * width bytes long.
inline constexpr Extent RoundedDownPairs{Odd::Shared, Odd::Converted, 2, 1};
inline constexpr Extent WholePairs{Odd::Left, Odd::Converted};  // 2 x 1 pixels
inline constexpr Extent WholeBlocks{Odd::Left, Odd::Left};      // 2 x 2 pixels, with the chroma of the top left one

inline constexpr bool kAnyFormat = true;

struct Converter {
    uint32_t source, destination;  // PIXFMT_...
    Colors colors;
    Extent extent;
    bool anyFormat = false;  // takes the images for what it converts, whatever their formats say

    // 0, or the bits of MCV_NULL or MCV_REFUSED with nothing written. Images of unequal size are converted where
    // they overlap. alpha goes into the byte of 32-bit pixels that has no colour.
    uint32_t operator()(const ImageDesc* src, ImageDesc* dst, uint8_t alpha = 255) const;

    // The two halves of a call, for callers that cut an image into bands: rows [first, end) of images that passed
    // the check, where first is even.
    uint32_t check(const ImageDesc* src, const ImageDesc* dst) const;
    void rows(const ImageDesc& src, const ImageDesc& dst, int first, int end, uint8_t alpha = 255) const;
};

}  // namespace mcv
