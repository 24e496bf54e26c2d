// The road from a photograph to a person's mask, around a network of one layer that takes blue for a person.
#include <gtest/gtest.h>

#include <cstring>
#include <opencv2/imgproc.hpp>
#include <utility>

#include "nets_colour_net.h"
#include "portrait/optional/net_hints.h"
#include "portrait/optional/refine_modes.h"
#include "support/scene.h"

namespace {

// Drives the mask pipeline with tiny hand-made networks, so that the right mask can be told from
// the picture alone. Mask owns a context with such a network; run() sends a photograph through it
// and refined() turns the stored result into a mask of the photograph's size. The order matters: a
// run comes first, then the guide image, then the refinements that need the guide. find() instead
// hands the prepared context to findPerson, which does the whole way by itself.
constexpr int kNetId = 35;

constexpr ColourRule kBlue = {20, 0, 0, -10};

// Takes for the subject what gets brighter to the right.
uint32_t loadSlopeNet(NetRunner* runner) {
    // Two outputs with three colours of 3 x 3 weights each, then two offsets: 2 * 27 + 2 = 56. The
    // first output stays 0 everywhere, so the second one wins wherever it is positive.
    std::vector<float> weights(2 * 27 + 2);
    for (const int colour : {0, 1, 2}) {
        // Places 3 and 5 are the left and right neighbours in the middle row, so the sum is 400 *
        // (right - left) over the three colours.
        weights[size_t(27 + 9 * colour + 3)] = -400;
        weights[size_t(27 + 9 * colour + 5)] = 400;
    }
    // The offset of the second output makes flat areas lose with -9. A rise of d in all three
    // colours gives 1200 * d - 9, which is positive from d = 0.0075 on.
    weights.back() = -9;
    return loadConvolution(runner, weights, 3);
}

// Creates the context before the network, which is stored in it. The destructor also runs after
// find() has taken the context away, and then passes a null one.
struct Mask {
    explicit Mask(NetLoader loader = loadColourNet<kBlue>) : net{kNetId, loader} {
        EXPECT_EQ(pmaskCreate(nullptr, &context), 0u);
        EXPECT_EQ(pmaskCreateNet(context, &net, nullptr), 0u);
    }
    ~Mask() { pmaskDestroy(&context); }

    uint32_t run(const ImageDesc& photo, uint32_t orientation = 1, int faceCount = 1) {
        // The same box is repeated faceCount times, since only the number matters to the tests
        // that change it. The vector has to live until the call returns.
        std::vector<FaceRect> faces(size_t(faceCount), FaceRect{1, 2, 30, 40});
        const PortraitFaceInfo info = {faceCount, faces.data()};
        return pmaskRunNet(context, &photo, &net, orientation, &info, nullptr);
    }
    // The refined mask, or an empty one.
    cv::Mat refined(const ImageDesc& photo, uint32_t mode) {
        scene::Image out(PIXFMT_GRAY, photo.width, photo.height, 3);
        if (pmaskRefine(context, &photo, mode, 0, &out.desc) != QVX_OK) return {};
        // The guards lie around the picture, so this catches writes outside its rows.
        EXPECT_TRUE(out.guardsIntact());
        // The header only borrows the memory of out, which ends with this function, hence the
        // clone.
        return cv::Mat(photo.height, photo.width, CV_8U, out.desc.plane[0], size_t(out.desc.pitch[0])).clone();
    }

    PortraitMaskContext* context = nullptr;
    PortraitNetParam net;
};

// Blue on the right.
scene::Image halfBlue(int width, int height, uint32_t format = PIXFMT_NV21) {
    // Green and red are equal on both halves, so only blue can decide.
    cv::Mat picture(height, width, CV_8UC3, cv::Scalar(0, 60, 60));
    picture.colRange(width / 2, width) = cv::Scalar(255, 60, 60);
    return scene::fromBgr(picture, format);
}

// The whole way with that network.
cv::Mat find(const cv::Mat& picture, NetLoader loader, const PortraitFaceInfo& faces) {
    const scene::Image photo = scene::fromBgr(picture, PIXFMT_NV21);
    scene::Image out(PIXFMT_GRAY, picture.cols, picture.rows);
    Mask mask(loader);
    // Moves ownership to the PortraitMask. Without the exchange both objects would destroy the
    // same context.
    PortraitMask context(std::exchange(mask.context, nullptr));
    EXPECT_EQ(findPerson(context, photo.desc, 1, faces, &out.desc), 0u);
    return cv::Mat(picture.rows, picture.cols, CV_8U, out.desc.plane[0], size_t(out.desc.pitch[0])).clone();
}

cv::Mat netMask(const PortraitMaskContext& context) {
    const ImageDesc& m = context.netMask;
    // A copy, because the context may be destroyed while the caller still compares the result.
    return cv::Mat(m.height, m.width, CV_8U, m.plane[0], size_t(m.pitch[0])).clone();
}

}  // namespace

TEST(PortraitMask, IsWhiteWhereTheNetworkSeesThePerson) {
    // Multiples of 8, others, and sides below the network's.
    for (const cv::Size size : {cv::Size(640, 480), cv::Size(1000, 702), cv::Size(240, 180), cv::Size(8, 8)})
        for (const uint32_t format : {PIXFMT_NV21, PIXFMT_BGR24}) {
            SCOPED_TRACE(testing::Message() << size.width << " " << format);
            const scene::Image photo = halfBlue(size.width, size.height, format);
            Mask mask;
            ASSERT_EQ(mask.run(photo.desc), 0u);
            ASSERT_EQ(pmaskSetGuideImage(mask.context, &photo.desc), 0u);
            for (uint32_t mode = 0; mode <= 7; ++mode) {
                const cv::Mat got = mask.refined(photo.desc, mode);
                ASSERT_FALSE(got.empty());
                // The smallest picture only has to be answered: with a margin of 40 around the
                // middle, no columns would be left to look at.
                if (size.width < 100) continue;
                // The solver's curve is flat on small pictures.
                const int edge = mode == 0 ? 4 : 40, soft = mode == 0 ? 1 : mode == 3 ? 75 : 0;
                double low, high;
                // Columns near the border are left out because refinement softens it. At a width
                // of 240 and a margin of 40, columns 0 to 79 must be dark and 160 to 239 bright.
                cv::minMaxLoc(got.colRange(0, size.width / 2 - edge), nullptr, &high);
                cv::minMaxLoc(got.colRange(size.width / 2 + edge, size.width), &low);
                EXPECT_LE(high, mode == 3 ? soft : 0) << mode;
                EXPECT_GE(low, 255 - soft) << mode;
            }
        }
}

// The network looks at single pixels, so every turn and its inverse must cancel out.
TEST(PortraitMask, OrientationsBringThePictureUprightAndTheMaskBack) {
    cv::Mat picture(300, 400, CV_8UC3);
    cv::randu(picture, 0, 256);
    cv::resize(picture, picture, cv::Size(1200, 900));
    const scene::Image photo = scene::fromBgr(picture, PIXFMT_NV21);
    cv::Mat upright;
    for (uint32_t orientation = 0; orientation <= 4; ++orientation) {
        Mask mask;
        ASSERT_EQ(mask.run(photo.desc, orientation), 0u);
        const cv::Mat got = netMask(*mask.context);
        // The first round gives the reference, and the other orientations have to match it
        // exactly.
        if (orientation == 0) upright = got;
        EXPECT_EQ(cv::norm(got, upright, cv::NORM_INF), 0) << orientation;
    }
    FaceRect box;
    RegionList regions = {1, &box};
    // The box {10, 20, 110, 220} in a square of 320, for orientations 2, 3 and 4. The first swaps
    // x and y; the second also mirrors, 320 - 110 = 210 and 320 - 10 = 310; the third only flips
    // y, 320 - 220 = 100 and 320 - 20 = 300.
    const FaceRect turned[] = {{20, 10, 220, 110}, {20, 210, 220, 310}, {10, 100, 110, 300}};
    Mask mask;
    scene::Image input(PIXFMT_BGR24, 320, 320), output(PIXFMT_GRAY, 320, 320), raw(PIXFMT_GRAY, 320, 320);
    for (uint32_t orientation = 2; orientation <= 4; ++orientation) {
        // The call rewrites the box in place, so each round starts from the original.
        box = {10, 20, 110, 220};
        EXPECT_EQ(pmaskRotateAndRunNet(nullptr, mask.context->runner, &input.desc, orientation, nullptr, &regions,
                                       &output.desc, &raw.desc),
                  0u);
        EXPECT_EQ(std::memcmp(&box, &turned[orientation - 2], sizeof box), 0) << orientation;
    }
    // A raw output whose size differs from the other one is refused.
    raw.desc.width = 160;
    EXPECT_EQ(
        pmaskRotateAndRunNet(nullptr, mask.context->runner, &input.desc, 2, nullptr, &regions, &output.desc, &raw.desc),
        2u);
}

TEST(PortraitMask, HasWhatTheNetworkOnlySeesInTheMirror) {
    cv::Mat picture(480, 640, CV_8UC3, cv::Scalar::all(40));
    for (int x = 0; x < 600; ++x) {
        // Rises from 0 to 199, falls from 200 to 1, then rises again. The slope network misses the
        // middle part unless the picture is mirrored.
        const int level = x < 200 ? x : x < 400 ? 400 - x : x - 400;  // darker to the right in the middle
        picture(cv::Rect(20 + x, 60, 1, 360)) = cv::Scalar::all(40 + level);
    }
    const cv::Mat mask = find(picture, loadSlopeNet, {0, nullptr});
    // One column in the middle of each part; 320 lies in the falling one.
    for (const int x : {120, 320, 520}) EXPECT_GT(mask.at<uint8_t>(240, x), 60) << x;
    EXPECT_EQ(mask.at<uint8_t>(240, 5), 0);
}

TEST(PortraitMask, HasFarSmallerPeopleOnlyWhenTheAppNamesThem) {
    cv::Mat picture(480, 640, CV_8UC3, cv::Scalar(0, 60, 60));
    for (const cv::Rect& blue : {cv::Rect(40, 120, 200, 300), cv::Rect(560, 40, 40, 60)})
        picture(blue) = cv::Scalar(255, 60, 60);
    // Lies inside the small blue area. The pointer is passed in both rounds, and only the count
    // says whether it is used.
    FaceRect face = {570, 50, 590, 80};
    for (const int faceCount : {0, 1}) {
        const cv::Mat mask = find(picture, loadColourNet<kBlue>, {faceCount, &face});
        EXPECT_GT(mask.at<uint8_t>(270, 140), 127);
        // The small area may appear only when its face is counted, while the large one is there in
        // both rounds.
        EXPECT_EQ(mask.at<uint8_t>(70, 580) > 127, faceCount == 1);
    }
}

TEST(PortraitMask, LandmarksAndHintsAddToThePerson) {
    constexpr int width = 640, height = 640;
    cv::Mat picture(height, width, CV_8UC3, cv::Scalar(0, 60, 60));
    picture(cv::Rect(200, 60, 240, 260)) = cv::Scalar(255, 60, 60);
    const scene::Image photo = scene::fromBgr(picture, PIXFMT_NV21), hint(PIXFMT_GRAY, 160, 160, 0, 30);
    std::vector<int32_t> points;  // an outline around (120, 450)
    // An ellipse with radii of 70 and 120, stored as x, y pairs. Point 18 has angle 0 and is the
    // top, (120, 330); the first and last meet near the bottom. All of it lies outside the blue
    // area, so a mask there can only come from the points.
    for (int i = 0; i < 37; ++i) {
        const double angle = (i - 18) * 2 * 3.14159265 / 37;
        points.push_back(int(120 + 70 * std::sin(angle)));
        points.push_back(int(450 - 120 * std::cos(angle)));
    }
    Mask mask;
    FaceRect face = {250, 100, 390, 280};
    PortraitFaceInfo faces = {1, &face, points.data(), 37};
    ASSERT_EQ(pmaskRunNet(mask.context, &photo.desc, &mask.net, 1, &faces, &hint.desc), 0u);
    ASSERT_EQ(pmaskSetGuideImage(mask.context, &photo.desc), 0u);
    struct Levels {
        int face, above, below, outline;
    };
    // Refines the same network result with other flags; the network isn't run again.
    const auto refine = [&](uint32_t flags) {
        scene::Image out(PIXFMT_GRAY, width, height);
        EXPECT_EQ(pmaskRefine(mask.context, &photo.desc, 5, flags, &out.desc), 0u);
        // The blue area covers rows 60 to 319, so rows 46 and 334 lie just outside it, above and
        // below.
        const auto at = [&](int x, int y) { return int(out.desc.plane[0][y * out.desc.pitch[0] + x]); };
        return Levels{at(320, 190), at(320, 46), at(320, 334), at(120, 450)};
    };
    const Levels plain = refine(0), outlined = refine(2), grown = refine(1);
    for (const Levels& l : {plain, outlined, grown}) EXPECT_EQ(l.face, 255);
    EXPECT_EQ(plain.outline, 0);
    EXPECT_EQ(outlined.outline, 255);
    EXPECT_LE(grown.above, plain.above);
    // Flag 1 extends the person downwards but not upwards.
    EXPECT_GT(grown.below, plain.below + 50);

    faces.pointCount = 36;
    ASSERT_EQ(pmaskRunNet(mask.context, &photo.desc, &mask.net, 1, &faces, nullptr), 0u);
    scene::Image out(PIXFMT_GRAY, width, height);
    // The run accepts 36 points, but drawing the outline, flag 2, needs 37 and is refused only
    // here.
    EXPECT_EQ(pmaskRefine(mask.context, &photo.desc, 4, 2, &out.desc), 2u);
}

TEST(PortraitMask, AnswersWhatIsMissing) {
    const scene::Image photo = halfBlue(64, 48), bgr = halfBlue(64, 48, PIXFMT_BGR24),
                       nv12 = halfBlue(64, 48, PIXFMT_NV12);
    scene::Image out(PIXFMT_GRAY, 64, 48), small(PIXFMT_GRAY, 64, 24);
    Mask mask;
    PortraitMaskContext* c = mask.context;
    const auto refine = [&](const ImageDesc& in, uint32_t mode, uint32_t flags, ImageDesc& to) {
        return pmaskRefine(c, &in, mode, flags, &to);
    };
    EXPECT_EQ(pmaskCreateNet(c, &mask.net, nullptr), 2u);  // it has one
    // No photograph has been run yet, so there is nothing the guide could belong to.
    EXPECT_EQ(pmaskSetGuideImage(c, &photo.desc), 2u);
    EXPECT_EQ(mask.run(photo.desc, 5), 2u);
    EXPECT_EQ(mask.run(photo.desc, 1, 11), 2u);
    EXPECT_EQ(mask.run(nv12.desc), 2u);
    EXPECT_EQ(refine(photo.desc, 2, 0, out.desc), 5u);
    ASSERT_EQ(mask.run(photo.desc, 1, 10), 0u);
    // Ten faces are the most that a run takes. Its result alone isn't enough for mode 2, which
    // waits for the guide, while mode 0 does without.
    EXPECT_EQ(refine(photo.desc, 2, 0, out.desc), 5u);
    EXPECT_EQ(refine(photo.desc, 0, 0, out.desc), 0u);
    ASSERT_EQ(pmaskSetGuideImage(c, &photo.desc), 0u);
    EXPECT_EQ(refine(photo.desc, 2, 0, out.desc), 0u);
    // Flag 1 is refused because the run had no hint image.
    EXPECT_EQ(refine(photo.desc, 2, 1, out.desc), 2u);
    // The photograph must have the format of the one that was run, and the output below must have
    // its size.
    EXPECT_EQ(refine(bgr.desc, 2, 0, out.desc), 2u);
    EXPECT_EQ(refine(photo.desc, 2, 0, small.desc), 2u);
    const scene::Image next = halfBlue(64, 24);
    ASSERT_EQ(mask.run(next.desc), 0u);
    EXPECT_EQ(refine(next.desc, 3, 0, small.desc), 2u);  // the guide is still that of the one before
    EXPECT_EQ(mask.run(nv12.desc), 2u);
    // The refused run has dropped the earlier result, so even mode 0 has nothing to refine.
    EXPECT_EQ(refine(nv12.desc, 0, 0, out.desc), 5u);

    // The constructor expects success with this loader, too; the failure shows only in the run.
    // The guide is still accepted after it, but refining isn't possible.
    Mask without(loadNoNet);
    EXPECT_NE(without.run(photo.desc), 0u);
    EXPECT_EQ(pmaskSetGuideImage(without.context, &photo.desc), 0u);
    EXPECT_NE(pmaskRefine(without.context, &photo.desc, 2, 0, &out.desc), 0u);
}
