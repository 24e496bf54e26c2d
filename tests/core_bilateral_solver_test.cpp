// The bilateral grid against its definition, and the solver against a dense solution.
#include "core/bilateral_solver.h"

#include <gtest/gtest.h>

#include <map>
#include <tuple>

#include "core/small_matrix.h"

#include <Eigen/Dense>

namespace {

// Few colours in soft patches, so that cells share some of them.
uint32_t colourAt(int y, int x) {
    // Each channel takes only a few small values: 0 to 2, 0 to 3 and 0 to 1. Colours one step
    // apart therefore often meet in a cell, and adding 1 to a channel never carries into the next
    // one.
    const uint32_t a = (x / 7 + y / 5) % 3, b = (x * y / 90) % 4, c = (x / 11) % 2;
    return a << 16 | b << 8 | c;
}

// The callback captures only the column count and writes only to the bins it is given, so rows can
// be produced in any order and on any thread.
BilateralGrid build(ParallelEngine* pool, int rows, int cols, int side) {
    BilateralGrid grid;
    buildBilateralGrid(&grid, pool, rows, cols, side, [cols](int32_t row, uint32_t* bins) {
        for (int x = 0; x < cols; ++x) bins[x] = colourAt(row, x);
    });
    return grid;
}

std::vector<std::vector<int>> neighboursIn(const BilateralGrid& grid) {
    std::vector<std::vector<int>> lists(grid.vertexCount);
    grid.forEachList([&](int v, int first, int end) {
        // The entries of one list lie 8 apart, so the walk from first to end has to skip seven
        // entries each time.
        for (int e = first; e < end; e += 8) lists[v].push_back(grid.neighbours[e]);
        EXPECT_EQ(grid.neighbours[grid.selfEntry[v]], v);
    });
    return lists;
}

TEST(BilateralGrid, JoinsColoursOfACellAndOfCellsSideBySide) {
    const TaskPool pool(parallelEngineCreate(nullptr, 3));
    // The sizes cover cells cut off at both borders (75 = 6 * 12 + 3 and 50 = 4 * 12 + 2), a
    // single row of cells, a last row of cells one pixel high, and a lone pixel.
    for (auto [rows, cols] : {std::pair(75, 50), std::pair(12, 30), std::pair(13, 12), std::pair(1, 1)}) {
        const int side = 12;
        const BilateralGrid grid = build(pool.get(), rows, cols, side);

        // Vertices in order: cell by cell, each colour where it first occurs.
        using Key = std::tuple<int, int, uint32_t>;  // cell row, cell column, colour
        std::map<Key, int> number;
        std::vector<Key> keys;
        for (int cy = 0; cy * side < rows; ++cy)
            for (int cx = 0; cx * side < cols; ++cx)
                for (int y = cy * side; y < std::min(rows, (cy + 1) * side); ++y)
                    for (int x = cx * side; x < std::min(cols, (cx + 1) * side); ++x) {
                        const Key key(cy, cx, colourAt(y, x));
                        // emplace reports true only for a new key, so keys grows in step with the
                        // numbers, and keys[number[key]] is the key again.
                        if (number.emplace(key, int(keys.size())).second) keys.push_back(key);
                        ASSERT_EQ(grid.pixelVertex[y * cols + x], number[key]) << y << ' ' << x;
                    }
        ASSERT_EQ(grid.vertexCount, int(keys.size()));

        const std::vector<std::vector<int>> neighbours = neighboursIn(grid);
        for (int v = 0; v < grid.vertexCount; ++v) {
            const auto [cy, cx, colour] = keys[v];
            std::vector<int> expected = {v};
            auto add = [&](const Key& key) {
                if (auto it = number.find(key); it != number.end()) expected.push_back(it->second);
            };
            for (int step : {-1, 1}) {
                add({cy + step, cx, colour});
                add({cy, cx + step, colour});
                // Going down from a channel that is 0 would borrow from the next one: 0x000100 - 1
                // is 0x0000FF, a different colour rather than a neighbour. Such steps are left
                // out.
                for (int shift : {0, 8, 16})
                    if (step > 0 || (colour >> shift & 255)) add({cy, cx, colour + step * (1 << shift)});
            }
            // The vertex itself was added first, whereas the lists of the grid are expected in
            // ascending order.
            std::sort(expected.begin(), expected.end());
            ASSERT_EQ(neighbours[v], expected) << v;
        }
        // Building without a pool must give exactly the same lists as building with three threads.
        EXPECT_EQ(neighboursIn(build(nullptr, rows, cols, side)), neighbours);
    }
}

// A solver with simple weights: plain smoothing, `weight` against the confidences.
BilateralSolver makeSolver(ParallelEngine* pool, int rows, int cols, float weight) {
    BilateralSolver solver;
    solver.grid = build(pool, rows, cols, 12);
    std::vector<float> scale(solver.grid.vertexCount, 1.0f), mass(scale.size());
    // Blurring ones yields the total weight around each vertex. With that as mass, the smoothing
    // term vanishes wherever all values are equal, and the weight of a vertex on itself cancels
    // out.
    bilateralBlur(solver.grid, scale.data(), mass.data());
    bilateralSetSmoothness(&solver, scale.data(), mass.data(), weight);
    return solver;
}

TEST(BilateralSolver, SolvesTheSmoothedProblem) {
    const TaskPool pool(parallelEngineCreate(nullptr, 4));
    const int rows = 75, cols = 50;
    BilateralSolver solver = makeSolver(pool.get(), rows, cols, 300.0f);
    const BilateralGrid& grid = solver.grid;
    cv::Mat target(rows, cols, CV_8UC1), weak(rows, cols, CV_8UC1);
    cv::theRNG().state = 3;
    cv::randu(target, 1, 256);
    cv::randu(weak, 0, 256);
    weak(cv::Rect(0, 0, 12, 12)).setTo(0);  // vertices that nothing holds
    cv::Mat strong;
    weak.convertTo(strong, CV_32S);

    // The dense system states the same problem directly. Each neighbour pair adds 300 to the
    // diagonal and -300 beside it, and each pixel adds its confidence to the diagonal and
    // confidence times target to the right side.
    Eigen::MatrixXd A = Eigen::MatrixXd::Zero(grid.vertexCount, grid.vertexCount);
    Eigen::VectorXd b = Eigen::VectorXd::Zero(grid.vertexCount);
    const std::vector<std::vector<int>> neighbours = neighboursIn(grid);
    for (int v = 0; v < grid.vertexCount; ++v)
        for (int u : neighbours[v])
            if (u != v) A(v, u) -= 300, A(v, v) += 300;
    for (int i = 0; i < rows * cols; ++i) {
        A(grid.pixelVertex[i], grid.pixelVertex[i]) += weak.data[i];
        b[grid.pixelVertex[i]] += weak.data[i] * target.data[i];
    }
    const Eigen::VectorXd x = A.ldlt().solve(b);

    // The solver overwrites its target, so each run starts from a fresh copy.
    cv::Mat fromBytes = target.clone(), fromInts = target.clone(), again = target.clone();
    bilateralSolve(&solver, pool.get(), weak, &fromBytes, {500, 1e-6f});
    // Rounding to a byte accounts for 0.5 of the tolerance, which leaves 0.02 for the iterative
    // solution.
    for (int i = 0; i < rows * cols; ++i) ASSERT_NEAR(fromBytes.data[i], x[grid.pixelVertex[i]], 0.52) << i;

    // The same for any form of the confidences, any number of threads, and once more.
    bilateralSolve(&solver, nullptr, strong, &fromInts, {500, 1e-6f});
    EXPECT_EQ(cv::norm(fromBytes, fromInts, cv::NORM_INF), 0);
    bilateralSolve(&solver, pool.get(), strong, &again, {500, 1e-6f});
    EXPECT_EQ(cv::norm(fromBytes, again, cv::NORM_INF), 0);
}

TEST(BilateralSolver, RoundsAndStaysWithinAByte) {
    // One vertex, whose equation (1000 + extra) * x = 1000 * 200 is bent to have the wanted solution.
    for (auto [wanted, stored] : {std::pair(-5.4, 0), std::pair(-0.4, 0), std::pair(37.4, 37), std::pair(37.9, 38),
                                  std::pair(256.9, 255), std::pair(1e5, 255)}) {
        BilateralSolver solver;
        buildBilateralGrid(&solver.grid, nullptr, 1, 1, 2, [](int32_t, uint32_t* bins) { *bins = 0; });
        // For 37.4 the mass is 200000 / 37.4 - 1000 = 4347.6, so x = 200000 / 5347.6 = 37.4,
        // stored as 37. For 1e5 it is -998, which leaves 2 * x = 200000, and the result is cut to
        // 255. The zero scale keeps the blur out of the equation.
        const float scale = 0, mass = static_cast<float>(200000 / wanted - 1000);
        bilateralSetSmoothness(&solver, &scale, &mass, 1);
        cv::Mat target(1, 1, CV_8UC1, cv::Scalar(200)), confidence(1, 1, CV_32SC1, cv::Scalar(1000));
        bilateralSolve(&solver, nullptr, confidence, &target, {150, 1e-4f});
        EXPECT_EQ(target.at<uint8_t>(0, 0), stored) << wanted;
    }
}

}  // namespace
