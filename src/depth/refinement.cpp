// Fills, solves and smooths a depth map by the picture it belongs to.
#include "depth/refinement.h"

#include <algorithm>
#include <cmath>

#include "core/domain_transform.h"
#include "platform/large_memory.h"
#include "platform/median.h"
#include "platform/status.h"
#include "platform/tones.h"

namespace {

constexpr int32_t kMostVertices = 100000, kFarTooManyVertices = 150000, kFewVertices = 50000;
constexpr int32_t kCoarsestChromaStep = 16;

// The chroma step of a second try, or the same one when the first grid is good.
int32_t betterChromaStep(bool pooled, int32_t vertices, int32_t step) {
    if (vertices > kMostVertices) {
        const int32_t coarser = step + (vertices > kFarTooManyVertices ? 4 : 2);
        return coarser <= kCoarsestChromaStep ? coarser : step;
    }
    return !pooled && vertices < kFewVertices && step >= 4 ? step - 2 : step;
}

// Fills bins from a row of luma levels that may have changed on the way, and the chroma that goes with it.
void binRow(const uint8_t* luma, const cv::Mat& guideUV, bool fullChroma, int32_t row, int32_t cols,
            const uint8_t lumaBin[256], const uint8_t chromaBin[256], uint32_t* bins) {
    const int32_t half = fullChroma ? 0 : 1;
    const uint8_t* uv = guideUV.ptr<uint8_t>(row >> half);
    for (int32_t x = 0; x < cols; ++x) {
        const uint8_t* pair = uv + 2 * (x >> half);
        bins[x] = uint32_t(lumaBin[luma[x]]) << 16 | uint32_t(chromaBin[pair[0]]) << 8 | chromaBin[pair[1]];
    }
}

void fillBins(uint8_t bin[256], int32_t step) {
    for (int32_t i = 0; i < 256; ++i) bin[i] = static_cast<uint8_t>(i / step);
}

// Lifts the shadows, and the subject above all else, so that the solver separates the subject from things of its
// colour.
void prepareGuide(const cv::Mat& guideY, const cv::Mat& mask, cv::Mat* luma) {
    uint8_t curve[256];
    imgLogToneLut(curve, 1.6, 224.0);
    *luma = newImage(guideY.size(), CV_8UC1);
    for (int32_t y = 0; y < guideY.rows; ++y) {
        const uint8_t* in = guideY.ptr<uint8_t>(y);
        uint8_t* out = luma->ptr<uint8_t>(y);
        for (int32_t x = 0; x < guideY.cols; ++x) out[x] = curve[in[x]];
        if (mask.empty()) continue;
        const uint8_t* m = mask.ptr<uint8_t>(y);
        for (int32_t x = 0; x < guideY.cols; ++x) {
            const int32_t lifted = std::max<int32_t>(out[x], 3 * m[x] >> 4);
            out[x] = static_cast<uint8_t>(std::min(255, (lifted >> 1) + (m[x] >> 1)));
        }
    }
}

// Holes as runs of one row each; runs that touch share a root, which knows the largest value around them all.
struct Run {
    int32_t begin, end;
    int32_t parent;
    uint8_t around;
};

int32_t rootOf(std::vector<Run>& runs, int32_t i) {
    while (runs[i].parent != i) i = runs[i].parent = runs[runs[i].parent].parent;
    return i;
}

void join(std::vector<Run>& runs, int32_t a, int32_t b) {
    a = rootOf(runs, a);
    b = rootOf(runs, b);
    runs[b].parent = a;
    runs[a].around = std::max(runs[a].around, runs[b].around);
}

uint8_t largest(const uint8_t* values, int32_t begin, int32_t end) {
    uint8_t most = 0;
    for (int32_t x = begin; x < end; ++x) most = std::max(most, values[x]);
    return most;
}

}  // namespace

void bilatBuildGrid(BilateralGrid* grid, ParallelEngine* pool, const cv::Mat& guideY, const cv::Mat& guideUV,
                    int32_t spatialStep, int32_t lumaStep, int32_t chromaStep) {
    const bool fullChroma = guideUV.size() == guideY.size();
    uint8_t lumaBin[256], chromaBin[256];
    fillBins(lumaBin, lumaStep);
    auto build = [&](int32_t step) {
        fillBins(chromaBin, step);
        buildBilateralGrid(grid, pool, guideY.rows, guideY.cols, spatialStep & ~1, [&](int32_t row, uint32_t* bins) {
            binRow(guideY.ptr<uint8_t>(row), guideUV, fullChroma, row, guideY.cols, lumaBin, chromaBin, bins);
        });
    };
    build(chromaStep);
    const int32_t better = betterChromaStep(pool != nullptr, grid->vertexCount, chromaStep);
    if (better != chromaStep) build(better);
}

void bilatNormalize(BilateralSolver* solver, float lambda) {
    const BilateralGrid& grid = solver->grid;
    const std::vector<int32_t> pixels = bilateralPixelCounts(grid);
    std::vector<float> scale(grid.vertexCount), mass(grid.vertexCount);
    std::fill(scale.begin(), scale.end(), 1.0f);
    bilateralBlur(grid, scale.data(), mass.data());
    for (int32_t v = 0; v < grid.vertexCount; ++v)
        scale[v] = std::sqrt((static_cast<float>(pixels[v]) + 1e-5f) / (mass[v] + 1e-5f));
    bilateralBlur(grid, scale.data(), mass.data());
    for (int32_t v = 0; v < grid.vertexCount; ++v) mass[v] *= scale[v];
    // Confidences reach 16384.
    bilateralSetSmoothness(solver, scale.data(), mass.data(), 16384.0f * lambda);
}

std::shared_ptr<BilateralSolver> bilatSolverCreate(ParallelEngine* pool, const cv::Mat& guideY, const cv::Mat& guideUV,
                                                   int32_t spatialStep, int32_t lumaStep, int32_t chromaStep,
                                                   float lambda) {
    auto solver = std::make_shared<BilateralSolver>();
    bilatBuildGrid(&solver->grid, pool, guideY, guideUV, spatialStep, lumaStep, chromaStep);
    bilatNormalize(solver.get(), lambda);
    return solver;
}

constexpr int32_t kCellSide = 24, kLumaStep = 6, kChromaStep = 6;
constexpr float kSmoothness = 32.0f;

void bilatSolverTask(BilateralSolverTask* task) {
    const uint32_t status = guarded([&]() -> uint32_t {
        if (!task->pool) return QVX_BAD_ARGUMENT;
        cv::Mat luma;
        prepareGuide(*task->guideY, *task->subjectMask, &luma);
        task->solver =
            bilatSolverCreate(task->pool, luma, *task->guideUV, kCellSide, kLumaStep, kChromaStep, kSmoothness);
        return QVX_OK;
    });
    if (status != QVX_OK) task->status = status;
}

void bilatFillHoles(cv::Mat* disparity, int32_t hi, int32_t firstRow, int32_t endRow) {
    const int32_t cols = disparity->cols;
    std::vector<Run> runs;
    std::vector<int32_t> rowStart;  // first run of each row
    for (int32_t y = firstRow; y < endRow; ++y) {
        const uint8_t* row = disparity->ptr<uint8_t>(y);
        const int32_t start = static_cast<int32_t>(runs.size());
        int32_t above = rowStart.empty() ? start : rowStart.back();
        rowStart.push_back(start);
        for (int32_t x = 0; x < cols; ++x) {
            if (row[x]) continue;
            const int32_t i = static_cast<int32_t>(runs.size()), begin = x;
            while (x < cols && !row[x]) ++x;
            uint8_t around = std::max(begin > 0 ? row[begin - 1] : uint8_t(0), x < cols ? row[x] : uint8_t(0));
            if (y > firstRow) around = std::max(around, largest(disparity->ptr<uint8_t>(y - 1), begin, x));
            if (y + 1 < endRow) around = std::max(around, largest(disparity->ptr<uint8_t>(y + 1), begin, x));
            runs.push_back({begin, x, i, around});
            while (above < start && runs[above].end <= begin) ++above;
            for (int32_t a = above; a < start && runs[a].begin < x; ++a) join(runs, a, i);
        }
    }
    rowStart.push_back(static_cast<int32_t>(runs.size()));
    for (int32_t y = firstRow; y < endRow; ++y)
        for (int32_t i = rowStart[y - firstRow]; i < rowStart[y - firstRow + 1]; ++i) {
            const uint8_t around = runs[rootOf(runs, i)].around;
            std::fill(disparity->ptr<uint8_t>(y) + runs[i].begin, disparity->ptr<uint8_t>(y) + runs[i].end,
                      around ? around : static_cast<uint8_t>(hi));
        }
}

uint32_t bilatRefine(ParallelEngine* pool, BilateralSolver* solver, const cv::Mat& confidence, cv::Mat* disparity) {
    if (!solver) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        uint32_t lo = 255, hi = 0;
        imgKnownPercentileRange(disparity, &lo, &hi, 50);
        runBands(pool, 4, disparity->rows, 4, [&](int, int32_t first, int32_t end) {
            bilatFillHoles(disparity, static_cast<int32_t>(hi), first, end);
        });
        bilateralSolve(solver, pool, confidence, disparity, {150, 1e-4f});
        return QVX_OK;
    });
}

uint32_t dispRefine(ParallelEngine* pool, BilateralSolver* solver, const cv::Mat& confidence, cv::Mat* disparity) {
    return guarded([&]() -> uint32_t {
        bilatRefine(pool, solver, confidence, disparity);  // without memory for it the map stays as it is: go on
        cv::Mat median = newImage(disparity->size(), CV_8UC1);
        const uint32_t filtered =
            imgMedianFilter(pool, 8, disparity->data, static_cast<int32_t>(disparity->step[0]), median.data,
                            static_cast<int32_t>(median.step[0]), median.cols, median.rows, 7);
        if (filtered == QVX_OK) *disparity = median;  // else the map is smaller than the window
        return dtfFilter(pool, disparity, 1, 16.0f, 8.0f);
    });
}

void dispZeroToOne(cv::Mat* confidence) {
    for (int32_t y = 0; y < confidence->rows; ++y) {
        uint32_t* row = confidence->ptr<uint32_t>(y);
        const int32_t cols = confidence->cols;  // a copy, or the loop is not vectorised: a written word might change it
        for (int32_t x = 0; x < cols; ++x) row[x] = std::max(row[x], 1u);
    }
}
