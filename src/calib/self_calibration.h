// Brings a stereo pair row to row from its own content: finds points that both views show, and the turn of each
// view that puts every such point on the same row. This corrects what the factory calibration leaves over.
#pragma once

#include <cstdint>
#include <vector>

#include "calib/records.h"
#include "core/small_matrix.h"
#include "platform/task_pool.h"

constexpr int32_t kSelfCalibMaxMatches = 1000;

// Finds how to turn both views of that size so that the matches lie on common rows. Returns the row errors that are
// left: a root mean square in pixels.
using RowFit = float (*)(const std::vector<SelfCalibMatch>& matches, int32_t width, int32_t height, float focal,
                         Mat3& H1, Mat3& H2);

struct SelfCalibArgs {
    // With a pool the corners are searched in four quadrants, without one in the whole view: the results differ a
    // little. The number of workers never shows.
    ParallelEngine* pool = nullptr;

    const uint8_t* img1 = nullptr;  // luma of the two views, width x height, nearly rectified. 0 counts as
    const uint8_t* img2 = nullptr;  // "no picture here": matches near such pixels of the first view are dropped
    int32_t width = 0, height = 0;
    int32_t pitch = 0;  // bytes a row, both planes

    int32_t maxShift = 0;  // the farthest that a point can lie from its match, pixels
    float focal = 0;       // of both views, pixels of these planes
    RowFit fit = nullptr;  // null: that of calibrated cameras

    // Results, written only with QVX_OK.
    int32_t minDisparity = 0, maxDisparity = 0;       // of x1 - x2 after rectification; pixels
    double H1[9] = {}, H2[9] = {};                    // (x, y) of a view to the rectified frame; row by row
    SelfCalibMatch matchesOut[kSelfCalibMaxMatches];  // in the rectified frame
    int32_t matchCount = 0;
};

// QVX_BAD_ARGUMENT for missing planes or sizes that don't fit; QVX_NO_MEMORY; QVX_NOT_READY when the views share too
// little to go by or can't be brought together. The range can still be absurd when hardly a match survives: check it
// against the size of the view.
uint32_t caliSelfCalibrate(SelfCalibArgs& args);
