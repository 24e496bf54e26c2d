// The layers of detection networks: prior boxes, detection output, proposals, regions.
#include <gtest/gtest.h>

#include <numeric>

#include "nn/layers/optional/boxes.h"
#include "nn_network.h"

namespace {

// Returns void because ASSERT needs that. A failed ASSERT leaves only this helper, not the test
// that called it; the size check comes first so that the loop can't read past the shorter list.
void expectNear(const Floats& actual, const Floats& expected) {
    ASSERT_EQ(actual.size(), expected.size());
    for (size_t i = 0; i < actual.size(); ++i) ASSERT_NEAR(actual[i], expected[i], 1e-4f) << "at " << i;
}

// Pins the order that mcSortByScoreDesc gives to ties. It is not a stable sort: two equal boxes
// come out swapped. Which of several equal boxes is met first depends on this order, so another
// sorting method would break the test even if it sorts correctly.
TEST(Boxes, EqualScoresHaveAnOrderOfTheirOwn) {
    for (const std::vector<uint32_t>& expected :
         {std::vector<uint32_t>{2, 1}, {3, 2, 1}, {3, 4, 1, 2}, {4, 5, 3, 1, 2}}) {
        // The scores all stay 0; the labels, counted from 1, only tell where each box ended up.
        std::vector<ScoredBox> boxes(expected.size());
        for (size_t i = 0; i < boxes.size(); ++i) boxes[i].label = uint32_t(i + 1);
        // The last argument is the index of the last box, not the count.
        mcSortByScoreDesc(boxes.data(), 0, int32_t(boxes.size()) - 1);
        for (size_t i = 0; i < boxes.size(); ++i) EXPECT_EQ(boxes[i].label, expected[i]) << "of " << boxes.size();
    }
}

TEST(PriorBox, BoxesThenVariances) {
    // length is the room for one row of the output: four numbers for each box. With flip there are
    // four boxes and 16 numbers, without it three and 12.
    const auto run = [](float flip, float clip, float minSize, int length, Floats* result) {
        Network net;
        const Tensor x = net.input("x", map(12, 1, 1, 1)), image = net.input("image", map(13, 1, 300, 300));
        net.code(LAYER_PRIOR_BOX).add({1, 1, 1, flip, clip, 0.1f, 0.1f, 0.2f, 0.2f, -123, -123, -123, -123, 0.5f, 2});
        net.in(x).in(image).out(::result(map(14, 1, 2, length)));
        // Smallest size, largest size and aspect ratio, one of each.
        net.counted({minSize}).counted({60}).counted({2});
        const uint32_t status = net.run({{0}, Floats(90000)});
        // Written only on success, so after a refusal the caller still has the earlier boxes.
        if (!status) *result = net.results[0];
        return status;
    };
    Floats boxes;
    ASSERT_EQ(run(1, 0, 30, 16, &boxes), 0u);
    // The map has a single place, centred at 0.5. Size 30 of 300 gives 0.45 to 0.55; the second
    // box has side sqrt(30 * 60) = 42.43, thus 0.42929 to 0.57071. Ratio 2 makes a box 42.43 wide
    // and 21.21 high, and flip adds the same box upright. The variances fill the second row,
    // repeated for each box.
    expectNear(boxes, {0.45f,    0.45f,    0.55f,    0.55f,    0.42929f, 0.42929f, 0.57071f, 0.57071f,
                       0.42929f, 0.46464f, 0.57071f, 0.53536f, 0.46464f, 0.42929f, 0.53536f, 0.57071f,
                       0.1f,     0.1f,     0.2f,     0.2f,     0.1f,     0.1f,     0.2f,     0.2f,
                       0.1f,     0.1f,     0.2f,     0.2f,     0.1f,     0.1f,     0.2f,     0.2f});
    // A size of 600 in an image of 300 would reach from -0.5 to 1.5; clipping brings it to 0 and
    // 1.
    ASSERT_EQ(run(0, 1, 600, 12, &boxes), 0u);
    EXPECT_EQ(boxes[0], 0.f);
    EXPECT_EQ(boxes[3], 1.f);
    // Without flip only 12 numbers come out, which doesn't match a slot of 16.
    EXPECT_EQ(run(0, 0, 30, 16, &boxes), 0x1004u);
}

struct Detection {
    Floats priors, offsets, scores;  // four, four and two values for each box; class 0 is the background
    float nms = 0.5f, confidence = 0.1f;
    int topK = 10, keep = 3;

    uint32_t run(Floats* result) const {
        const int count = int(priors.size()) / 4;
        Floats priorsAndVariances = priors;
        // The variances follow all the priors as a second row, as the prior box layer lays them
        // out.
        for (int i = 0; i < count; ++i) priorsAndVariances.insert(priorsAndVariances.end(), {0.1f, 0.1f, 0.2f, 0.2f});
        Network net;
        const Tensor a = net.input("offsets", vec(12, 4 * count)), b = net.input("scores", vec(13, 2 * count));
        const Tensor c = net.input("priors", map(14, 1, 2, 4 * count));
        net.code(LAYER_DETECTION_OUTPUT).add({2, 0, nms, float(topK), float(keep), confidence, 3});
        // One row for each box kept: class, score, then left, top, right and bottom.
        net.in(a).in(b).in(c).out(::result(matrix(15, keep, 6)));
        const uint32_t status = net.run({offsets, scores, priorsAndVariances});
        if (!status) *result = net.results[0];
        return status;
    }
};

TEST(DetectionOutput, KeepsTheBestOfOverlappingBoxes) {
    Detection detection;
    // Box 0 and box 1 share 0.225 of a union of 0.25, an overlap of 0.9, so the weaker box 0 goes.
    // Box 2 touches neither. Box 3 scores exactly the confidence limit of 0.1 and isn't kept,
    // though a third row is free.
    detection.priors = {0.25f, 0.25f, 0.75f, 0.75f, 0.25f, 0.25f, 0.75f, 0.7f, 0, 0, 0.2f, 0.2f, 0, 0, 1, 1};
    detection.offsets = Floats(16, 0.f);
    detection.scores = {0, 0.8f, 0, 0.9f, 0, 0.95f, 0, 0.1f};
    Floats rows;
    ASSERT_EQ(detection.run(&rows), 0u);
    Floats expected = {1, 0.95f, 0, 0, 0.2f, 0.2f, 1, 0.9f, 0.25f, 0.25f, 0.75f, 0.7f};
    // Rows without a detection are expected to be zero.
    expected.resize(rows.size(), 0.f);
    expectNear(rows, expected);

    // Moves box 2 only. Its centre goes from 0.1 to 0.1 + 5 * 0.1 * 0.2 = 0.2, and its width from
    // 0.2 to 0.2 * exp(ln 2 * 5 * 0.2) = 0.4, so it spans 0 to 0.4.
    detection.offsets = {0, 0, 0, 0, 0, 0, 0, 0, 5, 0, std::log(2.f) * 5, 0, 0, 0, 0, 0};
    detection.keep = 1;
    ASSERT_EQ(detection.run(&rows), 0u);
    expectNear(rows, {1, 0.95f, 0, 0, 0.4f, 0.2f});

    // Both limits have to lie strictly between 0 and 1. NaN is tried as well because it fails
    // every comparison, so a check written as "too small or too large" would let it pass.
    for (float* threshold : {&detection.nms, &detection.confidence}) {
        // Put back after the inner loop, so that only one limit is bad at a time.
        const float before = *threshold;
        for (const float bad : {0.f, 1.f, std::nanf("")}) {
            *threshold = bad;
            EXPECT_EQ(detection.run(&rows), 0x343u);
        }
        *threshold = before;
    }
}

TEST(Proposal, MovesAnchorsAndClipsThem) {
    // Base 16 with ratio 0.5 and scale 8 gives (-84, -40, 100, 56); places are 16 pixels apart.
    const auto propose = [](float ratio, float scale, float minSize, const Floats& scores, Floats* result) {
        Network net;
        // The first plane of scores is the background's, the second the object's; hence the
        // leading zeros in the lists below.
        const Tensor a = net.input("scores", map(12, 2, 2, 3)), b = net.input("offsets", map(13, 4, 2, 3));
        const Tensor c = net.input("info", vec(14, 3));
        net.code(LAYER_PROPOSAL).add({16, 16, 0, 2, 0.5f, minSize, 1, 1, 3}).in(a).in(b).in(c);
        net.out(::result(matrix(15, 2, 4))).counted({ratio}).counted({scale});
        // Zero offsets leave the anchors where they are. The last value holds the image's two
        // sides and its scale.
        const uint32_t status = net.run({scores, Floats(24, 0.f), {1000, 1000, 1}});
        if (!status) *result = net.results[0];
        return status;
    };
    Floats boxes;
    // The best score, 6, sits in row 1 and column 2, so its box starts at (32, 16); the next best
    // is one column to the left. A box from 32 to 48 counts as 17 wide, both ends included, so it
    // just passes a minimum of 17.
    ASSERT_EQ(propose(1, 1, 17, {0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 6}, &boxes), 0u);
    EXPECT_EQ(boxes, (Floats{32, 16, 48, 32, 16, 16, 32, 32}));
    // Now the first place wins, and its anchor (-84, -40, 100, 56) is cut at the image's top left
    // corner.
    ASSERT_EQ(propose(0.5f, 8, 1, {0, 0, 0, 0, 0, 0, 9, 2, 3, 4, 5, 6}, &boxes), 0u);
    EXPECT_EQ(Floats(boxes.begin(), boxes.begin() + 4), (Floats{0, 0, 100, 56}));
}

TEST(Proposal, ClearsRowsWithoutABox) {
    Network net;
    const Tensor a = net.input("scores", map(12, 2, 1, 2)), b = net.input("offsets", map(13, 4, 1, 2));
    const Tensor c = net.input("info", vec(14, 3));
    net.code(LAYER_PROPOSAL).add({16, 16, 0, 2, 0.5f, 8, 1, 1, 3}).in(a).in(b).in(c);
    net.out(::result(matrix(15, 2, 4))).counted({1}).counted({1});
    ASSERT_EQ(net.run({{0, 0, 1, 2}, Floats(8, 0.f), {1000, 1000, 1}}), 0u);
    EXPECT_EQ(net.results[0], (Floats{16, 0, 32, 16, 0, 0, 16, 16}));
    // The scale multiplies the minimum size: 8 * 9 = 72, while the boxes are 17 wide. The same
    // network runs again, so boxes left from the first run would show here.
    ASSERT_EQ(net.run({{0, 0, 1, 2}, Floats(8, 0.f), {1000, 1000, 9}}), 0u);  // none is large enough
    EXPECT_EQ(net.results[0], Floats(8, 0.f));
}

TEST(RoiPool, ReducesTheRegionToBins) {
    // Method 0 takes the maximum, 1 the mean; there are two bins each way.
    const auto pool = [](int method, float scale, const Floats& region) {
        Network net;
        const Tensor x = net.input("x", map(12, 1, 3, 4)), r = net.input("regions", matrix(13, 1, 4));
        net.code(LAYER_ROI_POOL).add({float(method), scale, 2}).in(x).in(r).out(::result(map(14, 1, 2, 2)));
        Floats values(12);
        // All values are negative, so a maximum that starts from 0 instead of the first value
        // would be noticed.
        std::iota(values.begin(), values.end(), -20.f);
        EXPECT_EQ(net.run({values, region}), 0u);
        return net.results[0];
    };
    // 15 * 0.0625 = 0.94 counts as cell 1, so the region covers two by two cells and each bin gets
    // one.
    EXPECT_EQ(pool(0, 0.0625f, {0, 0, 15, 15}), (Floats{-20, -19, -16, -15}));
    // Four columns and two rows: each bin takes two neighbours of one row, such as -20 and -19.
    EXPECT_EQ(pool(0, 1, {0, 0, 3, 1}), (Floats{-19, -17, -15, -13}));
    EXPECT_EQ(pool(1, 1, {0, 0, 3, 1}), (Floats{-19.5f, -17.5f, -15.5f, -13.5f}));
    // Only column 0 remains of this region, and both bins across take it.
    EXPECT_EQ(pool(0, 1, {-0.7f, 0, 0, 1}), (Floats{-20, -20, -16, -16}));
    // The region lies right of the map. Its bins are empty and give 0, even for the mean.
    EXPECT_EQ(pool(1, 1, {50, 0, 60, 1}), Floats(4, 0.f));
}

}  // namespace
