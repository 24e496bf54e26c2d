// The subject's mask, with a network that takes brightness for the subject.
#include "depth/subject_mask.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "depth/views.h"
#include "nets_colour_net.h"
#include "support/scene.h"

namespace {

constexpr ColourRule kBright = {5, 5, 5, -8};

// Holds an engine with a replaceable network loader, and the task that carries the work from
// dispStartMaskNet to dispFinishMaskNet. run fills the mask with 9 beforehand, so a test can tell
// a mask that was left alone from one that was written.
struct Search {
    std::unique_ptr<RefocusEngine> engine;
    MaskNetTask task;

    explicit Search(NetLoader loader = loadColourNet<kBright>) {
        EXPECT_EQ(bkimEngineCreate(&engine, QVX_FULL), 0u);
        bkimEngineSetNetLoader(engine.get(), kPhotoPersonNet, loader);
        engine->workWidth = 400, engine->workHeight = 300;
        engine->capture.faceCount = 1;
        engine->capture.faceValues[0] = 1;
    }
    // The mask in working orientation.
    uint32_t run(const scene::Image& picture, int orientation, const cv::Rect& rect, cv::Mat* mask) {
        *mask =
            orientation % 180 ? cv::Mat(400, 300, CV_8UC1, cv::Scalar(9)) : cv::Mat(300, 400, CV_8UC1, cv::Scalar(9));
        // Only the finishing call reports a status, so a failure to load the network has to show
        // up there as well.
        dispStartMaskNet(engine.get(), &picture.desc, &task, orientation);
        return dispFinishMaskNet(nullptr, &task, rect, mask);
    }
};

// A bright disc on dark ground, off the middle.
cv::Mat disc(cv::Size size, int background = 30) {
    cv::Mat picture(size, CV_8UC3, cv::Scalar::all(background));
    // At 1600 by 1200 the disc has its centre at (400, 800) and a radius of 200, which is (100,
    // 200) and 50 at working size. Being off the middle, it lands elsewhere after each turn, so a
    // wrong rotation cannot go unnoticed.
    cv::circle(picture, {size.width / 4, size.height * 2 / 3}, size.height / 6, {215, 225, 230}, -1);
    return picture;
}

TEST(SubjectMask, liesOnTheSubjectHoweverThePhoneAndTheFaceAreTurned) {
    const cv::Mat picture = disc({1600, 1200});
    const scene::Image nv21 = scene::fromBgr(picture, PIXFMT_NV21), nv12 = scene::fromBgr(picture, PIXFMT_NV12);
    // This header shares the memory of the NV12 picture, while the clone is a real copy. Comparing
    // them at the end shows whether a run wrote into its input.
    const cv::Mat chroma(600, 800, CV_8UC2, nv12.desc.plane[1], size_t(nv12.desc.pitch[1])), before = chroma.clone();
    cv::Mat truth = cv::Mat::zeros(300, 400, CV_8UC1);
    cv::circle(truth, {100, 200}, 50, 255, -1);
    Search search;
    for (const int orientation : {0, 90, 180, 270})
        for (const uint32_t code : {1u, 2u, 3u, 4u}) {
            SCOPED_TRACE(testing::Message() << "orientation " << orientation << ", face code " << code);
            search.engine->capture.faceValues[0] = code;
            // The wanted mask turns with the orientation only; the face code may change how the
            // network sees the picture, but not where the mask lies.
            const cv::Mat wanted = dispRotateView(nullptr, truth, orientation);
            cv::Mat mask, other;
            const cv::Rect all({0, 0}, wanted.size());
            ASSERT_EQ(search.run(nv21, orientation, all, &mask), 0u);
            ASSERT_EQ(search.run(nv12, orientation, all, &other), 0u);
            EXPECT_LE(cv::norm(mask, other, cv::NORM_INF), 1);
            // Within two pixels of the disc's edge.
            const cv::Mat reach = cv::getStructuringElement(cv::MORPH_ELLIPSE, {5, 5});
            cv::Mat inner, outer;
            cv::erode(wanted, inner, reach);
            cv::dilate(wanted, outer, reach);
            // The pixels between the eroded and the dilated disc are not judged; inside them the
            // mask must reach 128, and outside it must stay below.
            EXPECT_EQ(cv::countNonZero(inner & (mask < 128)), 0);
            EXPECT_EQ(cv::countNonZero(~outer & (mask >= 128)), 0);
        }
    EXPECT_EQ(cv::norm(chroma, before, cv::NORM_INF), 0);
}

TEST(SubjectMask, seesThePictureAsItCameWithoutAFaceCode) {
    const scene::Image image = scene::fromBgr(disc({1600, 1200}), PIXFMT_NV21);
    for (const int orientation : {0, 90, 180, 270}) {
        Search search;
        search.engine->capture.faceValues[0] = 0;
        cv::Mat mask;
        const cv::Rect all = orientation % 180 ? cv::Rect(0, 0, 300, 400) : cv::Rect(0, 0, 400, 300);
        ASSERT_EQ(search.run(image, orientation, all, &mask), 0u);
        EXPECT_EQ(search.task.uprightAngle, 0) << orientation;
        // The mask comes in working orientation, so it is turned back before the disc's centre is
        // read at row 200, column 100. An orientation of 0 needs the modulo, as 360 is not among
        // the angles used.
        EXPECT_GT(dispRotateView(nullptr, mask, (360 - orientation) % 360).at<uint8_t>(200, 100), 240) << orientation;
    }
}

TEST(SubjectMask, looksAtTheDetectedSubjectsOnly) {
    cv::Mat picture = disc({1600, 1200});
    cv::circle(picture, {1400, 300}, 100, {255, 255, 255}, -1);  // another bright thing
    const scene::Image image = scene::fromBgr(picture, PIXFMT_NV21);
    Search search;
    search.engine->capture.detectorCount = 1;
    search.engine->capture.detectorRects[0] = {50, 150, 150, 250};
    // The box fits the disc exactly, from 50 to 150 and from 150 to 250, and the result is ten
    // pixels wider on each side. The other bright thing, around (350, 75) at working size, stays
    // outside.
    const cv::Rect rect = dispSubjectRect(search.engine->capture.detectorRects, 1, {400, 300}, {400, 300});
    EXPECT_EQ(rect, cv::Rect(40, 140, 120, 120));
    cv::Mat mask;
    ASSERT_EQ(search.run(image, 0, rect, &mask), 0u);
    EXPECT_GT(mask.at<uint8_t>(200, 100), 240);
    // Once the rectangle is cleared, whatever remains was found outside it.
    mask(rect).setTo(0);
    EXPECT_EQ(cv::countNonZero(mask), 0);

    // A box without any extent: the whole picture counts.
    search.engine->capture.detectorRects[0] = {100, 100, 100, 100};
    // The empty rectangle is passed directly, and the second bright thing now has to appear in the
    // mask.
    ASSERT_EQ(search.run(image, 0, {}, &mask), 0u);
    EXPECT_GT(mask.at<uint8_t>(75, 350), 240);
}

TEST(SubjectMask, isLeftAloneWhenTheNetworkFails) {
    const scene::Image image = scene::fromBgr(disc({1600, 1200}), PIXFMT_NV21);
    for (const NetLoader loader : {refuseToLoad, loadNoNet}) {
        Search search(loader);
        cv::Mat mask;
        EXPECT_NE(search.run(image, 0, {0, 0, 400, 300}, &mask), 0u);
        // All 120000 pixels must still hold the 9 that run put there.
        EXPECT_EQ(cv::countNonZero(mask == 9), 400 * 300);
    }
}

TEST(SubjectMask, isDrawnToThePicturesEdges) {
    const cv::Mat picture = disc({600, 400}, 90);
    cv::Mat mask = cv::Mat::zeros(picture.size(), CV_8UC1);
    // As a network leaves it: soft, and with a faint spot elsewhere.
    cv::circle(mask, {150, 266}, 66, 255, -1);
    cv::circle(mask, {450, 100}, 30, 40, -1);
    cv::GaussianBlur(mask, mask, {}, 4);
    // The disc is centred on column 150 with a radius of 66, so its edge is at 216. The blur makes
    // columns 215 and 217 nearly alike; after refinement they must be more than 120 levels apart.
    EXPECT_NEAR(mask.at<uint8_t>(266, 215), mask.at<uint8_t>(266, 217), 60);  // on both sides of the disc's edge
    ASSERT_EQ(dispRefineMask(nullptr, picture, &mask), 0u);
    EXPECT_GT(mask.at<uint8_t>(266, 215), 220);
    EXPECT_LT(mask.at<uint8_t>(266, 217), 100);
    EXPECT_LT(mask.at<uint8_t>(100, 450), 25);
    EXPECT_EQ(mask.at<uint8_t>(266, 150), 255);
    EXPECT_EQ(mask.at<uint8_t>(20, 20), 0);
}

}  // namespace
