// The estimator's operations that the depth job itself doesn't use.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "kestrix/depth_map_estimator/cross_aggregation.h"
#include "kestrix/depth_map_estimator/domain_transform_filter.h"
#include "kestrix/optional/census_variants.h"
#include "kestrix/optional/domain_transform_colour.h"
#include "kestrix/optional/further_resamplers.h"
#include "kestrix/optional/graph_segment.h"
#include "kestrix/optional/grid_solver.h"
#include "kestrix/optional/grid_vote.h"
#include "kestrix/optional/guided_filter.h"
#include "kestrix/optional/guided_median.h"
#include "kestrix/optional/linear_algebra.h"
#include "kestrix/optional/map_operations.h"
#include "kestrix/optional/map_refinement.h"
#include "kestrix/optional/map_statistics.h"
#include "kestrix/optional/masked_aggregation.h"
#include "kestrix/optional/semi_global_two_pass.h"
#include "kestrix/optional/sparse_matrix.h"
#include "kestrix/optional/worker_without_network.h"
#include "kestrix_job.h"

namespace {

using Plane = std::vector<uint8_t>;

// ---- Matrices and the grid solver ----

struct Sparse {
    // The first n values are the diagonal, and values[n] belongs to no entry. The entries off the
    // diagonal start at n + 1, sorted by row.
    std::vector<float> values;
    // The first n + 1 numbers say where each row's entries start, the last one being the end of
    // the last row. From n + 1 on, each number is the column of the value at the same index.
    std::vector<int32_t> columns;
    // Room for a full matrix: n on the diagonal, one spare place and n * (n - 1) others make n * n
    // + 1. For n = 9 that is 82.
    explicit Sparse(int n) : values(n * n + 1), columns(n * n + 1) {}
    float at(int row, int column) const {
        if (row == column) return values[row];
        // A row ends where the next one starts, so equal starts mean a row with nothing off the
        // diagonal. A column that isn't found counts as 0.
        for (int k = columns[row]; k < columns[row + 1]; ++k)
            if (columns[k] == column) return values[k];
        return 0;
    }
};

TEST(KestrixSparseMatrix, ArithmeticAgreesWithFullMatrices) {
    constexpr int n = 9;
    auto make = [](uint32_t seed) {
        std::vector<int32_t> rows, columns;
        std::vector<float> entries;
        // Draws below 4 become entries, and one is added so that a drawn 0 isn't lost among the
        // absent ones. The entries are small whole numbers, so float sums of their products are
        // exact and EXPECT_EQ may be used on them.
        const auto random = randomValues<int>(n * n, 12, seed);
        for (int i = 0; i < n * n; ++i)
            if (random[i] < 4) {
                rows.push_back(i / n);
                columns.push_back(i % n);
                entries.push_back(float(random[i] + 1));
            }
        Sparse m(n);
        kxMsrFromTriplets(m.values.data(), m.columns.data(), rows.data(), columns.data(), entries.data(),
                          int(rows.size()), n);
        return m;
    };
    const Sparse x = make(1), y = make(2);
    Sparse product(n), sum(n), difference(n);
    // The three operations take the same arguments, so one generic lambda runs them all on x and y
    // and only the output differs.
    auto run = [&](auto* operation, Sparse& out) {
        operation(out.values.data(), out.columns.data(), x.values.data(), x.columns.data(), y.values.data(),
                  y.columns.data(), n);
    };
    run(kxMsrMultiply, product);
    run(kxMsrAdd, sum);
    run(kxMsrSubtract, difference);
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j) {
            float expected = 0;
            // The plain sum over a full row and column, with absent entries read as 0, is the
            // reference for the sparse product.
            for (int k = 0; k < n; ++k) expected += x.at(i, k) * y.at(k, j);
            EXPECT_EQ(product.at(i, j), expected);
            EXPECT_EQ(sum.at(i, j), x.at(i, j) + y.at(i, j));
            EXPECT_EQ(difference.at(i, j), x.at(i, j) - y.at(i, j));
        }

    // Pairs (0, 1) and (2, 0), out of order; the sums are a matrix whose equations can be solved.
    int32_t rows[] = {2, 0}, columns[] = {0, 1};
    Sparse links(3);
    // Each pair has to appear in both directions: (0, 1) also gives (1, 0), and (2, 0) also gives
    // (0, 2).
    kxMsrSymmetricAdjacency(links.values.data(), links.columns.data(), rows, columns, 2, 3);
    for (int i = 0; i < 3; ++i) {
        // Ones are expected where exactly one of the two indices is 0. Cells 1 and 2 are linked to
        // 0 but not to each other, and the diagonal is 0.
        for (int j = 0; j < 3; ++j) EXPECT_EQ(links.at(i, j), (i == 0) != (j == 0) ? 1 : 0);
        // With 4 on the diagonal each row outweighs its links, at most 1 + 1, so the equations
        // have one solution. Row i is compared before its diagonal changes, and at() reads no
        // other row's diagonal for it.
        links.values[i] = 4;
    }
    // The right side is the matrix times (1, 2, 3), which makes 9, 9 and 13. The solver starts
    // from zeros and has to come back to those three numbers.
    const float b[] = {4 * 1 + 2 + 3, 1 + 4 * 2, 1 + 4 * 3};
    float solution[3] = {};
    EXPECT_EQ(kxBiCGSolve(nullptr, solution, links.values.data(), links.columns.data(), b, 3), 1);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(solution[i], i + 1, 0.1);
}

// A picture of two halves and a map of them with wrong values strewn in.
struct TwoHalves : testing::Test {
    static constexpr int kWidth = 96, kHeight = 64;
    Plane picture, map;
    std::vector<float> confidence;
    void SetUp() override {
        for (int i = 0; i < kWidth * kHeight; ++i) {
            // As 31 and 17 share no factor, this picks each 17th pixel. A row of 96 isn't a
            // multiple of 17, so the wrong pixels move sideways from row to row instead of forming
            // columns.
            const bool left = i % kWidth < 48, wrong = i * 31 % 17 == 0;
            picture.insert(picture.end(), 3, left ? 60 : 180);
            map.push_back(uint8_t(wrong ? 255 : left ? 50 : 150));
            // Wrong pixels also carry a low confidence, which lets a filter tell them from good
            // ones without knowing the right depth.
            confidence.push_back(wrong ? 0.01f : 1.f);
        }
    }
    // Leaves out four pixels at the border and columns 45 to 51 around the edge at 48, where the
    // halves may blend. A leftover 255 would miss 50 or 150 by far more than the tolerances in
    // use.
    void expectHalves(int tolerance) const {
        for (int y = 4; y < kHeight - 4; ++y)
            for (int x = 4; x < kWidth - 4; ++x)
                if (x < 45 || x > 51) {
                    ASSERT_NEAR(map[y * kWidth + x], x < 48 ? 50 : 150, tolerance) << x << ", " << y;
                }
    }
};

TEST_F(TwoHalves, AreRefinedWithinTheirSegments) {
    EXPECT_EQ(kxSegmentRefine(nullptr, picture.data(), map.data(), confidence.data(), kWidth, kHeight, nullptr), 0);
    expectHalves(3);
}

TEST_F(TwoHalves, VoteForTheirDepth) {
    // The return value is the number of grid vertices. With cells of 8 x 8 pixels and only one
    // colour in each, that is 12 * 8 = 96.
    EXPECT_EQ(
        kxGridVoteFilter(picture.data(), map.data(), confidence.data(), kWidth * kHeight, kWidth, kHeight, 3 * kWidth),
        kWidth / 8 * kHeight / 8);
    expectHalves(3);
    // Equal places weigh 2 to the power of 3, which is 8. One step off in each direction, and 5
    // against 3 above bit 12, brings 8 down to 0.5, four halvings, matching 1 + 1 + 2 steps. The 1
    // in the lowest bit then has no part in it.
    EXPECT_EQ(kxGridVoteWeight(0, 0, 0, 0, 3), 8);
    EXPECT_EQ(kxGridVoteWeight(1, -1, 5 << 12, 3 << 12 | 1, 3), 0.5f);
}

TEST_F(TwoHalves, AreTheTwoLargestSegments) {
    const ImageDesc image = {PIXFMT_BGR24, kWidth, kHeight, {picture.data()}, {3 * kWidth}};
    // The mask is written over the fixture's map, so from here on the map holds segment labels and
    // no depths.
    ImageDesc mask = {PIXFMT_GRAY, kWidth, kHeight, {map.data()}, {kWidth}};
    EXPECT_GT(kxGraphSegment(nullptr, &image, &mask, 300), 2u);
    // The halves are equally large, so either may come first. The sum 3 accepts labels 1 and 2 in
    // both orders.
    EXPECT_EQ(map[10 * kWidth + 20] + map[10 * kWidth + 70], 3);
    EXPECT_EQ(map[50 * kWidth + 5], map[10 * kWidth + 20]);
    // The values stand around a perfect square, 15, 16 and 17, and at the top of the range: 65535
    // * 65535 still fits into 32 bits, and the root of the largest value must round down to 65535.
    // A double holds each of them exactly.
    for (uint32_t v : {0u, 1u, 15u, 16u, 17u, 65535u * 65535u, ~0u})
        EXPECT_EQ(kxIntegerSqrtU32(v), uint32_t(std::sqrt(double(v))));
}

TEST_F(TwoHalves, FormOneVertexACellOnceRareColoursAreMerged) {
    // Changes the first channel of each 37th pixel, so that cells hold a rare second colour.
    // Without merging those colours open vertices of their own, hence more than 96 in the first
    // call.
    for (int i = 0; i < kWidth * kHeight; i += 37) picture[3 * i] = 250;
    const int n = kWidth * kHeight;
    std::vector<float> values(3 * n);
    std::vector<int32_t> columns(3 * n), labels(n);
    EXPECT_GT(kxGridSegment(nullptr, values.data(), columns.data(), labels.data(), picture.data(), n, kWidth, kHeight,
                            3 * kWidth),
              96);
    ASSERT_EQ(kxGridSegmentMerged(values.data(), columns.data(), labels.data(), picture.data(), n, kWidth, kHeight,
                                  3 * kWidth),
              96);
    EXPECT_EQ(values[0], 10);
    EXPECT_EQ(columns[1] - columns[0], 2);  // the cells to the right and below
    // Labels count from 0, so the last pixel belongs to vertex 95, the last of 96.
    EXPECT_EQ(labels[n - 1], 95);

    // Blurring with the grid's own matrix: 10 A x + A A x.
    std::vector<float> x(96, 1.f), none(97);
    // Row starts that are all 0 make each row empty. Together with the zeros in none this is a
    // valid matrix of nothing, which fills the four places of the blur that aren't under test.
    std::vector<int32_t> absent(97, 0);
    float* blurs[] = {values.data(), none.data(), none.data(), none.data(), none.data()};
    int32_t* blurColumns[] = {columns.data(), absent.data(), absent.data(), absent.data(), absent.data()};
    kxGridBlurApply(x.data(), blurs, blurColumns, 96);
    // With x all ones this is ten times the old 1, plus the matrix's first row summed: 10 on the
    // diagonal and 2 for both links together.
    EXPECT_EQ(x[0], 10 + 10 + 2);
    // Both builders take the same arguments and have to agree on the first entry.
    for (auto* build : {kxGridBlurMatrix, kxGridBlurMatrixAlt}) {
        std::vector<float> result(3000);
        std::vector<int32_t> resultColumns(3000);
        build(result.data(), resultColumns.data(), values.data(), columns.data(), blurs, blurColumns, 96);
        // The second call brings an empty matrix and the same output. What the first call put
        // there has to stand.
        build(result.data(), resultColumns.data(), none.data(), absent.data(), blurs, blurColumns, 96);
        // 100 is ten times the diagonal's 10. The rest is the first row times the first column: 10
        // * 10, and 1 for each of the two links, met by its mirror image.
        EXPECT_EQ(result[0], 10 * 10 + 10 * 10 + 2);
    }
}

// ---- Maps ----

TEST(KestrixMapStatistics, OtsuPartsTwoHeaps) {
    Plane map;
    // Three quarters of the pixels are 40 to 44, with mean 42, and one quarter is 200 to 202, with
    // mean close to 201.
    for (int i = 0; i < 400; ++i) map.push_back(uint8_t(i % 4 ? 40 + i % 5 : 200 + i % 3));
    int32_t low, high;
    const int threshold = kxOtsuThreshold(map.data(), 20, 20, &low, &high);
    // A threshold of 44 still counts the whole low heap as low, so anything from there up to 199
    // parts the heaps equally well.
    EXPECT_GE(threshold, 44);
    EXPECT_LT(threshold, 200);
    EXPECT_NEAR(low, 42, 1);
    EXPECT_NEAR(high, 201, 1);
    // A map of one value has no two classes to part, and the answer is 0.
    EXPECT_EQ(kxOtsuThreshold(Plane(400, 7).data(), 20, 20, &low, &high), 0);
}

TEST(KestrixMapStatistics, FillsShortRunsOnly) {
    constexpr int kWidth = 120, kHeight = 12;
    Plane map(kWidth * kHeight, 50), mask(map.size()), distance(map.size());
    for (int y = 0; y < kHeight; ++y) {
        // This run is 50 pixels long and the next one 51, one on each side of the longest length
        // that is filled.
        std::fill_n(&map[y * kWidth + 5], 50, uint8_t(255));
        std::fill_n(&map[y * kWidth + 60], 51, uint8_t(255));
        // The 80 touches neither run, since columns 55, 56, 58 and 59 hold 50. The filled run must
        // take its value from its direct neighbours and not from here.
        map[y * kWidth + 57] = 80;
    }
    kxFillInvalidRuns(map.data(), mask.data(), distance.data(), nullptr, kWidth, kHeight, 200);
    for (int y = 1; y < kHeight - 1; ++y) {
        EXPECT_EQ(map[y * kWidth], 50);
        EXPECT_EQ(map[y * kWidth + 30], 50) << y;
        EXPECT_EQ(map[y * kWidth + 80], 255) << y;
    }
    auto larger = [](uint8_t a, uint8_t b) { return std::max(a, b); };
    Plane holes = {0, 0, 0, 0, 0, 9, 0, 7, 0, 0, 0, 0};
    // Row by row: between 9 and 7 the hole gets the larger one, 9. The hole before the 9 has a
    // value on one side only and stays 0, as do the rows without any value.
    kxFillRunsWithCombiner(holes.data(), 4, 3, larger, 0);
    EXPECT_EQ(holes, (Plane{0, 0, 0, 0, 0, 9, 9, 7, 0, 0, 0, 0}));
    // With 1 as the last argument a hole at the start of a row is filled as well, from its only
    // neighbour.
    kxFillRunsWithCombiner(holes.data(), 4, 3, larger, 1);
    EXPECT_EQ(holes[4], 9);
    EXPECT_EQ(holes[7], 7);
}

TEST(KestrixMapRefinement, FocusFlagNeedsTenMapsToChange) {
    Plane map(20 * 20, 100), behind = map;
    std::fill(behind.begin() + 200, behind.end(), uint8_t(180));
    auto ask = [&](const Plane& values) {
        // The first three values stay as the last call left them. Copying whole maps would wipe
        // whatever the function keeps there between calls, and the count of ten could not build
        // up.
        std::copy(values.begin() + 3, values.end(), map.begin() + 3);
        return kxFocusBehindHysteresis(map.data(), 20, 20, 10, 5);
    };
    EXPECT_EQ(ask(Plane(400, 100)), 0u);
    for (int i = 0; i < 9; ++i) EXPECT_EQ(ask(behind), 0u);
    // One ordinary map in between starts the count again. Nine more maps then aren't enough,
    // although eighteen of the last nineteen asked for the change, and only the tenth in a row
    // turns the flag to 1.
    EXPECT_EQ(ask(Plane(400, 100)), 0u);
    for (int i = 0; i < 9; ++i) EXPECT_EQ(ask(behind), 0u);
    EXPECT_EQ(ask(behind), 1u);
    // With 20, the map's own width and height, in place of 10, the answer is 0 even right after a
    // 1.
    EXPECT_EQ(kxFocusBehindHysteresis(map.data(), 20, 20, 20, 5), 0u);
}

TEST_F(TwoHalves, StayApartInBothRefinements) {
    const ImageDesc guide = {PIXFMT_BGR24, kWidth, kHeight, {picture.data()}, {3 * kWidth}};
    // The first refinement writes its result over its input, so it gets a copy and the second one
    // starts from the same noisy map.
    Plane half = map;
    ASSERT_EQ(kxRefineHalfSize(half.data(), kWidth, kHeight, &guide), 0u);
    EXPECT_NEAR(half[30 * kWidth + 20], 205, 8);  // turned round: near things are bright now
    EXPECT_NEAR(half[30 * kWidth + 75], 105, 8);

    FaceRect rect = {20, 20, 30, 34};
    int32_t up = 1;
    const KxFaceList faces = {&rect, &up, 1};
    ASSERT_EQ(kxRefineWithFaces(nullptr, nullptr, nullptr, &guide, map.data(), 250, &faces), 0);
    // This result is turned round too: the half that was 50 is now the brighter one, about 100
    // above the other before any smoothing.
    EXPECT_GT(map[50 * kWidth + 20], map[50 * kWidth + 75] + 50);
    EXPECT_EQ(map[27 * kWidth + 25], map[27 * kWidth + 24]);

    Plane invalid(map.size(), 255), previous(map.size(), 3);
    // A map without one valid pixel takes another way out, with return value 1. The first three
    // values come from the previous map, which keeps the state stored there alive, and the rest
    // gets the given 200.
    EXPECT_EQ(kxRefineWithFaces(nullptr, nullptr, previous.data(), &guide, invalid.data(), 200, nullptr), 1);
    EXPECT_EQ(invalid[2], 3);
    EXPECT_EQ(invalid[3], 200);
}

TEST(KestrixMapOperations, ReverseViewFindsTheSameShift) {
    constexpr int kGridWidth = 20, kGridHeight = 3, D = 16, kBest = 6;
    KxDepthContext ctx;
    setUpJob(&ctx, 2 * kGridWidth, 2 * kGridHeight, 0, D);
    Plane costs(kGridWidth * kGridHeight * D, 40), reverse(costs.size());
    Plane best(kGridWidth * kGridHeight), sure(best.size());
    // In each cell candidate 6 costs 4 and the other fifteen cost 40, so there is one clear winner
    // everywhere.
    for (size_t i = kBest; i < costs.size(); i += D) costs[i] = 4;
    EXPECT_EQ(kxSelectDisparityWta(&ctx, costs.data(), best.data(), sure.data()), 4);
    EXPECT_EQ(best, Plane(best.size(), kBest));
    EXPECT_EQ(sure, Plane(best.size(), 255));
    kxReverseDisparity(&ctx, reverse.data(), costs.data());
    Plane second;
    kxReverseDisparityAux(&ctx, reverse.data(), costs.data(), &second);
    // Seen from the other view, column 0 with candidate 6 meets column 6, which is still on the
    // grid of 20, so the cheap candidate is found again.
    EXPECT_EQ(ctx.jobMap[0], kBest);
    EXPECT_EQ(ctx.jobMap.back(), 0);  // beyond the border every candidate costs the same
    EXPECT_EQ(second, ctx.jobMap);
}

TEST(KestrixMapOperations, StretchAndSmooth) {
    // Maps of a single value have no spread, and scaling by the spread would mean dividing by
    // zero. The results still have to be definite ones.
    Plane one(100, 9), dark(100, 0);
    kxHistogramStretchLimited(nullptr, one.data(), 100, 20, 90);
    kxHistogramStretchLimited(nullptr, dark.data(), 100, 20, 90);
    EXPECT_EQ(one[5], 22);
    EXPECT_EQ(dark[5], 90);
    Plane image = {16, 16, 16, 16, 80, 16, 16, 16, 16};
    kxSmooth3x3(nullptr, image.data(), 3, 3, 3, 1);
    // The centre shows weights of 1, 2, 1 in both directions: (12 * 16 + 4 * 80) / 16 = 32, where
    // a plain mean of nine would give 23. The border pixels touch the 80 too but stay 16.
    EXPECT_EQ(image, (Plane{16, 16, 16, 16, 32, 16, 16, 16, 16}));
    Plane colour(5 * 5 * 3, 50), map(25, 7), a(25), b(25);
    kxJointWindowAverage(a.data(), colour.data(), b.data(), map.data(), colour.data(), map.data(), 5, 5);
    EXPECT_EQ(a, map);
    EXPECT_EQ(b, map);
}

// ---- Guided filters ----

TEST_F(TwoHalves, KeepTheirEdgeInTheGuidedFilters) {
    std::vector<double> levels;
    // A ripple of 0.02 up and down lies on both levels, which the filter has to smooth away
    // without softening the step of 0.4.
    for (int i = 0; i < kWidth * kHeight; ++i) levels.push_back((i % kWidth < 48 ? 0.2 : 0.6) + (i % 2 ? 0.02 : -0.02));
    kxGuidedFilter(nullptr, picture.data(), 4, kWidth, kHeight, levels.data(), 1e-4);
    // Two pixels from the edge, a plain mean over four columns to each side would take six columns
    // at 0.2 and three at 0.6, about 0.33. Staying within 0.01 of 0.2 shows that the guide holds
    // the sides apart.
    EXPECT_NEAR(levels[30 * kWidth + 46], 0.2, 0.01);
    EXPECT_NEAR(levels[30 * kWidth + 49], 0.6, 0.01);

    // In bands only where the picture isn't flat: there both medians are the same.
    KxDepthContext ctx;
    setUpJob(&ctx, kWidth, kHeight, 0, 16);
    std::copy(picture.begin(), picture.end(), ctx.mainWorkColourPixels.begin());
    ctx.jobMap = map;
    kxGuidedWeightedMedian(&ctx);
    EXPECT_EQ(ctx.jobMap[30 * kWidth + 46], 51);
    EXPECT_EQ(ctx.jobMap[30 * kWidth + 49], 151);
    // The map had 255 here, so the 0 is the filter's output for a place outside the bands.
    EXPECT_EQ(ctx.jobMap[0], 0);

    std::vector<float> channel, mean(levels.size()), variance(levels.size());
    for (size_t i = 0; i < levels.size(); ++i) channel.push_back(picture[3 * i] / 255.f);
    kxBoxFilterF(channel.data(), mean.data(), kWidth, kHeight, 5, nullptr);
    // The variance is the mean of the squares less the square of the mean. The squares are
    // averaged in place, and the mean is subtracted only after that.
    for (size_t i = 0; i < levels.size(); ++i) variance[i] = channel[i] * channel[i];
    kxBoxFilterF(variance.data(), variance.data(), kWidth, kHeight, 5, nullptr);
    for (size_t i = 0; i < levels.size(); ++i) variance[i] -= mean[i] * mean[i];
    auto view = [](std::vector<float>& v) { return KxMatf{nullptr, kHeight, kWidth, v.data()}; };
    const KxMatf c = view(channel), m = view(mean), v = view(variance);
    // Filled with 7, a value neither half can produce, so that pixels the filter skips can be
    // recognised.
    Plane out(map.size(), 7);
    // The picture is grey, so its three channels are equal and each of the six covariances is the
    // same variance. For the same reason one channel and one mean serve three times.
    const KxGuidedParams params = {
        5, 0, kHeight, kWidth, {&v, &v, &v, &v, &v, &v, &c, &m, &c, &m, &c, &m, map.data(), out.data()}};
    EXPECT_EQ(kxGuidedWeightedMedianParallel(&params), 0);
    for (int y = 5; y < kHeight - 5; ++y) {
        EXPECT_EQ(out[y * kWidth + 46], 51) << y;
        EXPECT_EQ(out[y * kWidth + 49], 151) << y;
        EXPECT_EQ(out[y * kWidth + 20], 7) << y;
    }
}

TEST(KestrixBoxFilter, BytesRoundDownAndSmallPlanesStay) {
    Plane plane(64, 200), small(9, 200);
    kxBoxFilterU8(plane.data(), 8, 8, 1, nullptr);
    kxBoxFilterU8(small.data(), 3, 3, 1, nullptr);
    // The exact mean of equal bytes would be 200. The 199 shows a mean that falls just short and
    // is cut instead of rounded.
    EXPECT_EQ(plane, Plane(64, 199));
    EXPECT_EQ(small, Plane(9, 200));
}

// ---- Costs and paths ----

TEST(KestrixCensusVariants, PlainCostsAreTheLiveOnesTheOtherWayRound) {
    constexpr int kWidth = 44, kHeight = 36, D = 32;
    const auto main = randomValues<uint32_t>(kWidth * kHeight, 1 << 25, 1);
    const auto aux = randomValues<uint32_t>(kWidth * kHeight, 1 << 25, 2);
    for (int orientation : {0, 3}) {
        KxDepthContext ctx;
        setUpJob(&ctx, kWidth, kHeight, -10, D);
        ctx.job.quarterTurns = orientation;
        constexpr int kGridWidth = kWidth / 2, kGridHeight = kHeight / 2;
        Plane live(kGridWidth * kGridHeight * D), plain(live.size());
        kxCensusCostVolume(&ctx, main.data(), aux.data(), live.data(), 0);
        const KxCostJob job = {&ctx, main.data(), aux.data(), plain.data(), 0, 0, 0, kHeight};
        kxCensusMatchingCostRef(&job);
        // Two cells at each border are left out. Inside, the candidates are stored in opposite
        // order: k = 0 of one volume is k = 31 of the other.
        for (int y = 2; y < kGridHeight - 2; ++y)
            for (int x = 2; x < kGridWidth - 2; ++x)
                for (int k = 0; k < D; ++k) {
                    const size_t cell = (size_t(y) * kGridWidth + x) * D;
                    ASSERT_EQ(live[cell + k], plain[cell + D - 1 - k]) << x << ", " << y << " k " << k;
                }
        EXPECT_EQ(live[5], 0);
    }
}

TEST(KestrixCensusVariants, CodesOfOneWindow) {
    const Plane plane = {1, 2, 3, 4, 5, 6, 7, 8, 9};  // mean 5
    // Offsets from the centre of a 3 x 3 plane to its eight neighbours in reading order, the
    // centre itself left out.
    const int32_t around[] = {-4, -3, -2, -1, 1, 2, 3, 4};
    uint32_t codes[9] = {};
    kxCensusCenterClipped(plane.data(), 3, 3, 1, codes);
    // Bits are set for neighbours above the centre, the first neighbour in the highest bit: 1 to 4
    // give zeros, 6 to 9 give ones. The corner has only the neighbours 2, 4 and 5, all larger,
    // hence three ones.
    EXPECT_EQ(codes[4], 0b00001111u);
    EXPECT_EQ(codes[0], 0b111u);
    kxCensusMeanDirect(plane.data(), 3, 3, 3, 3, codes);
    // Here bits are set for what lies below the mean, and the centre has a bit of its own. 1 to 4
    // give ones, and 5 equals the mean and gives 0.
    EXPECT_EQ(codes[4], 0b111100000u);
    kxCensusMeanTable(nullptr, plane.data(), 3, 3, 3, 3, around, codes);
    // The opposite sense again, ones for 6 to 9, with a zero as the lowest bit. Codes of these
    // variants can't be compared with each other.
    EXPECT_EQ(codes[4], 0b000011110u);
    EXPECT_EQ(codes[0], 0u);
    kxCensusCenterTable(plane.data(), 3, 3, 1, 1, around, codes);
    EXPECT_EQ(codes[4], 0b11110000u);

    const Plane disparity = {10, 14, 10, 30};
    Plane mask(4, 255);
    kxMarkOccludedVertical(disparity.data(), mask.data(), nullptr, 1, 4, 4, 0);
    EXPECT_EQ(mask, Plane(4, 255));
    kxMarkOccludedVertical(disparity.data(), mask.data(), nullptr, 1, 4, 4, 1);
    EXPECT_EQ(mask, (Plane{0, 0, 0, 255}));
}

TEST(KestrixCensusVariants, ColourCostIsLeastAtTheShift) {
    KxDepthContext ctx;
    setUpJob(&ctx, 60, 4, 0, 16);
    Plane aux(60 * 4 * 3);
    for (int i = 0; i < 60 * 4; ++i)
        for (int c = 0; c < 3; ++c) {
            ctx.mainWorkColourPixels[3 * i + c] = uint8_t(i % 60 * 37 % 251);
            // The other view shows at x what the main one shows at x + 5, so candidate 5 costs
            // nothing. Multiplying by 37 modulo the prime 251 gives 60 different values a row, so
            // no other shift fits by chance.
            aux[3 * i + c] = uint8_t((i % 60 + 5) * 37 % 251);
        }
    const ImageDesc auxColour = {PIXFMT_BGR24, 60, 4, {aux.data()}, {180}};
    Plane costs(30 * 2 * 16);
    kxColorMatchingCost(&ctx, nullptr, &auxColour, costs.data());
    // A grid cell spans two pixels. Column 8 starts at pixel 16, from where even the largest
    // candidate, 15, stays inside the picture.
    for (int x = 8; x < 30; ++x) EXPECT_EQ(costs[x * 16 + 5], 0) << x;
    EXPECT_EQ(costs[15], 30);  // from outside
}

TEST(KestrixTwoPass, SumsFavourTheSurface) {
    constexpr int kWidth = 24, kHeight = 18, D = 16;
    KxDepthContext ctx;
    setUpJob(&ctx, 2 * kWidth, 2 * kHeight, 0, D);
    auto costs = randomValues<uint8_t>(kWidth * kHeight * D, 60);
    // Candidate 9 is made cheaper but not always cheapest. Only the sums along the paths make it
    // win nearly everywhere, and 90 percent of the counted cells are asked for.
    for (int i = 0; i < kWidth * kHeight; ++i) costs[i * D + 9] = uint8_t(costs[i * D + 9] / 4);
    std::vector<uint16_t> sums(costs.size());
    kxSgmTwoPass(&ctx, Plane(kWidth * kHeight, 90).data(), costs.data(), sums.data());
    int right = 0;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 1; x < kWidth - 1; ++x) {
            const uint16_t* s = &sums[(y * kWidth + x) * D];
            right += std::min_element(s, s + D) - s == 9;
        }
    EXPECT_GT(right, kHeight * (kWidth - 2) * 9 / 10);
}

TEST(KestrixMaskedAggregation, IsTwiceTheMeanOfWhatTheMaskLeaves) {
    constexpr int kWidth = 12, kHeight = 9, D = 16;
    KxDepthContext ctx;
    setUpJob(&ctx, 2 * kWidth, 2 * kHeight, 0, D);
    Plane costs(kWidth * kHeight * D), mask(kWidth * kHeight, 255), colour(kWidth * kHeight * 3);
    for (int i = 0; i < kWidth * kHeight; ++i) {
        // The masked cells cost 150 and the others 30. Twice the mean of what is left is 60, while
        // letting the masked third in would give a mean of 70 and a result of 140.
        std::fill_n(&costs[i * D], D, uint8_t(i % 3 == 0 ? 150 : 30));
        if (i % 3 == 0) mask[i] = 0;
    }
    kxCrossAggregateMasked(&ctx, costs.data(), 256, 0, mask.data());
    for (uint8_t c : costs) EXPECT_NEAR(c, 60, 1);

    // The arms agree with the live ones.
    const auto random = randomValues<uint8_t>(kWidth * kHeight * 3, 30);
    Plane arms(kWidth * kHeight * 4);
    std::vector<uint32_t> wide(arms.size());
    kxSupportArms(random.data(), kWidth, kHeight, arms.data(), 5, 12, 0, kHeight);
    kxSupportArmsU32(random.data(), kWidth, kHeight, wide.data(), 5, 12);
    EXPECT_TRUE(std::equal(arms.begin(), arms.end(), wide.begin()));
}

// ---- Filters and resamplers ----

TEST(KestrixDomainTransformColour, GuidedByItselfItIsTheLiveFilter) {
    constexpr int kWidth = 70, kHeight = 45;
    Plane map, guide;
    for (int i = 0; i < kWidth * kHeight; ++i) {
        map.push_back(uint8_t((i % kWidth / 15 + i / kWidth / 20) * 30 + i * 7 % 4));
        guide.insert(guide.end(), 3, map.back());
    }
    // The live filter works in place, so the untouched map is kept for the other one.
    Plane live = map;
    kxDomainTransformFilter(nullptr, live.data(), kWidth, kHeight, 2, nullptr, 60, 5);
    kxDomainTransformFilterAlt(nullptr, guide.data(), map.data(), kWidth, kHeight, 3 * kWidth, 1, 2, 60, 5);
    EXPECT_EQ(map, live);
}

TEST(KestrixResamplers, FollowAStraightSlope) {
    constexpr int kSize = 40;
    Plane slope, out(20 * 20, 1);
    // The value is four times the column plus the row, at most 4 * 39 + 39 = 195. It fits a byte
    // and tells which source pixel was read.
    for (int i = 0; i < kSize * kSize; ++i) slope.push_back(uint8_t(i % kSize * 4 + i / kSize));
    const ImageDesc src = {PIXFMT_GRAY, kSize, kSize, {slope.data()}, {kSize}};
    ImageDesc dst = {0, 20, 20, {out.data()}, {20}};
    kxResizeBilinear(&src, &dst);
    // Halving the size reads pixel (14, 10) for (7, 5), which is 66, with no shift by half a
    // pixel.
    EXPECT_EQ(out[5 * 20 + 7], 14 * 4 + 10);
    kxSampleGrayCentred(&src, &dst, 2);
    // The four pixels are 66, 70, 67 and 71. Their mean is 68.5, cut to 68.
    EXPECT_EQ(out[5 * 20 + 7], (14 * 4 + 10) + 2);  // the mean of 2 x 2 pixels, rounded down

    Plane bgr;
    for (uint8_t v : slope) bgr.insert(bgr.end(), 3, v);
    const ImageDesc colour = {PIXFMT_BGR24, kSize, kSize, {bgr.data()}, {3 * kSize}};
    ImageDesc* zoomed = kxZoomCrop(&colour, &colour, 2, 2);
    ASSERT_TRUE(zoomed);
    EXPECT_EQ(zoomed->plane[0][0], 11 * 4 + 10);
    // The caller owns both the pixels and the descriptor. The pixels go first because their
    // address is stored in the descriptor.
    free(zoomed->plane[0]);
    free(zoomed);

    for (float factor : {2.f, 0.5f}) {
        Plane image = slope;
        kxScaleInPlace(image.data(), kSize, kSize, 1, kSize, factor, factor);
        // Factor 2 puts source pixel (16, 12) here, which is 76, and factor 0.5 puts (4, 3) here,
        // which is 19.
        EXPECT_EQ(image[6 * kSize + 8], int(8 * factor) * 4 + int(6 * factor)) << factor;
        EXPECT_EQ(image.back(), 0);
    }
}

TEST(KestrixWorkerWithoutNetwork, TellsNearFromFar) {
    constexpr int kWidth = 200, kHeight = 121;  // an odd row is left over
    KxDepthContext ctx;
    setUpJob(&ctx, kWidth, kHeight, -10, 48);
    const auto values = randomValues<uint8_t>(100 * 100, 160);
    // Blocks of 4 x 4 pixels from a table 100 wide. The furthest x is 199 + 20 = 219, block 54, so
    // the shifted view never leaves a table row.
    auto texture = [&](int x, int y) { return uint8_t(40 + values[y / 4 * 100 + x / 4]); };
    Plane aux(kWidth * kHeight);
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const int at = y * kWidth + x;
            ctx.mainJobPlane[at] = texture(x, y);
            aux[at] = texture(x + (y < 60 ? 6 : 20), y);
            std::fill_n(&ctx.mainWorkColourPixels[3 * at], 3, uint8_t(y < 60 ? 60 : 180));
            // The tables give each pixel its own position, so nothing is rectified before
            // matching.
            ctx.mainJobX.push_back(float(x));
            ctx.mainJobY.push_back(float(y));
        }
    ctx.auxJobX = ctx.mainJobX;
    ctx.auxJobY = ctx.mainJobY;
    ImageDesc main = {PIXFMT_GRAY, kWidth, kHeight, {ctx.mainJobPlane.data()}, {kWidth}}, other = main;
    other.plane[0] = aux.data();
    ctx.mainInput = &main;
    ctx.auxInput = &other;
    ASSERT_EQ(kxDepthWorkerNoNet(&ctx), 0);
    // The shift of 6 is 16 steps above the least disparity, -10, and a step counts 5: 255 - 80 =
    // 175. The lower part, shifted by 20, is 30 steps up and gives 105. Larger shifts are darker.
    EXPECT_NEAR(ctx.jobMap[30 * kWidth + 100], 255 - 16 * 5, 6);
    EXPECT_NEAR(ctx.jobMap[90 * kWidth + 100], 255 - 30 * 5, 6);
    // Half-size cells cover rows 0 to 119 only, so the last row needs a value of its own.
    EXPECT_NEAR(ctx.jobMap[120 * kWidth + 100], 255 - 30 * 5, 6);
    // A largest disparity below the least one leaves nothing to search, which is error 5.
    ctx.job.disparityMax = -11;
    EXPECT_EQ(kxDepthWorkerNoNet(&ctx), 5);
    ctx.auxInput = nullptr;
    // The range is still empty here, so getting 2 instead of 5 shows that the missing input is
    // checked first.
    EXPECT_EQ(kxDepthWorkerNoNet(&ctx), 2);
}

}  // namespace
