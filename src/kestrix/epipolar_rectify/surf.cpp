// SURF points and matches in integer arithmetic.
#include "kestrix/epipolar_rectify/surf.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "kestrix/depth_map_estimator/census.h"

namespace {

constexpr int kBorder = 60, kGrid = 3;  // pixels
constexpr int kLobe = 11, kReach = 16;  // the detector's filter: 33 pixels
constexpr int kStrips = 4, kStripPoints = 125, kStripCandidates = 499;
constexpr float kFarthest = 192;  // pixels in x and y together
constexpr int32_t kHighestThreshold = 1 << 30;

struct StripPoint {
    int32_t x, y, laplacian, response;
};

// The strongest of the 4 x 4 pixels around a grid point: of each column the last best row, of these the first column.
StripPoint refine(const KxIntegralImage& image, int x, int y) {
    StripPoint best = {x - 2, y, 0, -1};
    for (int c = x - 2; c < x + 2; ++c) {
        StripPoint column = {c, y - 2, 0, 0};
        for (int r = y - 2; r < y + 2; ++r) {
            const KxHessian h = kxHessianResponse(image, c, r, kLobe, kReach);
            if (h.response >= column.response) column = {c, r, h.trace > 0, h.response};
        }
        if (column.response > best.response) best = column;
    }
    return best;
}

void detectInStrip(const KxIntegralImage& image, int top, int bottom, int32_t threshold,
                   std::vector<KxInterestPoint>& out) {
    const int width = image.width - 2 * kBorder, height = bottom - top;
    if (width < 6 || height < 6) return;
    const int columns = width / kGrid + 1, rows = height / kGrid + 1;
    std::vector<int32_t> response(size_t(columns) * rows);
    for (int j = 0; j < rows; ++j)
        for (int i = 0; i < columns; ++i)
            response[size_t(j) * columns + i] =
                kxHessianResponse(image, kBorder + kGrid * i, top + kGrid * j, kLobe, kReach).response;

    std::vector<StripPoint> points;
    for (int j = 1; j < rows - 1; ++j)
        for (int i = 1; i < columns - 1 && points.size() < kStripCandidates; ++i) {
            const int32_t* r = &response[size_t(j) * columns + i];
            const int32_t *a = r - columns, *b = r + columns;
            const int32_t around = std::max({a[-1], a[0], a[1], r[-1], r[1], b[-1], b[0], b[1]});
            if (*r > threshold && *r > around) points.push_back(refine(image, kBorder + kGrid * i, top + kGrid * j));
        }
    while (points.size() > kStripPoints && threshold < kHighestThreshold) {
        threshold = std::max(threshold, 1) * 2;
        points.erase(
            std::remove_if(points.begin(), points.end(), [&](const StripPoint& p) { return p.response <= threshold; }),
            points.end());
    }
    if (points.size() > kStripPoints) points.resize(kStripPoints);
    for (const StripPoint& p : points)
        out.push_back({static_cast<float>(p.x), static_cast<float>(p.y), 4, 0, p.laplacian, p.response, {}});
}

constexpr int kWeights[5][5] = {
    {54, 69, 75, 69, 54}, {69, 88, 96, 88, 69}, {75, 96, 104, 96, 75}, {69, 88, 96, 88, 69}, {54, 69, 75, 69, 54}};

// Slopes of the brightness over 3 x 3 blocks of 5 x 5 samples: sums and sums of absolute values.
void kxSurfDescriptor(const KxIntegralImage& image, KxInterestPoint& point) {
    const int s = static_cast<int>(point.scale + 0.5);
    const int x0 = static_cast<int>(std::floor(point.x + 0.5f)), y0 = static_cast<int>(std::floor(point.y + 0.5f));
    for (int block = 0; block < 9; ++block) {
        const int left = block / 3 * 5 - 9, top = block % 3 * 5 - 9;
        int32_t* out = point.descriptor + 4 * block;
        std::fill(out, out + 4, 0);
        for (int v = 0; v < 5; ++v)
            for (int u = 0; u < 5; ++u) {
                const int x = x0 + (left + u) * s, y = y0 + (top + v) * s;
                const int dx = kWeights[v][u] * (kxBoxIntegral(image, y - s, x, 2 * s, s) -
                                                 kxBoxIntegral(image, y - s, x - s, 2 * s, s));
                const int dy = kWeights[v][u] * (kxBoxIntegral(image, y, x - s, s, 2 * s) -
                                                 kxBoxIntegral(image, y - s, x - s, s, 2 * s));
                out[0] += dx;
                out[1] += dy;
                out[2] += std::abs(dx);
                out[3] += std::abs(dy);
            }
        for (int k = 0; k < 4; ++k) out[k] >>= 12;
    }
}

int32_t distance(const KxInterestPoint& a, const KxInterestPoint& b) {
    int32_t sum = 0;
    for (int k = 0; k < 36; ++k) {
        const int32_t d = a.descriptor[k] - b.descriptor[k];
        sum += d * d;
    }
    return sum;
}

}  // namespace

KxHessian kxHessianResponse(const KxIntegralImage& image, int32_t x, int32_t y, int32_t l, int32_t b) {
    auto box = [&](int row, int col, int rows, int cols) { return kxBoxIntegral(image, row, col, rows, cols); };
    const int32_t xx = box(y - l + 1, x - b, 2 * l - 1, 3 * l) - 3 * box(y - l + 1, x - l / 2, 2 * l - 1, l);
    const int32_t yy = box(y - b, x - l + 1, 3 * l, 2 * l - 1) - 3 * box(y - l / 2, x - l + 1, l, 2 * l - 1);
    const int32_t xy =
        box(y - l, x + 1, l, l) + box(y + 1, x - l, l, l) - box(y - l, x - l, l, l) - box(y + 1, x + 1, l, l);
    const uint32_t weighted = static_cast<uint32_t>(static_cast<int32_t>(int64_t(xy) * 3686 >> 12));
    // Strong, clean spots can wrap.
    const uint32_t response = static_cast<uint32_t>(xx) * static_cast<uint32_t>(yy) - weighted * weighted;
    return {static_cast<int32_t>(response), xx + yy};
}

void kxSurfDescribeAll(const KxIntegralImage& image, std::vector<KxInterestPoint>& points) {
    for (KxInterestPoint& point : points) kxSurfDescriptor(image, point);
}

std::vector<KxInterestPoint> kxDetectSurfFeatures(const uint8_t* image, int32_t W, int32_t H, int32_t threshold) {
    std::vector<KxInterestPoint> points;
    if (W < 2 * kBorder + 6 || H < 2 * kBorder + 6) return points;
    std::vector<uint32_t> sums(size_t(W) * H);
    kxIntegralImage(image, sums.data(), W, H);
    const KxIntegralImage integral = {sums.data(), W, H};
    for (int k = 0; k < kStrips; ++k)
        detectInStrip(integral, kBorder + k * (H - 2 * kBorder) / kStrips,
                      kBorder + (k + 1) * (H - 2 * kBorder) / kStrips, threshold, points);
    kxSurfDescribeAll(integral, points);
    return points;
}

std::vector<int32_t> kxMatchDescriptors(const std::vector<KxInterestPoint>& points1,
                                        const std::vector<KxInterestPoint>& points2) {
    std::vector<int32_t> matches(points1.size(), -1);
    for (size_t i = 0; i < points1.size(); ++i) {
        const KxInterestPoint& a = points1[i];
        int32_t best = -1, nearest = INT32_MAX;
        for (size_t j = 0; j < points2.size(); ++j) {
            const KxInterestPoint& b = points2[j];
            if (b.laplacian != a.laplacian || !(std::abs(a.x - b.x) + std::abs(a.y - b.y) < kFarthest)) continue;
            const int32_t d = distance(a, b);
            if (d < nearest) nearest = d, best = static_cast<int32_t>(j);
        }
        if (best < 0) continue;
        // Nobody else may like the same point as much.
        bool alone = true;
        for (size_t k = 0; k < points1.size() && alone; ++k)
            alone = k == i || points1[k].laplacian != a.laplacian || distance(points1[k], points2[best]) > nearest;
        if (alone) matches[i] = best;
    }
    return matches;
}

std::vector<KxPointMatch> kxMatchFeatures(const uint8_t* image1, int32_t w1, int32_t h1, const uint8_t* image2,
                                          int32_t w2, int32_t h2) {
    // Smaller images have fewer points to choose from.
    int32_t threshold = static_cast<int32_t>(659706976 / (int64_t(w1) * h1));
    if (threshold < 16777216) threshold *= 128;
    threshold /= 4;
    const std::vector<KxInterestPoint> points1 = kxDetectSurfFeatures(image1, w1, h1, threshold);
    const std::vector<KxInterestPoint> points2 = kxDetectSurfFeatures(image2, w2, h2, threshold);
    const std::vector<int32_t> index = kxMatchDescriptors(points1, points2);
    std::vector<KxPointMatch> matches;
    for (size_t i = 0; i < points1.size(); ++i) {
        if (index[i] < 0) continue;
        const KxInterestPoint &a = points1[i], &b = points2[index[i]];
        matches.push_back({a.x, a.y, b.x, b.y, 0});
    }
    return matches;
}
