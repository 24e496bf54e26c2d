// The subject detector around its network: what goes in, and what its outputs mean.
#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/imgproc.hpp>

#include "drawn_person.h"
#include "nets/optional/net_names.h"

namespace {

// Tests the stages around the subject network one by one, then the whole detector. Preparation
// fits a picture, turned by its code, into the middle of a 256 x 256 square and returns the affine
// way back; decoding turns grid cells into candidates, and thinning drops those that overlap a
// better one, both on numbers made by hand. Whole runs follow on a drawn room and on plain gray. A
// detector is told the turn before it runs, and accepts only the first argument it was created
// with.
std::vector<uint8_t> gray(int count) { return std::vector<uint8_t>(size_t(count), 128); }

// A picture of 40 x 20 pixels, twice as wide as high, with a different colour in each quarter.
struct Picture {
    explicit Picture(uint32_t format) {
        // The description points into this object's own pixels, so a copy of a Picture would still
        // refer to the original's.
        image = {format, 40, 20, {pixels}, {40 * 3}};
        for (int y = 0; y < 20; ++y)
            for (int x = 0; x < 40; ++x) {
                uint8_t* p = pixels + (y * 40 + x) * 3;
                p[0] = x < 20 ? 10 : 200, p[1] = y < 10 ? 30 : 220, p[2] = 90;
            }
    }
    uint8_t pixels[40 * 20 * 3];
    ImageDesc image;
};

TEST(SubjectInput, turnsThePictureIntoTheMiddleOfASquare) {
    struct Case {
        uint8_t code;
        int u, v;        // of the network's input
        int red, green;  // expected there
    };
    // The scale is 256 / 40 = 6.4, so the upright picture is 128 high and starts at row 64. Point
    // (64, 96) is then pixel 64 / 6.4 = 10, (96 - 64) / 6.4 = 5, in the top left quarter, while
    // row 40 lies in the gray band. Turned by 90 degrees, the bands are left and right.
    const Case cases[] = {
        {3, 64, 96, 10, 30},   {3, 192, 160, 200, 220}, {3, 128, 40, 128, 128},  // upright, bands above and below
        {4, 160, 64, 10, 30},  {4, 160, 192, 200, 30},  {4, 40, 128, 128, 128},  // by 90 degrees: top left goes right
        {6, 192, 160, 10, 30}, {6, 64, 96, 200, 220},                            // by 180
        {5, 96, 192, 10, 30},  {5, 160, 64, 200, 220},                           // by 270: top left goes down
    };
    std::vector<uint8_t> pixels(3 * 256 * 256);
    ImageDesc input = {PIXFMT_RGB24, 256, 256, {pixels.data()}, {768}};
    for (const uint32_t format : {PIXFMT_RGB24, PIXFMT_BGR24})
        for (const Case& c : cases) {
            SCOPED_TRACE(testing::Message() << "code " << int(c.code) << " at " << c.u << ", " << c.v);
            const Picture picture(format);
            float back[6];
            ASSERT_EQ(mcSuperNetCLPrepareInput(c.code, &picture.image, &input, back), uint32_t(QVX_OK));
            const uint8_t* p = &pixels[(c.v * 256 + c.u) * 3];
            const bool band = c.red == 128;
            // The input is RGB whatever the picture is. The 10 or 200 sits in the first byte of
            // the picture, which is blue for BGR, so it then arrives in the third place.
            EXPECT_EQ(p[format == PIXFMT_RGB24 ? 0 : 2], c.red);
            EXPECT_EQ(p[1], c.green);
            EXPECT_EQ(p[format == PIXFMT_RGB24 ? 2 : 0], band ? 128 : 90);
            // The way back ends in the same quarter.
            const float x = back[0] * c.u + back[1] * c.v + back[2], y = back[3] * c.u + back[4] * c.v + back[5];
            EXPECT_TRUE(band || ((x < 20) == (c.red == 10) && (y < 10) == (c.green == 30))) << x << ", " << y;
        }
}

TEST(SubjectInput, readsCameraFormats) {
    // One colour, as full-range YUV: luma 100, U 90, V 200.
    std::vector<uint8_t> luma(40 * 20, 100), u(400, 90), v(400, 200), uv(800), vu(800), pixels(3 * 256 * 256);
    for (size_t i = 0; i < 400; ++i) uv[2 * i] = vu[2 * i + 1] = 90, uv[2 * i + 1] = vu[2 * i] = 200;
    const ImageDesc images[] = {
        {PIXFMT_NV12, 40, 20, {luma.data(), uv.data()}, {40, 40}},
        {PIXFMT_NV21, 40, 20, {luma.data(), vu.data()}, {40, 40}},
        {PIXFMT_I420, 40, 20, {luma.data(), u.data(), v.data()}, {40, 20, 20}},
        {PIXFMT_YV12, 40, 20, {luma.data(), v.data(), u.data()}, {40, 20, 20}},
    };
    ImageDesc input = {PIXFMT_RGB24, 256, 256, {pixels.data()}, {768}};
    float back[6];
    for (const ImageDesc& image : images) {
        ASSERT_EQ(mcSuperNetCLPrepareInput(3, &image, &input, back), uint32_t(QVX_OK));
        const uint8_t* p = &pixels[(128 * 256 + 128) * 3];
        // V is 72 above the neutral 128 and U is 38 below it, which gives about 201, 62 and 33.
        // Swapped chroma planes would miss all three by far.
        EXPECT_NEAR(p[0], 100 + 1.402 * 72, 1);
        EXPECT_NEAR(p[1], 100 - .714 * 72 + .344 * 38, 2.5);
        EXPECT_NEAR(p[2], 100 - 1.772 * 38, 1);
    }
    const ImageDesc unknown = {PIXFMT_GRAY, 40, 20, {luma.data()}, {40}};
    EXPECT_EQ(mcSuperNetCLPrepareInput(3, &unknown, &input, back), uint32_t(QVX_UNSUPPORTED));
}

TEST(SubjectDecoding, aCellNamesCentreAndSize) {
    SubjectHead head = {"", 8, {{175, 210}, {91, 189}, {91, 100}}, std::vector<float>(18 * 64, 0.f)};
    // Plane 4 of the six that each anchor has is the score before the sigmoid. At -9 it becomes
    // about 0.0001, far under the 0.75 asked for, so just the cell set below can come through.
    for (int a = 0; a < 3; ++a) std::fill_n(&head.output[(6 * a + 4) * 64], 64, -9.f);
    const auto value = [&](int plane) -> float& { return head.output[size_t((6 * 1 + plane) * 64 + 4 * 8 + 3)]; };
    value(4) = 2;  // the second anchor, at (3, 4)
    // The sigmoid of 9 is nearly 1, so the centre's x is (3 + 1) / 8. The y plane stays at 0,
    // whose sigmoid is a half: (4 + 0.5) / 8. Size planes at 0 leave the anchor's 91 x 189 as it
    // is.
    value(0) = 9;  // to the right in its cell
    std::vector<SubjectCandidate> found;
    mcSuperNetCLDecode(head, &found, 0.75f);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_NEAR(found[0].cx, 4 / 8.f, 1e-3);
    EXPECT_FLOAT_EQ(found[0].cy, 4.5f / 8);
    EXPECT_FLOAT_EQ(found[0].w, 91 / 256.f);
    EXPECT_FLOAT_EQ(found[0].h, 189 / 256.f);
    EXPECT_NEAR(found[0].score, 1 / (1 + std::exp(-2.)), 1e-6);
}

TEST(SubjectDecoding, keepsTheBestOfThoseThatOverlap) {
    // Beside the best one: boxes of its size, moved so far that they share 0.31 and 0.29 of the area of both.
    const float near = .4f * (1 - 2 * .31f / 1.31f), far = .4f * (1 - 2 * .29f / 1.29f);
    std::vector<SubjectCandidate> found = {
        {.3f + far, .5f, .4f, .4f, .8f}, {.3f, .5f, .4f, .4f, .9f},    {.3f - near, .5f, .4f, .4f, .85f},
        {.1f, .05f, .19f, .19f, .95f},   {.1f, .95f, .19f, .2f, .76f},
    };
    // The limit of 0.3 lies between the two neighbours: 0.31 drops the one scored .85, 0.29 keeps
    // the one scored .8. The box scored .95 touches no other and goes all the same, while the last
    // one, .2 high instead of .19, stays.
    keepMainSubjects(&found, 0.3f);
    ASSERT_EQ(found.size(), 3u);
    EXPECT_EQ(found[0].score, .9f);
    EXPECT_EQ(found[1].score, .8f);
    EXPECT_EQ(found[2].score, .76f);
}

TEST(SubjectDetector, findsPeopleHoweverThePhoneIsTurned) {
    scene::Scene room = wall(640, 480);
    addPerson(room, 1, -140, 0);
    addPerson(room, .5f, 380, 240);
    const scene::Capture drawn = scene::render(room);
    for (const uint8_t faceCode : {1, 2, 3, 4}) {
        SCOPED_TRACE(int(faceCode));
        const cv::Mat people = turned(peopleOf(drawn), faceCode);
        const scene::Image photo = scene::fromBgr(turned(drawn.main, faceCode), PIXFMT_NV21);
        SuperNetDetector* detector = nullptr;
        ASSERT_EQ(superNetDetectorCreate(nullptr, &detector), uint32_t(QVX_OK));
        superNetDetectorSetTurn(detector, uint8_t(faceCode + 2));
        SubjectBoxes found;
        EXPECT_EQ(superNetDetectorRun(nullptr, detector, &photo.desc, nullptr, &found), uint32_t(QVX_OK));
        EXPECT_EQ(found.count, 2);
        cv::Mat labels, boxes, centres;
        ASSERT_EQ(cv::connectedComponentsWithStats(people, labels, boxes, centres), 3);  // with the wall
        for (int i = 1; i < 3; ++i) {
            const int* p = boxes.ptr<int>(i);
            const cv::Rect person(p[cv::CC_STAT_LEFT], p[cv::CC_STAT_TOP], p[cv::CC_STAT_WIDTH], p[cv::CC_STAT_HEIGHT]);
            double best = 0;
            for (int k = 0; k < found.count; ++k) {
                const FaceRect& f = found.boxes[k];
                const cv::Rect box(cv::Point(f.left, f.top), cv::Point(f.right, f.bottom));
                // For cv::Rect, | is the smallest rectangle around both and not their joined area,
                // so this is at most the usual overlap: two 10 x 10 boxes, 5 apart each way, give
                // 25 / 225 and not 25 / 175.
                best = std::max(best, (person & box).area() / double((person | box).area()));
            }
            EXPECT_GT(best, 0.6);
        }
        superNetDetectorDestroy(nullptr, &detector);
    }
}

TEST(SubjectDetector, runsOnAnyPictureAndChecksItsArguments) {
    int other = 0;
    SuperNetDetector* detector = nullptr;
    ASSERT_EQ(superNetDetectorCreate(nullptr, &detector), uint32_t(QVX_OK));
    const std::vector<uint8_t> pixels = gray(3 * 64 * 48);
    ImageDesc wall = {PIXFMT_BGR24, 64, 48, {const_cast<uint8_t*>(pixels.data())}, {192}};
    SubjectBoxes boxes;
    // A count that no run here should give, so the 0 below must have been written.
    boxes.count = 7;
    for (const uint8_t code : {3, 4, 2}) {
        superNetDetectorSetFlag(detector, code);
        EXPECT_EQ(superNetDetectorRun(nullptr, detector, &wall, nullptr, &boxes), uint32_t(QVX_OK));
        EXPECT_EQ(boxes.count, 0);
    }
    EXPECT_EQ(superNetDetectorRun(nullptr, detector, &wall, nullptr, nullptr), uint32_t(QVX_BAD_ARGUMENT));
    EXPECT_EQ(superNetDetectorRun(&other, detector, &wall, nullptr, &boxes), uint32_t(QVX_BAD_ARGUMENT));
    EXPECT_EQ(superNetDetectorDestroy(&other, &detector), uint32_t(QVX_BAD_ARGUMENT));
    // The refused call must leave the pointer alone, or the detector couldn't be destroyed any
    // more.
    ASSERT_NE(detector, nullptr);
    EXPECT_EQ(superNetDetectorDestroy(nullptr, &detector), uint32_t(QVX_OK));
    EXPECT_EQ(detector, nullptr);
}

}  // namespace
