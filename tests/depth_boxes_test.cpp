// Rectangles that come with a capture: import at working size, and quarter turns there and back.
#include "depth/boxes.h"
#include "depth/pipeline.h"

#include <gtest/gtest.h>

namespace {

// Checks that rectangles delivered with a capture are scaled to the working size, limited in
// number, and turned by multiples of 90 degrees together with their orientation codes. Known
// positions pin the direction of each turn, and a round trip through import and back must restore
// every rectangle and code. Empty, negative and incomplete lists must leave no boxes behind.
bool operator==(const FaceRect& a, const FaceRect& b) {
    return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
}

TEST(Boxes, TurnWithThePicture) {
    // A face of a 756 x 1008 working picture, and where it lies in the capture.
    struct Case {
        int angle;
        FaceRect rect;
        uint32_t code;
    };
    // At 90 degrees the new x is the old y and the new y is 756 - x, so 10 and 110 become 746 and
    // 646, which swap roles to keep top below bottom in value. At 270 the new x is 1008 - y. An
    // angle of 45 changes nothing.
    for (const Case& c :
         {Case{0, {10, 20, 110, 220}, 1}, Case{90, {20, 646, 220, 746}, 2}, Case{180, {646, 788, 746, 988}, 4},
          Case{270, {788, 10, 988, 110}, 3}, Case{45, {10, 20, 110, 220}, 1}}) {
        FaceRect face = {10, 20, 110, 220};
        uint32_t code = 1;
        dispRotateFacesBack(&face, &code, 1, {756, 1008}, c.angle);
        EXPECT_TRUE(face == c.rect) << c.angle << ": " << face.left << ' ' << face.top;
        EXPECT_EQ(code, c.code) << c.angle;
    }
}

TEST(Boxes, ComeBackFromEveryTurn) {
    RefocusEngine engine;
    engine.workWidth = 1008, engine.workHeight = 756;
    ImageDesc main = {};
    main.width = 1008, main.height = 756;
    // The second rectangle reaches beyond the 1008 x 756 picture, and turning must not clip it.
    FaceRect faces[] = {{30, 5, 101, 203}, {900, 700, 1100, 777}, {3, 3, 4, 4}, {500, 10, 503, 60}, {1, 2, 3, 4}};
    // The 9 lies outside the codes 1 to 4 used for the turns and must survive the round trip too.
    uint32_t codes[] = {1, 2, 3, 4, 9};
    DisparityRequest request = {};
    request.faces = {faces, codes, 5};
    for (int angle : {0, 90, 180, 270}) {
        BoxList list, extra;
        dispImportBoxes(&engine, main, request, &list, &extra, angle, 1.0f);
        const bool quarter = angle % 180 != 0;
        // After a quarter turn the working picture is upright, so the size passed in has its sides
        // swapped.
        dispRotateFacesBack(list.boxes, list.values, list.count, quarter ? cv::Size(756, 1008) : cv::Size(1008, 756),
                            angle);
        for (int i = 0; i < 5; ++i) {
            EXPECT_TRUE(engine.capture.faceRects[i] == faces[i]) << angle << ' ' << i;
            EXPECT_EQ(engine.capture.faceValues[i], codes[i]) << angle << ' ' << i;
        }
    }
}

TEST(Boxes, AreScaledAndLimited) {
    RefocusEngine engine;
    ImageDesc main = {};
    main.width = 400, main.height = 300;
    // Twenty boxes exceed each of the three limits of 16, 10 and 5.
    std::vector<FaceRect> many(20, FaceRect{100, 40, 201, 120});
    many[1] = {-50, -8, 500, 400};
    std::vector<uint32_t> values(20, 1);
    BoxList faces, extra, detected;
    DisparityRequest request = {};
    request.faces = request.extra = request.detected = {many.data(), values.data(), 20};
    dispImportBoxes(&engine, main, request, &faces, &extra, 0, 0.75f);
    dispRotateDetectorBoxes(&engine, &detected, 0);
    EXPECT_EQ(faces.count, 16);
    EXPECT_EQ(extra.count, 10);
    EXPECT_EQ(detected.count, 5);
    // Scaling by 0.75 rounds 150.75 up to 151.
    EXPECT_TRUE(faces.boxes[0] == (FaceRect{75, 30, 151, 90}));
    // The expected numbers fit adding one half and cutting towards zero: -37.5 gives -37, and -6
    // gives -5.5 and then -5.
    EXPECT_TRUE(faces.boxes[1] == (FaceRect{-37, -5, 375, 300}));  // faces may stick out
    // Detector boxes, unlike faces, are clipped to the scaled picture of 300 x 225.
    EXPECT_TRUE(detected.boxes[1] == (FaceRect{0, 0, 300, 225}));

    // The engine has already imported boxes, so an empty or negative count must also reset what it
    // holds.
    for (int count : {0, -1}) {
        request.faces.count = request.detected.count = count;
        dispImportBoxes(&engine, main, request, &faces, &extra, 0, 1.0f);
        EXPECT_EQ(engine.capture.faceCount, 0);
        EXPECT_EQ(engine.capture.detectorCount, 0);
    }
    request.faces.count = 3;
    // A list without values counts as empty, even though its rectangles are present.
    request.faces.values = nullptr;
    dispImportBoxes(&engine, main, request, &faces, &extra, 0, 1.0f);
    EXPECT_EQ(engine.capture.faceCount, 0);
}

}  // namespace
