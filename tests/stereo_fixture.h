// Made pairs of views for the matcher's tests.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <random>
#include <vector>

#include "core/support_arms.h"
#include "stereo/features.h"
#include "stereo/matcher.h"

// Main pixel x + d looks like second pixel x.
struct TestPair {
    cv::Mat_<uint8_t> main, second;
    cv::Mat_<cv::Vec2b> chroma;

    // A textured plane at disparity d.
    TestPair(int rows, int cols, int d, uint32_t seed = 1)
        : main(rows, cols), second(rows, cols), chroma(rows / 2, cols / 2, cv::Vec2b(128, 128)), random(seed) {
        for (uint8_t& v : main) v = static_cast<uint8_t>(random());
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < cols; ++x)
                second(y, x) = x + d >= 0 && x + d < cols ? main(y, x + d) : static_cast<uint8_t>(random());
    }
    // Puts a square with a texture of its own at disparity d.
    void addSquare(const cv::Rect& r, int d) {
        for (int y = r.y; y < r.y + r.height; ++y)
            for (int x = r.x; x < r.x + r.width; ++x) main(y, x) = second(y, x - d) = static_cast<uint8_t>(random());
    }
    void addNoise(int most) {
        for (uint8_t& v : second)
            v = static_cast<uint8_t>(std::min(std::max(v + int(random() % (2 * most + 1)) - most, 0), 255));
    }
    StereoViews views() const { return {main, chroma, second, cv::Rect(0, 0, main.cols, main.rows)}; }

    std::mt19937 random;
};

inline StereoLevelParams levelParams(int level, int dmin, int D) {
    StereoLevelParams p;
    stereoInitLevelParams(&p, level);
    p.minDisparity = dmin;
    p.numDisparities = D;
    return p;
}
