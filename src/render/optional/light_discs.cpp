// Stamps lights into the blurred picture as discs.
#include "render/optional/light_discs.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "platform/numeric.h"
#include "platform/scale.h"

namespace {

using LevelTable = std::array<uint8_t, 256>;

// The disc size for each blur value, 0 to cap.
LevelTable bokehSplatLevelTable(const BlurRange& range, int cap) {
    // The inverse turns a blur value's distance from the range's start into steps. Values below
    // the start get 0, which draws no luma disc.
    const float inverse = 1.0f / range.step(cap);
    LevelTable table = {};
    for (int i = 0; i < 256; ++i)
        table[size_t(i)] =
            uint8_t(std::clamp(saturateToInt<int>(std::floor(inverse * float(i - range.start))), 0, cap));
    // The top value shares the size of the one below it, so it can't open a step for itself alone.
    if (range.top > 0) table[size_t(range.top)] = table[size_t(range.top) - 1];
    return table;
}

// The circle is complete and centred only if size is 2 * radius + 1, as with 71 and 35.
cv::Mat filledCircle(int size, int radius) {
    cv::Mat disc = cv::Mat::zeros(size, size, CV_8U);
    cv::circle(disc, cv::Point(radius, radius), radius, cv::Scalar(255), cv::FILLED);
    return disc;
}

// Disc i has 2 i + 3 pixels across. All are scaled from one drawing; the largest of a very wide aperture from a
// larger one.
std::vector<cv::Mat> bokehBuildFocusMask(int radius, int intensityLimit) {
    // Disc 34 is 71 pixels across, just the size of the common drawing; those after it would have
    // to be enlarged from it.
    constexpr int kFromLarge = 34;
    const cv::Mat master = filledCircle(71, 35);
    std::vector<cv::Mat> discs(size_t(radius / 2) + 1);
    for (int i = 0; i < int(discs.size()); ++i) {
        cv::Mat& disc = discs[size_t(i)];
        disc.create(2 * i + 3, 2 * i + 3, CV_8U);
        // An odd size gives the circle a middle pixel: a limit of 100 makes 101 pixels with radius
        // 50.
        if (radius >= 72 && i >= kFromLarge)
            fitMap(nullptr, filledCircle(intensityLimit | 1, intensityLimit / 2), disc);
        else
            cv::resize(master, disc, disc.size(), 0, 0, cv::INTER_AREA);
    }
    return discs;
}

// How strongly one light shows: small discs are brighter.
int lumaGain(const RenderSettings& settings, int largest) {
    // The gain is in 256ths and falls with the largest disc, first slowly, then with the square: 5
    // gives 472, 17 gives 256 and 34 gives 64. Sizes up to 4 reach the cap of 512.
    const int most = (settings.layoutMode == 1 ? 28 : 56) >> (settings.quarterSize ? 1 : 0);
    const int c = std::min(most, largest);
    const float x = 17.0f / float(c);
    return std::min(int((c <= 16 ? std::sqrt(x) : x * x) * 256), 512);
}

// The overlay's brightness in 256ths, 16 bits a pixel. Each band stamps into a buffer of its own that reaches
// `margin` pixels beyond it; where two bands overlap, the lower one is screened over the upper.
cv::Mat stampDiscs(ParallelEngine* pool, const cv::Mat& strength, const cv::Mat& blurMap,
                   const std::vector<cv::Mat>& discs, const LevelTable& levels, int gain) {
    // Equals half the width of the largest disc, (2 * largest + 3) / 2, so a disc centred on an
    // edge pixel still fits the buffer.
    const int rows = strength.rows, cols = strength.cols, margin = int(discs.size());
    struct Band {
        int first;
        cv::Mat pixels;
    } bands[4];
    runBands(pool, 4, rows, 1, [&](int band, int first, int end) {
        cv::Mat pixels = cv::Mat::zeros(end - first + 2 * margin, cols + 2 * margin, CV_16U);
        for (int y = first; y < end; ++y)
            for (int x = 0; x < cols; ++x) {
                const int w = strength.ptr(y)[x], level = levels[blurMap.ptr(y)[x]];
                // A strength of 1 marks a pixel that is no light.
                if (w < 2 || level < 1) continue;
                const cv::Mat& disc = discs[size_t(level)];
                const int half = disc.rows / 2;
                for (int i = 0; i < disc.rows; ++i) {
                    const uint8_t* d = disc.ptr(i);
                    uint16_t* q = pixels.ptr<uint16_t>(y - first + margin - half + i) + x + margin - half;
                    // Adds a share of what is still missing to white, so overlapping discs
                    // approach white without passing it. The factor is at most 512 * 507 / 1024 =
                    // 253, below 256, so 16 bits can't overflow. From 0, with d = 255, w = 10 and
                    // gain 256, one stamp adds 255 * 256 * 19 >> 10 = 1211.
                    for (int j = 0; j < disc.cols; ++j)
                        if (d[j]) q[j] = uint16_t(q[j] + (((255 - (q[j] >> 8)) * gain * ((d[j] * w) >> 7)) >> 10));
                }
            }
        bands[band] = {first, pixels};
    });

    cv::Mat all = cv::Mat::zeros(rows, cols, CV_16U);
    // Must go from top to bottom: a band is screened over what the ones above it have already left
    // in its rows.
    for (const Band& band : bands)
        for (int i = 0; i < band.pixels.rows; ++i) {
            const int y = band.first - margin + i;
            if (y < 0 || y >= rows) continue;
            const uint16_t* b = band.pixels.ptr<uint16_t>(i) + margin;
            uint16_t* q = all.ptr<uint16_t>(y);
            // The band above reaches margin rows past its end and this one starts margin rows
            // before its own, so the first 2 * margin rows are shared. Two high bytes of 128 give
            // 32768 + 127 * 128 = 49024, or 191. Later rows are still empty and are simply copied.
            const bool overlaps = band.first > 0 && i < 2 * margin;
            for (int x = 0; x < cols; ++x) q[x] = uint16_t(overlaps ? q[x] + (255 - (q[x] >> 8)) * (b[x] >> 8) : b[x]);
        }
    return all;
}

WorkImage bokehSplatLuma(const BokehRenderer& r, const BlurPlan& plan, const cv::Mat& strengths,
                         const std::vector<cv::Mat>& discs, cv::Mat& luma) {
    const int largest = int(discs.size()) - 1;
    const cv::Mat stamped = stampDiscs(r.pool, strengths, plan.blurMap, discs,
                                       bokehSplatLevelTable(plan.range, largest), lumaGain(r.settings, largest));
    WorkImage overlay = r.workingMap();
    forRows(r.pool, overlay.rows, [&](int y) {
        const uint16_t* q = stamped.ptr<uint16_t>(y);
        uint8_t *o = overlay.ptr(y), *out = luma.ptr(y);
        for (int x = 0; x < overlay.cols; ++x) {
            o[x] = uint8_t(q[x] >> 8);
            // Blends towards white by the overlay: 128 over a luma of 100 gives 177. The overlay
            // is returned because the chroma step needs the same coverage.
            out[x] = uint8_t((255 * o[x] + (255 - o[x]) * out[x] + 128) >> 8);
        }
    });
    return overlay;
}

WorkImage halfSize(const BokehRenderer& r, const cv::Mat& map) {
    WorkImage half(*r.memory, r.workVU.rows, r.workVU.cols, CV_8U);
    imgHalve(r.pool, map, half);
    return half;
}

// The lights' own colour, averaged over squares of the discs' sizes, as far as the overlay covers the picture.
void bokehSplatChroma(const BokehRenderer& r, const BlurPlan& plan, const cv::Mat& strengths, const cv::Mat& overlay,
                      int largest, cv::Mat& chroma) {
    const WorkImage strength = halfSize(r, strengths), cover = halfSize(r, overlay);
    const LevelTable levels = bokehSplatLevelTable(plan.range, largest);
    cv::Mat sums = cv::Mat::zeros(chroma.size(), CV_32SC3);  // how many, and both chroma values
    // Runs on one thread, since the squares of different rows add to the same sums.
    for (int y = 0; y < sums.rows; ++y)
        for (int x = 0; x < sums.cols; ++x) {
            if (strength.ptr(y)[x] < 2) continue;
            // Blur values are read at the matching full-size pixel. Level 0 still counts here, as
            // a square of 3 by 3.
            const int half = levels[plan.blurMap.ptr(2 * y)[2 * x]] + 1;
            const uint8_t* colour = r.workVU.ptr(y) + 2 * x;
            const cv::Rect square =
                cv::Rect(x - half, y - half, 2 * half + 1, 2 * half + 1) & cv::Rect({0, 0}, sums.size());
            sums(square) += cv::Scalar(1, colour[0], colour[1]);
        }
    forRows(r.pool, sums.rows, [&](int y) {
        const int32_t* sum = sums.ptr<int32_t>(y);
        const uint8_t* o = cover.ptr(y);
        uint8_t* out = chroma.ptr(y);
        for (int x = 0; x < sums.cols; ++x, sum += 3) {
            if (!sum[0]) continue;
            // One division serves both chroma values. A sum is at most 255 times the count, so the
            // product stays below 2^30. The mean is rounded down: 300 over 3 pixels gives 99.
            const uint32_t reciprocal = (1u << 22) / uint32_t(sum[0]);
            for (int c = 0; c < 2; ++c) {
                const int mean = int((uint32_t(sum[1 + c]) * reciprocal) >> 22);
                // The weights add up to 256, so a pixel without cover keeps its chroma exactly.
                out[2 * x + c] = uint8_t(((256 - o[x]) * out[2 * x + c] + mean * o[x] + 128) >> 8);
            }
        }
    });
}

}  // namespace

void bokehTwoLevelBlend(const BokehRenderer& r, const BlurPlan& plan, const cv::Mat& strengths, int radius,
                        cv::Mat* luma, cv::Mat* chroma) {
    const std::vector<cv::Mat> discs = bokehBuildFocusMask(radius, r.settings.intensityLimit);
    const WorkImage overlay = bokehSplatLuma(r, plan, strengths, discs, *luma);
    // Needs the overlay, so luma comes first. Chroma has half the sides and so half the disc size:
    // a radius of 20 gives levels up to 10 in luma and 5 here.
    bokehSplatChroma(r, plan, strengths, overlay, std::max(radius / 4, 1), *chroma);
}
