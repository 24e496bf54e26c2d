// Draws the discs, and works out which one a blur value stands for.
#include "render/aperture.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

#include "platform/numeric.h"

namespace {

// cv::circle leaves the rims of small discs too thin.
void roundRim(cv::Mat& disc, int r) {
    // Radii 3 and 4 gain one pixel on either side of each of the four outermost points, 5 and 6
    // gain two; other radii stay as drawn.
    const int reach = r == 3 || r == 4 ? 1 : r == 5 || r == 6 ? 2 : 0;
    for (int i = -reach; i <= reach; ++i) {
        if (i == 0) continue;
        disc.at<uint8_t>(0, r + i) = disc.at<uint8_t>(2 * r, r + i) = 255;
        disc.at<uint8_t>(r + i, 0) = disc.at<uint8_t>(r + i, 2 * r) = 255;
    }
}

}  // namespace

ApertureKernel bokehBuildAperture(int32_t rowElements, uint32_t radius) {
    const int r = int(radius), size = 2 * r + 1;
    cv::Mat disc = cv::Mat::zeros(size, size, CV_8U);
    cv::circle(disc, cv::Point(r, r), r, cv::Scalar(255), cv::FILLED);
    roundRim(disc, r);

    ApertureKernel k;
    k.radius = radius;
    int left = -1, right = -1;  // of the last rectangle, right inclusive
    for (int y = 0; y < size; ++y) {
        const uint8_t* row = disc.ptr(y);
        int x0 = int(std::find(row, row + size, 255) - row);
        int x1 = size - 1;
        while (x1 >= 0 && !row[x1]) --x1;
        // Larger discs lose their single-pixel tips: at top and bottom, and at the sides with the middle row.
        if (r >= 4 && x1 <= x0) continue;
        // The middle row takes the span of the row above, which cuts the tips at both sides and
        // lets it join that rectangle.
        if (r >= 4 && y == r) x0 = left, x1 = right;
        if (x0 == left && x1 == right) {
            // Third from the end is the bottom of the last rectangle, so an equal row just extends
            // it.
            ++k.rects[k.rects.size() - 3];
        } else {
            // Rows and columns become offsets from the centre: with r = 4, columns 2 to 6 give
            // left -2 and right 3.
            k.rects.insert(k.rects.end(), {y - r, y - r + 1, x0 - r, x1 + 1 - r});
            left = x0;
            right = x1;
        }
        k.area += uint32_t(x1 - x0 + 1);
    }
    for (int x = -r; x <= r; ++x) {
        // These starting values leave top above bottom for a column that no rectangle covers, such
        // as a cut tip, and it is skipped.
        int top = r + 1, bottom = -r;
        for (size_t i = 0; i < k.rects.size(); i += 4) {
            if (x < k.rects[i + 2] || x >= k.rects[i + 3]) continue;
            top = std::min(top, k.rects[i]);
            bottom = std::max(bottom, k.rects[i + 1]);
        }
        if (top < bottom)
            k.cornerOffsets.insert(k.cornerOffsets.end(), {top * rowElements + x, bottom * rowElements + x});
    }
    return k;
}

std::vector<ApertureKernel> bokehBuildApertureSet(int32_t diameter, int32_t rowElements) {
    std::vector<ApertureKernel> set;
    // Entry k holds radius k + 1, the numbering that BlurLevelTable uses.
    for (int32_t r = 1; r <= diameter / 2; ++r) set.push_back(bokehBuildAperture(rowElements, uint32_t(r)));
    return set;
}

BlurLevelTable bokehBlurLevelTable(int32_t start, int32_t count, float scale) {
    BlurLevelTable table;
    const float inverse = 1.0f / scale;
    for (int i = 0; i < 256; ++i) {
        const float u = inverse * float(i - start);
        int32_t level = saturateToInt<int32_t>(u);
        // Makes level the floor of u, however the conversion rounds, so the fraction isn't
        // negative. With start 10 and scale 8, value 30 gives u = 2.5: entry 1, the disc of radius
        // 2, and fraction 32768. Values below start end at -2.
        if (double(level) > double(u)) --level;
        table.level[size_t(i)] = int16_t(std::clamp(level, -1, count) - 1);
        table.fraction[size_t(i)] = saturateToInt<uint16_t>((u - float(level)) * 65536.0f);
    }
    return table;
}
