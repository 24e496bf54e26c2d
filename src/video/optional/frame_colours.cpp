#include "video/optional/frame_colours.h"

#include "platform/image_desc.h"

namespace {

enum Channel { Blue, Green, Red };

int byteOf(const ImageDesc& rgb, int channel) { return rgb.format == PIXFMT_BGR24 ? channel : 2 - channel; }
int levelOf(int blue, int green, int red) { return (75 * green + 38 * red + 15 * blue) >> 7; }

int chroma(const ImageDesc& frame, int plane, int byte, int row) {
    return frame.plane[plane][int64_t(row / 2) * frame.pitch[plane] + byte] - 128;
}

template <Channel channel>
int colourOf(const ImageDesc& frame, int column, int row) {
    if (isRgbFrame(frame)) return meanOfFour(frame, column, row, 3, byteOf(frame, channel));
    const bool planar = frame.format == PIXFMT_YV12, vFirst = frame.format == PIXFMT_NV21;
    const int pair = column / 2 * 2;
    const int u = planar ? chroma(frame, 2, column / 2, row) : chroma(frame, 1, pair + vFirst, row);
    const int v = planar ? chroma(frame, 1, column / 2, row) : chroma(frame, 1, pair + !vFirst, row);
    const int more = channel == Blue    ? 177 * u / 100
                     : channel == Green ? -(71 * v / 100) - 34 * u / 100
                                        : 140 * v / 100;
    return clampToByte(meanOfFour(frame, column, row) + more);
}

template <Channel channel>
void readChannel(const ImageDesc& frame, const float* x, const float* y, int count, uint8_t* out) {
    readPositions(frame, x, y, count, out,
                  [&](int column, int row) { return colourOf<channel>(frame, column, row); });
}

}  // namespace

int rgbLevelAt(const ImageDesc& frame, int x, int y) {
    const uint8_t* p = frame.plane[0] + int64_t(y) * frame.pitch[0] + 3 * x;
    return levelOf(p[byteOf(frame, Blue)], p[byteOf(frame, Green)], p[byteOf(frame, Red)]);
}

void readRgbAsGray(const ImageDesc& frame, const float* x, const float* y, int count, uint8_t* out) {
    readPositions(frame, x, y, count, out, [&](int column, int row) {
        return levelOf(colourOf<Blue>(frame, column, row), colourOf<Green>(frame, column, row),
                       colourOf<Red>(frame, column, row));
    });
}

bool hasColours(const ImageDesc& frame) { return frame.format != PIXFMT_GRAY && hasPlanes(frame); }

const DistReadRow kReadColour[3] = {readChannel<Blue>, readChannel<Green>, readChannel<Red>};
