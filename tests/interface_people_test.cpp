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

// size: of the person, who sits at the lower edge.
Sitting amongFurniture(float size = 0.75f) {
    Sitting s = {wall(640, 480, {170, 190, 210}), {}};
    s.scene.shapes.insert(s.scene.shapes.end(),
                          {thing(430, -10, 70, 130, {100, 120, 100}), thing(310, 40, 230, 200, {220, 160, 230}),
                           thing(540, 70, 200, 220, {180, 210, 80}), thing(520, 250, 230, 170, {200, 40, 130})});
    s.face = addPerson(s.scene, size, 420 - 320 * size, 480 - 480 * size, {190, 60, 70});
    return s;
}

// Seen from afar, the shoulders and the thing behind them look like one.
Sitting smallInFrontOfABox() {
    Sitting s = {wall(640, 480, {170, 110, 130}), {}};
    s.scene.shapes.push_back(thing(120, 300, 120, 100, {110, 130, 110}));
    s.face = addPerson(s.scene, 0.5f, 20, 240, {130, 150, 80});
    return s;
}

// What is wrong beside people and on them, as wide as it were if it lay along their outline, in pixels.
struct Faults {
    double beside, within;
};

Faults faultsOf(const cv::Mat& wrong, const cv::Mat& people) {
    cv::Mat inner;
    cv::erode(people, inner, {});
    const double outline = cv::countNonZero(people & ~inner);
    return {cv::countNonZero(wrong & ~people) / outline, cv::countNonZero(wrong & people) / outline};
}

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
    Image take(const ImageDesc& main, const ImageDesc& aux, FaceRect face, int32_t faceCode, int32_t orientation = 0) {
        DisparityParam param = {orientation, 60, &face, &faceCode, 1};
        const RenderParam render = {(face.left + face.right) / 2, (face.top + face.bottom) / 2, 80};
        DepthImage depth = {};
        Image result(PIXFMT_NV21, main.width, main.height);
        EXPECT_EQ(QVX_BKIM_CalcDisparityData(handle, &main, &aux, &param), 0u);
        EXPECT_EQ(QVX_BKIM_GetGDepthData(handle, &depth), 0u);
        EXPECT_EQ(QVX_BKIM_GProcess(handle, &depth, &main, &render, &result.desc), 0u);
        return result;
    }

    StillContext* handle = nullptr;
};

}  // namespace

TEST(People, StandOnBlackWithoutABrightRimOrAMissingPart) {
    const struct {
        const char* name;
        Sitting sitting;
        int32_t faceCode;
    } cases[] = {
        {"upright", beforeAWall(), 1},     {"to turn right", beforeAWall(), 2},      {"to turn left", beforeAWall(), 3},
        {"upside down", beforeAWall(), 4}, {"among furniture", amongFurniture(), 1}, {"small", smallInFrontOfABox(), 1},
    };
    Camera camera(QVX_EFFECT_PORTRAIT);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const scene::Capture drawn = scene::render(c.sitting.scene);
        const cv::Mat picture = turned(drawn.main, c.faceCode), people = turned(peopleOf(drawn), c.faceCode);
        const cv::Rect box = cv::boundingRect(people);
        const Image photo = scene::fromBgr(picture, PIXFMT_NV21);
        const Image lit = camera.take(photo.desc, photo.desc, {box.x, box.y, box.br().x, box.br().y}, c.faceCode);
        cv::Mat wanted(picture.size(), CV_8UC3, cv::Scalar()), difference, right;
        picture.copyTo(wanted, people);
        cv::absdiff(scene::toBgr(lit.desc), wanted, difference);
        cv::inRange(difference, cv::Scalar::all(0), cv::Scalar::all(50), right);
        const Faults faults = faultsOf(~right, people);
        EXPECT_LT(faults.beside, 0.25);
        EXPECT_LT(faults.within, 2);
    }
}

TEST(People, AreSharpAmongSoftFurniture) {
    const struct {
        const char* name;
        Sitting sitting;
        int32_t orientation, faceCode;
    } cases[] = {
        {"upright", amongFurniture(), 0, 1},
        {"the phone is turned", amongFurniture(0.6f), 90, 2},
        {"a thirtieth of the picture", amongFurniture(0.4f), 0, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const scene::Capture drawn = scene::render(c.sitting.scene);
        const Image main = scene::fromBgr(turned(drawn.main, c.faceCode), PIXFMT_NV21),
                    aux = scene::fromBgr(turned(drawn.aux, c.faceCode), PIXFMT_NV21);
        const cv::Mat people = turned(peopleOf(drawn), c.faceCode);
        FaceRect face = c.sitting.face;
        if (c.faceCode == 2) face = {face.top, 640 - face.right, face.bottom, 640 - face.left};
        Camera camera(QVX_EFFECT_REFOCUS);
        camera.take(main.desc, aux.desc, face, c.faceCode, c.orientation);
        ImageDesc matte = {};
        ASSERT_EQ(QVX_BKIM_GetAlphaMatte(camera.handle, &matte), 0u);
        const cv::Mat soft = cv::Mat(matte.height, matte.width, CV_8U, matte.plane[0], size_t(matte.pitch[0])) > 40;
        const Faults faults = faultsOf(soft ^ ~people, people);
        EXPECT_LT(faults.beside, 1);
        EXPECT_LT(faults.within, 1);
    }
}
