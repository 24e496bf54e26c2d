// Portrait mode through the exported calls: a capture with faces gets a mask of its people, and renders light them.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <vector>

#include "drawn_person.h"
#include "quorvex_velantra.h"

namespace {

using scene::Image;

constexpr int kWidth = 640, kHeight = 480;
constexpr RenderParam kRender = {kWidth / 2, kHeight / 2, 80};

// Somebody before a wall. The aux view is the same picture moved.
struct Photographs {
    // semiPlanarU and colours show the same view as main in other formats. The tests use them for
    // captures and renders whose formats don't fit together.
    Image main, aux, semiPlanarU, colours;
};
const Photographs& photographs() {
    // Drawn at the first call and then shared by the tests of this program, so nobody may write
    // into these images. A test that needs another size changes a copy of the descriptor.
    static const Photographs made = [] {
        scene::Scene s = wall(kWidth, kHeight);
        addPerson(s);
        const scene::Capture c = scene::render(s);
        return Photographs{scene::fromBgr(c.main, PIXFMT_NV21), scene::fromBgr(c.aux, PIXFMT_NV21),
                           scene::fromBgr(c.main, PIXFMT_NV12), scene::fromBgr(c.main, PIXFMT_BGR24)};
    }();
    return made;
}

// Each test gets a camera of its own, calibrated and in portrait mode. A test first calls
// capture(), then render(), which fetches the depth image itself.
class Portrait : public testing::Test {
protected:
    Portrait() {
        // These bytes are gone when the constructor ends, so captures work only if the handle
        // doesn't need them any longer after QVX_BKIM_SetCaliData.
        std::vector<uint8_t> bytes = scene::levelCalibration(kWidth, kHeight);
        CaliData data = {bytes.data(), static_cast<uint32_t>(bytes.size())};
        // EXPECT and not ASSERT: a constructor can't return from a failed ASSERT.
        EXPECT_EQ(QVX_BKIM_Init(&camera, QVX_FULL), 0u);
        EXPECT_EQ(QVX_BKIM_SetCaliData(camera, &data), 0u);
        EXPECT_EQ(QVX_BKIM_SetRefocusEffectMode(camera, QVX_EFFECT_PORTRAIT), 0u);
    }
    ~Portrait() override { QVX_BKIM_Uninit(&camera); }

    uint32_t capture(int faceCount = 1, const ImageDesc& main = photographs().main.desc, int orientation = 1) {
        // All 16 entries are the same rectangle, whose middle is (320, 190), the point where tests
        // look for the person. faceCount is handed on as it is, even when it is larger than the
        // array.
        std::vector<FaceRect> faces(16, FaceRect{265, 115, 375, 265});
        std::vector<int32_t> values(16, orientation);
        DisparityParam param;
        QVX_BKIM_GetDefaultParam(&param);
        param.faces = faces.data();
        param.faceValues = values.data();
        param.faceCount = faceCount;
        return QVX_BKIM_CalcDisparityData(camera, &main, &photographs().aux.desc, &param);
    }
    // Whether the capture has a mask and no map.
    bool hasMask() {
        // The 7 makes sure that a 0 was really written: a call that succeeds but leaves size alone
        // doesn't pass for a mask. A failed call also answers false here, so false alone doesn't
        // prove that there is a map.
        uint32_t size = 7;
        return QVX_BKIM_GetDisparityDataSize(camera, &size) == 0 && size == 0;
    }
    uint32_t render(const ImageDesc& source, const ImageDesc* result) {
        // The depth image is fetched anew for each render, so it belongs to the latest capture. A
        // test that wants to render with an older one has to call QVX_BKIM_GProcess directly.
        DepthImage depth = {};
        EXPECT_EQ(QVX_BKIM_GetGDepthData(camera, &depth), 0u);
        return QVX_BKIM_GProcess(camera, &depth, &source, &kRender, const_cast<ImageDesc*>(result));
    }

    StillContext* camera = nullptr;
};

int lumaAt(const ImageDesc& image, int x, int y) { return image.plane[0][y * image.pitch[0] + x]; }

// Compares the area of a only, row by row, so pitches may differ and padding doesn't count. b may
// be larger than a, never smaller.
bool sameLuma(const ImageDesc& a, const ImageDesc& b) {
    for (int y = 0; y < a.height; ++y)
        if (std::memcmp(a.plane[0] + y * a.pitch[0], b.plane[0] + y * b.pitch[0], size_t(a.width))) return false;
    return true;
}

}  // namespace

TEST_F(Portrait, LightsThePersonAlone) {
    const ImageDesc& photo = photographs().main.desc;
    // The second round shows that a handle which already gave out a mask and a matte can take
    // another capture.
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(capture(), 0u);
        ASSERT_TRUE(hasMask());
        // The first result has 5 bytes of padding after each row, and its guards show writes
        // beyond the rows. The second is larger than the source, 650 x 482: the picture has to
        // appear in its upper left corner.
        Image lit(PIXFMT_NV21, kWidth, kHeight, 5), larger(PIXFMT_NV21, kWidth + 10, kHeight + 2);
        ASSERT_EQ(render(photo, &lit.desc), 0u);
        EXPECT_TRUE(lit.guardsIntact());
        ImageDesc matte = {};
        ASSERT_EQ(QVX_BKIM_GetAlphaMatte(camera, &matte), 0u);
        ASSERT_EQ(matte.width, kWidth);
        EXPECT_EQ(lumaAt(matte, 320, 190), 255);
        EXPECT_EQ(lumaAt(matte, 40, 40), 0);
        // The person keeps their brightness up to rounding, while everything behind turns black.
        EXPECT_NEAR(lumaAt(lit.desc, 320, 190), lumaAt(photo, 320, 190), 1);
        EXPECT_EQ(lumaAt(lit.desc, 40, 40), 0);
        ASSERT_EQ(render(photo, &larger.desc), 0u);
        EXPECT_TRUE(sameLuma(lit.desc, larger.desc));
    }
}

// Apps that store depth data render with QVX_BKIM_Process, also where a portrait had none to store.
TEST_F(Portrait, LightsASmallerCopyWithAMatteOfItsSize) {
    // Only a wall, without a person. What stays lit can therefore come only from the mask of the
    // capture, scaled to half: (320, 190) there is (160, 95) here.
    const scene::Scene half = wall(kWidth / 2, kHeight / 2);
    const Image photo = scene::fromBgr(scene::render(half).main, PIXFMT_NV21);
    Image lit(PIXFMT_NV21, kWidth / 2, kHeight / 2), matte(PIXFMT_GRAY, kWidth / 2, kHeight / 2);
    // Gives the call a pointer that isn't null, together with a size of 0.
    const uint8_t noData = 0;
    ASSERT_EQ(capture(), 0u);
    ASSERT_EQ(QVX_BKIM_Process(camera, &noData, 0, &photo.desc, &kRender, &lit.desc), 0u);
    EXPECT_NEAR(lumaAt(lit.desc, 160, 95), lumaAt(photo.desc, 160, 95), 1);
    EXPECT_EQ(lumaAt(lit.desc, 20, 20), 0);
    ASSERT_EQ(QVX_BKIM_GetAlphaMatte(camera, &matte.desc), 0u);
    EXPECT_EQ(lumaAt(matte.desc, 160, 95), 255);
    EXPECT_EQ(lumaAt(matte.desc, 20, 20), 0);
}

TEST_F(Portrait, LightsSmallPeopleWhomTheAppNames) {
    scene::Scene s = wall(1280, 960);
    FaceRect faces[] = {addPerson(s, 1.8f, -300, -40), addPerson(s, 0.5f, 860, 720)};
    const Image photo = scene::fromBgr(scene::render(s).main, PIXFMT_NV21);
    int32_t values[] = {1, 1};
    DisparityParam param = {0, 60, faces, values, 2};
    // The same picture serves as both views, so nothing is shifted between them and no depth could
    // be found. The people must come from the picture itself.
    ASSERT_EQ(QVX_BKIM_CalcDisparityData(camera, &photo.desc, &photo.desc, &param), 0u);
    ASSERT_TRUE(hasMask());
    DepthImage mask = {};
    ASSERT_EQ(QVX_BKIM_GetGDepthData(camera, &mask), 0u);
    // The faces are given in pixels of the photograph, so this also needs a mask of that size.
    // Above 127 means more person than background.
    for (const FaceRect& face : faces)
        EXPECT_GT(lumaAt(mask.image, (face.left + face.right) / 2, (face.top + face.bottom) / 2), 127);
}

TEST_F(Portrait, KeepsItsMaskWhenTheAppAlsoNamesPassersBy) {
    FaceRect faces[] = {{265, 115, 375, 265}, {40, 60, 60, 85}, {580, 60, 600, 85}};  // two that the network misses
    int32_t values[] = {1, 1, 1};
    DisparityParam param = {0, 60, faces, values, 3};
    ASSERT_EQ(QVX_BKIM_CalcDisparityData(camera, &photographs().main.desc, &photographs().aux.desc, &param), 0u);
    EXPECT_TRUE(hasMask());
}

TEST_F(Portrait, LightsPeopleUpToTheRimOfAnySize) {
    // Gives widths of 400, 399, 394 and 393 and heights of 480, 479, 474 and 473, so even and odd
    // sizes both occur.
    for (const int cut : {0, 1, 6, 7}) {
        SCOPED_TRACE(cut);
        // Copies the descriptor, not the pixels. With the pitch unchanged, a smaller width and
        // height cut the picture off at the right and at the bottom.
        ImageDesc photo = photographs().main.desc;
        photo.width = 400 - cut;  // through the shoulder
        photo.height -= cut;
        ASSERT_EQ(capture(1, photo), 0u);
        ASSERT_TRUE(hasMask());
        ImageDesc matte = {};
        ASSERT_EQ(QVX_BKIM_GetAlphaMatte(camera, &matte), 0u);
        // The bottom row and the right column at the shoulder belong to the person. The right
        // column at row 40 lies above the shoulder and must stay empty.
        EXPECT_GT(lumaAt(matte, 320, photo.height - 1), 127);
        EXPECT_GT(lumaAt(matte, photo.width - 1, 400), 127);
        EXPECT_EQ(lumaAt(matte, photo.width - 1, 40), 0);
        Image lit(PIXFMT_NV21, photo.width, photo.height);
        ASSERT_EQ(render(photo, &lit.desc), 0u);
        // The last chroma byte of the top row, where the background is. 128 is neutral; 0 together
        // with a luma of 0 would show as green.
        EXPECT_NEAR(lit.desc.plane[1][photo.width - 1], 128, 1);  // black, not green
    }
}

TEST_F(Portrait, OtherCapturesGetAMap) {
    Image result(PIXFMT_NV21, kWidth, kHeight);
    const struct {
        const char* name;
        std::function<uint32_t()> take;
    } cases[] = {
        {"no face", [&] { return capture(0); }},
        {"too many faces", [&] { return capture(11); }},
        {"more faces than are used", [&] { return capture(INT32_MAX); }},
        {"no such orientation", [&] { return capture(1, photographs().main.desc, 7); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Each case starts from a capture that has a mask, so one that is left over from before
        // would be noticed.
        ASSERT_EQ(capture(), 0u);
        ASSERT_TRUE(hasMask());
        ASSERT_EQ(c.take(), 0u);
        EXPECT_FALSE(hasMask());
        EXPECT_EQ(render(photographs().main.desc, &result.desc), 0u);
        Image same(PIXFMT_NV21, kWidth, kHeight);  // source and result in one
        const ImageDesc& photo = photographs().main.desc;
        for (int y = 0; y < kHeight; ++y)
            std::copy_n(photo.plane[0] + y * photo.pitch[0], kWidth, same.desc.plane[0] + y * same.desc.pitch[0]);
        // This render has to come first, because the next one overwrites its own source. Only luma
        // was copied into same, which does no harm: both renders read the same source, and only
        // luma is compared.
        EXPECT_EQ(render(same.desc, &result.desc), 0u);
        EXPECT_EQ(render(same.desc, &same.desc), 0u);
        EXPECT_TRUE(sameLuma(same.desc, result.desc));
    }
    // The two views differ in format: neither a mask nor a map.
    EXPECT_NE(capture(1, photographs().semiPlanarU.desc), 0u);
    EXPECT_FALSE(hasMask());
}

TEST_F(Portrait, OutlivesChangesOfTheMode) {
    const ImageDesc& photo = photographs().main.desc;
    Image lit(PIXFMT_NV21, kWidth, kHeight), result(PIXFMT_NV21, kWidth, kHeight);
    ASSERT_EQ(capture(), 0u);
    ASSERT_EQ(render(photo, &lit.desc), 0u);
    // The light is gone with the mode, the mask is not.
    ASSERT_EQ(QVX_BKIM_SetRefocusEffectMode(camera, QVX_EFFECT_REFOCUS), 0u);
    // In refocus mode a mask is no depth to blur by: the call answers 1 but still fills the result
    // with the unchanged photograph.
    EXPECT_EQ(render(photo, &result.desc), 1u);
    EXPECT_TRUE(sameLuma(result.desc, photo));
    ASSERT_EQ(QVX_BKIM_SetRefocusEffectMode(camera, QVX_EFFECT_PORTRAIT), 0u);
    EXPECT_EQ(render(photo, &result.desc), 0u);
    // Back in portrait mode the same light returns without another capture, so the mask outlived
    // both changes.
    EXPECT_TRUE(sameLuma(result.desc, lit.desc));
    ASSERT_EQ(QVX_BKIM_SetRefocusEffectMode(camera, QVX_EFFECT_REFOCUS), 0u);
    // A new capture follows the mode of the moment. Now it gives a map, and the render succeeds.
    ASSERT_EQ(capture(), 0u);
    EXPECT_FALSE(hasMask());
    EXPECT_EQ(render(photo, &result.desc), 0u);
}

// An app may still be storing the images of one photograph when it takes the next.
TEST_F(Portrait, ImagesHandedOutStayAsTheyAre) {
    ASSERT_EQ(capture(), 0u);
    DepthImage depth = {};
    ImageDesc matte = {};
    ASSERT_EQ(QVX_BKIM_GetGDepthData(camera, &depth), 0u);
    ASSERT_EQ(QVX_BKIM_GetAlphaMatte(camera, &matte), 0u);
    // The bytes are read in one run from the start of the plane, which fits only while the pitch
    // equals the width.
    const size_t bytes = size_t(kWidth) * kHeight;
    const std::vector<uint8_t> before(depth.image.plane[0], depth.image.plane[0] + bytes);
    ImageDesc narrower = photographs().main.desc;
    // The second capture is 576 wide instead of 640, so its images have another size than those
    // handed out.
    narrower.width -= 64;
    ASSERT_EQ(capture(1, narrower), 0u);
    ASSERT_TRUE(hasMask());
    EXPECT_EQ(std::memcmp(depth.image.plane[0], before.data(), bytes), 0);
    // before was copied from the depth image. This therefore also demands that matte and depth
    // image hold the same bytes.
    EXPECT_EQ(std::memcmp(matte.plane[0], before.data(), bytes), 0);
}

// The app goes on with the depth image that it still has.
TEST_F(Portrait, AfterAFailedCapturePicturesComeBackAsTheyAre) {
    const ImageDesc& photo = photographs().main.desc;
    Image result(PIXFMT_NV21, kWidth, kHeight);
    DepthImage depth = {};
    DisparityParam param;
    QVX_BKIM_GetDefaultParam(&param);
    ASSERT_EQ(capture(), 0u);
    ASSERT_EQ(QVX_BKIM_GetGDepthData(camera, &depth), 0u);
    // Both this call and the capture below answer 2, but they differ in effect: a missing image
    // leaves the old mask in place, while two views of different formats count as a failed
    // capture.
    EXPECT_EQ(QVX_BKIM_CalcDisparityData(camera, &photo, nullptr, &param), 2u);
    EXPECT_TRUE(hasMask());  // no capture at all
    EXPECT_EQ(capture(1, photographs().semiPlanarU.desc), 2u);
    // Uses the depth image of the first capture on purpose, which render() would have replaced.
    // The call succeeds, but the picture passes through without light.
    EXPECT_EQ(QVX_BKIM_GProcess(camera, &depth, &photo, &kRender, &result.desc), 0u);
    EXPECT_TRUE(sameLuma(result.desc, photo));
}

TEST_F(Portrait, NobodyAndNoDepthIsNoSuccess) {
    // Nothing was drawn into the main view, while the aux view still shows the wall and the
    // person.
    EXPECT_EQ(capture(1, Image(PIXFMT_NV21, kWidth, kHeight).desc), 5u);
    EXPECT_FALSE(hasMask());
}

TEST_F(Portrait, PicturesWithoutChromaHaveNoMask) {
    // Chroma has half the size each way. Every one of these sizes has a side of 1, half of which
    // is 0 in whole numbers.
    for (const cv::Size size : {cv::Size(1, 1), cv::Size(1, 9), cv::Size(15, 1)}) {
        EXPECT_NE(capture(1, Image(PIXFMT_NV21, size.width, size.height).desc), 0u) << size;
        EXPECT_FALSE(hasMask());
    }
}

TEST_F(Portrait, ARenderAfterResetStillHasItsMask) {
    ASSERT_EQ(capture(), 0u);
    EXPECT_EQ(QVX_BKIM_Reset(camera), 0u);
    EXPECT_TRUE(hasMask());
}

TEST_F(Portrait, RefusesPicturesThatItCantLight) {
    ASSERT_EQ(capture(), 0u);
    const Photographs& p = photographs();
    // small is 2 pixels narrower than the photograph, other has its chroma in the other order, and
    // line is a single pixel wide.
    Image small(PIXFMT_NV21, kWidth - 2, kHeight), other(PIXFMT_NV12, kWidth, kHeight),
        colours(PIXFMT_BGR24, kWidth, kHeight), line(PIXFMT_NV21, 1, kHeight);
    // A copy of the descriptor that lacks its chroma plane. The shared photograph stays as it is.
    ImageDesc half = p.main.desc;
    half.plane[1] = nullptr;
    EXPECT_EQ(render(p.main.desc, nullptr), 2u);
    EXPECT_EQ(render(half, &small.desc), 2u);
    EXPECT_EQ(render(line.desc, &line.desc), 2u);
    // A format that can't be lit answers 3, even though source and result agree. Wrong sizes,
    // missing planes and unequal formats answer 2.
    EXPECT_EQ(render(p.colours.desc, &colours.desc), 3u);
    EXPECT_EQ(render(p.main.desc, &small.desc), 2u);
    EXPECT_EQ(render(p.main.desc, &other.desc), 2u);
    // The capture was NV21, yet an NV12 source works with an NV12 result: the two images of a
    // render must match each other, not the capture.
    EXPECT_EQ(render(p.semiPlanarU.desc, &other.desc), 0u);
}
