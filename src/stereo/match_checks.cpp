// Match selection, the range that it trusts, and the marking of what lies outside.
#include "stereo/match_checks.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <mutex>

#include "platform/numeric.h"

namespace {

// Turns point matches into limits for the disparity map and marks what breaks them.
// stereoSelectMatches packs the distinctive points to the front, stereoTrustedRange derives bounds
// from points and map, and stereoRejectOutliers and stereoClipRawRange apply bounds in the same
// 1/16 units. Values below 16 * minDisparity are marks, not disparities, and those two leave them
// alone. Bands gather into locals and merge under a lock with sums, minima and maxima, so the
// outcome doesn't depend on which band ends first.
constexpr int kBlock = 17;

}  // namespace

// The rows y - half to y + half must exist for an odd block, and x must be at least half from
// either side; nothing here checks that. If no window is left to compare, the largest possible sum
// comes back, which counts as unique.
uint32_t stereoRowUniqueness(const cv::Mat_<uint8_t>& image, int x, int y, int block, int shiftLow, int shiftHigh) {
    const int half = block / 2;
    const int most = image.cols - half;  // no window may reach past the last column
    const int from = std::min(most, std::max(x + shiftLow, half)), end = std::min(most, std::max(x + shiftHigh, half));
    uint32_t least = static_cast<uint32_t>(block * block * 255);
    auto compare = [&](int center) {
        uint32_t sum = 0;
        for (int row = y - half; row < y - half + block; ++row) {
            const uint8_t *a = image[row] + x - half, *b = image[row] + center - half;
            for (int i = 0; i < block; ++i) sum += static_cast<uint32_t>(std::abs(a[i] - b[i]));
        }
        least = std::min(least, sum);
    };
    // Centres close to x are left out, since a window resembles itself when hardly shifted. For x
    // = 100 and shifts of -40 and 40 the centres are 60 to 91 and 108 to 139.
    for (int c = from; c <= x - 9; ++c) compare(c);
    for (int c = x + 8; c < end; ++c) compare(c);
    return least;
}

int stereoSelectMatches(ParallelEngine* pool, const cv::Mat_<uint8_t>& image, SelfCalibMatch* matches, int count,
                        const MatchMargins& margins) {
    constexpr uint32_t kDistinct = kBlock * kBlock * 8 + 1;  // more than 8 levels a pixel
    // A byte per match lets bands write neighbouring flags at once, which the packed bits of a
    // vector<bool> would not allow.
    std::vector<uint8_t> keep(std::max(count, 0));
    runBands(pool, freeBands(pool, count, 16), count, 1, [&](int, int first, int end) {
        for (int i = first; i < end; ++i) {
            const int x = saturateToInt<int>(matches[i].x1), y = saturateToInt<int>(matches[i].y1);
            // The position tests must stand before the call: 8 is half of kBlock, so they keep its
            // window inside the image.
            keep[i] = x > std::max(margins.left, 8) && x < image.cols - std::max(margins.right, 8) &&
                      y > std::max(margins.top, 8) && y < image.rows - std::max(margins.bottom, 8) &&
                      stereoRowUniqueness(image, x, y, kBlock, -40, 40) >= kDistinct;
        }
    });
    // One pass in order: kept never overtakes i, so no match is overwritten before it is read.
    int kept = 0;
    for (int i = 0; i < count; ++i)
        if (keep[i]) matches[kept++] = matches[i];
    return kept;
}

DisparityBounds stereoTrustedRange(const cv::Mat_<int16_t>& disparity, const StereoGrid& grid, int minDisparity,
                                   const SelfCalibMatch* matches, int count, const DisparityBounds& otherwise) {
    int bad = 0;
    float low = 65536.0f, high = -65536.0f;
    for (const SelfCalibMatch* m = matches; m != matches + count; ++m) {
        const int x = static_cast<int>(m->x1);
        // The coordinates index the tables unchecked, so every point must lie within the image.
        // The shift drops the fraction, rounding down.
        const int d = disparity(grid.rowToGrid[static_cast<int>(m->y1)], grid.colToGrid[x]) >> 4;
        // Counts marks as missing, and the lowest disparity of the search as well.
        if (d <= minDisparity) {
            ++bad;
            continue;
        }
        // x - d is the column where the map expects the point in the second view. For x = 200 and
        // d = 30 the match must lie within 5 pixels of 170.
        if (std::fabs(static_cast<float>(x - d) - m->x2) < 5.0f && std::fabs(m->y2 - m->y1) < 3.0f) {
            low = std::min(low, m->x1 - m->x2);
            high = std::max(high, m->x1 - m->x2);
        }
    }
    // The test of count comes first and spares a division by zero. low > high still holds from the
    // start values if no match agreed.
    if (count < 32 || static_cast<float>(bad) / static_cast<float>(count) > 0.5f || low > high) return otherwise;
    // Two pixels of slack on both sides: shifts from 10.5 to 42 give 136 to 704.
    return {saturateToInt<int>(std::round((low - 2) * 16)), saturateToInt<int>(std::round((high + 2) * 16))};
}

std::vector<cv::Range> stereoValidColumns(const StereoGrid& grid, const ValidSpan* rowSpans) {
    std::vector<cv::Range> columns(grid.rows, cv::Range(0, grid.cols));
    if (!rowSpans) return columns;
    // A span's end is exclusive and may equal the image width, one past the table's last entry.
    auto toGrid = [&](int x) { return x >= grid.imageCols ? grid.cols : int(grid.colToGrid[x]); };
    for (int y = 0; y < grid.rows; ++y) {
        const ValidSpan& span = rowSpans[grid.gridToRow[y]];
        columns[y] = span.first < 0 ? cv::Range(0, 0) : cv::Range(toGrid(span.first), toGrid(span.end));
    }
    return columns;
}

DisparityBounds stereoRejectOutliers(ParallelEngine* pool, cv::Mat_<int16_t>& disparity,
                                     const std::vector<cv::Range>& columns, int minDisparity,
                                     const DisparityBounds& bounds, float fraction) {
    using Histogram = std::array<int32_t, 256>;
    const int rows = disparity.rows, least = 16 * minDisparity;
    Histogram histogram = {};
    std::mutex merge;
    runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
        Histogram own = {};
        for (int y = first; y < end; ++y)
            for (int x = columns[y].start; x < columns[y].end; ++x) {
                // Bin 0, the lowest disparity, isn't counted, and marks fall below it. Disparities
                // must stay less than 256 above minDisparity to fit the bins.
                const int k = (disparity(y, x) >> 4) - minDisparity;
                if (k >= 1) ++own[k];
            }
        std::lock_guard<std::mutex> lock(merge);
        for (int k = 0; k < 256; ++k) histogram[k] += own[k];
    });
    int32_t total = 0;
    for (int32_t n : histogram) total += n;
    const int rare = static_cast<int>(static_cast<float>(total) * fraction + 0.5f);
    std::array<bool, 256> isRare;
    // Neighbouring bins count together, so a surface spread over adjacent disparities isn't taken
    // for rare. The first and last bin count as empty and are rare whenever the threshold is above
    // 0; at a threshold of 0 nothing is rare.
    for (int k = 0; k < 256; ++k)
        isRare[k] = (k == 0 || k == 255 ? 0 : histogram[k - 1] + histogram[k] + histogram[k + 1]) < rare;
    DisparityBounds found = {32767, -32768};
    runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
        DisparityBounds own = {32767, -32768};
        for (int y = first; y < end; ++y)
            for (int x = columns[y].start; x < columns[y].end; ++x) {
                int16_t& d = disparity(y, x);
                // Skipping marks also keeps the index into isRare from going negative.
                if (d < least) continue;
                // A common disparity outside the bounds stays and widens the range returned.
                if ((d < bounds.low || d > bounds.high) && isRare[(d >> 4) - minDisparity]) {
                    d = markOf(kOutOfRange, minDisparity);
                    continue;
                }
                own = {std::min<int>(own.low, d), std::max<int>(own.high, d)};
            }
        std::lock_guard<std::mutex> lock(merge);
        found = {std::min(found.low, own.low), std::max(found.high, own.high)};
    });
    return found;
}

// Unlike stereoRejectOutliers this takes no account of how common a value is.
void stereoClipRawRange(int16_t* row, const cv::Range& columns, int minDisparity, const DisparityBounds& bounds) {
    for (int x = columns.start; x < columns.end; ++x)
        if (row[x] >= 16 * minDisparity && (row[x] < bounds.low || row[x] > bounds.high))
            row[x] = markOf(kOutOfRange, minDisparity);
}
