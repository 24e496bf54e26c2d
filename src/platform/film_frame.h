// The frames of a film: which formats they may have, and where each keeps its chroma.
#pragma once

#include <algorithm>

#include "platform/image_desc.h"
#include "platform/mcv/convert_layout.h"

// All have a plane of luma, and chroma at half size. A second view may be gray as well.
inline bool isFilmFormat(uint32_t format) { return isSemiPlanar420(format) || format == PIXFMT_YV12; }

struct ChromaView {
    struct Channel {
        uint8_t* samples;
        int32_t pitch;
        uint8_t* row(int y) const { return samples + int64_t(y) * pitch; }
    };
    Channel u, v;
    int step;  // bytes from one sample to the next: 2 when U and V lie in pairs, else 1

    bool inPairs() const { return step == 2; }
    uint8_t* pairs(int y) const { return std::min(u.row(y), v.row(y)); }
};

// frame: has a film format.
inline ChromaView chromaView(const ImageDesc& frame) {
    const mcv::PixelLayout& layout = mcv::pixelLayout(frame.format);
    auto channel = [&](const mcv::ChannelSite& site) {
        return ChromaView::Channel{frame.plane[site.plane] + site.offset, frame.pitch[site.plane]};
    };
    return {channel(layout.channel[1]), channel(layout.channel[2]), layout.channel[1].step};
}
