// Every other colour converter by its name. To add one, add a line: formats, colours, and what becomes of odd sizes.
//
//     uint32_t status = mcvCvtNV12ToRGBA32(&src, &dst, alpha);
//
// They run on the calling thread. Source and destination are different memory, of the same size in pixels. The
// result is 0, or the bits of MCV_NULL or MCV_REFUSED with nothing written.
#pragma once

#include "platform/mcv/converters.h"

// ---- RGB to YUV ----

inline constexpr mcv::Converter mcvCvtBGR24ToNV12{PIXFMT_BGR24, PIXFMT_NV12, mcv::IntegerForward, mcv::EveryPixel},
    mcvCvtRGB24ToNV12{PIXFMT_RGB24, PIXFMT_NV12, mcv::IntegerForward, mcv::EveryPixel},
    mcvCvtBGRA32ToNV12{PIXFMT_BGRA32, PIXFMT_NV12, mcv::IntegerForward, mcv::EveryPixel},
    mcvCvtRGBA32ToNV12{PIXFMT_RGBA32, PIXFMT_NV12, mcv::IntegerForward, mcv::EveryPixel},
    mcvCvtBGRA32ToNV21{PIXFMT_BGRA32, PIXFMT_NV21, mcv::DecimalForward, mcv::EveryPixel},
    mcvCvtRGBA32ToNV21{PIXFMT_RGBA32, PIXFMT_NV21, mcv::DecimalForward, mcv::EveryPixel},
    mcvCvtBGR24ToI420{PIXFMT_BGR24, PIXFMT_I420, mcv::IntegerForward, mcv::EveryPixel},
    mcvCvtRGB24ToI420{PIXFMT_RGB24, PIXFMT_I420, mcv::IntegerForward, mcv::EveryPixel},
    mcvCvtBGRA32ToI420{PIXFMT_BGRA32, PIXFMT_I420, mcv::IntegerForward, mcv::EveryPixel},
    mcvCvtRGBA32ToI420{PIXFMT_RGBA32, PIXFMT_I420, mcv::IntegerForward, mcv::EveryPixel},
    mcvCvtBGRA32ToNV16{PIXFMT_BGRA32, PIXFMT_NV16, mcv::CoarseForward, mcv::EveryPixel},
    mcvCvtRGBA32ToNV16{PIXFMT_RGBA32, PIXFMT_NV16, mcv::MixedForward, mcv::EveryPixel},
    mcvCvtBGR24ToI422H{PIXFMT_BGR24, PIXFMT_I422H, mcv::IntegerForward, mcv::RoundedDownPairs},
    mcvCvtRGB24ToI422H{PIXFMT_RGB24, PIXFMT_I422H, mcv::IntegerForward, mcv::RoundedDownPairs},
    mcvCvtRGB24ToYV24{PIXFMT_RGB24, PIXFMT_YV24, mcv::IntegerForward, mcv::AnySize},

    mcvCvtRGB24ToYUYV{PIXFMT_RGB24, PIXFMT_YUYV, mcv::IntegerForward, mcv::RoundedDownPairs},
    mcvCvtRGBA32ToYUYV{PIXFMT_RGBA32, PIXFMT_YUYV, mcv::IntegerForward, mcv::RoundedDownPairs},
    mcvCvtBGR24ToYVYU{PIXFMT_BGR24, PIXFMT_YVYU, mcv::IntegerForward, mcv::RoundedDownPairs},
    mcvCvtRGB24ToYVYU{PIXFMT_RGB24, PIXFMT_YVYU, mcv::IntegerForward, mcv::RoundedDownPairs},
    mcvCvtBGR24ToUYVY{PIXFMT_BGR24, PIXFMT_UYVY, mcv::IntegerForward, mcv::RoundedDownPairs},
    mcvCvtRGB24ToUYVY{PIXFMT_RGB24, PIXFMT_UYVY, mcv::IntegerForward, mcv::RoundedDownPairs},
    mcvCvtBGR24ToVYUY{PIXFMT_BGR24, PIXFMT_VYUY, mcv::IntegerForward, mcv::RoundedDownPairs},
    mcvCvtRGB24ToVYUY{PIXFMT_RGB24, PIXFMT_VYUY, mcv::IntegerForward, mcv::RoundedDownPairs};

// ---- YUV to RGB ----

inline constexpr mcv::Converter mcvCvtNV21ToBGRA32{PIXFMT_NV21, PIXFMT_BGRA32, mcv::DecimalInverse, mcv::WholeBlocks},
    mcvCvtNV21ToRGBA32{PIXFMT_NV21, PIXFMT_RGBA32, mcv::RoundedInverse, mcv::WholeBlocks},
    mcvCvtNV12ToBGR24{PIXFMT_NV12, PIXFMT_BGR24, mcv::RoundedInverse, mcv::WholeBlocks},
    mcvCvtNV12ToBGRA32{PIXFMT_NV12, PIXFMT_BGRA32, mcv::IntegerInverse, mcv::WholeBlocks},
    mcvCvtNV12ToRGBA32{PIXFMT_NV12, PIXFMT_RGBA32, mcv::IntegerInverse, mcv::WholeBlocks},
    mcvCvtI420ToBGR24{PIXFMT_I420, PIXFMT_BGR24, mcv::IntegerInverse, mcv::WholeBlocks},
    mcvCvtI420ToRGB24{PIXFMT_I420, PIXFMT_RGB24, mcv::IntegerInverse, mcv::WholeBlocks},
    mcvCvtI420ToBGRA32{PIXFMT_I420, PIXFMT_BGRA32, mcv::IntegerInverse, mcv::WholeBlocks},
    mcvCvtI420ToRGBA32{PIXFMT_I420, PIXFMT_RGBA32, mcv::IntegerInverse, mcv::WholeBlocks},
    mcvCvtYV12ToBGR24{PIXFMT_YV12, PIXFMT_BGR24, mcv::IntegerInverse, mcv::EveryPixel},
    mcvCvtYV12ToRGB24{PIXFMT_YV12, PIXFMT_RGB24, mcv::IntegerInverse, mcv::EveryPixel},
    mcvCvtNV16ToBGRA32{PIXFMT_NV16, PIXFMT_BGRA32, mcv::IntegerInverse, mcv::WholePairs},
    mcvCvtNV16ToRGBA32{PIXFMT_NV16, PIXFMT_RGBA32, mcv::IntegerInverse, mcv::WholePairs},
    mcvCvtYUYVToBGR24{PIXFMT_YUYV, PIXFMT_BGR24, mcv::IntegerInverse, mcv::RoundedDownPairs},
    mcvCvtYUYVToRGB24{PIXFMT_YUYV, PIXFMT_RGB24, mcv::IntegerInverse, mcv::RoundedDownPairs},
    mcvCvtYUYVToRGBA32{PIXFMT_YUYV, PIXFMT_RGBA32, mcv::IntegerInverse, mcv::RoundedDownPairs};

// ---- YUV to YUV ----

inline constexpr mcv::Converter mcvCvtI420ToNV21{PIXFMT_I420, PIXFMT_NV21, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtNV21ToI420{PIXFMT_NV21, PIXFMT_I420, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtNV12ToI420{PIXFMT_NV12, PIXFMT_I420, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtI422HToI420{PIXFMT_I422H, PIXFMT_I420, mcv::SameColors, mcv::WholePairs},
    mcvCvtI422HToNV21{PIXFMT_I422H, PIXFMT_NV21, mcv::SameColors, mcv::WholePairs},
    mcvCvtI422HToNV12{PIXFMT_I422H, PIXFMT_NV12, mcv::SameColors, mcv::WholePairs},
    mcvCvtI422HToYUYV{PIXFMT_I422H, PIXFMT_YUYV, mcv::SameColors, mcv::WholePairs},
    mcvCvtI422HToNV16{PIXFMT_I422H, PIXFMT_NV16, mcv::SameColors, mcv::WholePairs},
    mcvCvtI422VToI420{PIXFMT_I422V, PIXFMT_I420, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtI422VToNV21{PIXFMT_I422V, PIXFMT_NV21, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtI422VToNV12{PIXFMT_I422V, PIXFMT_NV12, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtI422VToYUYV{PIXFMT_I422V, PIXFMT_YUYV, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtI422VToNV16{PIXFMT_I422V, PIXFMT_NV16, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtI444ToI420{PIXFMT_I444, PIXFMT_I420, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtI444ToNV21{PIXFMT_I444, PIXFMT_NV21, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtI444ToNV12{PIXFMT_I444, PIXFMT_NV12, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtI444ToYUYV{PIXFMT_I444, PIXFMT_YUYV, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtI444ToNV16{PIXFMT_I444, PIXFMT_NV16, mcv::SameColors, mcv::WholePairs},
    mcvCvtYUYVToNV12{PIXFMT_YUYV, PIXFMT_NV12, mcv::SameColors, mcv::WholePairs},
    mcvCvtYUYVToI420{PIXFMT_YUYV, PIXFMT_I420, mcv::SameColors, mcv::WholeBlocks, mcv::kAnyFormat},
    mcvCvtI420ToYUYV{PIXFMT_I420, PIXFMT_YUYV, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtNV12ToYUYV{PIXFMT_NV12, PIXFMT_YUYV, mcv::SameColors, mcv::WholeBlocks},
    mcvCvtNV21ToYUYV{PIXFMT_NV21, PIXFMT_YUYV, mcv::SameColors, mcv::WholePairs},
    mcvCvtYUV24ToNV21{PIXFMT_YUV24, PIXFMT_NV21, mcv::SameColors, mcv::RoundedDown},
    mcvCvtNV21ToYUV24{PIXFMT_NV21, PIXFMT_YUV24, mcv::SameColors, mcv::RoundedDown};

// ---- RGB to RGB ----

inline constexpr mcv::Converter mcvCvtRGB24ToRGB565{PIXFMT_RGB24, PIXFMT_RGB565, mcv::SameColors, mcv::EveryPixel},
    mcvCvtBGR24ToRGB565{PIXFMT_BGR24, PIXFMT_RGB565, mcv::SameColors, mcv::EveryPixel},
    mcvCvtRGB24ToBGR565{PIXFMT_RGB24, PIXFMT_BGR565, mcv::SameColors, mcv::EveryPixel},
    mcvCvtBGR24ToBGR565{PIXFMT_BGR24, PIXFMT_BGR565, mcv::SameColors, mcv::EveryPixel},
    mcvCvtBGR24ToARGB32{PIXFMT_BGR24, PIXFMT_ARGB32, mcv::SameColors, mcv::AnySize},
    mcvCvtRGB24ToARGB32{PIXFMT_RGB24, PIXFMT_ARGB32, mcv::SameColors, mcv::AnySize},
    mcvCvtRGBA32ToBGR24{PIXFMT_RGBA32, PIXFMT_BGR24, mcv::SameColors, mcv::AnySize},
    // Exchanges the first and third byte of any 3-byte pixels, also in place.
    mcvCvtRGB24ToBGR24{PIXFMT_RGB24, PIXFMT_BGR24, mcv::SameColors, mcv::AnySize, mcv::kAnyFormat};
