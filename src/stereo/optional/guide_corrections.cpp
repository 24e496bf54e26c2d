// What sensor and map say about each other.
#include "stereo/optional/guide_corrections.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "platform/numeric.h"
#include "platform/tones.h"
#include "stereo/optional/guide_cells.h"

namespace {

// The face with the body below it. Without a known orientation: the face alone.
cv::Rect withBody(FaceRect f, uint32_t code, const cv::Size& image) {
    constexpr double kBody[] = {0.25, 0, 0.25, 1};  // clockwise from the left of an upright face
    const int w = f.right - f.left, h = f.bottom - f.top, turns = uprightAngle(code) / 90;
    // Each quarter turn shifts the shares by one side. An upright face of 40 x 50 grows by 10 left
    // and right and by 50 below; after one turn it grows by 40 to the right and by 13 above and
    // below.
    auto more = [&](int side, int length) { return int(std::floor(kBody[(side + turns) % 4] * length + 0.5)); };
    if (isFaceCode(code)) f = {f.left - more(0, w), f.top - more(1, h), f.right + more(2, w), f.bottom + more(3, h)};
    // Corners are inclusive: the limit is the last pixel, and the size needs + 1.
    const int left = std::clamp(f.left, 0, image.width - 1), right = std::clamp(f.right, 0, image.width - 1);
    const int top = std::clamp(f.top, 0, image.height - 1), bottom = std::clamp(f.bottom, 0, image.height - 1);
    return left > right || top > bottom ? cv::Rect() : cv::Rect(left, top, right - left + 1, bottom - top + 1);
}

// The part of the image where both guide boxes overlap.
cv::Rect boxOverlap(const DepthGuide& g, const cv::Size& image) {
    // Scales by last pixels, so that the last column of the frame lands on the last of the image:
    // 319 of a frame 320 wide becomes 639 of 640. The 1 keeps a frame of one pixel from dividing
    // by zero.
    const int frameX = std::max(g.boxFrame.width - 1, 1), frameY = std::max(g.boxFrame.height - 1, 1);
    const int left = std::max(g.boxes[0].left, g.boxes[1].left) * (image.width - 1) / frameX;
    const int right = std::min(g.boxes[0].right, g.boxes[1].right) * (image.width - 1) / frameX;
    const int top = std::max(g.boxes[0].top, g.boxes[1].top) * (image.height - 1) / frameY;
    const int bottom = std::min(g.boxes[0].bottom, g.boxes[1].bottom) * (image.height - 1) / frameY;
    return left > right || top > bottom ? cv::Rect() : cv::Rect(left, top, right - left + 1, bottom - top + 1);
}

// Whole disparities above the smallest one; 0 where there is none.
struct Found {
    cv::Mat_<uint8_t> map;
    double mean = 0;
    uint32_t low = 0, high = 0;  // without a tenth at each end
    bool any = false;
};

// Disparities come in sixteenths: 200 with a dmin of 4 is stored as 12 - 4 = 8. A cell at dmin
// itself also gets 0 in the map, but still counts in the mean.
Found found(const cv::Mat_<int16_t>& disparity, int dmin) {
    Found f;
    f.map.create(disparity.size());
    int64_t sum = 0, count = 0;
    for (int y = 0; y < disparity.rows; ++y)
        for (int x = 0; x < disparity.cols; ++x) {
            const bool valid = disparity(y, x) >= 16 * dmin;
            const int d = valid ? (disparity(y, x) >> 4) - dmin : 0;
            f.map(y, x) = static_cast<uint8_t>(d);
            sum += d;
            count += valid;
        }
    f.any = count > 0;
    if (f.any) f.mean = double(sum) / double(count);
    imgKnownPercentileRange(&f.map, &f.low, &f.high, 100);
    return f;
}

// The image area that the sensor is thought to cover.
double coveredArea(const DepthGuide& g) {
    // In mode 2 it is the mean area of the two boxes, scaled from their frame to the main view.
    // Boxes of 10000 and 8000 pixels in a 320 x 240 frame cover 36000 pixels of a 640 x 480 view.
    if (g.mode != 2) return double(g.range.rows) * g.range.cols;
    auto area = [](const FaceRect& b) { return double(b.right - b.left) * (b.bottom - b.top); };
    const double boxes = std::trunc((area(g.boxes[0]) + area(g.boxes[1])) * 0.5);
    return std::trunc(double(g.range.rows) / g.boxFrame.height * g.range.cols / g.boxFrame.width * boxes + 0.5);
}

}  // namespace

// Both passes use the percentiles taken before the first one, so dropping cells there doesn't
// shift the limits of the second. A cell is visited once for each pixel nearest to it, and one
// fitting pixel is enough to change it.
void stereoGuideFill(StereoResult* result, const DepthGuide& guide, const DisparityRange& range) {
    const cv::Size size = guide.range.size();
    const Found map = found(result->disparity.checked, range.dmin);
    const cv::Rect whole(0, 0, size.width, size.height), looked = guide.mode == 2 ? boxOverlap(guide, size) : whole;
    const GuideCells cells(result->grid);
    // Without texture, without a range, and not at the edge of one.
    auto unknown = [&](int y, int x, int16_t d) {
        return d >= 16 * range.dmin && result->texture(cells.row(y), cells.column(x)) <= kPlainTexture &&
               !guide.range(y, x) && !guide.edges(y, x);
    };
    guidePixels(*result, guide, [&](int y, int x, int16_t& d) {
        if (looked.contains({x, y}) && unknown(y, x, d) && result->mainMean(y, x) >= 61 &&
            (d >> 4) - range.dmin >= static_cast<int>(map.high))
            d = markOf(kOutOfRange, range.dmin);
    });

    cv::Mat_<uint8_t> people(size, uint8_t(0));
    for (int i = 0; i < guide.faces.count; ++i)
        people(withBody(guide.faces.boxes[i], guide.faces.values[i], size) & whole) = 255;
    // With low 5 and high 45 the middle is 25: a cell at 30 goes down to 5, one at 20 stays.
    const double middle = (map.low + map.high) * 0.5;
    guidePixels(*result, guide, [&](int y, int x, int16_t& d) {
        if (people(y, x) && unknown(y, x, d) && result->mainMean(y, x) == 255 && middle <= (d >> 4) - range.dmin)
            d = static_cast<int16_t>(16 * std::min(static_cast<int>(map.low) + range.dmin, range.dmax()));
    });
}

// Spreads are relative to the mean range, so that map and sensor can be compared although one
// holds disparities and the other ranges.
void stereoGuideSnap(StereoResult* result, const DepthGuide& guide, const DisparityRange& range) {
    const Found map = found(result->disparity.checked, range.dmin);
    const double area = coveredArea(guide);
    const int measured = cv::countNonZero(guide.range);
    // Without valid cells, known ranges or a covered area the ratios below would have no meaning
    // or divide by zero.
    if (!map.any || !measured || !(area > 0)) return;
    uint32_t nearest, farthest;
    imgKnownPercentileRange(&guide.range, &nearest, &farthest, 100);
    const double towardsNear = guide.K < 0 ? -1 : 1;
    // Solves disparity = K / range + offset for the range. With K 1000 and offset 0, disparity 50
    // gives 20 units, or 640 mm. The sign makes the difference positive for K below 0 too, and the
    // floor keeps it from reaching zero.
    auto rangeOf = [&](double d) {
        return std::fabs(guide.K) / std::max(towardsNear * (d + range.dmin - guide.offset), double(FLT_MIN));
    };
    const double depthSpread = std::fabs(rangeOf(map.low) - rangeOf(map.high)) / rangeOf(map.mean);
    const double sensorSpread = (double(farthest) - nearest) / (cv::sum(guide.range)[0] / measured);
    const double coverage = measured / area;
    // Beyond 99 units, about 3.2 m, the map is left as it is.
    if (farthest > 99) return;
    if (sensorSpread < 0.15) {
        // A flat map needs only 60 % coverage; above 85 % the sensor decides alone, whatever the
        // map's spread.
        if (!((depthSpread < 0.15 && coverage > 0.6) || coverage > 0.85)) return;
        const int flat = static_cast<int>(map.mean + 0.5) + range.dmin;
        // Marked cells stay marked.
        for (int16_t& d : result->disparity.checked)
            if (d >= 16 * range.dmin) d = static_cast<int16_t>(16 * flat);
    } else if (coverage > 0.85) {
        guidePixels(*result, guide, [&](int y, int x, int16_t& d) {
            if (!guide.range(y, x) || guide.edges(y, x) || d < 16 * range.dmin) return;
            // Range 50 with K 1000 and offset 2 predicts 22; a cell at 30 is more than 3 off and
            // becomes 16 * 22. Several pixels may share a cell, and each judges the value that the
            // one before left.
            const double expected = guide.K / guide.range(y, x) + guide.offset;
            if (std::fabs((d >> 4) - expected) > 3.0)
                d = static_cast<int16_t>(16 * std::clamp(saturateToInt<int>(expected + 0.5), range.dmin, range.dmax()));
        });
    }
}
