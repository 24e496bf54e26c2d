#include "portrait/area_reduce.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/mcv/convert_layout.h"
#include "platform/status.h"
#include "platform/yuv_pixel.h"

namespace {

// A plane, and how many picture rows share one of its rows, as a power of two.
struct PlaneRows {
    const uint8_t* data;
    int32_t pitch, bytes;  // from row to row, and of a row's samples
    int32_t rowShift, lastRow;
    const uint8_t* row(int32_t y) const { return data + int64_t(std::min(y >> rowShift, lastRow)) * pitch; }
};

// Where one channel's samples lie in the rows of a plane.
struct Channel {
    int32_t plane, offset, step;  // step: bytes from one sample to the next
    int32_t columnShift;          // pixels a sample, as a power of two
    int32_t lastColumn;           // an odd last pixel takes it, too
};

struct Source {
    std::vector<PlaneRows> planes;
    Channel channel[3];  // B, G, R or Y, U, V
    bool yuv;
};

// False for a format that can't be read.
bool describe(const ImageDesc& image, Source* out) {
    if (image.format != PIXFMT_BGR24 && image.format != PIXFMT_YUYV && image.format != PIXFMT_I420 &&
        !isSemiPlanar420(image.format))
        return false;
    const mcv::PixelLayout& layout = mcv::pixelLayout(image.format);
    out->yuv = layout.model == mcv::ColorModel::Yuv;
    for (int c = 0; c < 3; ++c) {
        const mcv::ChannelSite& site = layout.channel[out->yuv ? c : 2 - c];
        const int half = c > 0 && layout.halfColumns;
        out->channel[c] = {site.plane, site.offset, site.step, half, std::max((image.width >> half) - 1, 0)};
    }
    const FormatGeometry& f = *formatGeometry(image.format);
    for (int p = 0; p < f.planes; ++p)
        out->planes.push_back({image.plane[p], image.pitch[p], 0, f.plane[p].shiftY,
                               std::max((image.height >> f.plane[p].shiftY) - 1, 0)});
    for (const Channel& c : out->channel) {
        int32_t& bytes = out->planes[size_t(c.plane)].bytes;
        bytes = std::max(bytes, c.lastColumn * c.step + c.offset + 1);
    }
    return true;
}

// What the columns count for in one output pixel, as a part of it with `bits` fraction bits: `whole` for those from
// first to end - 1, less for the one before and the one behind them. Where they are not covered at all, that is 0.
struct Columns {
    int32_t first, end;
    uint32_t before, behind;
};

struct Weights {
    std::vector<Columns> columns;
    uint32_t whole;
    int bits = 14;
};

bool weigh(int32_t srcWidth, int32_t srcHeight, int32_t dstWidth, int32_t dstHeight, Weights* out) {
    const float scale = float(srcWidth) / float(dstWidth), share = 1 / (scale * (float(srcHeight) / float(dstHeight)));
    // Where hundreds of pixels become one, as in photographs above 80 megapixels, each counts for so little that 14
    // bits would round the brightness to another. 22 still let the sums fit.
    if (share < 1.0f / 800) out->bits = 22;
    const float one = float(1 << out->bits);
    const auto weight = [=](float covered) { return uint32_t(int(2 * (share * covered * one) + 1) >> 1); };
    out->whole = weight(1);
    out->columns.resize(size_t(dstWidth));
    for (int32_t x = 0; x < dstWidth; ++x) {
        const float begin = scale * float(x), end = begin + scale;
        Columns& c = out->columns[size_t(x)];
        c.first = int32_t(std::ceil(begin));
        c.end = int32_t(std::floor(end));
        c.before = begin < float(c.first) ? weight(float(c.first) - begin) : 0;
        const bool part = double(end - float(c.end)) > 0.001;
        c.behind = part ? weight(end - float(c.end)) : 0;
        if (c.first >= srcWidth || c.end > srcWidth || (part && c.end >= srcWidth)) return false;
    }
    return true;
}

// Adds rows up column by column before any is weighted: the sum is the same, and most of the work is plain additions.
// 16 bits hold 257 rows.
template <class Sum>
class RowSums {
public:
    explicit RowSums(const Source& source) : source_(source) {
        for (const PlaneRows& plane : source.planes) sums_.emplace_back(size_t(plane.bytes));
        int32_t samples = 0;
        for (const Channel& channel : source.channel) samples = std::max(samples, channel.lastColumn + 1);
        before_.resize(size_t(samples));
    }
    void add(int32_t first, int32_t end) {
        for (size_t p = 0; p < sums_.size(); ++p) {
            const PlaneRows& plane = source_.planes[p];
            for (int32_t y = first; y < end;) {
                const uint8_t* row = plane.row(y);
                Sum times = 0;  // picture rows that this one stands for
                for (; y < end && plane.row(y) == row; ++y) ++times;
                Sum* __restrict sums = sums_[p].data();
                const int32_t bytes = plane.bytes;
                for (int32_t i = 0; i < bytes; ++i) sums[i] = Sum(sums[i] + times * row[i]);
            }
        }
    }
    // Writes three values an output pixel, and starts afresh.
    void take(const Weights& weights, uint32_t* out) {
        for (int c = 0; c < 3; ++c) {
            const Channel channel = source_.channel[c];
            const Sum* sums = sums_[size_t(channel.plane)].data() + channel.offset;
            const auto at = [&](int32_t x) {
                return uint32_t(sums[std::min(x >> channel.columnShift, channel.lastColumn) * channel.step]);
            };
            uint32_t* before = before_.data();
            before[0] = 0;
            for (int32_t i = 0; i < channel.lastColumn; ++i) before[i + 1] = before[i] + sums[i * channel.step];
            // What the pixels left of x add up to.
            const auto upTo = [&](int32_t x) {
                const int32_t sample = std::min(x >> channel.columnShift, channel.lastColumn);
                return (before[sample] << channel.columnShift) + uint32_t(x - (sample << channel.columnShift)) * at(x);
            };
            uint32_t* value = out + c;
            for (const Columns& columns : weights.columns) {
                *value = columns.first < columns.end ? (upTo(columns.end) - upTo(columns.first)) * weights.whole : 0;
                if (columns.before) *value += at(columns.first - 1) * columns.before;
                if (columns.behind) *value += at(columns.end) * columns.behind;
                value += 3;
            }
        }
        for (std::vector<Sum>& sums : sums_) std::fill(sums.begin(), sums.end(), Sum(0));
    }

private:
    const Source& source_;
    std::vector<std::vector<Sum>> sums_;  // of each plane's bytes
    std::vector<uint32_t> before_;        // of one channel: what the samples before each one add up to
};

// Source rows have a height of 1024; an output row ends somewhere in its last source row, and the rest of that one
// belongs to the next output row.
int64_t rowHeight(int32_t srcHeight, int32_t dstHeight) { return ((int64_t(srcHeight) * 2048) / dstHeight + 1) >> 1; }

struct RowCut {
    int32_t last;  // source row
    int64_t over;  // how much of it is left, below 1 when nothing is
};

RowCut cutBehind(int32_t row, int64_t height, int32_t srcHeight) {
    const int64_t end = (row + 1) * height, last = std::min<int64_t>((end + 1023) / 1024 - 1, srcHeight - 1);
    return {int32_t(last), (last + 1) * 1024 - end};
}

template <class Sum>
void reduceRows(const Source& source, int32_t srcHeight, ImageDesc* dst, const Weights& weights, int32_t first,
                int32_t end) {
    const int64_t height = rowHeight(srcHeight, dst->height);
    const int bits = weights.bits;
    const size_t values = size_t(dst->width) * 3;
    RowSums<Sum> sums(source);
    std::vector<uint32_t> inner(values), last(values);  // weighted sums: of the rows that lie inside, of the last one
    RowCut previous = {-1, 0};
    if (first > 0) {
        previous = cutBehind(first - 1, height, srcHeight);
        sums.add(previous.last, previous.last + 1);
        sums.take(weights, last.data());
    }
    for (int32_t y = first; y < end; ++y) {
        uint8_t* out = dst->plane[0] + int64_t(y) * dst->pitch[0];
        const RowCut cut = cutBehind(y, height, srcHeight);
        if (cut.last == previous.last) return;
        sums.add(previous.last + 1, cut.last);
        sums.take(weights, inner.data());
        if (previous.over > 0)
            for (size_t i = 0; i < values; ++i)
                inner[i] += uint32_t(((uint64_t(last[i]) * uint64_t(previous.over) >> 9) + 1) >> 1);
        sums.add(cut.last, cut.last + 1);
        sums.take(weights, last.data());
        for (size_t i = 0; i < values; i += 3) {
            int value[3];
            for (size_t c = 0; c < 3; ++c) {
                const uint64_t k = inner[i + c], s = last[i + c];
                value[c] = cut.over > 0 ? int((((s * uint64_t(1024 - cut.over) + k * 1024) >> (9 + bits)) + 1) >> 1)
                                        : int((((k + s) >> (bits - 1)) + 1) >> 1);
            }
            if (source.yuv)
                yuvToBgr(value[0], value[1], value[2], out + i);
            else
                for (size_t c = 0; c < 3; ++c) out[i + c] = clampToByte(value[c]);
        }
        previous = cut;
    }
}

// Exactly 2:1 from a semi-planar picture: the mean of four luma samples, and the chroma as it is.
void halveRow(const Source& source, int32_t y, int32_t width, uint8_t* out) {
    constexpr int kPiece = 512;
    uint8_t b[kPiece], g[kPiece], r[kPiece];
    const uint8_t *upper = source.planes[0].row(2 * y), *lower = source.planes[0].row(2 * y + 1);
    const uint8_t* chroma = source.planes[1].row(2 * y);
    const uint8_t *u = chroma + source.channel[1].offset, *v = chroma + source.channel[2].offset;
    for (int32_t x0 = 0; x0 < width; x0 += kPiece) {
        const int count = std::min(kPiece, width - x0);
        for (int i = 0; i < count; ++i) {
            const int x = 2 * (x0 + i);
            const int mean = (upper[x] + upper[x + 1] + lower[x] + lower[x + 1] + 2) >> 2;
            yuvToBgr(mean, u[x], v[x], b[i], g[i], r[i]);
        }
        uint8_t* bgr = out + 3 * int64_t(x0);
        for (int i = 0; i < count; ++i) {
            bgr[3 * i] = b[i];
            bgr[3 * i + 1] = g[i];
            bgr[3 * i + 2] = r[i];
        }
    }
}

}  // namespace

uint32_t reduceToBgr(ParallelEngine* pool, const ImageDesc* src, ImageDesc* dst) {
    Source source;
    if (!describe(*src, &source)) return QVX_UNSUPPORTED;
    const int32_t width = src->width, height = src->height;
    if (width < dst->width || height < dst->height) return QVX_OK;
    // These sides leave no rounding, so the general way would give the same.
    if (isSemiPlanar420(src->format) && width % 8 == 0 && height % 8 == 0 && dst->width * 2 == width &&
        dst->height * 2 == height) {
        runBands(pool, freeBands(pool, dst->height), dst->height, 1, [&](int, int first, int end) {
            for (int y = first; y < end; ++y)
                halveRow(source, y, dst->width, dst->plane[0] + int64_t(y) * dst->pitch[0]);
        });
        return QVX_OK;
    }
    return guarded([&]() -> uint32_t {
        Weights weights;
        if (!weigh(width, height, dst->width, dst->height, &weights)) return QVX_NOT_READY;
        const auto reduce = height / dst->height < 256 ? reduceRows<uint16_t> : reduceRows<uint32_t>;
        runBands(pool, freeBands(pool, dst->height, 16), dst->height, 1,
                 [&](int, int first, int end) { reduce(source, height, dst, weights, first, end); });
        // Rounding can use up the source before the last rows: they repeat the one above.
        const int64_t high = rowHeight(height, dst->height);
        for (int32_t y = 1; y < dst->height; ++y)
            if (cutBehind(y, high, height).last == cutBehind(y - 1, high, height).last)
                std::copy_n(dst->plane[0] + int64_t(y - 1) * dst->pitch[0], size_t(dst->width) * 3,
                            dst->plane[0] + int64_t(y) * dst->pitch[0]);
        return QVX_OK;
    });
}
