#include "kestrix/optional/map_statistics.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/status.h"

namespace {

constexpr int kLongestRun = 50, kRimReach = 9;

// Calls fill(first, end) for every run of up to `longest` pixels of a line that has other pixels on both sides.
template <class Inside, class Fill>
void forRuns(int length, int longest, const Inside& isInside, const Fill& fill) {
    for (int i = 1, first = -1; i < length; ++i) {
        if (isInside(i)) {
            if (first < 0 && !isInside(i - 1)) first = i;
        } else {
            if (first >= 0 && i - first <= longest) fill(first, i);
            first = -1;
        }
    }
}

// Values of a row or column.
struct Line {
    uint8_t* data;
    ptrdiff_t step;
    uint8_t& operator[](int i) const { return data[i * step]; }
};

// The first valid value near each end goes out to that end.
void fillRim(const Line& line, const Line& isInvalid, int length, int firstReach) {
    if (isInvalid[0])
        for (int i = 1; i <= firstReach; ++i)
            if (!isInvalid[i]) {
                for (int j = 0; j < i; ++j) line[j] = line[i];
                break;
            }
    for (int i = length - 1; i >= length - 1 - kRimReach; --i)
        if (!isInvalid[i]) {
            for (int j = i + 1; j < length; ++j) line[j] = line[i];
            break;
        }
}

}  // namespace

void kxHistogram256(const uint8_t* map, double* histogram, int32_t rows, int32_t cols) {
    std::fill_n(histogram, 256, 0.0);
    const int64_t size = int64_t(rows) * cols;
    for (int64_t i = 0; i < size; ++i) histogram[map[i]] += 1;
    for (int v = 0; v < 256; ++v) histogram[v] /= double(size);
}

int32_t kxOtsuThreshold(const uint8_t* map, int32_t rows, int32_t cols, int32_t* meanLow, int32_t* meanHigh) {
    constexpr double kNothing = 0.001;
    double share[256], mean = 0;
    kxHistogram256(map, share, rows, cols);
    for (int v = 0; v < 256; ++v) mean += v * share[v];
    int32_t threshold = 0;
    double best = 0, below = share[0], sum = 0;
    *meanLow = *meanHigh = int32_t(mean);
    for (int t = 1; t < 255; ++t) {
        below += share[t];
        sum += t * share[t];
        if (std::abs(below) <= kNothing || std::abs(1 - below) <= kNothing) continue;
        const double low = sum / below, high = (mean - sum) / (1 - below);
        const double spread = below * (low - mean) * (low - mean) + (1 - below) * (high - mean) * (high - mean);
        if (spread <= best) continue;
        best = spread;
        threshold = t;
        *meanLow = int32_t(low);
        *meanHigh = int32_t(high);
    }
    return threshold;
}

void kxFillInvalidRuns(uint8_t* map, uint8_t* mask, uint8_t* distance, const void* guide, int32_t width, int32_t height,
                       int32_t T) {
    for (int x = 0; x < width; ++x) {
        const Line line = {map + x, width}, was = {mask + x, width}, far = {distance + x, width};
        forRuns(
            height, kLongestRun, [&](int y) { return was[y] >= T; },
            [&](int first, int end) { far[end] = line[first - 1] >= line[end] ? uint8_t(end - first) : 1; });
    }
    std::fill_n(map, width, uint8_t(255));
    std::fill_n(map + ptrdiff_t(height - 1) * width, width, uint8_t(255));
    for (int y = 1; y + 1 < height; ++y) map[ptrdiff_t(y) * width] = map[ptrdiff_t(y + 1) * width - 1] = 255;
    for (ptrdiff_t i = 0; i < ptrdiff_t(width) * height; ++i) mask[i] = map[i] < T ? 0 : 255;

    for (int x = 0; x < width; ++x) {
        const Line line = {map + x, width}, isInvalid = {mask + x, width};
        forRuns(
            height, kLongestRun, [&](int y) { return isInvalid[y] != 0; },
            [&](int first, int end) {
                const uint8_t value = std::max(line[first - 1], line[end]);
                for (int y = first; y < end; ++y) line[y] = value;
            });
        fillRim(line, isInvalid, height, kRimReach);
    }
    for (int y = 0; y < height; ++y) {
        const ptrdiff_t row = ptrdiff_t(y) * width;
        const Line line = {map + row, 1}, isInvalid = {mask + row, 1};
        forRuns(
            width, kLongestRun, [&](int x) { return isInvalid[x] != 0; },
            [&](int first, int end) {
                const bool fromLeft = line[first - 1] >= line[end];
                const uint8_t value = fromLeft ? line[first - 1] : line[end];
                for (int x = first; x < end; ++x) {
                    const int away = fromLeft ? x - first + 1 : end - x;
                    if (line[x] >= T)
                        line[x] = value;
                    else if (distance[row + x] > away)
                        line[x] = std::max(value, line[x]);
                }
            });
        fillRim(line, isInvalid, width, kRimReach);
    }
}

void kxFillRunsWithCombiner(uint8_t* map, int32_t width, int32_t height, uint8_t (*combine)(uint8_t, uint8_t),
                            uint32_t fillBorders) {
    guarded([&] {
        std::vector<uint8_t> filled(map, map + size_t(width) * height);
        // set(pixel, value, at the border)
        auto fillLine = [&](Line from, Line to, int length, const auto& set) {
            auto isHole = [&](int i) { return from[i] == 0; };
            forRuns(length, width, isHole, [&](int first, int end) {
                const uint8_t value = combine(from[first - 1], from[end]);
                for (int i = first; i < end; ++i) set(to[i], value, false);
            });
            int first = 0, last = length - 1;
            while (first < length && isHole(first)) ++first;
            if (!fillBorders || first == length) return;
            while (isHole(last)) --last;
            for (int i = 0; i < first; ++i) set(to[i], from[first], true);
            for (int i = last; i < length; ++i) set(to[i], from[last], true);
        };
        for (int y = 0; y < height; ++y)
            fillLine({map + ptrdiff_t(y) * width, 1}, {&filled[size_t(y) * width], 1}, width,
                     [](uint8_t& pixel, uint8_t value, bool) { pixel = value; });
        for (int x = 0; x < width; ++x)
            fillLine({map + x, width}, {&filled[x], width}, height, [](uint8_t& pixel, uint8_t value, bool atBorder) {
                if (atBorder)
                    pixel = uint8_t((value + pixel) >> 1);
                else
                    pixel = pixel == 0 ? value : std::min(pixel, value);
            });
        std::copy(filled.begin(), filled.end(), map);
        return QVX_OK;
    });
}
