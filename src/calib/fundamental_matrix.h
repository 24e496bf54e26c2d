// Tells the matches that fit one pair of cameras from the wrong ones.
#pragma once

#include <cstdint>
#include <vector>

#include "calib/records.h"
#include "core/small_matrix.h"
#include "platform/task_pool.h"

using MatF = Eigen::Matrix<float, 3, 3, Eigen::RowMajor>;

constexpr int32_t kRansacMaxIterations = 300;

// Tries `iterations` models, each from eight matches, and keeps the one that most matches agree with: their second
// point lies closer than threshold to the line that the model gives for the first. Coordinates should be centred and
// about 1 in size. inlierIdx has room for n and is filled in rising order. F: (x2, y2, 1) * F * (x1, y1, 1) = 0; not
// written when no model has any inlier. The same matches always give the same result.
// QVX_BAD_ARGUMENT for fewer than 9 matches; QVX_NO_MEMORY.
uint32_t caliFindFundamentalRansac(const SelfCalibMatch* matches, int32_t n, int32_t iterations, int32_t* inlierIdx,
                                   int32_t* inlierCount, MatF& F, float threshold, ParallelEngine* pool = nullptr);

// The model through eight matches.
void caliFitFundamental8(const SelfCalibMatch* matches, const int32_t sample[8], MatF& F);

// The same search with a simpler model, for views that are nearly rectified: whatever its depth, a point's row in the
// second view is then a linear function of its place in the first. Three matches make such a model, so that one is
// found even where most matches are wrong. Returns the indices of those that miss their row by less than threshold,
// rising. Needs at least 9 matches.
std::vector<int32_t> findMatchesOnRows(const std::vector<SelfCalibMatch>& matches, float threshold);
