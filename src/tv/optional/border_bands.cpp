// Bands around a matrix, and the bytes of a constant one.
#include "tv/optional/border_bands.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstring>
#include <vector>

#include "platform/numeric.h"
#include "tv/error.h"

namespace tv {

namespace {

template <class Int>
void putInteger(double value, uint8_t* out) {
    // Halves go away from zero, so 2.5 gives 3 and -2.5 gives -3, before the value is cut to the
    // range of Int.
    const Int rounded = saturateToInt<Int>(std::round(value));
    std::memcpy(out, &rounded, sizeof rounded);
}

void putChannel(double value, int depth, uint8_t* out) {
    switch (depth) {
        case kU8: return putInteger<uint8_t>(value, out);
        case kS8: return putInteger<int8_t>(value, out);
        case kU16: return putInteger<uint16_t>(value, out);
        case kS16: return putInteger<int16_t>(value, out);
        case kS32: return putInteger<int32_t>(value, out);
        case kF32: {
            // Converting a double beyond float's range is undefined, so 1e300 is first cut to
            // FLT_MAX.
            const float cut = float(std::clamp(value, -double(FLT_MAX), double(FLT_MAX)));
            std::memcpy(out, &cut, sizeof cut);
            return;
        }
        case kF64: std::memcpy(out, &value, sizeof value); return;
        default: fail(153, kUnsupportedFormat, "    ");
    }
}

}  // namespace

void scalarToRawData(const double* value, void* buffer, int type, int unrollTo) {
    const int channels = channelsOf(type), size = elementSizeOf(type) / channels;
    require(channels <= 4, 135, "cn <= 4");
    auto* out = static_cast<uint8_t*>(buffer);
    for (int i = 0; i < channels; ++i) putChannel(value[i], depthOf(type), out + i * size);
    // Each byte repeats the one a whole pixel earlier, so copies feed later copies: with three
    // 8-bit channels, byte 3 comes from byte 0 and byte 6 from byte 3. unrollTo counts channels,
    // not pixels.
    for (int i = channels * size; i < unrollTo * size; ++i) out[i] = out[i - channels * size];
}

void makeBorder(Mat& m, int top, int bottom, int left, int right, int borderType, const double* value) {
    require(top >= 0 && bottom >= 0 && left >= 0 && right >= 0, 153,
            "top >= 0 && bottom >= 0 && left >= 0 && right >= 0");
    require(borderType != BORDER_TRANSPARENT, 154, "borderType != BORDER_TRANSPARENT");
    if (top + bottom + left + right == 0) return;
    // m already includes the band, so width and height are those of the part inside it.
    const int width = m.cols - left - right, height = m.rows - top - bottom, size = m.elementSize();
    const size_t rowBytes = size_t(m.cols) * size;
    if (borderType == BORDER_CONSTANT) {
        // value holds just four numbers, so more channels work only if all four are equal. The
        // depth alone is then passed as the type, and value[0] is repeated for every channel of
        // the row.
        if (m.channels() > 4)
            require(value[0] == value[1] && value[0] == value[2] && value[0] == value[3], 171,
                    "value[0] == value[1] && value[0] == value[2] && value[0] == value[3]");
        std::vector<uint8_t> row(rowBytes);
        scalarToRawData(value, row.data(), m.channels() > 4 ? m.depth() : m.type(), m.channels() * m.cols);
        for (int y = 0; y < m.rows; ++y) {
            const bool inside = y >= top && y < top + height;
            // Rows above and below are filled whole, the others only at both ends. The right end
            // can also be copied from the start of row, since the pattern repeats with each pixel.
            std::memcpy(m.row(y), row.data(), inside ? size_t(left) * size : rowBytes);
            if (inside) std::memcpy(m.row(y) + size_t(left + width) * size, row.data(), size_t(right) * size);
        }
        return;
    }
    // Maps a position counted from the inner part's edge to one inside it. With len 5,
    // BORDER_REPLICATE turns -2 into 0 and 6 into 4; the other types leave positions inside as
    // they are.
    const auto inside = [borderType](int p, int len) {
        if (borderType == BORDER_REPLICATE) return std::clamp(p, 0, len - 1);
        return p >= 0 && p < len ? p : borderInterpolate(p, len, borderType);
    };
    std::vector<int> from(size_t(left) + right);  // the column that each border column repeats
    for (int i = 0; i < left; ++i) from[i] = left + inside(i - left, width);
    for (int i = 0; i < right; ++i) from[left + i] = left + inside(width + i, width);
    // The side columns must be done before the rows above and below: those are copied at full
    // width from finished inner rows, which also fills the corners.
    for (int y = top; y < top + height; ++y)
        for (int i = 0; i < left + right; ++i)
            std::memcpy(m.row(y) + int64_t(i < left ? i : width + i) * size, m.row(y) + int64_t(from[i]) * size, size);
    for (int y = 0; y < m.rows; ++y)
        if (y < top || y >= top + height) std::memcpy(m.row(y), m.row(top + inside(y - top, height)), rowBytes);
}

void copyMakeBorder(const Mat& src, Mat& dst, int top, int bottom, int left, int right, int borderType,
                    const double* value) {
    // create may replace the pixels of dst, which would lose the source if both were the same
    // object.
    require(&src != &dst, 182, "&src != &dst");
    dst.create(src.rows + top + bottom, src.cols + left + right, src.type());
    // inner is a view into dst, so the copy lands where makeBorder then reads it.
    Mat inner(dst, Range{top, top + src.rows}, Range{left, left + src.cols});
    src.copyTo(inner);
    makeBorder(dst, top, bottom, left, right, borderType, value);
}

}  // namespace tv
