// Compares windows of the two views at a quarter of their size. Something stands nearer where many windows side by side
// fit well at one disparity beyond the range and, seen from either view, badly everywhere within it.
#include "stereo/near_things.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "platform/scale.h"
#include "stereo/image_filters.h"

namespace {

constexpr int kScale = 4;
constexpr int kWindow = 7;
constexpr int kContrast = 2 * kWindow * kWindow;  // that a window must fit better by: two levels a pixel
constexpr int kSolid = 4;                         // how far to each side of a window others must agree with it
constexpr int kFewest = 16;                       // such windows that make a thing

// Smoothed, because fine patterns look different wherever the pixels cut them differently.
cv::Mat_<uint8_t> reduce(ParallelEngine* pool, const cv::Mat_<uint8_t>& view) {
    cv::Mat small(view.rows / kScale, view.cols / kScale, CV_8UC1);
    imgQuarter(pool, view, small);
    cv::Mat_<uint8_t> smooth(small.size());
    stereoBoxMean3(small, 0, small.rows, &smooth);
    return smooth;
}

// What a view shows within half a pixel to either side.
struct Levels {
    cv::Mat_<uint8_t> low, high;
    explicit Levels(const cv::Mat_<uint8_t>& view) : low(view.size()), high(view.size()) {
        for (int y = 0; y < view.rows; ++y)
            for (int x = 0; x < view.cols; ++x) {
                const int here = view(y, x);
                const int left = (here + view(y, std::max(x - 1, 0))) / 2;
                const int right = (here + view(y, std::min(x + 1, view.cols - 1))) / 2;
                low(y, x) = static_cast<uint8_t>(std::min({here, left, right}));
                high(y, x) = static_cast<uint8_t>(std::max({here, left, right}));
            }
    }
};

// Adds to the sum of each column how far a pixel lies outside the other view's levels, or takes it away again.
template <int Sign>
void addRow(const uint8_t* row, const uint8_t* low, const uint8_t* high, int count, uint16_t* __restrict sums) {
    for (int x = 0; x < count; ++x) {
        const auto outside =
            static_cast<uint8_t>((std::max(row[x], high[x]) - high[x]) | (low[x] - std::min(low[x], row[x])));
        sums[x] = static_cast<uint16_t>(sums[x] + Sign * outside);
    }
}

// How badly a window fits, with its disparity in the lowest bits: the smallest of these numbers tells both.
constexpr int kBits = 6, kWorst = (1 << (16 - kBits)) - 1, kNone = 65535;
static_assert(kMostDisparities / kScale + 1 < 1 << kBits);

void compareWindows(const uint16_t* s, int count, int disparity, uint16_t* __restrict fit) {
    static_assert(kWindow == 7);
    for (int x = 0; x < count; ++x) {
        const auto sum = static_cast<uint16_t>(s[x] + s[x + 1] + s[x + 2] + s[x + 3] + s[x + 4] + s[x + 5] + s[x + 6]);
        fit[x] = static_cast<uint16_t>(std::min<uint16_t>(sum, kWorst) << kBits | disparity);
    }
}

void keepBest(const uint16_t* fit, int count, uint16_t* __restrict best) {
    for (int x = 0; x < count; ++x) best[x] = std::min(best[x], fit[x]);
}

// The best fits of one view's windows, each at its window's first column.
struct Fits {
    std::vector<uint16_t> within, beyond;
    explicit Fits(size_t windows) : within(windows, kNone), beyond(windows, kNone) {}
};

// For each window the disparity at which it fits, if that lies beyond the range: in (highest, end]. Else 0. lowest and
// highest are the ends of the range.
cv::Mat_<uint8_t> windowsThatFitBeyond(ParallelEngine* pool, const cv::Mat_<uint8_t>& view, const Levels& other,
                                       int lowest, int highest, int end) {
    const int cols = view.cols, rows = view.rows - kWindow + 1, margin = std::max(-lowest, 0);
    cv::Mat_<uint8_t> nearer(rows, cols, uint8_t(0));
    runBands(pool, freeBands(pool, rows, 24), rows, 1, [&](int, int first, int last) {
        const size_t windows = size_t(last - first) * cols;
        Fits ofMain(windows), ofSecond(windows);
        std::vector<uint16_t> sums(cols), fit(cols);
        for (int d = lowest; d <= end; ++d) {
            const int from = std::max(d, 0), shared = cols - std::abs(d), count = shared - kWindow + 1;
            std::fill(sums.begin(), sums.end(), 0);
            auto change = [&](auto add, int y) {
                add(view[y] + from, other.low[y] + from - d, other.high[y] + from - d, shared, sums.data());
            };
            for (int y = first; y < first + kWindow - 1; ++y) change(addRow<1>, y);
            for (int y = first; y < last; ++y) {
                change(addRow<1>, y + kWindow - 1);
                compareWindows(sums.data(), count, from, fit.data());
                const size_t at = size_t(y - first) * cols + from;
                keepBest(fit.data(), count, &(d <= highest ? ofMain.within : ofMain.beyond)[at]);
                keepBest(fit.data(), count, &(d <= highest ? ofSecond.within : ofSecond.beyond)[at - d]);
                change(addRow<-1>, y);
            }
        }
        // Beside the edges the true match may lie outside the other view: there a bad fit tells nothing.
        for (int y = first; y < last; ++y)
            for (int x = 0; x < cols - kWindow + 1 - margin; ++x) {
                const size_t at = size_t(y - first) * cols + x;
                const int best = ofMain.beyond[at], d = best & ((1 << kBits) - 1);
                if (best == kNone || x - d < margin || ofSecond.beyond[at - d] != best) continue;
                const int beyond = best >> kBits;
                const int within = std::min(ofMain.within[at], ofSecond.within[at - d]) >> kBits;
                if (within >= 2 * beyond && within >= beyond + kContrast) nearer(y, x) = static_cast<uint8_t>(d);
            }
    });
    return nearer;
}

// Chance makes a few windows agree here and there, a thing makes a solid piece. `highest` when there is none.
int nearestSolidThing(const cv::Mat_<uint8_t>& nearer, int highest, int end) {
    std::vector<int> found(end + 2);
    for (int y = kSolid; y < nearer.rows - kSolid; ++y)
        for (int x = kSolid; x < nearer.cols - kSolid; ++x) {
            const int d = nearer(y, x);
            auto agrees = [&](int dy, int dx) { return std::abs(nearer(y + dy, x + dx) - d) <= 1; };
            if (d && agrees(-kSolid, 0) && agrees(kSolid, 0) && agrees(0, -kSolid) && agrees(0, kSolid)) ++found[d];
        }
    int nearest = end;
    while (nearest > highest && found[nearest] + found[nearest + 1] < kFewest) --nearest;
    return nearest;
}

}  // namespace

int stereoFindNearerThing(ParallelEngine* pool, const cv::Mat_<uint8_t>& main, const cv::Mat_<uint8_t>& second,
                          const DisparityRange& searched, int most) {
    // From here on disparities are those of the small views.
    const int lowest = -((kScale - 1 - searched.dmin) / kScale), highest = std::max(searched.dmax() / kScale + 2, 0);
    const int end = most / kScale + 1, margin = std::max(-lowest, 0);
    const int cols = main.cols / kScale, rows = main.rows / kScale - kWindow + 1;
    if (highest >= end || rows < 1 || cols < std::max(end, margin) + kWindow) return 0;
    const Levels other(reduce(pool, second));
    const cv::Mat_<uint8_t> nearer = windowsThatFitBeyond(pool, reduce(pool, main), other, lowest, highest, end);
    const int nearest = nearestSolidThing(nearer, highest, end);
    const int bound = kScale * (nearest + 1);
    return nearest > highest && bound <= most ? bound : 0;
}
