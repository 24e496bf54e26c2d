// The colour converters of photographs, by name. optional/converters.h has all others.
//
//     uint32_t status = mcvCvtNV21ToRGB24(&src, &dst);
//
// They run on the calling thread. Source and destination are different memory, of the same size in pixels. The
// result is 0, or the bits of MCV_NULL or MCV_REFUSED with nothing written.
#pragma once

#include "platform/mcv/convert.h"

inline constexpr mcv::Converter mcvCvtBGR24ToNV21{PIXFMT_BGR24, PIXFMT_NV21, mcv::IntegerForward, mcv::EveryPixel},
    mcvCvtRGB24ToNV21{PIXFMT_RGB24, PIXFMT_NV21, mcv::IntegerForward, mcv::EveryPixel},
    mcvCvtBGR24ToYUYV{PIXFMT_BGR24, PIXFMT_YUYV, mcv::IntegerForward, mcv::RoundedDownPairs},
    mcvCvtNV21ToBGR24{PIXFMT_NV21, PIXFMT_BGR24, mcv::RoundedInverse, mcv::WholeBlocks},
    mcvCvtNV21ToRGB24{PIXFMT_NV21, PIXFMT_RGB24, mcv::IntegerInverse, mcv::WholeBlocks};
