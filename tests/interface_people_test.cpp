// Where people end in finished pictures, against drawings of which every pixel is known.
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>
#include <vector>

#include "drawn_person.h"
#include "quorvex_velantra.h"

namespace {

using scene::Image;

struct Sitting {
    scene::Scene scene;
    FaceRect face;
};

scene::Shape thing(float x, float y, float width, float height, cv::Scalar colour) {
    return {scene::Shape::Rectangle, x, y, width, height, 5, colour, 30};
}

Sitting beforeAWall() {
    Sitting s = {wall(640, 480), {}};
    s.face = addPerson(s.scene);
    return s;
}

Sitting amongFurniture() {
    Sitting s = {wall(640, 480, {170, 190, 210}), {}};
    s.scene.shapes.insert(s.scene.shapes.end(),
                          {thing(430, -10, 70, 130, {100, 120, 100}), thing(310, 40, 230, 200, {220, 160, 230}),
                           thing(540, 70, 200, 220, {180, 210, 80}), thing(520, 250, 230, 170, {200, 40, 130})});
    s.face = addPerson(s.scene, 0.6f, 228, 192, {190, 60, 70});
    return s;
}

// Seen from afar, the shoulders and the thing behind them look like one.
Sitting smallInFrontOfABox() {
    Sitting s = {wall(640, 480, {170, 110, 130}), {}};
    s.scene.shapes.push_back(thing(120, 300, 120, 100, {110, 130, 110}));
    s.face = addPerson(s.scene, 0.5f, 20, 240, {60, 70, 60});
    return s;
}

// Clothes without much texture have no depth of their own.
Sitting twoInPlainClothes() {
    Sitting s = amongFurniture();
    addPerson(s.scene, 0.75f, -80, 120, {60, 70, 60});
    for (scene::Shape& shape : s.scene.shapes)
        if (shape.kind == scene::Shape::Ellipse) shape.texture /= 3;
    return s;
}

// Pixels that are wrong beside people and on them, for each pixel of their outline: the width of a rim, if it is one.
struct Faults {
    double beside, within;
};

Faults faultsOf(const cv::Mat& wrong, const cv::Mat& people) {
    cv::Mat inner;
    cv::erode(people, inner, {});
    const double outline = cv::countNonZero(people & ~inner);
    return {cv::countNonZero(wrong & ~people) / outline, cv::countNonZero(wrong & people) / outline};
}

// A sitting as a phone takes it that is held so that faces get this code.
struct Photograph {
    explicit Photograph(const Sitting& sitting, int32_t faceCode = 1) : faceCode(faceCode) {
        const scene::Capture drawn = scene::render(sitting.scene);
        picture = turned(drawn.main, faceCode);
        people = turned(peopleOf(drawn), faceCode);
        main = scene::fromBgr(picture, PIXFMT_NV21);
        aux = scene::fromBgr(turned(drawn.aux, faceCode), PIXFMT_NV21);
        face = turned(sitting.face, drawn.main.size(), faceCode);
    }
    cv::Mat picture, people;
    Image main, aux;
    FaceRect face;
    int32_t faceCode;
};

struct Camera {
    explicit Camera(uint32_t effect) {
        std::vector<uint8_t> bytes = scene::levelCalibration(640, 480);
        CaliData data = {bytes.data(), uint32_t(bytes.size())};
        EXPECT_EQ(QVX_BKIM_Init(&handle, QVX_FULL), 0u);
        EXPECT_EQ(QVX_BKIM_SetCaliData(handle, &data), 0u);
        EXPECT_EQ(QVX_BKIM_SetRefocusEffectMode(handle, effect), 0u);
    }
    ~Camera() { QVX_BKIM_Uninit(&handle); }

    // Takes a photograph and renders it, sharp at the face.
    Image take(Photograph& photo, int32_t orientation = 0) {
        const ImageDesc& main = photo.main.desc;
        FaceRect& face = photo.face;
        DisparityParam param = {orientation, 60, &face, &photo.faceCode, 1};
        const RenderParam render = {(face.left + face.right) / 2, (face.top + face.bottom) / 2, 80};
        DepthImage depth = {};
        Image result(PIXFMT_NV21, main.width, main.height);
        EXPECT_EQ(QVX_BKIM_CalcDisparityData(handle, &main, &photo.aux.desc, &param), 0u);
        EXPECT_EQ(QVX_BKIM_GetGDepthData(handle, &depth), 0u);
        EXPECT_EQ(QVX_BKIM_GProcess(handle, &depth, &main, &render, &result.desc), 0u);
        return result;
    }

    StillContext* handle = nullptr;
};

}  // namespace

TEST(People, StandOnBlackWithoutABrightRimOrAMissingPart) {
    struct {
        const char* name;
        Photograph photo;
    } cases[] = {
        {"upright", Photograph(beforeAWall())},         {"to turn right", Photograph(beforeAWall(), 2)},
        {"to turn left", Photograph(beforeAWall(), 3)}, {"upside down", Photograph(beforeAWall(), 4)},
        {"small", Photograph(smallInFrontOfABox())},
    };
    Camera camera(QVX_EFFECT_PORTRAIT);
    for (auto& c : cases) {
        SCOPED_TRACE(c.name);
        const cv::Mat &picture = c.photo.picture, &people = c.photo.people;
        cv::Mat wanted(picture.size(), CV_8UC3, cv::Scalar()), difference, right;
        picture.copyTo(wanted, people);
        cv::absdiff(scene::toBgr(camera.take(c.photo).desc), wanted, difference);
        cv::inRange(difference, cv::Scalar::all(0), cv::Scalar::all(25), right);
        const Faults faults = faultsOf(~right, people);
        // The mask ends 2 pixels inside people, on purpose: a bright rim is worse.
        EXPECT_LT(faults.beside, 0.2);
        EXPECT_LT(faults.within, 2.6);
    }
}

TEST(People, AreSharpAmongSoftFurniture) {
    struct {
        const char* name;
        Photograph photo;
        int32_t orientation;
    } cases[] = {
        {"the phone is turned", Photograph(amongFurniture(), 2), 90},
        {"two in plain clothes", Photograph(twoInPlainClothes()), 0},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.name);
        Camera camera(QVX_EFFECT_REFOCUS);
        camera.take(c.photo, c.orientation);
        ImageDesc matte = {};
        ASSERT_EQ(QVX_BKIM_GetAlphaMatte(camera.handle, &matte), 0u);
        const cv::Mat soft = cv::Mat(matte.height, matte.width, CV_8U, matte.plane[0], size_t(matte.pitch[0])) > 40;
        const Faults faults = faultsOf(soft ^ ~c.photo.people, c.photo.people);
        // With other weights a network may take some of the furniture for a person, but not all of it.
        EXPECT_LT(faults.beside, 2.5);
        EXPECT_LT(faults.within, 1.5);
    }
}
