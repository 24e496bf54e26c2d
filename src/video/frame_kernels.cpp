// Reduces a frame, blurs the small copy and brings it back to full size.
//
// Every byte of the frame is read once on the way down and written once on the way up; the rows in between are worked
// on while they are in the cache. Loops use 16-bit numbers where the values fit: vectors hold more of them.
#include "video/frame_kernels.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/film_frame.h"
#include "platform/scale.h"

namespace {

constexpr int kMaxBands = 16;

// A band's share of an image: the same part of every plane, whatever its height.
struct Band {
    int index, count;
    int first(int rows) const { return int(int64_t(rows) * index / count); }
    int end(int rows) const { return int(int64_t(rows) * (index + 1) / count); }
    bool last() const { return index == count - 1; }
};

// body(band) for bands of at least minRows of the rows.
template <class Body>
void forBands(VideoEngine* engine, int rows, int minRows, Body&& body) {
    const int count = std::min(freeBands(engine->stripePool.get(), rows, minRows), kMaxBands);
    runBands(engine->stripePool.get(), count, count, 1, [&](int, int first, int end) {
        for (int i = first; i < end; ++i) body(Band{i, count});
    });
}

inline uint32_t loadPair(const uint8_t* p) {
    uint16_t v;
    std::memcpy(&v, p, 2);
    return v;
}

// ---- Down ----

// Both reductions of one plane; an odd last row of the half-size one is in no quarter-size row.
template <class HalfRow, class QuarterRow>
void reduce(Band band, int halfRows, int quarterRows, HalfRow&& half, QuarterRow&& quarter) {
    for (int y = band.first(quarterRows); y < band.end(quarterRows); ++y) {
        half(2 * y);
        half(2 * y + 1);
        quarter(y);
    }
    if (band.last())
        for (int y = 2 * quarterRows; y < halfRows; ++y) half(y);
}

// ---- Blur ----

template <int Taps>
struct Kernel {
    uint16_t weights[Taps];
    int shift;           // of the sum after both passes
    bool repeatsCentre;  // what stands for pixels beyond the left and right edge: the middle one, or the last
};

// For chroma. Puts it back to where the luma is: both enlargements leave it 3 pixels of the frame too far left and up.
constexpr Kernel<3> kBlur3 = {{8, 6, 2}, 8, false};
constexpr Kernel<5> kBlur5 = {{1, 4, 6, 4, 1}, 8, false};
constexpr Kernel<7> kBlur7 = {{8, 28, 56, 72, 56, 28, 8}, 16, true};
constexpr Kernel<9> kBlur9 = {{4, 13, 30, 51, 60, 51, 30, 13, 4}, 16, true};

// Across one row. Step: bytes from one sample to the next of the same channel.
template <int Step, int Taps>
void blurAcross(const Kernel<Taps>& k, const uint8_t* src, int bytes, uint16_t* __restrict out) {
    constexpr int kReach = Taps / 2 * Step;
    auto edge = [&](int i) {
        uint32_t sum = 0;
        for (int t = 0; t < Taps; ++t) {
            int at = i + t * Step - kReach;
            if (at < 0) at = k.repeatsCentre ? i : i % Step;
            if (at >= bytes) at = k.repeatsCentre ? i : bytes - Step + i % Step;
            sum += uint32_t(k.weights[t]) * src[at];
        }
        out[i] = uint16_t(sum);
    };
    const int first = std::min(kReach, bytes), end = std::max(bytes - kReach, first);
    for (int i = 0; i < first; ++i) edge(i);
    for (int i = first; i < end; ++i) {
        uint16_t sum = 0;
        for (int t = 0; t < Taps; ++t) sum = uint16_t(sum + k.weights[t] * src[i + t * Step - kReach]);
        out[i] = sum;
    }
    for (int i = end; i < bytes; ++i) edge(i);
}

// half: half a level of the sum, or 0 to round down.
template <class Sum, int Taps>
void blurDown(const Kernel<Taps>& k, Sum half, const uint16_t* const (&rows)[Taps], int bytes,
              uint8_t* __restrict out) {
    for (int i = 0; i < bytes; ++i) {
        Sum sum = half;
        for (int t = 0; t < Taps; ++t) sum = Sum(sum + Sum(k.weights[t]) * rows[t][i]);
        out[i] = uint8_t(sum >> k.shift);
    }
}

// The band's rows of one plane. lines holds a row of sums for each tap.
template <int Step, class Sum, int Taps>
void blurPlane(const Kernel<Taps>& k, Band band, const VideoImage& src, const VideoImage& dst, int plane, int bytes,
               int height, uint16_t* lines) {
    const int first = band.first(height), end = band.end(height);
    // Chroma is rounded up by all other steps: gray with grain would turn pink.
    const Sum half = Step == 2 ? 0 : Sum(1u << (k.shift - 1));
    auto line = [&](int y) { return lines + size_t((y + Taps) % Taps) * bytes; };
    auto across = [&](int y) { blurAcross<Step>(k, src.row(std::clamp(y, 0, height - 1), plane), bytes, line(y)); };
    for (int y = first - Taps / 2; y < first + Taps / 2; ++y) across(y);
    for (int y = first; y < end; ++y) {
        across(y + Taps / 2);
        const uint16_t* rows[Taps];
        for (int t = 0; t < Taps; ++t) rows[t] = line(y + t - Taps / 2);
        blurDown(k, half, rows, bytes, dst.row(y, plane));
    }
}

// ---- Up ----

// blurred where the map is 255, sharp where it is 0. The shares add up to 255 of 256: white comes out as 254.
void mix(const uint8_t* sharp, const uint8_t* blurred, const uint8_t* map, int width, uint8_t* __restrict out) {
    for (int x = 0; x < width; ++x) {
        const uint16_t m = map[x], rest = uint16_t(255 - m);
        out[x] = uint8_t(uint16_t(blurred[x] * m + sharp[x] * rest + 128) >> 8);
    }
}

// own where the share is 0, refocused where it is 255, both exactly. The result's upper byte counts.
inline uint16_t mixShare(uint32_t own, uint32_t refocused, uint8_t share) {
    const uint16_t s = uint16_t(share + (share >> 7));  // 0 .. 256
    return uint16_t(refocused * s + own * (256 - s) + 128);
}

// Two bytes by one share.
inline void mixPair(uint32_t own, uint32_t refocused, uint8_t share, uint8_t* out) {
    const uint16_t first = mixShare(own & 255, refocused & 255, share);
    const uint16_t second = mixShare(own >> 8, refocused >> 8, share);
    const uint16_t pair = uint16_t(first >> 8 | (second & 0xFF00));
    std::memcpy(out, &pair, 2);
}

// Chroma pairs, each by the map's value for its first pixel. A plain wall keeps its colour exactly: one level less, and
// an edge would show where the frame's own begins.
void mixPairs(const uint8_t* sharp, const uint8_t* blurred, const uint8_t* map, int pairs, uint8_t* __restrict out) {
    for (int x = 0; x < pairs; ++x)
        mixPair(loadPair(sharp + 2 * x), loadPair(blurred + 2 * x), uint8_t(loadPair(map + 2 * x)), out + 2 * x);
}

// One row of output luma or chroma pairs: two bytes for each share.
template <bool InPlace>
void putRow(const uint8_t* __restrict enlarged, const uint8_t* __restrict shares, const uint8_t* own, int count,
            uint8_t* out) {
    for (int x = 0; x < count; ++x)
        mixPair(loadPair((InPlace ? out : own) + 2 * x), loadPair(enlarged + 2 * x), shares[x], out + 2 * x);
}

// The same for a plane of V or U, from every second byte of the pairs.
void putPlane(const uint8_t* enlarged, const uint8_t* shares, const uint8_t* own, int count, uint8_t* out) {
    for (int x = 0; x < count; ++x) out[x] = uint8_t(mixShare(own[x], enlarged[2 * x], shares[x]) >> 8);
}

// The half-size blurred picture, row after row from the quarter-size one. Ask for rows in rising order.
class BlurredRows {
public:
    // buffer: room for two rows of the half-size picture, each with two bytes to spare.
    BlurredRows(const VideoEngine* engine, uint8_t* buffer)
        : small_(engine->quarterBlurred), first_(buffer), second_(buffer + engine->halfSharp.desc.width + 2) {}

    const uint8_t* luma(int y) {
        const int width = small_.desc.width, gap = (y + 1) / 2;  // between rows gap - 1 and gap
        if (gap != held_) {
            imgDoubleRows(small_.row(std::max(gap - 1, 0)), small_.row(std::min(gap, small_.desc.height - 1)), width,
                          first_, second_);
            for (uint8_t* row : {first_, second_}) row[2 * width] = row[2 * width - 1];
            held_ = gap;
        }
        return y % 2 ? first_ : second_;
    }
    const uint8_t* chroma(int y) {
        const int pairs = small_.desc.width / 2, rows = small_.desc.height / 2, from = std::min(y / 2, rows - 1);
        if (from != held_) {
            imgDoublePairsOntoRows(small_.row(from, 1), small_.row(std::min(from + 1, rows - 1), 1), pairs, first_,
                                   second_);
            for (uint8_t* row : {first_, second_}) std::copy_n(row + 4 * pairs - 2, 2, row + 4 * pairs);
            held_ = from;
        }
        return y == 2 * from ? first_ : second_;
    }

private:
    const VideoImage& small_;
    uint8_t *first_, *second_;
    int held_ = -1;
};

struct Output {
    VideoEngine* engine;
    const ImageDesc* main;
    ImageDesc* out;

    void luma(Band band, uint8_t* lines) const {
        const VideoImage &sharp = engine->halfSharp, &map = engine->halfBlurMap;
        const int width = sharp.desc.width, height = sharp.desc.height;
        uint8_t *above = lines, *below = above + width, *upper = below + width, *lower = upper + 2 * width;
        BlurredRows blurred(engine, lower + 2 * width);
        auto mixRow = [&](int y, uint8_t* to) { mix(sharp.row(y), blurred.luma(y), map.row(y), width, to); };
        const bool oddWidth = out->width > 2 * width;
        auto put = [&](int y, const uint8_t* enlarged) {
            uint8_t* row = out->plane[0] + int64_t(y) * out->pitch[0];
            const uint8_t* own = main->plane[0] + int64_t(y) * main->pitch[0];
            (own == row ? putRow<true> : putRow<false>)(enlarged, engine->refocusedShare.row(y / 2), own, width, row);
            if (oddWidth) row[2 * width] = enlarged[2 * width - 1];
        };
        // Output rows lie in pairs between the rows of the half-size picture, one above the first and below the last.
        const int first = band.first(height + 1), end = band.end(height + 1);
        if (first >= end) return;
        mixRow(std::max(first - 1, 0), above);
        for (int y = first; y < end; ++y) {
            const bool between = y > 0 && y < height;
            if (between) mixRow(y, below);
            imgDoubleRows(above, between ? below : above, width, upper, lower);
            if (y > 0) put(2 * y - 1, upper);
            if (y < height) put(2 * y, lower);
            if (between) std::swap(above, below);
        }
        if (band.last() && out->height > 2 * height) {
            uint8_t* row = out->plane[0] + int64_t(2 * height) * out->pitch[0];
            std::copy_n(upper, 2 * width, row);
            if (oddWidth) row[2 * width] = row[2 * width - 1];
        }
    }

    void chroma(Band band, uint8_t* lines) const {
        const VideoImage &sharp = engine->halfSharp, &map = engine->halfBlurMap;
        const int pairs = sharp.desc.width / 2, height = sharp.desc.height / 2;
        const int outPairs = out->width / 2, outHeight = out->height / 2;
        uint8_t *row = lines, *below = row + 2 * pairs, *even = below + 2 * pairs, *odd = even + 4 * pairs + 2;
        BlurredRows blurred(engine, odd + 4 * pairs + 2);
        auto mixRow = [&](int y, uint8_t* to) {
            mixPairs(sharp.row(y, 1), blurred.chroma(y), map.row(2 * y), pairs, to);
        };
        const ChromaView from = chromaView(*main), to = chromaView(*out);
        auto put = [&](int y, uint8_t* enlarged) {
            if (outPairs > 2 * pairs) std::copy_n(enlarged + 4 * pairs - 2, 2, enlarged + 4 * pairs);
            const uint8_t* shares = engine->refocusedShare.row(y);
            if (to.inPairs()) {
                const uint8_t* own = from.pairs(y);
                uint8_t* row = to.pairs(y);
                (own == row ? putRow<true> : putRow<false>)(enlarged, shares, own, outPairs, row);
            } else {
                putPlane(enlarged, shares, from.v.row(y), outPairs, to.v.row(y));
                putPlane(enlarged + 1, shares, from.u.row(y), outPairs, to.u.row(y));
            }
        };
        const int first = band.first(height), end = band.end(height);
        if (first >= end) return;
        mixRow(first, row);
        for (int y = first; y < end; ++y) {
            if (y + 1 < height) mixRow(y + 1, below);
            imgDoublePairsOntoRows(row, y + 1 < height ? below : row, pairs, even, odd);
            put(2 * y, even);
            put(2 * y + 1, odd);
            std::swap(row, below);
        }
        if (band.last() && outHeight > 2 * height) put(2 * height, odd);
    }
};

}  // namespace

void bkvdAllocFrameImages(VideoEngine* engine, int32_t width, int32_t height) {
    engine->halfSharp = bkvdAllocImage(width / 2, height / 2, PIXFMT_NV21);
    engine->quarterSharp = bkvdAllocImage(width / 4, height / 4, PIXFMT_NV21);
    engine->quarterBlurred = bkvdAllocImage(width / 4, height / 4, PIXFMT_NV21);
    engine->halfBlurMap = bkvdAllocImage(width / 2, height / 2, PIXFMT_GRAY);
    engine->refocusedShare = bkvdAllocImage(width / 2, height / 2, PIXFMT_GRAY);
    std::fill(engine->refocusedShare.pixels.begin(), engine->refocusedShare.pixels.end(), 0);
    // A band's: a row of sums for each tap, or eight rows of the half-size picture and a few bytes.
    engine->lineLength = size_t(width) * 5 / 2 + 64;
    engine->lines = Buffer<uint16_t>(engine->lineLength * kMaxBands);
}

void bkvdBuildFramePyramid(VideoEngine* engine, const ImageDesc* main) {
    const VideoImage &half = engine->halfSharp, &quarter = engine->quarterSharp;
    const ImageDesc &h = half.desc, &q = quarter.desc;
    auto luma = [main](int y) { return main->plane[0] + int64_t(y) * main->pitch[0]; };
    const ChromaView chroma = chromaView(*main);
    forBands(engine, q.height, 8, [&](Band band) {
        reduce(
            band, h.height, q.height, [&](int y) { imgHalveRow(luma(2 * y), luma(2 * y + 1), h.width, half.row(y)); },
            [&](int y) { imgHalveRow(half.row(2 * y), half.row(2 * y + 1), q.width, quarter.row(y)); });
        reduce(
            band, h.height / 2, q.height / 2,
            [&](int y) {
                uint8_t* out = half.row(y, 1);
                if (chroma.inPairs())
                    return imgHalvePairsRow(chroma.pairs(2 * y), chroma.pairs(2 * y + 1), h.width / 2, out);
                const uint8_t *v = chroma.v.row(2 * y), *u = chroma.u.row(2 * y);
                for (int x = 0; x < h.width / 2; ++x) {
                    out[2 * x] = v[2 * x];
                    out[2 * x + 1] = u[2 * x];
                }
            },
            [&](int y) {
                imgHalvePairsRow(half.row(2 * y, 1), half.row(2 * y + 1, 1), q.width / 2, quarter.row(y, 1));
            });
    });
}

void bkvdBlurBackground(VideoEngine* engine) {
    const VideoImage &src = engine->quarterSharp, &dst = engine->quarterBlurred;
    const int width = src.desc.width, height = src.desc.height;
    const uint32_t mode = engine->blurSettings.mode;
    forBands(engine, height, 16, [&](Band band) {
        uint16_t* lines = engine->lines.data() + band.index * engine->lineLength;
        const int pairBytes = width / 2 * 2, pairRows = height / 2;
        if (mode == 0)
            blurPlane<1, uint16_t>(kBlur5, band, src, dst, 0, width, height, lines);
        else if (mode == 2)
            blurPlane<1, uint32_t>(kBlur9, band, src, dst, 0, width, height, lines);
        else
            blurPlane<1, uint32_t>(kBlur7, band, src, dst, 0, width, height, lines);
        if (mode == 2)
            blurPlane<2, uint16_t>(kBlur5, band, src, dst, 1, pairBytes, pairRows, lines);
        else
            blurPlane<2, uint16_t>(kBlur3, band, src, dst, 1, pairBytes, pairRows, lines);
    });
}

void bkvdUpsampleToOutput(VideoEngine* engine, const ImageDesc* main, ImageDesc* out) {
    const Output output = {engine, main, out};
    forBands(engine, engine->halfSharp.desc.height, 16, [&](Band band) {
        auto* lines = reinterpret_cast<uint8_t*>(engine->lines.data() + band.index * engine->lineLength);
        output.luma(band, lines);
        output.chroma(band, lines);
    });
}
