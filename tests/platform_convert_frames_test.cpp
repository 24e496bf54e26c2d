// The converters that aren't a line in the table: bare frames, bytes in place, and chroma at a quarter of NV21's
// columns and rows.
#include <numeric>

#include "platform/mcv/optional/convert_frames.h"
#include "platform/mcv/optional/convert_quarter_chroma.h"
#include "platform/mcv/optional/converters.h"
#include "platform_picture.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes counted(size_t count) {
    Bytes bytes(count);
    std::iota(bytes.begin(), bytes.end(), uint8_t(1));
    return bytes;
}

}  // namespace

TEST(FrameConverters, KnowWhereTheirPlanesLie) {
    const Bytes yuyv = counted(16);  // 4 x 2
    Bytes i420(13, 77);
    EXPECT_EQ(mcvCvtYUYVToI420Buf(yuyv.data(), i420.data(), 4, 2), 0u);
    EXPECT_EQ(i420, (Bytes{1, 3, 5, 7, 9, 11, 13, 15, 2, 6, 4, 8, 77}));

    Bytes nv12(13, 77);
    EXPECT_EQ(mcvCvtI420ToNV12Buf(i420.data(), nv12.data(), 4, 2), 0u);
    EXPECT_EQ(nv12, (Bytes{1, 3, 5, 7, 9, 11, 13, 15, 2, 4, 6, 8, 77}));

    EXPECT_EQ(mcvCvtYUYVToI420Buf(yuyv.data(), i420.data(), 4, 1), ~1u);
    EXPECT_EQ(mcvCvtI420ToNV12Buf(i420.data(), nv12.data(), 1, 2), ~1u);
    EXPECT_EQ(mcvCvtI420ToNV12Buf(i420.data(), nv12.data(), int64_t(1) << 32, 2), ~1u);
    EXPECT_EQ(mcvCvtYUYVToI420Buf(nullptr, i420.data(), 4, 2), ~0u);
}

TEST(ByteExchange, WorksInPlaceOnAnyThreeByteFormat) {
    Picture image(PIXFMT_YUV24, 513, 3, true);
    const Picture before(PIXFMT_YUV24, 513, 3, true);
    EXPECT_EQ(mcvCvtRGB24ToBGR24(&image.desc, &image.desc), 0u);
    EXPECT_TRUE(image.planes[0].is([&](int x, int y, int c) { return before.planes[0].at(x, y, 2 - c); }));

    const Bytes in = counted(6);
    Bytes out(7, 77);
    EXPECT_EQ(mcvCvtRGB24ToBGR24Buf(in.data(), out.data(), 1, 2), 0u);
    EXPECT_EQ(out, (Bytes{3, 2, 1, 6, 5, 4, 77}));
    EXPECT_EQ(mcvCvtRGB24ToBGR24Buf(in.data(), out.data(), 0, 2), ~1u);
    EXPECT_EQ(mcvCvtRGB24ToBGR24Buf(in.data(), nullptr, 1, 2), ~0u);
}

TEST(QuarterChroma, IsTheMeanOfFourPairs) {
    for (auto convert : {mcvCvtNV21ToNV21_410, mcvCvtNV21ToNV21_410Alt}) {
        const Picture src(PIXFMT_NV21, 36, 8, true);
        Picture dst(PIXFMT_NV21_410, 36, 8, false);
        Bytes chroma(4 * 36, 77);  // room for all that NV21 has
        dst.desc.plane[1] = chroma.data();
        dst.desc.pitch[1] = 36;
        EXPECT_EQ(convert(&src.desc, &dst.desc), 0u);
        EXPECT_TRUE(dst.planes[0].is([&](int x, int y, int) { return src.planes[0].at(x, y); }));
        for (int y = 0; y < 4; ++y)
            for (int i = 0; i < 36; ++i) {
                const int x = i / 2, c = i % 2;
                auto from = [&](int dx, int dy) { return src.planes[1].at(2 * x + dx, 2 * y + dy, c); };
                const int mean = (from(0, 0) + from(1, 0) + from(0, 1) + from(1, 1) + 2) / 4;
                const int unused = convert == mcvCvtNV21ToNV21_410 ? 77 : 0;
                EXPECT_EQ(chroma[size_t(36 * y + i)], y < 2 && x < 9 ? mean : unused);
            }
    }
}

TEST(QuarterChroma, GrowsBackBetweenItsNeighbours) {
    for (cv::Size size : {cv::Size(4, 4), cv::Size(36, 12)}) {
        const Picture src(PIXFMT_NV21_410, size.width, size.height, true);
        const Plane& small = src.planes[1];
        // The rounded mean of the samples that a result lies between; sides are repeated.
        auto mean = [&](int x0, int x1, int y0, int y1, int c) {
            return (small.at(x0, y0, c) + small.at(x1, y0, c) + small.at(x0, y1, c) + small.at(x1, y1, c) + 2) / 4;
        };
        Picture left(PIXFMT_NV21, size.width, size.height, false), right(PIXFMT_NV21, size.width, size.height, false);
        EXPECT_EQ(mcvCvtNV21_410ToNV21(&src.desc, &left.desc), 0u);
        EXPECT_EQ(mcvCvtNV21_410ToNV21Alt(&src.desc, &right.desc), 0u);
        EXPECT_TRUE(left.planes[0].is([&](int x, int y, int) { return src.planes[0].at(x, y); }));
        EXPECT_TRUE(left.planes[1].is([&](int x, int y, int c) {
            const int i = x / 2, k = y / 2;
            if (y % 2 == 0) return mean(x % 2 ? i : i - 1, i, k - 1, k - 1, c);
            return mean(i - 1, x % 2 ? i - 1 : i, k - 1, k, c);
        }));
        EXPECT_TRUE(right.planes[1].is([&](int x, int y, int c) {
            const int i = x / 2, k = y / 2;
            return mean(i, x % 2 ? i + 1 : i, y % 2 ? k : k - 1, k, c);
        }));

        // In one image.
        Picture same(PIXFMT_NV21, size.width, size.height, false);
        for (int y = 0; y < small.height; ++y)
            std::copy_n(src.desc.plane[1] + y * small.pitch, 2 * small.width, same.planes[1].row(y));
        ImageDesc reduced = same.desc;
        reduced.format = PIXFMT_NV21_410;
        EXPECT_EQ(mcvCvtNV21_410ToNV21Alt(&reduced, &same.desc), 0u);
        EXPECT_TRUE(same.planes[1].is([&](int x, int y, int c) { return right.planes[1].at(x, y, c); }));
    }
}

TEST(QuarterChroma, RefusesPartsOfABlock) {
    const Picture src(PIXFMT_NV21, 8, 6, true);
    Picture dst(PIXFMT_NV21_410, 8, 6, false);
    EXPECT_EQ(mcvCvtNV21ToNV21_410(&src.desc, &dst.desc), ~1u);
    EXPECT_EQ(mcvCvtNV21_410ToNV21(&src.desc, &dst.desc), ~1u);
    EXPECT_EQ(mcvCvtNV21_410ToNV21Alt(nullptr, &dst.desc), ~0u);
    EXPECT_TRUE(dst.planes[0].is([](int, int, int) { return Picture::kOld; }));
}
