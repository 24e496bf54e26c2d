// Whole renders, from a photograph and a disparity map to the result.
#include "render/render.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <functional>

#include "still/disparity_blob.h"
#include "still/refocus_engine.h"
#include "support/scene.h"

namespace {

using Blob = std::vector<uint8_t>;

Blob blobOf(const cv::Mat& map, const std::vector<uint32_t>& faces = {}) {
    const cv::Mat rows = map.isContinuous() ? map : map.clone();
    DisparityBlobView view;
    view.width = view.pitch = map.cols;
    view.height = map.rows;
    view.faceCount = uint32_t(faces.size() / 5);
    view.faces = reinterpret_cast<const uint8_t*>(faces.data());
    view.rows = rows.data;
    Blob blob(disparityBlobSize(view));
    writeDisparityBlob(view, blob.data());
    return blob;
}

std::unique_ptr<RefocusEngine> makeEngine(uint32_t effect = QVX_EFFECT_REFOCUS, int32_t mode = QVX_RENDER_ONLY) {
    std::unique_ptr<RefocusEngine> engine;
    bkimEngineCreate(&engine, mode);
    bkimEngineSetEffectMode(engine.get(), effect);
    return engine;
}

uint32_t render(RefocusEngine* engine, const Blob& blob, const ImageDesc& src, RenderParam param, ImageDesc* dst) {
    return bokehRender(engine, blob.data(), int32_t(blob.size()), &src, &param, dst);
}

// A depth map of one code with another one inside a rectangle, both in its own pixels.
cv::Mat twoDepths(cv::Size size, int wall, int thing, cv::Rect where) {
    cv::Mat map(size, CV_8U, cv::Scalar(wall));
    map(where) = thing;
    return map;
}

cv::Mat luma(const ImageDesc& i) { return cv::Mat(i.height, i.width, CV_8U, i.plane[0], size_t(i.pitch[0])); }
cv::Mat chroma(const ImageDesc& i) {
    return cv::Mat(i.height / 2, i.width / 2, CV_8UC2, i.plane[1], size_t(i.pitch[1]));
}

bool equal(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF) == 0; }

void expectWithin(const cv::Mat& m, int low, int high) {
    double least, most;
    cv::minMaxLoc(m.reshape(1), &least, &most);
    EXPECT_GE(least, low);
    EXPECT_LE(most, high);
}

// Single-pixel checks of 0 and 200, and of 100 and 156 in the chroma: any blur at all makes them grey.
scene::Image checkers(int width, int height) {
    scene::Image image(PIXFMT_NV21, width, height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) luma(image.desc).at<uint8_t>(y, x) = (x + y) % 2 ? 200 : 0;
    for (int y = 0; y < height / 2; ++y)
        for (int x = 0; x < width / 2; ++x)
            chroma(image.desc).at<cv::Vec2b>(y, x) = (x + y) % 2 ? cv::Vec2b(100, 156) : cv::Vec2b(156, 100);
    return image;
}

// Well away from the border between the depths, in luma; chroma has half the numbers.
const cv::Rect kLeft(0, 0, 300, 600), kRight(500, 0, 300, 600), kLeftPairs(0, 0, 150, 300),
    kRightPairs(250, 0, 150, 300);

TEST(Render, KeepsTheFocusedHalfAndBlursTheOther) {
    const auto engine = makeEngine();
    const Blob blob = blobOf(twoDepths({252, 189}, 200, 60, {0, 0, 126, 189}));
    const scene::Image src = checkers(800, 600);
    scene::Image dst(PIXFMT_NV21, 800, 600), matte(PIXFMT_GRAY, 800, 600);
    ASSERT_EQ(render(engine.get(), blob, src.desc, {100, 300, 64}, &dst.desc), 0u);
    EXPECT_TRUE(equal(luma(dst.desc)(kLeft), luma(src.desc)(kLeft)));
    EXPECT_TRUE(equal(chroma(dst.desc)(kLeftPairs), chroma(src.desc)(kLeftPairs)));
    expectWithin(luma(dst.desc)(kRight), 99, 100);
    expectWithin(chroma(dst.desc)(kRightPairs), 127, 128);

    ASSERT_EQ(bokehAlphaMatte(engine->renderer.get(), &matte.desc), 0u);
    expectWithin(luma(matte.desc)(kLeft), 0, 2);
    expectWithin(luma(matte.desc)(kRight), 100, 130);
}

TEST(Render, CutsTheSubjectOut) {
    const auto engine = makeEngine(QVX_EFFECT_PORTRAIT);
    const cv::Mat map = twoDepths({252, 189}, 200, 60, {0, 0, 126, 189});
    const scene::Image src = checkers(800, 600);
    scene::Image dst(PIXFMT_NV21, 800, 600), matte(PIXFMT_GRAY, 800, 600);
    ASSERT_EQ(render(engine.get(), blobOf(map), src.desc, {100, 300, 64}, &dst.desc), 0u);
    EXPECT_TRUE(equal(luma(dst.desc)(kLeft), luma(src.desc)(kLeft) * (199 / 200.0)));
    expectWithin(luma(dst.desc)(kRight), 0, 0);
    expectWithin(chroma(dst.desc)(kRightPairs), 128, 128);
    ASSERT_EQ(bokehAlphaMatte(engine->renderer.get(), &matte.desc), 0u);
    expectWithin(luma(matte.desc)(kLeft), 255, 255);
    expectWithin(luma(matte.desc)(kRight), 0, 0);

    // A subject has some depth: of a slope, the third around the focus stays.
    bkimEngineReset(engine.get());
    cv::Mat slope(189, 252, CV_8U);
    for (int x = 0; x < slope.cols; ++x) slope.col(x) = x;
    ASSERT_EQ(render(engine.get(), blobOf(slope), src.desc, {400, 300, 64}, &dst.desc), 0u);
    EXPECT_NEAR(double(cv::countNonZero(luma(dst.desc))) / cv::countNonZero(luma(src.desc)), 0.33, 0.1);

    // A photograph smaller than the map has a mask too.
    bkimEngineReset(engine.get());
    const scene::Image small = checkers(200, 150);
    scene::Image out(PIXFMT_NV21, 200, 150);
    ASSERT_EQ(render(engine.get(), blobOf(map), small.desc, {20, 75, 64}, &out.desc), 0u);
    EXPECT_TRUE(equal(luma(out.desc).colRange(0, 75), luma(small.desc).colRange(0, 75) * (199 / 200.0)));
    expectWithin(luma(out.desc).colRange(125, 200), 0, 0);
}

// So small that the middle 90 % of the map has a single depth.
TEST(Render, FindsSmallThingsBeforeAPlainWall) {
    const struct { int wall, thing; } cases[] = {{100, 50}, {100, 150}};  // nearer, farther
    for (const auto& c : cases) {
        const scene::Image src = checkers(800, 600);
        scene::Image dst(PIXFMT_NV21, 800, 600);
        const Blob blob = blobOf(twoDepths({252, 189}, c.wall, c.thing, {100, 75, 46, 46}));  // 4.4 % of the map
        ASSERT_EQ(render(makeEngine().get(), blob, src.desc, {390, 311, 64}, &dst.desc), 0u);
        const cv::Rect thing(375, 296, 30, 30);
        EXPECT_TRUE(equal(luma(dst.desc)(thing), luma(src.desc)(thing))) << c.thing;
        expectWithin(luma(dst.desc)(cv::Rect(10, 10, 200, 580)), 90, 110);
    }
}

// Ground in front of a far wall whose depth lies between two codes of the map. The focus is on either.
TEST(Render, KeepsAnEvenWallSharpAsAWhole) {
    cv::Mat map = twoDepths({252, 189}, 130, 122, {0, 126, 252, 63});
    map(cv::Rect(126, 0, 126, 126)) = 131;
    const scene::Image src = checkers(800, 600);
    for (int focusX : {100, 700}) {
        scene::Image dst(PIXFMT_NV21, 800, 600);
        ASSERT_EQ(render(makeEngine().get(), blobOf(map), src.desc, {focusX, 100, 64}, &dst.desc), 0u);
        const cv::Rect wall(0, 0, 800, 370);
        EXPECT_TRUE(equal(luma(dst.desc)(wall), luma(src.desc)(wall))) << focusX;
        expectWithin(luma(dst.desc).rowRange(460, 600), 90, 110);
    }
}

TEST(Render, PartsABrightSubjectFromADarkWall) {
    // White before a black wall.
    const cv::Rect subject(300, 200, 200, 200);
    cv::Mat picture(600, 800, CV_8UC3, cv::Scalar::all(20));
    picture(subject).setTo(cv::Scalar::all(230));
    const scene::Image src = scene::fromBgr(picture, PIXFMT_NV21);
    scene::Image dst(PIXFMT_NV21, 800, 600);
    const Blob blob = blobOf(twoDepths({400, 300}, 200, 60, {150, 100, 100, 100}));
    ASSERT_EQ(render(makeEngine().get(), blob, src.desc, {400, 300, 64}, &dst.desc), 0u);
    const cv::Mat row = luma(dst.desc).row(300);
    expectWithin(row.colRange(0, 300 - 8), 19, 24);
    expectWithin(row.colRange(300 + 8, 400), 229, 230);

    // A coarse map whose subject is 8 pixels too small: the picture shows where it ends.
    const Blob coarse = blobOf(twoDepths({200, 150}, 200, 60, {77, 52, 46, 46}));
    ASSERT_EQ(render(makeEngine().get(), coarse, src.desc, {400, 300, 64}, &dst.desc), 0u);
    expectWithin(row.colRange(300 + 8, 400), 229, 230);
}

struct Refusal {
    const char* name;
    std::function<void(RefocusEngine*, Blob*, ImageDesc* src, RenderParam*)> change;
    uint32_t status;
};

// Whatever goes wrong after the argument checks, the caller gets his photograph.
TEST(Render, FallsBackToTheUnchangedPhotograph) {
    auto word = [](Blob* b, int i, uint32_t value) { std::memcpy(b->data() + 4 * i, &value, 4); };
    const Refusal cases[] = {
        {"no effect wanted", [](auto, auto, auto, RenderParam* p) { p->intensity = 0; }, 0},
        {"flat map", [](auto, Blob* b, auto, auto) { std::fill(b->begin() + 16, b->end(), uint8_t(90)); }, 0},
        {"four codes apart",
         [](auto, Blob* b, auto, auto) {
             for (size_t i = 16; i < b->size(); ++i) (*b)[i] = (*b)[i] < 100 ? 90 : 94;
         },
         0},
        {"empty map", [&](auto, Blob* b, auto, auto) { b->assign(16, 0); }, 0},
        {"a byte too many", [](auto, Blob* b, auto, auto) { b->push_back(0); }, QVX_NOT_READY},
        {"a byte too few", [](auto, Blob* b, auto, auto) { b->pop_back(); }, QVX_NOT_READY},
        {"no header", [](auto, Blob* b, auto, auto) { b->resize(3); }, QVX_NOT_READY},
        {"sizes that wrap",
         [&](auto, Blob* b, auto, auto) {
             b->resize(16);
             word(b, 1, 65536);
             word(b, 2, 65536);
         },
         QVX_NOT_READY},
        {"rows shorter than the map", [&](auto, Blob* b, auto, auto) { word(b, 0, 65); }, QVX_NOT_READY},
    };
    for (const Refusal& c : cases) {
        const auto engine = makeEngine();
        Blob blob = blobOf(twoDepths({64, 48}, 200, 60, {0, 0, 32, 48}));
        const scene::Image src = checkers(128, 96);
        scene::Image dst(PIXFMT_NV21, 128, 96);
        ImageDesc source = src.desc;
        RenderParam param = {10, 10, 64};
        c.change(engine.get(), &blob, &source, &param);
        EXPECT_EQ(render(engine.get(), blob, source, param, &dst.desc), c.status) << c.name;
        EXPECT_TRUE(equal(luma(dst.desc), luma(src.desc)) && equal(chroma(dst.desc), chroma(src.desc))) << c.name;
    }
}

TEST(Render, RefusesWhatItCantWriteTo) {
    const auto engine = makeEngine();
    const Blob blob = blobOf(twoDepths({64, 48}, 200, 60, {0, 0, 32, 48}));
    const scene::Image src = checkers(128, 96);
    scene::Image larger(PIXFMT_NV21, 130, 96, 0, 7);
    RenderParam param = {10, 10, 64};
    EXPECT_EQ(render(engine.get(), blob, src.desc, param, &larger.desc), QVX_BAD_ARGUMENT);
    expectWithin(luma(larger.desc), 7, 7);
    EXPECT_EQ(bokehRender(engine.get(), blob.data(), 1, nullptr, &param, &larger.desc), QVX_BAD_ARGUMENT);
    EXPECT_EQ(bokehRender(engine.get(), nullptr, 0, &src.desc, &param, &larger.desc), QVX_BAD_ARGUMENT);

    // Formats that nothing is rendered to, with and without an effect.
    for (const int intensity : {64, 0}) {
        scene::Image planar(PIXFMT_NV21, 128, 96, 0, 7);
        planar.desc.format = PIXFMT_I420;
        planar.desc.plane[2] = planar.desc.plane[1] + 64;
        planar.desc.pitch[2] = planar.desc.pitch[1];
        EXPECT_EQ(render(engine.get(), blob, src.desc, {10, 10, intensity}, &planar.desc), QVX_UNSUPPORTED);
        expectWithin(luma(planar.desc), 7, 7);
    }

    scene::Image dst(PIXFMT_NV21, 128, 96, 0, 7);
    const auto full = makeEngine(QVX_EFFECT_REFOCUS, QVX_FULL);
    EXPECT_EQ(render(full.get(), blob, src.desc, param, &dst.desc), QVX_NOT_READY);
    expectWithin(luma(dst.desc), 7, 7);
}

TEST(Render, KeepsTheFirstMapAndSixteenFaces) {
    const auto engine = makeEngine();
    const cv::Mat map = twoDepths({64, 48}, 200, 60, {0, 0, 32, 48});
    std::vector<uint32_t> faces(17 * 5);
    for (size_t i = 0; i < faces.size(); ++i) faces[i] = uint32_t(i);
    const scene::Image src = checkers(128, 96);
    scene::Image first(PIXFMT_NV21, 128, 96), second(PIXFMT_NV21, 128, 96);
    ASSERT_EQ(render(engine.get(), blobOf(map, faces), src.desc, {10, 10, 64}, &first.desc), 0u);
    EXPECT_EQ(engine->capture.faceCount, 16);
    EXPECT_EQ(engine->capture.faceRects[15].bottom, 79);
    // Until the engine is reset, another blob isn't even read.
    ASSERT_EQ(render(engine.get(), Blob(3), src.desc, {10, 10, 64}, &second.desc), 0u);
    EXPECT_TRUE(equal(luma(first.desc), luma(second.desc)));
    bkimEngineReset(engine.get());
    EXPECT_EQ(render(engine.get(), Blob(3), src.desc, {10, 10, 64}, &second.desc), QVX_NOT_READY);
}

TEST(Render, KeepsColoursThroughEveryPairOfFormats) {
    cv::Mat picture(96, 128, CV_8UC3, cv::Scalar(60, 80, 100));
    picture(cv::Rect(16, 24, 48, 48)).setTo(cv::Scalar(40, 30, 200));
    const Blob blob = blobOf(twoDepths({64, 48}, 200, 60, {8, 12, 24, 24}));
    const uint32_t formats[] = {PIXFMT_NV21, PIXFMT_NV12, PIXFMT_BGR24, PIXFMT_RGB24};
    for (const uint32_t effect : {QVX_EFFECT_REFOCUS, QVX_EFFECT_PORTRAIT})
        for (const int intensity : {64, 0})
            for (const uint32_t from : formats)
                for (const uint32_t to : formats) {
                    const scene::Image src = scene::fromBgr(picture, from);
                    scene::Image dst(to, 128, 96);
                    ASSERT_EQ(render(makeEngine(effect).get(), blob, src.desc, {40, 48, intensity}, &dst.desc), 0u);
                    const cv::Vec3b red = scene::toBgr(dst.desc).at<cv::Vec3b>(48, 40);
                    EXPECT_LE(cv::norm(red, cv::Vec3b(40, 30, 200), cv::NORM_INF), 6)
                        << std::hex << from << " to " << to << ", effect " << effect << ", intensity " << intensity;
                }
}

TEST(Render, StaysInsideOddAndSmallPictures) {
    cv::Mat map(48, 64, CV_8U);
    for (int y = 0; y < map.rows; ++y)
        for (int x = 0; x < map.cols; ++x) map.at<uint8_t>(y, x) = uint8_t(60 + 2 * x + (x / 8 + y / 8) % 2 * 60);
    for (const cv::Size size :
         {cv::Size(641, 479), cv::Size(130, 98), cv::Size(65, 33), cv::Size(16, 16), cv::Size(5, 3), cv::Size(2, 2)})
        for (const uint32_t format : {PIXFMT_NV21, PIXFMT_BGR24})
            for (const uint32_t effect : {QVX_EFFECT_REFOCUS, QVX_EFFECT_PORTRAIT}) {
                cv::Mat picture(size, CV_8UC3);
                cv::randu(picture, 0, 256);
                const scene::Image src = scene::fromBgr(picture, format, 5);
                scene::Image dst(format, size.width, size.height, 3);
                // The focus lies outside, too.
                EXPECT_EQ(render(makeEngine(effect).get(), blobOf(map), src.desc, {3 * size.width, -size.height, 100},
                                 &dst.desc),
                          0u);
                EXPECT_TRUE(dst.guardsIntact() && src.guardsIntact()) << size;
                if (format != PIXFMT_NV21 || size.width % 2 == 0) continue;
                const uint8_t* end = dst.desc.plane[1] + size.width;
                EXPECT_EQ(end[-1], end[-3]) << "half a pair ends the row, " << size;
            }
}

}  // namespace
