// From costs to disparities: the winner of each cell, the second view's own choice, and whether both agree.
#pragma once

#include <algorithm>
#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/large_memory.h"
#include "stereo/features.h"
#include "stereo/grid.h"

// Disparities are stored times 16. Values below 16 * dmin are marks: markOf(...).
enum DisparityMark {
    kNoMatch = 1,  // the second view has none
    kOccluded,     // nothing in the second view points back here
    kMismatched,   // something points back, but with another disparity
    kSpeckle,      // removed
    kOutvoted,     // by its region
    kOutOfRange    // that the scene can have
};
inline int16_t markOf(DisparityMark mark, int dmin) { return static_cast<int16_t>(16 * (dmin - mark)); }

// The planes that a matcher level fills, one value a cell.
struct DisparityPlanes {
    cv::Mat_<int16_t> raw;          // the winners
    cv::Mat_<int16_t> checked;      // the same with marks; whole disparities up to the clean-up
    cv::Mat_<uint16_t> confidence;  // 0 to 16384
    DisparityPlanes() = default;
    DisparityPlanes(int rows, int cols)
        : raw(newImage({cols, rows}, CV_16S)), checked(newImage({cols, rows}, CV_16S)),
          confidence(newImage({cols, rows}, CV_16U)) {}
};

// How far the best cost stands out from the second best. A cost of 0 gives 0.
inline uint16_t stereoConfidence(int best, int second) {
    if (best == 0 || second == 0) return 0;
    return static_cast<uint16_t>(std::min((second - best) * 16384 / best, 16384));
}

// The disparity of an entry, times 16, moved by up to half a disparity towards the cheaper of its neighbours. At the
// ends of the range the missing neighbour equals the other one. cost(entry): of a type that holds 512 times a cost.
template <class Cost>
int16_t stereoDisparityBetween(const Cost& cost, int entry, const DisparityRange& range) {
    int shift = 0;  // in 1/256
    if (range.D > 1) {
        const auto own = cost(entry), before = cost(entry > 0 ? entry - 1 : 1),
                   after = cost(entry + 1 < range.D ? entry + 1 : range.D - 2);
        const auto rise = 2 * (std::max(before, after) - own);
        if (rise > 0) shift = static_cast<int>(std::clamp<decltype(rise)>(256 * (after - before) / rise, -128, 128));
    }
    return static_cast<int16_t>((256 * (range.dmax() - entry) + 15 + shift) >> 4);
}

// The smallest cost's index (the first one of equals), and its confidence against all costs but its neighbours'.
// `worst` stands for the second cost when there is none.
int stereoSelectBest(const int16_t* costs, int D, int worst, uint16_t* confidence);

// The second view's disparities of one row, from the main view's costs: one entry for each grid column.
// A cost of `worst` is never chosen.
void stereoSelectRightRow(const int16_t* costs, int16_t* out, const StereoGrid& grid, const DisparityRange& range,
                          int worst);

// Marks the occluded and mismatched cells of one row in `out`, which holds the winners.
void stereoMarkLeftRightRow(const int16_t* left, const int16_t* right, int16_t* out, const StereoGrid& grid,
                            const DisparityRange& range, int tolerance);
