/*
 * Sums matching costs over a grid of blocks along straight paths. kxSgmTwoPass sweeps the grid
 * forwards and then backwards with two PathRow buffers, swapped after each row, so that a cell
 * finds its four predecessors already computed. The single passes each hand one direction to the
 * shared Walker instead, and kxSgmSelectAll needs the results of four such paths. kxSgmPathStep is
 * the recurrence for one cell, with prices given by the caller.
 */
#include "kestrix/optional/semi_global_two_pass.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "kestrix/depth_context.h"
#include "kestrix/depth_map_estimator/semi_global.h"
#include "platform/status.h"

namespace {

using semi_global::kJump, semi_global::kMostRelief, semi_global::kSmallStep;

constexpr int kDirections = 4;
constexpr uint8_t kMostLeast = 30;  // of a path's minimum, and the costs beside its outermost candidates

// The paths that reach the cells of one row: for each cell and direction D costs between two border entries, and their
// minimum.
struct PathRow {
    // Stands before the vectors because members are initialised in this order and the size of
    // costs is computed from it.
    int D;
    std::vector<uint8_t> costs, least;
    PathRow(int cells, int candidates)
        : D(candidates), costs(size_t(cells) * kDirections * (D + 2)), least(size_t(cells) * kDirections) {}
    // Skips the lower border entry, so that [-1] and [D] can be used. With D = 64 the stride is
    // 66, and cell 2, direction 1 starts at 9 * 66 + 1 = 595.
    uint8_t* at(int cell, int direction) { return &costs[(size_t(cell) * kDirections + direction) * (D + 2)] + 1; }
    uint8_t& leastAt(int cell, int direction) { return least[size_t(cell) * kDirections + direction]; }
    void clear() {
        std::fill(costs.begin(), costs.end(), uint8_t(0));
        std::fill(least.begin(), least.end(), uint8_t(0));
    }
};

void runPass(const KxSgmPassJob* job, semi_global::Pass pass) {
    // Only the type of cell matters: it selects the Walker for this D.
    candidates::withCell(job->D, [&](auto cell) { finish(semi_global::Walker<decltype(cell)>(*job, pass)); });
    copyOddLine(*job, pass);
}

}  // namespace

void kxSgmTwoPass(const KxDepthContext* ctx, const uint8_t* guide, const uint8_t* costs, uint16_t* sums) {
    const int width = ctx->jobWidth / ctx->blockWidth, height = ctx->jobHeight / ctx->blockHeight;
    const int D = ctx->job.disparityMax - ctx->job.disparityMin + 1;
    // Without an inner cell there is no path, and sums stays as it was.
    if (width < 3 || height < 3) return;
    guarded([&] {
        PathRow before(width, D), current(width, D);
        for (int way : {1, -1}) {  // down and to the right, then up and to the left
            // The backward sweep must not continue from the forward sweep's last row; zero costs
            // with a zero minimum let its paths begin anew.
            before.clear();
            for (int i = 1; i < height - 1; ++i) {
                const int y = way > 0 ? i : height - 1 - i;
                current.clear();
                for (int j = 1; j < width - 1; ++j) {
                    // x has to run with way, as the first predecessor lies in the row being
                    // written.
                    const int x = way > 0 ? j : width - 1 - j;
                    const size_t cell = size_t(y) * width + x;
                    const struct {
                        PathRow& row;
                        int dx, dy;
                    } from[kDirections] = {
                        {current, -way, 0}, {before, -way, -way}, {before, 0, -way}, {before, way, -way}};
                    for (int d = 0; d < kDirections; ++d) {
                        const uint8_t* path = from[d].row.at(x + from[d].dx, d);
                        const int least = from[d].row.leastAt(x + from[d].dx, d);
                        const int relief = std::abs(guide[cell] - guide[cell + from[d].dy * width + from[d].dx]);
                        // The more the guide differs between the two cells, the cheaper a jump,
                        // down to kJump - kMostRelief.
                        const int jump = least + kJump - std::min(relief, kMostRelief);
                        uint8_t* out = current.at(x, d);
                        // Caps the stored minimum: if the smallest cost is 42, the next cell takes
                        // off only 30.
                        uint8_t smallest = kMostLeast;
                        for (int k = 0; k < D; ++k) {
                            const int beside = std::min(path[k - 1], path[k + 1]) + kSmallStep;
                            // Taking off least stops the costs from growing along the path: out[k]
                            // exceeds the cell's own cost by at most the price of a jump.
                            out[k] = uint8_t(costs[cell * D + k] - least + std::min({int(path[k]), beside, jump}));
                            smallest = std::min(smallest, out[k]);
                            sums[cell * D + k] = uint16_t(sums[cell * D + k] + out[k]);
                        }
                        // Neighbours for candidates 0 and D - 1. As the stored minimum is at most
                        // 30 too, they never undercut it.
                        out[-1] = out[D] = kMostLeast;
                        current.leastAt(x, d) = smallest;
                    }
                }
                std::swap(before, current);
            }
        }
        const size_t row = size_t(width) * D;
        // Overwrites the outer rows rather than adding to them, so this has to follow both sweeps.
        std::copy_n(sums + row, row, sums);
        std::copy_n(sums + row * (height - 2), row, sums + row * (height - 1));
        return QVX_OK;
    });
}

void kxSgmPass0(const KxSgmPassJob* job) { runPass(job, semi_global::RowsFromTop); }
void kxSgmPass1(const KxSgmPassJob* job) { runPass(job, semi_global::ColumnsFromLeft); }
void kxSgmPass2(const KxSgmPassJob* job) { runPass(job, semi_global::RowsFromBottom); }
void kxSgmPass3(const KxSgmPassJob* job) { runPass(job, semi_global::ColumnsFromRight); }

// Previous costs 7, 4, 9 become 3, 0, 5; with p1 = 2, p2 = 4 and costs of 1 each, next is 3, 1, 3.
// D must be at least 1, and next an array apart from previous, which is still read at k - 1 after
// next[k - 1] is written.
void kxSgmPathStep(uint8_t* previous, const uint8_t* costs, uint8_t* next, int32_t D, int32_t p1, int32_t p2) {
    const uint8_t least = *std::min_element(previous, previous + D);
    for (int k = 0; k < D; ++k) previous[k] = uint8_t(previous[k] - least);
    for (int k = 0; k < D; ++k) {
        int best = std::min<int>(p2, previous[k]);
        if (k > 0) best = std::min(best, previous[k - 1] + p1);
        if (k + 1 < D) best = std::min(best, previous[k + 1] + p1);
        next[k] = uint8_t(costs[k] + best);
    }
}

uint32_t kxSgmSelectAll(const uint8_t* path0, const uint8_t* path1, const uint8_t* path2, const uint8_t* path3,
                        int32_t gridWidth, int32_t gridHeight, int32_t D, uint8_t* disparity, uint8_t* confidence) {
    KxSgmSelectJob job = {
        {path0, path1, path2, path3}, gridWidth, gridHeight, D, disparity, confidence, 0, 0, gridHeight};
    kxSgmSelectDisparity(&job);
    return job.sum;
}
