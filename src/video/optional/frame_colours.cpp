#include "video/optional/frame_colours.h"

#include "platform/film_frame.h"

namespace {

enum Channel { Blue, Green, Red };

int byteOf(const ImageDesc& rgb, int channel) { return rgb.format == PIXFMT_BGR24 ? channel : 2 - channel; }
int levelOf(int blue, int green, int red) { return (75 * green + 38 * red + 15 * blue) >> 7; }

int rgbMean(const ImageDesc& frame, int column, int row, int channel) {
    return meanOfFour(frame, column, row, 3, byteOf(frame, channel));
}

template <Channel channel>
void readChannel(const ImageDesc& frame, const float* x, const float* y, int count, uint8_t* out) {
    if (isRgb24(frame.format))
        return readPositions(frame, x, y, count, out,
                             [&](int column, int row) { return rgbMean(frame, column, row, channel); });
    const ChromaView chroma = chromaView(frame);
    readPositions(frame, x, y, count, out, [&](int column, int row) {
        const int at = column / 2 * chroma.step;
        const int u = chroma.u.row(row / 2)[at] - 128, v = chroma.v.row(row / 2)[at] - 128;
        const int more = channel == Blue    ? 177 * u / 100
                         : channel == Green ? -(71 * v / 100) - 34 * u / 100
                                            : 140 * v / 100;
        return clampToByte(meanOfFour(frame, column, row) + more);
    });
}

}  // namespace

int rgbLevelAt(const ImageDesc& frame, int x, int y) {
    const uint8_t* p = frame.plane[0] + int64_t(y) * frame.pitch[0] + 3 * x;
    return levelOf(p[byteOf(frame, Blue)], p[byteOf(frame, Green)], p[byteOf(frame, Red)]);
}

void readRgbAsGray(const ImageDesc& frame, const float* x, const float* y, int count, uint8_t* out) {
    readPositions(frame, x, y, count, out, [&](int column, int row) {
        return levelOf(rgbMean(frame, column, row, Blue), rgbMean(frame, column, row, Green),
                       rgbMean(frame, column, row, Red));
    });
}

bool hasColours(const ImageDesc& frame) { return frame.format != PIXFMT_GRAY && hasPlanes(frame); }

const DistReadRow kReadColour[3] = {readChannel<Blue>, readChannel<Green>, readChannel<Red>};
