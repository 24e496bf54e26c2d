// The guide's maps, and how its disparities enter the costs.
#include "stereo/optional/depth_guide.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

#include "core/optional/domain_transform_float.h"
#include "platform/min_max.h"
#include "platform/numeric.h"
#include "stereo/optional/guide_cells.h"
#include "stereo/stereo_stage.h"

namespace {

// A box of the unturned map in the turned one, whose last column and row are given.
FaceRect turned(const uint32_t box[4], int angle, int lastColumn, int lastRow) {
    const int l = static_cast<int>(box[0]), t = static_cast<int>(box[1]), r = static_cast<int>(box[2]),
              b = static_cast<int>(box[3]);
    // A turn swaps which edges are left and top, so the corners are reordered to keep left <=
    // right and top <= bottom. At 90 degrees with lastColumn 99, the box 10, 20, 30, 40 becomes
    // 59, 10, 79, 30.
    switch (angle) {
        case 90: return {lastColumn - b, l, lastColumn - t, r};
        case 180: return {lastColumn - r, lastRow - b, lastColumn - l, lastRow - t};
        case 270: return {t, lastRow - r, b, lastRow - l};
        default: return {l, t, r, b};
    }
}

}  // namespace

uint32_t stereoInitDepthGuide(const StereoStageArgs& args, DepthGuide* guide) {
    // Without a guide an empty one stands in, which takes the path of the zero maps below.
    const SensorGuide given = args.guide ? *args.guide : SensorGuide();
    const int angle = given.orientation;
    // Tested before anything is written, so a refused orientation leaves the guide as it was.
    if (angle != 0 && angle != 90 && angle != 180 && angle != 270) return QVX_BAD_ARGUMENT;
    const cv::Size size = args.main.size();
    guide->guideUsable = !given.range.empty() && !given.disparity.empty();
    guide->mode = given.mode;
    guide->K = given.K;
    guide->offset = given.offset;
    guide->faces = given.faces;
    guide->boxFrame = given.range.size();
    for (int i = 0; i < 2; ++i)
        guide->boxes[i] = turned(given.boxes + 4 * i, angle, guide->boxFrame.width - 1, guide->boxFrame.height - 1);
    if (guide->guideUsable) {
        // Nearest neighbour, since blending would invent values between near and far and mix in
        // zeros where nothing was measured.
        cv::resize(given.range, guide->range, size, 0, 0, cv::INTER_NEAREST);
        cv::resize(given.disparity, guide->disparity, size, 0, 0, cv::INTER_NEAREST);
    } else {
        // Both names share the same pixels here, so writing to one map would change the other.
        // Zeros make the blending and the offset check skip every pixel.
        guide->range = guide->disparity = cv::Mat_<uint8_t>(size, uint8_t(0));
    }
    guide->edges = stereoGuideEdges(args.pool, guide->range);
    return QVX_OK;
}

cv::Mat_<uint8_t> stereoGuideEdges(ParallelEngine* pool, const cv::Mat_<uint8_t>& range) {
    cv::Mat_<uint8_t> edges(range.size(), uint8_t(0)), wider(range.size());
    for (int y = 0; y < range.rows; ++y)
        for (int x = 0; x + 1 < range.cols; ++x) {
            const int right = range(y, x + 1) - range(y, x);
            const int down = y + 1 < range.rows ? range(y + 1, x) - range(y, x) : 0;
            // A step of 2 in one direction is enough (4), a step of 1 in both is not (2).
            if (right * right + down * down >= 4) edges(y, x) = 255;
        }
    // Widens the marks twice; the second pass writes back into edges, and wider is only scratch
    // space.
    maxFilter(pool, edges, wider, Window::Disc4);
    maxFilter(pool, wider, edges, Window::Disc4);
    return edges;
}

// The weight is high where the range is even among pixels that look alike: both the values and
// their squares are smoothed along the luma, and mean square minus squared mean gives the local
// variance.
cv::Mat_<uint8_t> stereoGuideWeight(const cv::Mat_<uint8_t>& range, const cv::Mat_<uint8_t>& luma) {
    cv::Mat_<uint8_t> measured = range.clone();
    // Done on a copy, so the caller's map stays intact; the last column thereby gets weight 0.
    measured.col(measured.cols - 1) = 0;
    cv::Mat_<float> guide, mean, squares;
    luma.convertTo(guide, CV_32F);
    measured.convertTo(mean, CV_32F);
    // Must precede the filtering, which replaces mean in place.
    squares = mean.mul(mean);
    dtfFilterMat(guide, &mean, 1, 16.0f, 8.0f);
    dtfFilterMat(guide, &squares, 1, 16.0f, 8.0f);
    cv::Mat_<uint8_t> weight(range.size(), uint8_t(0));
    for (int y = 0; y < range.rows; ++y)
        for (int x = 0; x < range.cols; ++x) {
            if (!measured(y, x)) continue;
            const double m = mean(y, x), variance = squares(y, x) - m * m;
            // No variance gives 255, 0.04 about 94. Rounding can make the variance slightly
            // negative, and the minimum catches the result above 255.
            weight(y, x) = saturateToInt<uint8_t>(std::min(255.0, 255.0 * std::exp(variance / -0.04)));
        }
    return weight;
}

void stereoGuideBlendCost(Buffer<uint8_t>& costs, const DepthGuide& guide, const cv::Mat_<uint8_t>& weight,
                          const StereoResult& result, const DisparityRange& range) {
    const int D = range.D;
    std::vector<uint8_t> away(D);  // cost at a distance from the predicted disparity
    // Rises from 0 at the predicted disparity to 9 at a distance of 3, then levels off near 24, so
    // a wrong prediction costs a limited amount.
    for (int k = 0; k < D; ++k) away[k] = static_cast<uint8_t>(24 * (1 - std::exp(-float(k * k) / 18)));
    const GuideCells cells(result.grid);
    // Walks image pixels, not cells: where several fall into one cell, its costs are blended again
    // for each, starting from the last result.
    for (int y = 0; y < guide.range.rows; ++y) {
        const int row = cells.row(y);
        const uint8_t* predicted = guide.disparity[cells.lastImageRow(row)];
        for (int x = 0; x < guide.range.cols; ++x) {
            const int column = cells.column(x);
            if (result.texture(row, column) > kPlainTexture || !guide.disparity(y, x) || guide.edges(y, x)) continue;
            // Cost index and predicted value run in opposite directions: with D = 128 a prediction
            // of 27 gives index 100. The result stays within 0 to D - 1, which keeps every
            // distance inside the table.
            const int best = std::max(D - 1 - predicted[x], 0);
            const auto a = static_cast<float>(weight(y, x));
            uint8_t* cost = costs.data() + (size_t(row) * result.grid.cols + column) * D;
            // Weight 0 leaves the cost as it is and 255 replaces it. At weight 51 a cost of 19 at
            // distance 3 becomes (51 * 9 + 204 * 19) / 255 = 17.
            for (int i = 0; i < D; ++i)
                cost[i] = static_cast<uint8_t>((a * away[std::abs(i - best)] + (255 - a) * cost[i]) / 255 + 0.5f);
        }
    }
}

// Returns false only if the offset was within 2 of the measured one; having nothing to compare
// also gives true.
bool stereoGuideCheckOffset(DepthGuide* guide, const StereoResult& result, const DisparityRange& range) {
    float found = 0, predicted = 0;
    int count = 0;
    guidePixels(result, *guide, [&](int y, int x, int16_t d) {
        // The test for a zero range also guards the division below.
        if (d < 16 * range.dmin || !guide->range(y, x) || guide->edges(y, x)) return;
        found += static_cast<float>(d >> 4);
        predicted += static_cast<float>(guide->K / guide->range(y, x));
        ++count;
    });
    if (!count) return true;
    const double offset = (found - predicted) / static_cast<float>(count), error = std::fabs(guide->offset - offset);
    // Moves by whole steps toward the measured offset: from 3.0 with 6.7 measured it goes to 6.0,
    // and an error below 1 changes nothing. The return value rests on the error before this
    // correction.
    guide->offset += guide->offset < offset ? std::trunc(error) : -std::trunc(error);
    return !(error <= 2.0);
}
