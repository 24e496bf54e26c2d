// The bilateral solver on a BGR guide.
#include "portrait/optional/bilateral_mask.h"

#include <cmath>
#include <vector>

#include "core/bilateral_solver.h"

namespace {

// Scales that make the smoothing keep a constant mask as it is.
void balance(BilateralSolver* solver, float lambda) {
    const BilateralGrid& grid = solver->grid;
    const std::vector<int32_t> pixels = bilateralPixelCounts(grid);
    std::vector<float> scale(pixels.size(), 1.0f), blurred(pixels.size()), mass(pixels.begin(), pixels.end());
    // Looks for scales at which scale times blurred scale equals the pixel count of every grid
    // cell. The square root takes the geometric mean of the old scale and the one that would fit
    // the current blur, which damps the swing between rounds. Scale 1, count 9 and blur 1 give 3.
    for (int i = 0; i < 10; ++i) {
        bilateralBlur(grid, scale.data(), blurred.data());
        for (size_t v = 0; v < pixels.size(); ++v) scale[v] = std::sqrt(scale[v] * mass[v] / blurred[v]);
    }
    bilateralSetSmoothness(solver, scale.data(), mass.data(), lambda);
}

}  // namespace

uint32_t pmaskBilateralSolve(ParallelEngine* pool, const uint8_t* guide, int32_t width, int32_t height,
                             int32_t guidePitch, const uint8_t* target, int32_t targetPitch, const uint8_t* confidence,
                             int32_t confidencePitch, const PortraitSolveParam* param, uint8_t* out, int32_t outPitch) {
    BilateralSolver solver;
    buildBilateralGrid(&solver.grid, pool, height, width, param->spatialStep & ~1, [&](int32_t row, uint32_t* bins) {
        const uint8_t* p = guide + int64_t(row) * guidePitch;
        // Each quotient is at most 255 and so keeps to its own byte of the bin. With a step of 6,
        // the pixel 200, 100, 50 becomes 33, 16, 8. The step must not be 0.
        const int32_t step = param->colourStep;
        for (int32_t x = 0; x < width; ++x, p += 3)
            bins[x] = uint32_t(p[0] / step) << 16 | uint32_t(p[1] / step) << 8 | uint32_t(p[2] / step);
    });
    balance(&solver, param->lambda);
    const auto header = [&](const uint8_t* data, int32_t pitch) {
        return cv::Mat(height, width, CV_8UC1, const_cast<uint8_t*>(data), size_t(pitch));
    };
    cv::Mat solved = header(out, outPitch);
    // The solver works in place, so out has to hold the target first. It already has the right
    // size and type, and copyTo therefore keeps its memory.
    if (out != target) header(target, targetPitch).copyTo(solved);
    bilateralSolve(&solver, pool, header(confidence, confidencePitch), &solved, {param->maxIterations, 1e-5f});
    return 0;
}
