// Repairs of a depth map by what the picture shows, on a made capture of a person before a wall.
#include "depth/optional/box_cleanup.h"
#include "depth/optional/step_names.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "depth/refinement.h"
#include "depth/skin.h"

namespace {

// Paints a person, an ellipse for the head and one for the body, before a flat wall, spoils parts
// of the planes and checks how the cleanup steps mend them. Portrait holds the planes that the
// steps change in place, and in subject the true outline to measure against. Tests of whole
// repairs call dispPostFaces first and refine after it, since the refinement spreads what the
// cleanup left, and then ask shareAt how much of the person has the right depth. The others look
// at pixels directly after a step.
constexpr int kRows = 300, kCols = 400, kRange = 64;  // 4 steps of the map are one pixel of disparity
constexpr int kPhoneRange = 32;  // where somebody whose face has this size may be as near as 60, as with phones

// Smaller values are nearer: a person at 60 stands before a wall at 200. The value 0 means that no
// match was found.
struct Portrait {
    TaskPool pool{parallelEngineCreate(nullptr, 4)};
    CleanupImages images;
    cv::Mat subject;  // 255: the person
    FaceRect face;
    uint32_t code = 1;
    // The lists point at the members face and code. A test can therefore assign a new face and the
    // next call sees it, but a Portrait must stay where it was built.
    BoxList faces = {&face, &code, 1}, detected = {};

    Portrait(int near, int far, int x = 200) {
        subject = cv::Mat::zeros(kRows, kCols, CV_8UC1);
        cv::ellipse(subject, {x, 90}, {36, 46}, 0, 0, 360, 255, -1);
        cv::ellipse(subject, {x, 300}, {90, 175}, 0, 0, 360, 255, -1);
        face = {x - 30, 55, x + 30, 130};
        images.pool = pool.get();
        images.mask = subject.clone();
        images.luma = cv::Mat(kRows, kCols, CV_8UC1, cv::Scalar(70));
        images.luma.setTo(160, subject);
        // Chroma has half the rows and columns and two values per pixel; 128 in both is a neutral
        // gray, so by default no pixel has a colour to go by.
        images.chroma = cv::Mat(kRows / 2, kCols / 2, CV_8UC2, cv::Scalar::all(128));
        images.texture = cv::Mat(kRows, kCols, CV_8UC1, cv::Scalar(25));
        images.rawDisparity = cv::Mat::zeros(kRows, kCols, CV_8UC1);
        images.disparity = cv::Mat(kRows, kCols, CV_8UC1, cv::Scalar(far));
        images.disparity.setTo(near, subject);
        images.confidence = cv::Mat(kRows, kCols, CV_32SC1, cv::Scalar(16384));
    }
    // Weak texture: the matcher took a part of the body for wall and found nothing at all in another.
    void damage(int far) {
        // For a person at x = 200 both rectangles lie wholly inside the body, which at row 190
        // spans about columns 130 to 270.
        const cv::Rect wrong(170, 190, 70, 60), empty(150, 255, 60, 40);
        images.disparity(wrong).setTo(far);
        images.texture(wrong).setTo(8);
        images.disparity(empty).setTo(0);
        // A pixel without a match also gets no confidence, or the refinement would take the 0 for
        // a very near depth.
        images.confidence(empty).setTo(0);
    }
    // Turns the planes by half a circle. Chroma is left out, which is right only while it is one
    // even gray; a test that paints skin would have to turn it too.
    void turnUpsideDown() {
        for (cv::Mat* m : {&images.mask, &images.luma, &images.texture, &images.rawDisparity, &images.disparity,
                           &images.confidence, &subject})
            cv::flip(*m, *m, -1);
        // Left and right change places, as do top and bottom, so that the box keeps its edges in
        // order: {170, 55, 230, 130} becomes {170, 170, 230, 245}.
        face = {kCols - face.right, kRows - face.bottom, kCols - face.left, kRows - face.top};
        code = 4;
    }
    // Solves for a smooth map that follows the edges of the guide pictures and keeps close to the
    // disparity where confidence is high. It overwrites the disparity, so checks of what the
    // cleanup alone did must come before it.
    void refine() {
        dispZeroToOne(&images.confidence);
        BilateralSolverTask task;
        task.pool = pool.get();
        task.guideY = &images.luma, task.guideUV = &images.chroma, task.subjectMask = &images.mask;
        bilatSolverTask(&task);
        // A failed ASSERT leaves just this helper: the failure is recorded, but the calling test
        // goes on with the map as it is.
        ASSERT_EQ(dispRefine(pool.get(), task.solver.get(), images.confidence, &images.disparity), 0u);
    }
    // Share of the person's pixels, away from the outline, within three steps of a depth.
    double shareAt(int depth) const {
        // OpenCV evaluates abs of a difference as one absdiff. Done in two 8-bit steps, 20 - 60
        // would be cut to 0 and count as a hit for depth 60.
        cv::Mat inside, hit = cv::abs(images.disparity - depth) <= 3;
        // Six rounds of the default 3 x 3 element take six pixels off the outline, where the
        // refinement may blend both depths. Nothing is taken off along the picture's border.
        cv::erode(subject, inside, {}, {-1, -1}, 6);
        return double(cv::countNonZero(hit & inside)) / cv::countNonZero(inside);
    }
};

TEST(FaceCleanup, BringsTheWholeSubjectToItsFacesDepth) {
    for (int near : {60, 198})  // far before the wall, and so close to it that the picture has hardly any depth
        for (bool upsideDown : {false, true}) {
            Portrait p(near, 200);
            p.damage(200);
            // The damage is done before the turn, so its rectangles still hit the body and turn
            // along with it.
            if (upsideDown) p.turnUpsideDown();
            ASSERT_EQ(dispPostFaces(p.images, p.faces, p.detected, kRange), 0u);
            p.refine();
            // From 198 the person comes out near 193, five steps nearer than the matcher had it.
            // That is more than the three steps shareAt allows, so the test tells the two apart.
            const int expected = near == 60 ? 60 : 193;  // with hardly any depth the subject is also set off
            EXPECT_GT(p.shareAt(expected), 0.98) << near << ' ' << upsideDown;
            // Column 20 of row 150 is wall in either position, and pulling the subject forward
            // must not drag it along.
            EXPECT_NEAR(p.images.disparity.at<uint8_t>(150, 20), 200, 3);
        }
}

TEST(FaceCleanup, TakesAnyBox) {
    // With its centre at column 5 the face box runs from -25 to 35, so its left edge is negative.
    Portrait cut(60, 200, 5);  // the face sticks out of the picture
    cut.damage(200);
    cut.images.disparity.colRange(0, 15).setTo(0);  // which the second camera doesn't see
    ASSERT_EQ(dispPostFaces(cut.images, cut.faces, cut.detected, kPhoneRange), 0u);
    cut.refine();
    EXPECT_GT(cut.shareAt(60), 0.95);

    // In turn: outside beyond the upper left, outside to the right, without area, with its edges
    // reversed, and reaching far past the picture on all sides. The portrait itself is undamaged,
    // so the call just has to succeed and leave the person at 60.
    for (const FaceRect& box : {FaceRect{-400, -300, -340, -240}, FaceRect{900, 20, 990, 90}, FaceRect{50, 50, 50, 50},
                                FaceRect{90, 90, 40, 40}, FaceRect{-1000000, -1000000, 1000000, 1000000}}) {
        Portrait p(60, 200);
        p.face = box;
        ASSERT_EQ(dispPostFaces(p.images, p.faces, p.detected, kRange), 0u);
        p.refine();
        EXPECT_GT(p.shareAt(60), 0.98) << box.left;
    }
}

TEST(FaceCleanup, LearnsNothingFromAFaceWithoutDepth) {
    Portrait p(198, 200);  // so shallow that a subject would also be set off
    // Covers the whole face box, columns 170 to 230 and rows 55 to 130, so that not one pixel in
    // it has a depth to offer.
    const cv::Rect head(165, 50, 70, 85);
    p.images.texture(head).setTo(8);
    p.images.disparity(head).setTo(0);
    p.images.confidence(head).setTo(0);
    ASSERT_EQ(dispPostFaces(p.images, p.faces, p.detected, kRange), 0u);
    p.refine();
    // Had the subject been set off, it would be near 193 as in the first test, which is too far
    // from 198 to count.
    EXPECT_GT(p.shareAt(198), 0.95);
}

TEST(FaceCleanup, KeepsSomebodyWhoMovedInOnePiece) {
    struct Case {
        int rows;  // that moved
        int faces, depth;
    };
    // With a friend who kept still she gets his depth, else that of her clothes, else some pixels before the wall.
    for (const Case& c : {Case{250, 2, 60}, {250, 1, 60}, {kRows, 1, 180}}) {
        Portrait p(60, 200);
        // One row in eight keeps values, and there blocks of eight columns repeat 30, 210, 210. So
        // seven eighths of the moved part are empty, and two thirds of the rest say that it is
        // behind the wall.
        for (int y = 0; y < c.rows; ++y)  // a few matches by chance, most of them far
            for (int x = 0; x < kCols; ++x)
                if (p.subject.at<uint8_t>(y, x))
                    p.images.disparity.at<uint8_t>(y, x) = y % 8 ? 0 : x / 8 % 3 ? 210 : 30;
        // The order matters: first the whole person gets half the confidence, then the pixels
        // without a match lose it altogether.
        p.images.confidence.setTo(8192, p.subject);
        p.images.confidence.setTo(0, p.images.disparity == 0);
        const cv::Rect rail(0, 190, kCols, 12);  // before her
        p.images.luma(rail).setTo(250);
        p.images.disparity(rail).setTo(20);
        p.images.confidence(rail).setTo(16384);
        // The rail has a depth of its own, 20, so it must not count when the person's share is
        // measured.
        p.subject(rail).setTo(0);
        // The second box lies on rows 250 to 299, which still hold 60 in the case that uses it.
        // With a count of 1 the call gets the same arrays but is told of the first box alone.
        FaceRect two[] = {p.face, {170, 250, 230, 300}};
        uint32_t codes[] = {1, 1};
        ASSERT_EQ(dispPostFaces(p.images, {two, codes, c.faces}, {}, kPhoneRange), 0u);
        p.refine();
        EXPECT_GT(p.shareAt(c.depth), 0.98) << c.rows << ' ' << c.faces;
    }
}

TEST(FaceCleanup, KeepsAFlowerThatHidesAPartOfTheFaceBehindIt) {
    Portrait p(180, 200);
    // The flower covers columns 205 to 230 of a face box that runs from 170 to 230. The strip left
    // of it has no depth, as happens beside a near thing that hides the background from one
    // camera.
    const cv::Rect flower(205, 60, 190, 230), unseen(190, 60, 15, 230);  // by the second camera
    p.images.mask(flower).setTo(255);
    p.images.disparity(flower).setTo(40);
    // Here confidence 0 goes with a valid disparity, so a cleanup that took it for a missing match
    // would overwrite the flower right of column 250.
    p.images.confidence(flower & cv::Rect(250, 0, kCols, kRows)).setTo(0);  // perfect matches
    p.images.disparity(unseen).setTo(0);
    ASSERT_EQ(dispPostFaces(p.images, p.faces, p.detected, kRange), 0u);
    EXPECT_EQ(cv::countNonZero(p.images.disparity(flower) != 40), 0);
    // Column 150 of row 200 is on the body, left of both the strip and the flower.
    EXPECT_GT(p.images.disparity.at<uint8_t>(200, 150), 120);  // the person stays behind it
}

TEST(FaceCleanup, KeepsWhatLiesInFrontOfTheFace) {
    struct Case {
        int depth;
        bool keeps;
    };
    for (const Case& c : {Case{20, true}, {45, false}, {0, false}}) {  // a flower, an outstretched arm, unknown
        Portrait p(60, 200);
        // Columns 20 to 79 don't touch the body, which begins right of column 100 on these rows.
        // The gap of six columns is where the mask misses the thing.
        const cv::Rect thing(20, 100, 60, 150), gap(45, 100, 6, 150);
        p.images.disparity(thing).setTo(c.depth);
        p.images.mask(thing).setTo(255);  // taken for the subject, but for a gap
        p.images.mask(gap).setTo(0);
        ASSERT_EQ(dispPostFaces(p.images, p.faces, p.detected, kRange), 0u);
        // A thing that is kept must hold its depth throughout, gap included. Otherwise just the
        // gap is looked at, and none of its 900 pixels may keep the old value.
        const cv::Rect& part = c.keeps ? thing : gap;
        EXPECT_EQ(cv::countNonZero(p.images.disparity(part) == c.depth), c.keeps ? part.area() : 0) << c.depth;
    }
}

TEST(FaceCleanup, IsNotMisledByAPhoneBeforeTheFace) {
    Portrait p(60, 200);
    p.images.texture.setTo(8);
    for (int x = 0; x < kCols; ++x) p.images.disparity.col(x).setTo(58 + x % 4, p.subject.col(x));  // never quite even
    // The phone takes 24 of the face's 60 columns over its full height, so two fifths of the face
    // box say 20 and the rest about 60.
    p.images.disparity(cv::Rect(p.face.left, p.face.top, 24, 75)).setTo(20);
    ASSERT_EQ(dispPostFaces(p.images, p.faces, p.detected, kRange), 0u);
    p.refine();
    EXPECT_GT(p.shareAt(60), 0.75);
}

TEST(FaceCleanup, PullsNothingThatIsApartFromTheFaces) {
    Portrait p(60, 200);
    // The bush starts at column 320 and the body ends near 290, so the mask holds two separate
    // pieces, of which one has no face.
    const cv::Rect bush(320, 40, 60, 200);
    p.images.mask(bush).setTo(255);  // taken for somebody, too
    p.images.texture(bush).setTo(8);
    ASSERT_EQ(dispPostFaces(p.images, p.faces, p.detected, kRange), 0u);
    EXPECT_EQ(cv::countNonZero(p.images.disparity(bush) == 200), bush.area());
}

TEST(FaceCleanup, LeavesWhomTheMaskMissesBesideTheSubject) {
    Portrait p(190, 200);  // two and a half pixels before the wall
    p.images.mask.colRange(kCols / 2, kCols).setTo(0);
    ASSERT_EQ(dispPostFaces(p.images, p.faces, p.detected, kRange), 0u);
    p.refine();
    // The mask lost the person's right half, but subject is a separate copy and still covers both
    // halves. A cleanup that moved just the masked half would fail here.
    EXPECT_GT(p.shareAt(190), 0.98);
}

TEST(FaceCleanup, ChangesNothingWhenFacesDisagree) {
    Portrait p(60, 200);
    // The damage gives a working call something to repair; on a whole portrait "unchanged" would
    // prove nothing.
    p.damage(200);
    p.images.disparity(cv::Rect(300, 60, 80, 130)).setTo(0);  // there somebody moves
    const cv::Mat disparity = p.images.disparity.clone(), confidence = p.images.confidence.clone();
    auto unchanged = [&] {
        return cv::norm(disparity, p.images.disparity, cv::NORM_INF) == 0 &&
               cv::norm(confidence, p.images.confidence, cv::NORM_INF) == 0;
    };
    FaceRect two[] = {p.face, {10, 10, 60, 60}};  // the second one is on the wall
    uint32_t codes[] = {1, 1};
    EXPECT_EQ(dispPostFaces(p.images, {two, codes, 2}, {}, kRange), 0u);
    EXPECT_TRUE(unchanged());
    EXPECT_EQ(dispPostFaces(p.images, p.faces, {two, codes, 2}, kRange), 0u);  // more subjects than faces
    EXPECT_TRUE(unchanged());
    // Both boxes lie where the disparity was blanked, so they have no depth of their own to
    // compare. What sets them apart is their size: 30 and 80 columns wide, against 60 of the first
    // face.
    for (const FaceRect& moved : {FaceRect{320, 70, 350, 110}, {300, 60, 380, 190}}) {  // far behind, far before
        two[1] = moved;
        EXPECT_EQ(dispPostFaces(p.images, {two, codes, 2}, {}, kRange), 0u);
        EXPECT_TRUE(unchanged());
    }
    // The same box twice can't disagree. That the map changes now shows that the calls before were
    // held back by the second box, not by the count of two.
    two[1] = p.face;
    EXPECT_EQ(dispPostFaces(p.images, {two, codes, 2}, {}, kRange), 0u);
    EXPECT_FALSE(unchanged());
}

TEST(FaceRegion, IsRepairedOnlyWhenItIsClean) {
    const FaceRect outer = {100, 100, 200, 200};  // 10000 pixels
    struct Case {
        int doubtful;            // pixels
        std::vector<int> areas;  // of things that nobody owns, pixels each
        bool repaired;
    };
    // The cases sit on both sides of each limit. Doubtful pixels pass at 999 and fail at 1000, a
    // tenth of the region. One thing of 801 fails where three of 800 pass, and four of 151 fail
    // where five of 150 pass.
    for (const Case& c :
         {Case{999, {}, true}, Case{1000, {}, false}, Case{0, {801}, false}, Case{0, {800, 800, 800}, true},
          Case{0, {151, 151, 151, 151}, false}, Case{0, {150, 150, 150, 150, 150}, true}}) {
        Portrait p(60, 200);
        p.images.mask.setTo(0);
        p.images.disparity.setTo(200);
        // Ten of the region's hundred columns have another depth, so the repaired hole has to take
        // the 200 around it and not a blend with 150.
        p.images.disparity.colRange(0, 110).setTo(150);
        p.images.disparity(cv::Rect(150, 150, 4, 4)).setTo(0);
        cv::Mat classes = cv::Mat::zeros(kRows, kCols, CV_8UC1);
        for (int i = 0; i < c.doubtful; ++i) classes.at<uint8_t>(100 + i / 100, 100 + i % 100) = kClassDoubtful;
        int column = 102;
        for (int area : c.areas) {
            for (int i = 0; i < area; ++i) classes.at<uint8_t>(110 + i / 10, column + i % 10) = kClassSolid;
            // Things are ten columns wide, so a step of 12 leaves two empty columns between them;
            // touching ones would merge into a single larger thing. None reaches the hole at row
            // and column 150.
            column += 12;
        }
        ASSERT_EQ(dispPostFaceHelper(p.images, classes, outer), 0u);
        EXPECT_EQ(p.images.disparity.at<uint8_t>(151, 151), c.repaired ? 200 : 0)
            << c.doubtful << ' ' << c.areas.size();
    }
}

TEST(FaceRegion, GrowsWithTheFaceAndEndsAtThePicture) {
    auto text = [](const FaceRect& r) {
        return std::to_string(r.left) + ' ' + std::to_string(r.top) + ' ' + std::to_string(r.right) + ' ' +
               std::to_string(r.bottom);
    };
    FaceRect inner, outer;
    // The face is 40 wide and 50 high, and the shares of that go left, right, top, bottom: 100 -
    // 20 = 80, 140 + 40 = 180, 100 - 100 = 0, and 150 + 150 = 300, which is cut to the last row,
    // 299. The outer box adds 31 on each side: 49 and 211.
    dispFaceRegion({100, 100, 140, 150}, 1, &inner, 31, &outer, kRows, kCols, {0.5f, 1, 2, 3});
    EXPECT_EQ(text(inner), "80 0 180 299");
    EXPECT_EQ(text(outer), "49 0 211 299");
    // For code 4 opposite sides swap their shares: left 100 - 40 = 60, right 140 + 20 = 160,
    // bottom 150 + 100 = 250, while the top, 100 - 150, is cut to 0.
    dispFaceRegion({100, 100, 140, 150}, 4, &inner, 0, &outer, kRows, kCols, {0.5f, 1, 2, 3});
    EXPECT_EQ(text(inner), "60 0 160 250");
}

TEST(Skin, IsToldByItsChroma) {
    EXPECT_EQ(skinLikelihood(160, 96), 255);
    EXPECT_EQ(skinLikelihood(176, 64), 255);
    EXPECT_EQ(skinLikelihood(128, 128), 12);
    EXPECT_EQ(skinLikelihood(40, 220), 0);
}

TEST(BoxCleanup, GivesSkinAndSurroundingsTheirDepth) {
    Portrait p(60, 200);
    const cv::Rect skin(176, 56, 60, 70);
    // The same rectangle as skin, halved for the smaller chroma plane.
    p.images.chroma(cv::Rect(88, 28, 30, 35)).setTo(cv::Scalar(160, 96));
    p.images.disparity(skin).setTo(0);
    p.images.disparity(cv::Rect(160, 50, 10, 80)).setTo(0);
    FaceRect box = {155, 45, 245, 135};
    uint32_t value = 0;
    EXPECT_EQ(dispPostBoxes(p.images, p.faces, {&box, &value, 1}), 0u);
    EXPECT_EQ(p.images.disparity.at<uint8_t>(90, 200), 0) << "the box shows the face that was dealt with";
    EXPECT_EQ(dispPostBoxes(p.images, {}, {&box, &value, 1}), 0u);
    EXPECT_EQ(p.images.disparity.at<uint8_t>(90, 200), 60);   // skin
    EXPECT_EQ(p.images.disparity.at<uint8_t>(90, 165), 200);  // not skin

    cv::Mat mask(kRows, kCols, CV_8UC1, cv::Scalar(100));
    mask(cv::Rect(190, 80, 4, 4)).setTo(16);
    dispBoostMaskNearBoxes(p.images.chroma, &mask, {}, {&box, &value, 1});
    // With full skin likelihood, 255, a mask value of 100 becomes (410 * 100) >> 8 = 160.
    EXPECT_EQ(mask.at<uint8_t>(100, 200), ((255 - 100 + 255) * 100) >> 8);
    // This pixel is in the box and on skin as well, but a mask value this low isn't raised.
    EXPECT_EQ(mask.at<uint8_t>(81, 191), 16);
    EXPECT_EQ(mask.at<uint8_t>(10, 10), 100);
}

TEST(GlareCleanup, TakesTheDepthAroundIt) {
    Portrait p(60, 200);
    const cv::Rect lamp(20, 20, 40, 40);
    p.images.luma(lamp).setTo(255);
    // Taken before the damage, so the repair has to restore the wall exactly, including the patch
    // that wrongly says 60.
    const cv::Mat before = p.images.disparity.clone();
    p.images.disparity(lamp).setTo(0);
    p.images.disparity(cv::Rect(30, 30, 10, 10)).setTo(60);
    EXPECT_EQ(dispPostOptional(p.images, 255), 0u);
    EXPECT_EQ(p.images.disparity.at<uint8_t>(22, 22), 0) << "nothing is brighter than 255";
    EXPECT_EQ(dispPostOptional(p.images, 250), 0u);
    EXPECT_EQ(cv::norm(before, p.images.disparity, cv::NORM_INF), 0);
    // A filled depth is borrowed from the surroundings, so it counts a sixteenth of the 16384 it
    // had.
    EXPECT_EQ(p.images.confidence.at<int32_t>(22, 22), 1024);
}

TEST(CornerCleanup, FadesTheEndsOfAWidePicture) {
    RefocusEngine engine;
    cv::Mat confidence(756, 1008, CV_32SC1, cv::Scalar(16384));
    dispPostFinish(engine, &confidence);
    EXPECT_EQ(confidence.at<int32_t>(0, 0), 16384) << "only with a small face in the picture";
    engine.capture.faceCount = 1;
    engine.capture.faceRects[0] = {400, 300, 500, 400};
    dispPostFinish(engine, &confidence);
    EXPECT_EQ(confidence.at<int32_t>(0, 0), 1);
    // This point is 404 columns and 318 rows from the centre, about 514 in all, a little more than
    // the 504 to the left edge.
    EXPECT_LT(confidence.at<int32_t>(60, 100), 16384);
    EXPECT_EQ(confidence.at<int32_t>(378, 0), 16384);  // inside the circle
    // The centred square of the picture's height begins at column (1008 - 756) / 2 = 126. Its
    // corner is about 535 from the centre, so it is the square and not the circle that spares it.
    EXPECT_EQ(confidence.at<int32_t>(0, 126), 16384);  // inside the square
}

}  // namespace
