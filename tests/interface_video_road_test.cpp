// A video's whole road: the subject stays as it was, and what lies behind it is blurred.
#include "interface_video.h"
#include "video_plain_kernels.h"

namespace {

// Compares a filmed still scene byte for byte with two references: the camera's own picture, where
// nothing may change, and a fully blurred picture computed by the plain kernels. Planes are
// wrapped as matrices, so one comparison serves luma and chroma, whole or in part.
constexpr int kWidth = TestVideo::kWidth, kHeight = TestVideo::kHeight;
// Well inside the square, and well away from it.
const cv::Rect kSubject(185, 115, 110, 40), kBackground(0, 0, 100, 270);

// The matrix borrows the image's memory, so writing to it changes the image. Chroma has half the
// rows but the full width in bytes, because its two channels are interleaved.
cv::Mat planeOf(const ImageDesc& image, int plane) {
    const int rows = plane ? image.height / 2 : image.height;
    return {rows, image.width, CV_8U, image.plane[plane], size_t(image.pitch[plane])};
}

bool same(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF) == 0; }

bool sameImages(const ImageDesc& a, const ImageDesc& b) {
    return same(planeOf(a, 0), planeOf(b, 0)) && same(planeOf(a, 1), planeOf(b, 1));
}

// Only rows are halved: the background's 270 luma rows become 135 chroma rows, still 100 bytes
// wide.
cv::Rect chromaOf(const cv::Rect& r) { return {r.x, r.y / 2, r.width, r.height / 2}; }

// The frame as if all of it were background.
const scene::Image& allBlurred() {
    static const scene::Image image = [] {
        Picture main(PIXFMT_NV21, kWidth, kHeight, false);
        scene::Image blurred(PIXFMT_NV21, kWidth, kHeight);
        for (int p : {0, 1}) planeOf(TestVideo::main().desc, p).copyTo(planeOf(main.desc, p));
        const plain::Frame frame(main, Plane(kWidth / 2, kHeight / 2, 1, 255), 0);
        cv::Mat luma = planeOf(blurred.desc, 0), chroma = planeOf(blurred.desc, 1);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                luma.at<uint8_t>(y, x) = uint8_t(frame.luma.at(x, y));
                // Byte x=5, y=3 goes to row 1, column 5, from chroma pixel (2, 1), channel 1. Two
                // luma rows write each chroma row, with equal values.
                chroma.at<uint8_t>(y / 2, x) = uint8_t(frame.chroma.at(x / 2, y / 2, x % 2));
            }
        return blurred;
    }();
    return image;
}

}  // namespace

TEST(VideoRoad, BlursTheBackgroundAndKeepsTheSubject) {
    TestVideo video;
    ASSERT_EQ(video.calibrate(), 0u);
    const ImageDesc &in = video.main().desc, &out = video.result.desc;
    EXPECT_EQ(video.frame(), 0u);
    EXPECT_TRUE(sameImages(in, out)) << "the first frame comes back as it is";

    auto blurred = [&](int plane, const cv::Rect& part) {
        return same(planeOf(out, plane)(part), planeOf(allBlurred().desc, plane)(part));
    };
    // Without this wait the second frame could come before the first depth map and stay unblurred.
    video.finishDepth();
    EXPECT_EQ(video.frame(), 0u);
    EXPECT_TRUE(blurred(0, kBackground)) << "from the first map on";
    EXPECT_TRUE(blurred(1, chromaOf(kBackground)));
    EXPECT_TRUE(same(planeOf(in, 0)(kSubject), planeOf(out, 0)(kSubject)));

    // In place, after frames that weren't. Frozen depth gives the same blur each time.
    video.param.refresh = 0;
    for (int i = 0; i < 40; ++i) ASSERT_EQ(video.frame(), 0u);
    // A fresh copy, since the call overwrites its input and the shared picture must stay intact.
    scene::Image own = scene::fromBgr(video.capture().main, PIXFMT_NV21);
    ASSERT_EQ(QVX_BKVD_Process(video.handle, &own.desc, nullptr, &own.desc, &video.param), 0u);
    EXPECT_TRUE(sameImages(own.desc, out));

    video.param.blurLevel = 0;
    video.frame();
    EXPECT_TRUE(sameImages(in, out));
}

TEST(VideoRoad, WithoutAFocusPointNothingIsBlurred) {
    TestVideo video;
    video.calibrate();
    // Replaces the focus point that the constructor set.
    QVX_BKVD_GetDefaultParam(&video.param);
    for (int i = 0; i < 5; ++i) {
        ASSERT_EQ(video.frame(), 0u);
        ASSERT_TRUE(sameImages(video.main().desc, video.result.desc));
        video.finishDepth();
    }
}
