// The bicubic kernel as a table of weights, and the reductions that only pick and average samples.
#include "platform/mcv/optional/resize_cubic.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "platform/numeric.h"

namespace {

// Weights of the sample next to a position and of the one beyond it, in 1024ths, by distance.
struct CubicWeights {
    // For a distance d, near is W(d) and far is W(1 + d); far is zero or negative.
    int32_t near, far;
};

// W(d) is the cubic convolution kernel with a = -0.5.
constexpr std::array<CubicWeights, 1025> makeCubicTable() {
    // Both ends are needed: 1025 entries let a fraction of 0 look up 1024 - 0 as well.
    std::array<CubicWeights, 1025> table = {};
    for (int k = 0; k <= 1024; ++k) {
        const double d = k / 1024.0, e = d + 1;
        const double near = 1.5 * d * d * d - 2.5 * d * d + 1;
        const double far = -0.5 * e * e * e + 2.5 * e * e - 4 * e + 2;
        // The cast cuts towards zero, so negative weights are not rounded like positive ones. At k
        // = 512 near is 576.5, cut to 576, and far is -63.5, cut to -63.
        table[size_t(k)] = {int32_t(near * 1024 + 0.5), int32_t(far * 1024 + 0.5)};
    }
    return table;
}
constexpr auto McvCubicTable = makeCubicTable();

struct Taps {
    int32_t w[4];  // of the samples -1, 0, 1 and 2
    // The four samples lie at distances 1 + f, f, 1 - f and 2 - f. With f = 0 the weights are 0,
    // 1024, 0, 0 and the sample passes unchanged.
    explicit Taps(int f)
        : w{McvCubicTable[f].far, McvCubicTable[f].near, McvCubicTable[1024 - f].near, McvCubicTable[1024 - f].far} {}
};

// A destination index in the source: sample, and distance from it in 1024ths.
struct Position {
    int64_t sample, fraction;
    Position(int d, float scale) {
        // There is no half-pixel offset: destination 0 lies exactly on source 0. From 10 to 4
        // columns the scale is 2.5, so index 1 gives sample 2 and fraction 512.
        const float s = float(d) * scale;
        sample = int64_t(s);
        // Rounding can bring the fraction up to 1024, which the table still covers.
        fraction = int64_t(std::fma(s - float(sample), 1024.0f, 0.5f));
    }
};

struct Plane {
    const uint8_t* data;
    int width, height, pitch;
    // Rows beyond the top or bottom repeat the edge row, so the filter needs no special case
    // there.
    const uint8_t* row(int64_t y) const { return data + std::clamp<int64_t>(y, 0, height - 1) * pitch; }
};

// Filters the luma along the rows first and then down the columns, keeping four filtered source
// rows. The column positions are computed once in the constructor and serve the chroma as well.
// All working memory lies in the caller's buffer, which must outlive the object and be aligned for
// int64_t.
class CubicResizer {
public:
    CubicResizer(uint8_t* buffer, const Plane& src, int width, int height)
        : src_(src), width_(width), height_(height), columns_(reinterpret_cast<Position*>(buffer)) {
        // The positions take 16 bytes a column and the four rows 4 bytes each, which makes the 32
        // bytes a column that resize asks for.
        auto* rows = reinterpret_cast<int32_t*>(columns_ + width);
        for (int i = 0; i < 4; ++i) rows_[i] = rows + i * width;
        for (int x = 0; x < width; ++x) columns_[x] = Position(x, float(src.width) / float(width));
    }

    void luma(uint8_t* dst, int pitch) {
        // Rows held - 1 to held + 2 are in rows_, in that order. The start value lies far enough
        // back that the first output row loads all four.
        int64_t held = -100;  // rows_ hold the source rows around this one
        for (int y = 0; y < height_; ++y) {
            const Position p(y, float(src_.height) / float(height_));
            while (held < p.sample) {
                // After a long jump only the last four rows are filtered: going from 0 to 10, held
                // takes 7, 8, 9 and 10 and loads rows 9 to 12. When enlarging, an output row often
                // needs no new one.
                held = std::max(held + 1, p.sample - 3);
                // Only the pointers move; the oldest row ends up last and is overwritten.
                std::rotate(rows_, rows_ + 1, rows_ + 4);
                filter(src_.row(held + 2), rows_[3]);
            }
            const Taps t(int(p.fraction));
            for (int x = 0; x < width_; ++x) {
                // Both passes leave their factor of 1024 in the sum, 2^20 together, and this is
                // half of it for rounding.
                int64_t sum = 1 << 19;
                for (int i = 0; i < 4; ++i) sum += int64_t(t.w[i]) * rows_[i][x];
                // The negative weights can push the result below 0 or above 255 next to sharp
                // edges, so it must be clamped.
                dst[int64_t(y) * pitch + x] = clampToByte(int(sum >> 20));
            }
        }
    }

    // The luma column whose chroma sample an even destination column takes. At the left border that is one pair
    // further in, where the luma filter has no room to its left.
    int64_t chromaColumn(int x) const {
        const int64_t i = columns_[x].sample;
        // Near the right border the column before is taken. From 10 to 20 columns, column 16 has
        // sample 8; 8 + 2 is not below 10, so it takes column 7, which is pair 3.
        const int64_t from = i < 1 ? i + 2 : i + 2 < src_.width ? i : i - 1;
        // Half of this bound is the last whole pair: width 5 gives column 3 and pair 1.
        return std::min<int64_t>(from, src_.width - 1 - src_.width % 2);
    }
    int chromaRow(int r) const {
        // The scale comes from the halved heights, not from the luma positions, and the result is
        // cut down, with no weighting between rows.
        const int from = src_.height / 2, to = height_ / 2;
        return std::min(int(float(from) / float(to) * float(r)), from - 1);
    }

private:
    void filter(const uint8_t* in, int32_t* out) const {
        for (int x = 0; x < width_; ++x) {
            const Taps t(int(columns_[x].fraction));
            // The result stays in 1024ths, so the only rounding happens at the end of the vertical
            // pass.
            out[x] = 0;
            for (int i = 0; i < 4; ++i)
                out[x] += t.w[i] * in[std::clamp<int64_t>(columns_[x].sample + i - 1, 0, src_.width - 1)];
        }
    }

    Plane src_;
    int width_, height_;
    // Both point into the caller's buffer, and luma reorders rows_ as it advances.
    Position* columns_;
    int32_t* rows_[4];
};

void copyRows(const uint8_t* src, int srcPitch, uint8_t* dst, int dstPitch, int bytes, int rows) {
    for (int y = 0; y < rows; ++y) std::memcpy(dst + int64_t(y) * dstPitch, src + int64_t(y) * srcPitch, size_t(bytes));
}

// Luma and `Planes` chroma planes with samples of `Bytes` bytes.
struct ChromaPlane {
    const uint8_t* src;
    int srcPitch;
    uint8_t* dst;
    int dstPitch;
};

// Bytes is the size of one chroma sample: 2 copies an interleaved pair whole, 1 serves separate
// planes. Luma is filtered, chroma is only picked.
template <int Bytes, size_t Planes>
int32_t resize(uint8_t* buffer, int32_t bufferSize, const Plane& src, uint8_t* dst, int width, int height, int pitch,
               const std::array<ChromaPlane, Planes>& chroma) {
    if (!src.data || !dst) return MCV_NULL;
    for (const ChromaPlane& c : chroma)
        if (!c.src || !c.dst) return MCV_NULL;
    // Equal sizes are a plain copy, which needs no buffer and is also allowed for sides below 5.
    // That is why the buffer is tested only afterwards.
    if (src.width == width && src.height == height) {
        copyRows(src.data, src.pitch, dst, pitch, width, height);
        for (const ChromaPlane& c : chroma)
            copyRows(c.src, c.srcPitch, c.dst, c.dstPitch, width / 2 * Bytes, height / 2);
        return MCV_OK;
    }
    if (!buffer) return MCV_NULL;
    // Checked before anything is written, so a refusal leaves the destination as it was.
    if (std::min({src.width, src.height, width, height}) < 5 || bufferSize < int64_t(32) * width) return MCV_REFUSED;
    CubicResizer resizer(buffer, src, width, height);
    resizer.luma(dst, pitch);
    for (const ChromaPlane& c : chroma)
        for (int y = 0; y < height / 2; ++y) {
            const uint8_t* in = c.src + int64_t(resizer.chromaRow(y)) * c.srcPitch;
            uint8_t* out = c.dst + int64_t(y) * c.dstPitch;
            // chromaColumn gives a luma column; half of it is the pair, and Bytes turns that into
            // an offset.
            for (int x = 0; x < width / 2; ++x)
                std::memcpy(out + x * Bytes, in + resizer.chromaColumn(2 * x) / 2 * Bytes, Bytes);
        }
    return MCV_OK;
}

}  // namespace

int32_t mcvResizeGrayCubic(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                           int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch) {
    // With no chroma planes the array is empty and its loops do nothing.
    return resize<1, 0>(buffer, bufferSize, {src, srcWidth, srcHeight, srcPitch}, dst, dstWidth, dstHeight, dstPitch,
                        {});
}

int32_t mcvResizeNV21Cubic(uint8_t* buffer, int32_t bufferSize, const uint8_t* srcY, int32_t srcYPitch,
                           const uint8_t* srcVU, int32_t srcVUPitch, int32_t srcWidth, int32_t srcHeight, uint8_t* dstY,
                           int32_t dstYPitch, uint8_t* dstVU, int32_t dstVUPitch, int32_t dstWidth, int32_t dstHeight) {
    return resize<2, 1>(buffer, bufferSize, {srcY, srcWidth, srcHeight, srcYPitch}, dstY, dstWidth, dstHeight,
                        dstYPitch, {{{srcVU, srcVUPitch, dstVU, dstVUPitch}}});
}

int32_t mcvResizeI420Cubic(uint8_t* buffer, int32_t bufferSize, const uint8_t* srcY, int32_t srcYPitch,
                           const uint8_t* srcU, int32_t srcUPitch, const uint8_t* srcV, int32_t srcVPitch,
                           int32_t srcWidth, int32_t srcHeight, uint8_t* dstY, int32_t dstYPitch, uint8_t* dstU,
                           int32_t dstUPitch, uint8_t* dstV, int32_t dstVPitch, int32_t dstWidth, int32_t dstHeight) {
    return resize<1, 2>(buffer, bufferSize, {srcY, srcWidth, srcHeight, srcYPitch}, dstY, dstWidth, dstHeight,
                        dstYPitch, {{{srcU, srcUPitch, dstU, dstUPitch}, {srcV, srcVPitch, dstV, dstVPitch}}});
}

int32_t mcvReduceYUYVToPlanes(const uint8_t* src, int32_t srcPitch, int32_t srcWidth, int32_t srcHeight, uint8_t* dstA,
                              int32_t pitchA, uint8_t* dstB, int32_t pitchB, uint8_t* dstC, int32_t pitchC,
                              const int32_t* region) {
    if (!src || !dstA || !dstB || !dstC) return MCV_NULL;
    // The region counts in destination pixels with inclusive ends. The source size is used only
    // here, so a region given by the caller is not clipped.
    const int32_t whole[] = {0, 0, srcWidth / 4 - 1, srcHeight / 2 - 1};
    if (!region) region = whole;
    for (int32_t y = region[1]; y <= region[3]; ++y)
        for (int32_t x = region[0] & ~1; x <= region[2]; ++x) {
            // One output pixel stands for 4 x 2 source pixels, 8 bytes wide, and takes the first
            // pair without averaging. Output (3, 2) reads row 4 from byte 24.
            const uint8_t* in = src + int64_t(2 * y) * srcPitch + 8 * int64_t(x);
            dstA[int64_t(y) * pitchA + x] = in[0];
            dstB[int64_t(y) * pitchB + x] = in[1];
            dstC[int64_t(y) * pitchC + x] = in[3];
        }
    return MCV_OK;
}

int32_t mcvReduceNV21By16(const ImageDesc* src, const ImageDesc* dst, uint32_t mode) {
    if (!src || !dst) return MCV_NULL;
    // The source must be exactly 16 times the destination on both sides, so every block below is
    // complete.
    if (std::min({dst->width, dst->height, src->height}) < 3 || src->width != int64_t(16) * dst->width ||
        src->height != int64_t(16) * dst->height || mode != 1 ||
        (src->format != dst->format && src->format != PIXFMT_NV21))
        return MCV_REFUSED;
    if (!src->plane[0] || !src->plane[1] || !dst->plane[0]) return MCV_NULL;
    // The mean of `rows` x `count` samples, two rows and `step` bytes apart.
    auto mean = [](const uint8_t* in, int pitch, int rows, int count, int step) {
        int sum = 0;
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < count; ++x) sum += in[int64_t(2 * y) * pitch + x * step];
        // The quotient is cut, not rounded.
        return uint8_t(sum / (rows * count));
    };
    for (int y = 0; y < dst->height; ++y)
        for (int x = 0; x < dst->width; ++x) {
            // Only the middle of each 16 x 16 block is sampled: rows 4, 6, 8 and 10, columns 4 to
            // 11, 32 samples in all.
            const uint8_t* in = src->plane[0] + int64_t(16 * y + 4) * src->pitch[0] + 16 * x + 4;
            dst->plane[0][int64_t(y) * dst->pitch[0] + x] = mean(in, src->pitch[0], 4, 8, 1);
        }
    // Without a second destination plane only luma is made. An odd last row or column gets no
    // chroma.
    for (int y = 0; dst->plane[1] && y + 1 < dst->height; y += 2)
        for (int x = 0; x < (dst->width & ~1); ++x) {
            const int pair = x & ~1, byte = x & 1;
            // Destination bytes come in pairs, and byte picks one of the two components. For x =
            // 5, y = 2 the samples are bytes 69, 71, 73 and 75 of chroma rows 18 and 20.
            const uint8_t* in = src->plane[1] + int64_t(8 * y + 2) * src->pitch[1] + 16 * pair + 4 + byte;
            dst->plane[1][int64_t(y / 2) * dst->pitch[1] + x] = mean(in, src->pitch[1], 2, 4, 2);
        }
    return MCV_OK;
}
