// Samples a captured pair through the rectification maps. This is on the road of every photograph: each picture is
// read once, in place, and only where the maps point.
#include "calib/remap.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "calib/gamma_match.h"
#include "calib/valid_spans.h"
#include "platform/mirrored.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

using Maps = RectificationMaps;

// Source elements are bytes (luma) or byte pairs (chroma). Both are averaged over a 2 x 2 block at the truncated
// map position; beyond its edges a plane goes on as its mirror image, without the edge itself repeated.
struct SourcePlane {
    const uint8_t* data;
    int64_t pitch;
    int32_t width, height;
    int64_t ahead;  // bytes to about where the next output row samples
};

// A pitch of 0 means rows without padding. For chroma that is the width rounded down to even: 4001
// pixels give 2000 pairs in 4000 bytes.
SourcePlane planeOf(const ImageDesc& image, int plane, int outputRows) {
    const int32_t shift = plane;  // chroma is halved
    const int64_t pitch = image.pitch[plane] ? image.pitch[plane] : image.width >> shift << shift;
    const int32_t height = image.height >> shift;
    // The step between output rows is rounded to whole source rows: 3000 rows into 1000 give (3000
    // + 500) / 1000 = 3 rows ahead, while 1000 into 3000 give 0. outputRows must not be 0, which
    // readyToRemap ensures by refusing empty outputs.
    return {image.plane[plane], pitch, image.width >> shift, height, (height + outputRows / 2) / outputRows * pitch};
}

// The sum of four bytes is rounded to nearest: 10, 11, 12 and 14 make 47, and (47 + 2) >> 2 is 12.
// All four weigh the same, so the order of the bytes in the element does not matter.
struct Luma {
    using Element = uint16_t;  // two neighbours
    using Result = uint8_t;
    static constexpr int bytes = 1, shift = 0;
    static Result average(Element top, Element bottom) {
        return static_cast<Result>(((top & 255) + (top >> 8) + (bottom & 255) + (bottom >> 8) + 2) >> 2);
    }
};

// Averages the two channels side by side in one 32-bit word. With Swap they are written in
// exchanged order, which turns U first into V first.
template <bool Swap>
struct Chroma {
    using Element = uint32_t;  // two neighbouring pairs
    using Result = uint16_t;
    static constexpr int bytes = 2, shift = 1;
    static Result average(Element top, Element bottom) {
        // The mask leaves one channel of both neighbours, each in a 16-bit lane of its own. A lane
        // holds at most 510 here and 1022 after the next sum and rounding, so nothing carries into
        // the other lane.
        const uint32_t first = (top & 0xFF00FF) + (bottom & 0xFF00FF);
        const uint32_t second = (top >> 8 & 0xFF00FF) + (bottom >> 8 & 0xFF00FF);
        // Adding the upper lane to the lower one joins left and right neighbours; the mask then
        // drops what is left of the upper lane.
        const uint32_t a = ((first + (first >> 16) + 2) & 0xFFFF) >> 2;
        const uint32_t b = ((second + (second >> 16) + 2) & 0xFFFF) >> 2;
        return static_cast<Result>(Swap ? b | a << 8 : a | b << 8);
    }
};

// Samples start at any byte, so the value is copied out; a cast pointer would need alignment that
// the address may not have.
template <class T>
inline T load(const uint8_t* from) {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

// One sample whose block may lie anywhere.
template <class Kind>
typename Kind::Result sampleMirrored(const SourcePlane& source, float x, float y) {
    // Map positions are in luma pixels, so chroma halves them: position 101 falls into pair 50.
    // With 64 bits, col + 1 and row + 1 cannot overflow even for a saturated position.
    const int64_t col = saturateToInt<int32_t>(x) >> Kind::shift, row = saturateToInt<int32_t>(y) >> Kind::shift;
    auto pairOn = [&](int64_t r) {
        const uint8_t* line = source.data + mirrored(r, source.height) * source.pitch;
        uint8_t pair[2 * Kind::bytes];
        // The two neighbours are mirrored one by one, since at an edge they need not lie side by
        // side in memory.
        std::memcpy(pair, line + mirrored(col, source.width) * Kind::bytes, Kind::bytes);
        std::memcpy(pair + Kind::bytes, line + mirrored(col + 1, source.width) * Kind::bytes, Kind::bytes);
        return load<typename Kind::Element>(pair);
    };
    return Kind::average(pairOn(row), pairOn(row + 1));
}

// Samples `count` positions: those of every entry of a map row, or for chroma of every second one.
template <class Kind>
void sampleRow(const SourcePlane& source, const float* x, const float* y, int count, typename Kind::Result* out) {
    constexpr int kChunk = 256, step = Kind::shift + 1;
    // The quick way below needs a whole 2 x 2 block inside the plane and byte offsets that fit 32
    // bits. Planes that offer neither go sample by sample.
    if (source.width < 2 || source.height < 2 || source.pitch * source.height > INT32_MAX) {
        for (int i = 0; i < count; ++i) out[i] = sampleMirrored<Kind>(source, x[i * step], y[i * step]);
        return;
    }
    // The block also reads the next column and row, so the last column cannot start one. A chroma
    // plane of 100 pairs gives 198: position 197.9 truncates to 197, falls into pair 98 and reads
    // 99 as its neighbour.
    const float right = static_cast<float>((source.width - 1) << Kind::shift);
    const float bottom = static_cast<float>((source.height - 1) << Kind::shift);
    // Positions between -1 and 0 truncate to 0 and so count as inside. A NaN fails the comparisons
    // and counts as outside.
    auto inside = [&](float px, float py) { return (px > -1) & (px < right) & (py > -1) & (py < bottom); };
    const int32_t pitch = static_cast<int32_t>(source.pitch);

    alignas(64) int32_t offset[kChunk];
    alignas(64) typename Kind::Element upper[kChunk], lower[kChunk];
    for (int done = 0; done < count; done += kChunk, x += kChunk * step, y += kChunk * step, out += kChunk) {
        const int n = std::min(kChunk, count - done);
        int outside = 0;
        for (int i = 0; i < n; ++i) {
            const float px = x[i * step], py = y[i * step];
            const bool in = inside(px, py);
            // Outside positions borrow the place 0, 0. That keeps the float conversion in range
            // and the reads below within the plane; the last loop replaces their results.
            const int32_t col = static_cast<int32_t>(in ? px : 0) >> Kind::shift;
            const int32_t row = static_cast<int32_t>(in ? py : 0) >> Kind::shift;
            offset[i] = row * pitch + col * Kind::bytes;
            outside += !in;
        }
        // Rows are too short, and too far apart, for the processor to see the next one coming.
        for (int i = 0; i < n; i += 16 / Kind::bytes) {
            // A prefetch is only a hint and does not fault, so source.ahead may lead past the last
            // row.
            __builtin_prefetch(source.data + offset[i] + source.ahead);
            __builtin_prefetch(source.data + offset[i] + source.ahead + pitch);
        }
        for (int i = 0; i < n; ++i) {
            const uint8_t* at = source.data + offset[i];
            upper[i] = load<typename Kind::Element>(at);
            lower[i] = load<typename Kind::Element>(at + pitch);
        }
        // The averages have a loop of their own, free of the scattered reads, which lets the
        // compiler vectorise it.
        for (int i = 0; i < n; ++i) out[i] = Kind::average(upper[i], lower[i]);
        // Ends by count, not by n: it stops once it has met as many outside positions as the first
        // loop counted. Both must use the same test, or this one would run past the chunk.
        for (int i = 0; outside > 0; ++i) {
            if (inside(x[i * step], y[i * step])) continue;
            out[i] = sampleMirrored<Kind>(source, x[i * step], y[i * step]);
            --outside;
        }
    }
}

// Borrows the two planes, so the matrices must outlive it. It relies on Y following X directly in
// rectMaps and on rows without padding, as entries are addressed by row * width + column.
struct MapPair {
    const float *x, *y;
    int32_t width, height;
    // maps: X, then Y.
    explicit MapPair(const cv::Mat* maps)
        : x(maps[0].ptr<float>()), y(maps[1].ptr<float>()), width(maps[0].cols), height(maps[0].rows) {}
};

// How far a view's maps reach beyond its picture. Only the maps' frame counts, or the ends of their valid spans.
class Reach {
public:
    // The smallest values start at 0 and the largest at the map's own last position, so the margin
    // never falls below what the map's size exceeds the picture's by.
    Reach(float right, float bottom) : maxX_(right), maxY_(bottom) {}
    // The new value has to be the second argument: std::min and std::max then return the first one
    // when the new one is NaN, and the reach stays as it was.
    void addX(float x) { minX_ = std::min(minX_, x), maxX_ = std::max(maxX_, x); }
    void addY(float y) { minY_ = std::min(minY_, y), maxY_ = std::max(maxY_, y); }
    // The farthest overhang on the four sides, in pixels. For a picture 4000 wide, a block of 2
    // and a largest x of 4010.2, the right side gives 4011 + 2 - 4000 = 13; a smallest x of -12.3
    // gives 13 on the left.
    int64_t margin(int32_t width, int32_t height, int block) const {
        // Saturates first and widens then, so an extreme position cannot overflow when the block
        // is added.
        auto whole = [](float v) { return int64_t(saturateToInt<int32_t>(v)); };
        return std::max({whole(std::ceil(maxX_)) + block - width, -whole(std::floor(minX_)), -whole(std::floor(minY_)),
                         whole(std::ceil(maxY_)) + block - height});
    }

private:
    float minX_ = 0, minY_ = 0, maxX_, maxY_;
};

// Takes x from the first and last column and y from the first and last row. Entries further in are
// not looked at.
int64_t caliMapMarginA(const MapPair& map, const ImageDesc& image) {
    Reach reach(static_cast<float>(map.width - 2), static_cast<float>(map.height - 2));
    for (int64_t r = 0; r < map.height; ++r) {
        reach.addX(map.x[r * map.width]);
        reach.addX(map.x[r * map.width + map.width - 1]);
    }
    const float* lastRow = map.y + int64_t(map.height - 1) * map.width;
    for (int32_t c = 0; c < map.width; ++c) {
        reach.addY(map.y[c]);
        reach.addY(lastRow[c]);
    }
    return reach.margin(image.width, image.height, 2);
}

struct Spans {
    std::vector<ValidSpan> rows, cols;
};

// Like caliMapMarginA, but the frame is where the valid spans begin and end: row spans give x,
// column spans give y. Rows and columns without a valid entry are left out; end is one past the
// last entry.
int64_t caliMapMarginB(const MapPair& map, const ImageDesc& image, const Spans& spans) {
    Reach reach(static_cast<float>(map.width - 1), static_cast<float>(map.height - 1));
    for (int64_t r = 0; r < map.height; ++r) {
        const ValidSpan s = spans.rows[r];
        if (s.first < 0) continue;
        reach.addX(map.x[r * map.width + s.first]);
        reach.addX(map.x[r * map.width + s.end - 1]);
    }
    for (int64_t c = 0; c < map.width; ++c) {
        const ValidSpan s = spans.cols[c];
        if (s.first < 0) continue;
        reach.addY(map.y[int64_t(s.first) * map.width + c]);
        reach.addY(map.y[int64_t(s.end - 1) * map.width + c]);
    }
    return reach.margin(image.width, image.height, 1);
}

// Half the longer side is the limit for both directions: a 4000 x 3000 picture tolerates a margin
// of 2000, but not 2001.
bool tooFar(int64_t margin, const ImageDesc& image) { return margin > std::max(image.width, image.height) / 2; }

// The row-filled mask's spans, both ways.
Spans spansOf(ParallelEngine* pool, const cv::Mat& mask) {
    Spans spans;
    spans.rows.resize(mask.rows);
    spans.cols.resize(mask.cols);
    std::vector<uint8_t> filled(mask.total());
    // The rows have to come first, since the column search reads the filled mask they write; holes
    // inside a row therefore do not cut a column's span.
    caliRowValidSpanFill(pool, 8, mask.data, mask.cols, mask.rows, mask.cols, spans.rows.data(), filled.data());
    caliColValidSpan(pool, 8, filled.data(), mask.cols, mask.rows, mask.cols, spans.cols.data());
    return spans;
}

// For each pair of entries the whole pairs that either touches, on the first of them; the second has none.
std::vector<ValidSpan> pairSpans(const std::vector<ValidSpan>& spans, int32_t limit) {
    std::vector<ValidSpan> out(spans.size(), ValidSpan{-1, -1});
    // With an odd number of entries the last has no partner and stays empty, as it has no chroma
    // row or column either.
    for (size_t i = 0; i + 1 < spans.size(); i += 2) {
        for (const ValidSpan s : {spans[i], spans[i + 1]}) {
            if (s.first < 0) continue;
            // Rounds outward to even numbers: {3, 9} and {4, 12} become {2, 10} and {4, 12},
            // together {2, 12}. An odd limit loses its last entry, because half of it is no whole
            // pair.
            const int16_t first = s.first & ~1, end = static_cast<int16_t>(std::min((s.end + 1) & ~1, limit & ~1));
            // An unset first is -1 and would win every minimum, so the first span found has to
            // replace it.
            out[i].first = out[i].first < 0 ? first : std::min(out[i].first, first);
            out[i].end = std::max(out[i].end, end);
        }
    }
    return out;
}

// Fills the columns of row r that `span` names and clears the rest.
template <class Kind>
void sampleSpan(const SourcePlane& source, const MapPair& map, int64_t r, ValidSpan span, uint8_t* out, int columns) {
    // Spans count map entries, out counts elements. For chroma {6, 20} becomes elements 3 to 9,
    // read from map entries 6, 8 and so on up to 18. An empty span gives 0 and 0, and the whole
    // row is cleared.
    const int first = span.first < 0 ? 0 : span.first >> Kind::shift;
    const int end = span.first < 0 ? 0 : std::max(span.end >> Kind::shift, first);
    std::memset(out, 0, size_t(first) * Kind::bytes);
    std::memset(out + int64_t(end) * Kind::bytes, 0, size_t(columns - end) * Kind::bytes);
    const int64_t at = r * map.width + (first << Kind::shift);
    sampleRow<Kind>(source, map.x + at, map.y + at, end - first, reinterpret_cast<typename Kind::Result*>(out) + first);
}

// Fills luma, and chroma unless null, from an image. Without spans every map entry counts.
void sampleView(ParallelEngine* pool, const ImageDesc& image, const MapPair& map, cv::Mat& luma, cv::Mat* chroma,
                const ValidSpan* lumaSpans, const ValidSpan* chromaSpans) {
    const SourcePlane source = planeOf(image, 0, luma.rows);
    const SourcePlane pairs = chroma ? planeOf(image, 1, chroma->rows) : SourcePlane{};
    const ValidSpan all = {0, static_cast<int16_t>(map.width)};
    const bool swap = image.format == PIXFMT_NV12;
    runBands(pool, freeBands(pool, map.height), map.height, 2, [&](int, int first, int end) {
        for (int r = first; r < end; ++r) {
            sampleSpan<Luma>(source, map, r, lumaSpans ? lumaSpans[r] : all, luma.ptr(r), luma.cols);
            // Chroma takes the even map rows, so each of its rows is written once. With 1081 map
            // rows there are 540 chroma rows, and row 1080 would land on a 541st.
            if (!chroma || r % 2 || r / 2 >= chroma->rows) continue;
            // For an even row this span already covers the odd row below it, as pairSpans has
            // joined the two.
            const ValidSpan span = chromaSpans ? chromaSpans[r] : all;
            if (swap)
                sampleSpan<Chroma<true>>(pairs, map, r, span, chroma->ptr(r / 2), chroma->cols);
            else
                sampleSpan<Chroma<false>>(pairs, map, r, span, chroma->ptr(r / 2), chroma->cols);
        }
    });
}

// What of a level view its picture shows, by the view's middle row and column. The rest is a mirror image.
cv::Rect shownPart(const MapPair& map, const ImageDesc& image) {
    // One row and one column stand for the whole view, which holds only while the view is hardly
    // turned against its picture.
    const float *x = map.x + int64_t(map.height / 2) * map.width, *y = map.y + map.width / 2;
    // Each side moves inward past positions that lie outside the picture. The sides stop when they
    // meet, so a view that shows nothing gives an empty rectangle.
    int left = 0, top = 0, right = map.width, bottom = map.height;
    while (left < right && x[left] <= -1) ++left;
    while (right > left && x[right - 1] >= float(image.width)) --right;
    while (top < bottom && y[int64_t(top) * map.width] <= -1) ++top;
    while (bottom > top && y[int64_t(bottom - 1) * map.width] >= float(image.height)) --bottom;
    return {left, top, right - left, bottom - top};
}

bool fits(const cv::Mat& m, int type, int rows, int cols) {
    return !m.empty() && m.type() == type && m.rows == rows && m.cols == cols;
}

// The main picture needs two pixels each way to have any chroma, while the second view is read for
// luma alone. Outputs must have the right size beforehand, as sampling writes straight into them.
bool readyToRemap(const RectificationMaps* maps, const ImageDesc* main, const ImageDesc* aux, const cv::Mat& mainLuma,
                  const cv::Mat& auxLuma, const cv::Mat& mainChroma) {
    if (!maps || !maps->mapsReady || !main || !aux) return false;
    if (main->width < 2 || main->height < 2 || aux->width < 1 || aux->height < 1) return false;
    const cv::Mat &mainMap = maps->rectMaps[Maps::MainMapX], &auxMap = maps->rectMaps[Maps::AuxMapX];
    return fits(mainLuma, CV_8UC1, mainMap.rows, mainMap.cols) && fits(auxLuma, CV_8UC1, auxMap.rows, auxMap.cols) &&
           fits(mainChroma, CV_8UC2, mainMap.rows / 2, mainMap.cols / 2);
}

}  // namespace

// The views are checked and sampled one after the other, so when the second view's maps reach too
// far, the main outputs are already filled although the call returns QVX_NOT_READY.
uint32_t caliRemapPairA(const RectificationMaps* maps, const ImageDesc* main, const ImageDesc* aux, cv::Mat& mainLuma,
                        cv::Mat& auxLuma, cv::Mat& mainChroma, ParallelEngine* pool) {
    if (!readyToRemap(maps, main, aux, mainLuma, auxLuma, mainChroma)) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        const MapPair mainMap(&maps->rectMaps[Maps::MainMapX]), auxMap(&maps->rectMaps[Maps::AuxMapX]);
        if (tooFar(caliMapMarginA(mainMap, *main), *main)) return QVX_NOT_READY;
        sampleView(pool, *main, mainMap, mainLuma, &mainChroma, nullptr, nullptr);
        if (tooFar(caliMapMarginA(auxMap, *aux), *aux)) return QVX_NOT_READY;
        sampleView(pool, *aux, auxMap, auxLuma, nullptr, nullptr, nullptr);
        // In the second view's coordinates: where the main view lies, cut down to what the second
        // picture really shows. Mirrored parts would distort the brightness comparison.
        const cv::Rect shared = cv::Rect(maps->auxOffset, mainLuma.size()) & shownPart(auxMap, *aux);
        if (shared.empty()) return QVX_OK;
        // Moved back into the main view's own coordinates. With an offset of 40, 30 a shared
        // corner at 50, 60 is pixel 10, 30 of the main luma. This is a window onto mainLuma, not a
        // copy.
        const cv::Mat mainShared = mainLuma(shared - maps->auxOffset);
        stereoGammaMatchRoiA(&mainShared, &auxLuma, &shared, pool);
        return QVX_OK;
    });
}

// Needs the validity masks, which caliSetupRectifyB makes and the other two setups release. Both
// views' spans are found before either is sampled.
uint32_t caliRemapPairB(const RectificationMaps* maps, const ImageDesc* main, const ImageDesc* aux, cv::Mat& mainLuma,
                        cv::Mat& auxLuma, cv::Mat& mainChroma, ParallelEngine* pool) {
    if (!readyToRemap(maps, main, aux, mainLuma, auxLuma, mainChroma)) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        const MapPair mainMap(&maps->rectMaps[Maps::MainMapX]), auxMap(&maps->rectMaps[Maps::AuxMapX]);
        const Spans mainSpans = spansOf(pool, maps->rectMaps[Maps::MainValidMask]);
        const Spans auxSpans = spansOf(pool, maps->rectMaps[Maps::AuxValidMask]);
        // Derived from the luma spans so that chroma covers every whole pair they touch, even
        // where only one of its entries is valid.
        const Spans chromaSpans = {pairSpans(mainSpans.rows, mainMap.width), pairSpans(mainSpans.cols, mainMap.height)};
        const int64_t chromaMargin = caliMapMarginB(mainMap, *main, chromaSpans) & ~1;  // whole pairs
        // Chroma is tested as well because its spans are rounded outward and can reach positions
        // that the luma spans leave out.
        if (tooFar(caliMapMarginB(mainMap, *main, mainSpans), *main) || tooFar(chromaMargin, *main))
            return QVX_NOT_READY;
        sampleView(pool, *main, mainMap, mainLuma, &mainChroma, mainSpans.rows.data(), chromaSpans.rows.data());
        if (tooFar(caliMapMarginB(auxMap, *aux, auxSpans), *aux)) return QVX_NOT_READY;
        sampleView(pool, *aux, auxMap, auxLuma, nullptr, auxSpans.rows.data(), nullptr);
        // The row spans go along so that the cleared pixels outside them can be told from picture
        // content.
        stereoGammaMatchB(&mainLuma, &auxLuma, mainSpans.rows.data(), auxSpans.rows.data(), pool);
        return QVX_OK;
    });
}
