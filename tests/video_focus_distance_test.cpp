// The focus distance of a textured wall, for cameras that stand in every way to each other.
#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/imgproc.hpp>

#include "core/small_matrix.h"
#include "platform/image_desc.h"
#include "video/census_match.h"
#include "video/optional/distance_modes.h"

namespace {

// Renders what a second camera sees of a flat, textured wall at a known depth and checks what the
// library measures from the two views. The tests get the second view from secondView and a context
// from contextFor, both out of the same Rig, hand the pair over with bkvdDistPrepareFrame and then
// ask for a result. The expected numbers follow from shift = focal length x translation / depth:
// 1000 x 48 / 1000 is 48 pixels, and the distance is a tenth of the depth, so 100. A context keeps
// state between frames, so the order of calls on a shared one matters.
constexpr int kWidth = 960, kHeight = 540, kFocal = 1000, kWallDepth = 1000;

const cv::Mat& wall() {
    // Built once and kept for the whole run, so descriptors that point into it stay valid. The
    // fixed seed gives the same wall each time.
    static const cv::Mat picture = [] {
        cv::RNG random(3);
        cv::Mat sum(kHeight, kWidth, CV_8U, cv::Scalar(0));
        for (int block : {64, 16, 4}) {
            cv::Mat grid((kHeight + block - 1) / block, (kWidth + block - 1) / block, CV_8U), large;
            // The upper bound is exclusive: three layers of at most 79 add up to 237 and never
            // saturate 8 bits.
            random.fill(grid, cv::RNG::UNIFORM, 0, 80);
            cv::resize(grid, large, {}, block, block, cv::INTER_NEAREST);
            // Grids are rounded up to whole blocks, 9 x 64 = 576 rows for 540, so the enlarged one
            // has to be cropped before it is added.
            sum += large(cv::Rect(0, 0, kWidth, kHeight));
        }
        return sum;
    }();
    return picture;
}

// From the main to the second camera: a point X is at R(rotation) * X + translation there.
struct Rig {
    cv::Vec3d translation, rotation;
};

// For points of the plane z = depth, R * X + t equals (R + t * (0, 0, 1 / depth)) * X, which makes
// the step from view to view a single homography between pixels. With a translation of 48 in x and
// no rotation, column u goes to u + 48 at depth 1000 and to u + 96 at depth 500.
cv::Mat secondView(const Rig& rig, double depth) {
    const cv::Matx33d k(kFocal, 0, kWidth / 2, 0, kFocal, kHeight / 2, 0, 0, 1);
    const cv::Matx33d r(rodrigues({rig.rotation[0], rig.rotation[1], rig.rotation[2]}).data());
    const cv::Matx33d plane = r + rig.translation * cv::Matx13d(0, 0, 1 / depth);
    cv::Mat view;
    // Without WARP_INVERSE_MAP the matrix leads from the wall to the view, and OpenCV inverts it
    // itself. Pixels that the wall doesn't reach become black.
    cv::warpPerspective(wall(), view, k * plane * k.inv(), wall().size(), cv::INTER_LINEAR);
    return view;
}

// Lays out the calibration as bkvdDistCreate reads it: one block of ten floats per camera, then
// the rotation from 20 and the translation from 26. What isn't set here stays 0. Another fy than
// kFocal makes pixels that aren't square.
std::unique_ptr<FocusDistContext> contextFor(const Rig& rig, float fy = kFocal) {
    float v[32] = {};
    for (int camera : {0, 10}) {
        v[camera] = kFocal;
        v[camera + 1] = fy;
        v[camera + 2] = kWidth / 2;
        v[camera + 3] = kHeight / 2;
        v[camera + 8] = 100 * kWidth;
        v[camera + 9] = 100 * kHeight;
    }
    for (int i = 0; i < 3; ++i) {
        v[20 + i] = float(rig.rotation[i]);
        v[26 + i] = float(rig.translation[i]);
    }
    std::unique_ptr<FocusDistContext> context;
    EXPECT_EQ(bkvdDistCreate(&context, v), 0u);
    return context;
}

// Only points at the matrix, which must outlive the descriptor. The pitch is taken from the
// matrix, so a cut-out of a wider picture works too.
ImageDesc gray(const cv::Mat& m) { return {PIXFMT_GRAY, m.cols, m.rows, {m.data}, {int32_t(m.step[0])}}; }

// The status of bkvdDistPrepareFrame is dropped on purpose of the tests below: a refused pair
// shows in the answer of bkvdDistEstimate.
float estimate(FocusDistContext* context, const cv::Mat& aux, DistPoint at = {kWidth / 2, kHeight / 2}) {
    const ImageDesc main = gray(wall()), second = gray(aux);
    bkvdDistPrepareFrame(context, &main, &second);
    return bkvdDistEstimate(context, at);
}

}  // namespace

// The answer packs two values: its whole part is the distance, its fraction the confidence. That
// is why distances are compared as int. Where the shift is measured as 47 instead of 48 pixels,
// the depth comes out as 48000 / 47 = 1021, hence 102.
TEST(FocusDistance, IsRightHoweverTheCamerasStand) {
    const struct {
        Rig rig;
        int least, most;
    } kCases[] = {
        {{{48, 0, 0}, {}}, 100, 100},
        {{{0, 48, 0}, {}}, 100, 100},
        // Towards the left and upwards the measured shift is a pixel short.
        {{{-48, 0, 0}, {}}, 102, 102},
        {{{0, -48, 0}, {}}, 102, 102},
        {{{48, 1, -2}, {0.01, 0.02, 0.015}}, 97, 103},
        {{{-48, 2, 1}, {-0.015, 0.03, 0.01}}, 97, 105},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.rig.translation << c.rig.rotation);
        const auto context = contextFor(c.rig);
        const float answer = estimate(context.get(), secondView(c.rig, kWallDepth));
        EXPECT_GE(int(answer), c.least);
        EXPECT_LE(int(answer), c.most);
        EXPECT_GT(answer - std::floor(answer), 0.1f) << "confidence";
    }
}

// The near frame is the first, the far ones are the second to the 32nd. A mean of one 50 and
// twenty-nine times 100 would be 98.3, so 100 at the end shows that the near frame no longer
// counts.
TEST(FocusDistance, AveragesThirtyFrames) {
    const Rig rig = {{48, 0, 0}, {}};
    const auto context = contextFor(rig);
    const cv::Mat near = secondView(rig, 500), far = secondView(rig, 1000);
    EXPECT_EQ(int(estimate(context.get(), near)), 50);
    const int mixed = int(estimate(context.get(), far));
    EXPECT_GT(mixed, 50);
    EXPECT_LT(mixed, 100);
    for (int i = 0; i < 28; ++i) estimate(context.get(), far);
    EXPECT_LT(int(estimate(context.get(), far)), 101);
    EXPECT_EQ(int(estimate(context.get(), far)), 100);
}

// Each negative answer stands for one reason. The checks share a context and build on their order:
// -3 for {1, 1} needs a context that has not had a frame yet, and the camera info is cleared last
// because nothing can be measured after it.
TEST(FocusDistance, SaysWhyThereIsNone) {
    const Rig rig = {{48, 0, 0}, {}};
    const cv::Mat aux = secondView(rig, kWallDepth);
    const auto context = contextFor(rig);
    EXPECT_EQ(bkvdDistEstimate(nullptr, {1, 1}), -5);
    EXPECT_EQ(bkvdDistEstimate(context.get(), {1, 1}), -3);
    EXPECT_EQ(estimate(context.get(), aux(cv::Rect(0, 0, kWidth - 2, kHeight))), -3);
    // Columns end at 959, so kWidth is the first one outside.
    EXPECT_EQ(estimate(context.get(), aux, {kWidth, 5}), -4);
    EXPECT_EQ(estimate(contextFor(rig, 1.3f * kFocal).get(), aux), -2);
    // Both views alike: the wall would be infinitely far away.
    EXPECT_EQ(estimate(context.get(), wall()), -1);
    EXPECT_EQ(int(estimate(context.get(), aux)), 100) << "and leaves no trace";
    ImageDesc main = gray(wall()), tooShort = gray(aux);
    // A BGR row needs 3 x 960 = 2880 bytes, while the pitch stays at 960.
    tooShort.format = PIXFMT_BGR24;
    EXPECT_EQ(bkvdDistPrepareFrame(context.get(), &main, &tooShort), 2u) << "rows that end before the picture does";
    const CameraImageInfo none = {};
    bkvdDistSetCameraInfo(context.get(), none);
    EXPECT_EQ(estimate(context.get(), aux), -3);
}

// bkvdDistCombine is held to 0.01 of a whole number, so its decimals carry no confidence as those
// of bkvdDistEstimate do.
TEST(FocusDistance, IsMeasuredInSeveralModes) {
    const Rig rig = {{48, 0, 0}, {}};
    const cv::Mat aux = secondView(rig, kWallDepth);
    const cv::Mat flat(kHeight, kWidth, CV_8U, cv::Scalar(90));
    const struct {
        // References, so the table copies no pictures: what they name has to outlive it.
        const cv::Mat &main, &aux;
        uint32_t mode;
        float distance;
    } kCases[] = {
        {wall(), aux, 0, 100}, {wall(), aux, 1, 100},
        {wall(), aux, 2, -1},  {wall(), wall(), 0, -1},  // infinitely far away
        {flat, flat, 1, -1},                             // no edges
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(&c - kCases);
        // A new context per case keeps frames of one case out of the next.
        const auto context = contextFor(rig);
        const ImageDesc main = gray(c.main), second = gray(c.aux);
        ASSERT_EQ(bkvdDistPrepareFrame(context.get(), &main, &second), 0u);
        EXPECT_NEAR(bkvdDistCombine(context.get(), {kWidth / 2, kHeight / 2}, c.mode), c.distance, 0.01);
    }
}

// A frame whose planes lie one behind the other, 4:2:0 ones without gaps.
ImageDesc frameOf(const cv::Mat& m, uint32_t format) {
    // The number of rows tells the layout: kHeight means one plane, anything else a picture with
    // chroma below the luma. The chroma offset of kWidth * kHeight bytes counts on rows of kWidth
    // bytes.
    const int32_t pitch = int32_t(m.step[0]);
    if (m.rows == kHeight) return {format, kWidth, kHeight, {m.data}, {pitch}};
    return {format, kWidth, kHeight, {m.data, m.data + kWidth * kHeight}, {pitch, kWidth}};
}

TEST(FocusDistance, TakesFramesOfManyFormats) {
    const Rig rig = {{48, 0, 0}, {}};
    const cv::Mat second = secondView(rig, kWallDepth);
    for (uint32_t format : {PIXFMT_NV12, PIXFMT_NV21, PIXFMT_GRAY, PIXFMT_BGR24, PIXFMT_RGB24}) {
        SCOPED_TRACE(format);
        const bool rgb = isRgb24(format);
        auto picture = [&](const cv::Mat& gray) {
            cv::Mat m(kHeight * 3 / 2, kWidth, CV_8U, cv::Scalar(128));
            if (rgb)
                cv::merge(std::vector<cv::Mat>(3, gray), m);
            else
                gray.copyTo(m.rowRange(0, kHeight));
            return m;
        };
        const cv::Mat a = picture(wall()), b = picture(second);
        const ImageDesc main = frameOf(a, format);
        ImageDesc aux = frameOf(b, format);
        const auto context = contextFor(rig);
        if (rgb) {
            EXPECT_EQ(bkvdDistPrepareFrame(context.get(), &main, &aux), 2u) << "films have no such frames";
            aux.format = PIXFMT_GRAY;
            // Writes into the memory of b: size and type match, so copyTo allocates nothing. The
            // pitch is still that of the RGB rows, 2880 bytes, of which gray fills the first 960.
            second.copyTo(lumaOf(aux));
        }
        EXPECT_EQ(bkvdDistPrepareFrame(context.get(), &main, &aux), 0u);
        EXPECT_EQ(int(bkvdDistEstimate(context.get(), {kWidth / 2, kHeight / 2})), 100);
    }
}

// The wall's pattern in colours of one brightness.
TEST(FocusDistance, ColourShowsWhatGrayDoesNot) {
    const Rig rig = {{48, 0, 0}, {}};
    const auto context = contextFor(rig);
    const DistPoint middle = {kWidth / 2, kHeight / 2};
    // Luma is 120 everywhere, and the pattern is only in the chroma, at half size and with
    // opposite signs in the two bytes of a pair.
    auto nv21 = [](const cv::Mat& pattern) {
        cv::Mat frame(kHeight * 3 / 2, kWidth, CV_8U, cv::Scalar(120)), small;
        cv::resize(pattern, small, {}, 0.5, 0.5, cv::INTER_AREA);
        // A header over the rows below the luma. As merge finds the size and type it needs, it
        // fills the frame itself.
        cv::Mat pairs(kHeight / 2, kWidth / 2, CV_8UC2, frame.ptr(kHeight));
        cv::merge(std::vector<cv::Mat>{small, 255 - small}, pairs);
        return frame;
    };
    auto prepare = [&](const cv::Mat& main, const cv::Mat& aux, uint32_t format, uint32_t auxFormat) {
        const ImageDesc a = frameOf(main, format), b = frameOf(aux, auxFormat);
        ASSERT_EQ(bkvdDistPrepareFrame(context.get(), &a, &b), 0u);
    };
    const cv::Mat main = nv21(wall()), aux = nv21(secondView(rig, kWallDepth));
    // Starts at a value other than 0, so that the 0 below must have been written by the match.
    float confidence = 1;
    prepare(main, aux, PIXFMT_NV21, PIXFMT_NV21);
    bkvdDistCensusMatch(context.get(), middle, &confidence);
    EXPECT_EQ(confidence, 0);
    EXPECT_NEAR(bkvdDistColourMatch(context.get(), middle, &confidence), 48, 1);
    EXPECT_GT(confidence, 0.1f);

    // A mark: without chroma in one of the views the colour match answers 0 and must leave the
    // confidence alone.
    confidence = 7;
    prepare(main, aux, PIXFMT_NV21, PIXFMT_GRAY);
    EXPECT_EQ(bkvdDistColourMatch(context.get(), middle, &confidence), 0);
    EXPECT_EQ(confidence, 7);

    // bytes: of a chroma pair, or of a pixel.
    const struct {
        // NV21 has V first, NV12 U. With V = 228, U = 27 and luma 120, green is 120 + 0.344 x 101
        // - 0.714 x 100 = 83, and red, about 260, is cut to 255.
        uint32_t format;
        uint8_t luma;
        std::vector<uint8_t> bytes;
        int blue, green, red;
    } kCases[] = {
        {PIXFMT_NV21, 120, {228, 27}, 0, 83, 255},     {PIXFMT_NV21, 200, {228, 27}, 22, 163, 255},
        {PIXFMT_NV21, 20, {228, 27}, 0, 0, 160},       {PIXFMT_NV12, 120, {27, 228}, 0, 83, 255},
        {PIXFMT_BGR24, 0, {10, 83, 255}, 10, 83, 255}, {PIXFMT_RGB24, 0, {255, 83, 10}, 10, 83, 255},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(&c - kCases);
        cv::Mat plain(kHeight * 3 / 2, kWidth, CV_8U, cv::Scalar(c.luma));
        if (c.bytes.size() == 3) {
            plain = cv::Mat(kHeight, kWidth, CV_8UC3, cv::Scalar(c.bytes[0], c.bytes[1], c.bytes[2]));
        } else {
            uint8_t* chroma = plain.ptr(kHeight);
            for (int i = 0; i < kWidth * kHeight / 2; ++i) chroma[i] = c.bytes[i % 2];
        }
        // Only one of a pair may be in RGB.
        const cv::Mat wide(kHeight * 3 / 2, kWidth * 3, CV_8U, cv::Scalar(0));
        if (isRgb24(c.format))
            prepare(wide, plain, PIXFMT_NV21, c.format);
        else
            prepare(plain, plain, c.format, c.format);
        DistPatch templates[FocusDistContext::kMaxLevels], strips[FocusDistContext::kMaxLevels];
        ASSERT_TRUE(bkvdDistColourPyramid(context.get(), middle, templates, strips));
        // The strips show the second picture: in the RGB cases the first is all zero and could not
        // give these colours. Blue, green and red lie below each other, each kBlock rows high.
        const DistPatch& finest = strips[context->levels - 1];
        ASSERT_EQ(finest.height, 3 * FocusDistContext::kBlock);
        for (const auto& [row, value] : {std::pair{0, c.blue}, {20, c.green}, {40, c.red}})
            EXPECT_EQ(finest.pixels[size_t(row) * finest.width], value) << row;
    }
}
