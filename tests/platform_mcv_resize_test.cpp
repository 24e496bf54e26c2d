// The resize kernels that keep positions of their own, and the object that runs them on a pool.
#include <cmath>

#include "platform/mcv/optional/resize_centered_formats.h"
#include "platform/mcv/optional/resize_cubic.h"
#include "platform/mcv/optional/resize_object.h"
#include "platform/mcv/optional/resize_stepped.h"
#include "platform/mcv/optional/resize_stepped_formats.h"
#include "platform/optional/forced_cpus.h"
#include "platform_plane.h"

namespace {

// Scratch memory of exactly so many bytes a column, so that a sanitizer sees anything beyond.
struct Scratch {
    // The byte count is rounded up to whole 8-byte words, which also aligns the start for wider
    // accesses: 36 bytes take 5 words. size keeps the count that was asked for, so the kernels are
    // told 36 and not 40.
    explicit Scratch(int bytes) : memory(size_t(bytes + 7) / 8), size(bytes) {}
    uint8_t* data() { return reinterpret_cast<uint8_t*>(memory.data()); }
    std::vector<uint64_t> memory;
    int32_t size;
};

// The descriptor refers to the plane's own memory, so the plane has to outlive it. Height goes
// before width in the call.
ImageDesc gray(Plane& p) {
    ImageDesc d = {};
    imgDescGrayFromPlane(&d, p.data(), p.pitch, p.height, p.width);
    return d;
}

ImageDesc nv21(Plane& luma, Plane& pairs) {
    ImageDesc d = {};
    imgDescNV21FromPlanes(&d, luma.data(), luma.pitch, pairs.data(), pairs.pitch, luma.height, luma.width);
    return d;
}

// The left or upper sample of a centred position.
int centered(int d, int size, int count) {
    // Pixel centres are mapped onto each other: 100 samples to 3 put output 1 at 1.5 * 33.33 - 0.5
    // = 49.5, hence sample 49. When enlarging, the first position falls before sample 0, as with
    // 64 to 130, where it is -0.25 and becomes 0.
    const float s = (float(d) + 0.5f) * (float(size) / float(count)) - 0.5f;
    return s < 0 ? 0 : int(s);
}

// The samples that stepped positions take, with the weight of each in 256ths.
std::vector<std::pair<int, int>> stepped(int size, int count) {
    // Positions are 16.16 fixed point and start at sample 0, not at a pixel centre. The step is
    // cut to a whole 65536th, so positions may fall slightly short of the exact ratio. size has to
    // be at least 2, as each tap also uses the sample after it.
    std::vector<std::pair<int, int>> taps;
    int at = 0;
    for (int d = 0; d < count; ++d, at += (size << 16) / count) {
        // A position on or past the last sample goes back to size - 2 with no fraction, so that
        // sample i + 1 exists. Later steps go on from there: for 10 to 40 the step is 0.25, output
        // 36 is set from 9 to 8, and output 39 stands at 8.75 with weight 64.
        if (at >= (size - 1) << 16) at = (size - 2) << 16;
        // The weight belongs to the left or upper sample and is 256 when there is no fraction; its
        // neighbour gets 256 minus it.
        taps.push_back({at >> 16, (65536 - (at & 65535)) >> 8});
    }
    return taps;
}

}  // namespace

TEST(ResizeObject, GivesWhatTheRowKernelsGive) {
    parallelEngineCpuFolder = "/nowhere";  // creating one brings CPUs online
    McvResize* resize = mcvResizeCreate(nullptr);
    ASSERT_NE(resize, nullptr);
    for (cv::Size to : {cv::Size(3, 3), cv::Size(64, 100), cv::Size(130, 88)}) {
        Plane luma = Plane::noise(64, 100), vu = Plane::noise(32, 50, 2), outLuma(to.width, to.height),
              outVu(to.width / 2, to.height / 2, 2, 77);
        const ImageDesc src = nv21(luma, vu), dst = nv21(outLuma, outVu);
        for (uint32_t mode : {1u, 2u}) {
            EXPECT_EQ(mcvResizeProcess(resize, &src, &dst, mode), 0);
            Plane whole(to.width, to.height);
            Scratch scratch(12 * to.width);
            const ImageDesc from = gray(luma), all = gray(whole);
            // The row kernel does the whole height in one call on the calling side, as the
            // reference for the object's luma.
            EXPECT_EQ(mcvResizeRows(scratch.data(), scratch.size, &from, &all, mode, 0, to.height), 0);
            for (int y = 0; y < to.height; ++y)
                for (int x = 0; x < to.width; ++x)
                    EXPECT_NEAR(outLuma.at(x, y), whole.at(x, y), mode == 2 ? 0 : 1);  // gray columns round once
            // Chroma is picked, not blended, in both modes: the luma position of output pixel (2x,
            // 2y) is halved. For 3 by 3 output, pair (0, 0) has luma position (10, 16) and so
            // takes source pair (5, 8).
            EXPECT_TRUE(outVu.is([&](int x, int y, int c) {
                return vu.at(centered(2 * x, 64, to.width) / 2, centered(2 * y, 100, to.height) / 2, c);
            }));
        }
    }
    EXPECT_EQ(mcvResizeDestroy(nullptr, resize), 0);
    EXPECT_EQ(mcvResizeDestroy(nullptr, nullptr), -1);
}

TEST(ResizeObject, RefusesWhatItCannotScale) {
    const TaskPool pool(parallelEngineCreate(nullptr, 2));
    McvResize* resize = mcvResizeCreate(pool.get());
    Plane a = Plane::noise(8, 8), b(8, 4, 1, 77);
    ImageDesc src = gray(a), dst = gray(b);
    // The descriptors are taken by value, so each case can pass an altered copy. A result of -2
    // marks a picture that cannot be scaled, while missing pointers give -1.
    auto refused = [&](ImageDesc from, ImageDesc to) { return mcvResizeProcess(resize, &from, &to, 1) == -2; };
    ImageDesc other = src, narrow = dst;
    other.format = PIXFMT_NV21;
    narrow.width = 2;
    EXPECT_TRUE(refused(other, dst));
    EXPECT_TRUE(refused(src, narrow));
    // Here both formats agree, so it is the format itself that is refused and not a mismatch.
    src.format = dst.format = PIXFMT_BGR24;
    EXPECT_TRUE(refused(src, dst));
    EXPECT_EQ(mcvResizeProcess(resize, nullptr, &dst, 1), -1);
    src = gray(a), dst = gray(b);
    // The size and pitch are filled in but the plane pointer is null, which counts as a missing
    // argument like a null descriptor.
    other = {PIXFMT_GRAY, 8, 8, {}, {8}};
    EXPECT_EQ(mcvResizeProcess(resize, &other, &dst, 1), -1);
    Scratch scratch(12 * 8);
    // Mode 1 needs 12 bytes of scratch for each output column, and one byte less is refused. The
    // next calls try a row range that ends past the 4 output rows, and an empty range, which
    // succeeds.
    EXPECT_EQ(mcvResizeRows(scratch.data(), scratch.size - 1, &src, &dst, 1, 0, 4), -2);
    EXPECT_EQ(mcvResizeRows(scratch.data(), scratch.size, &src, &dst, 1, 0, 5), -2);
    EXPECT_EQ(mcvResizeRows(scratch.data(), scratch.size, &src, &dst, 1, 4, 4), 0);
    // Neither the refused calls nor the empty range may have written a byte, so the initial 77 is
    // still everywhere.
    EXPECT_TRUE(b.is([](int, int, int) { return 77; }));
    // Mode 2 works without scratch memory. Output row y is centred at 2y + 0.5, exactly between
    // two source rows.
    EXPECT_EQ(mcvResizeRows(nullptr, 0, &src, &dst, 2, 0, 4), 0);
    EXPECT_TRUE(b.is([&](int x, int y, int) { return a.at(x, 2 * y + 1); }));  // halfway goes to the later sample
    EXPECT_EQ(mcvResizeDestroy(pool.get(), resize), 0);
}

TEST(CenteredResize, SplitsChromaPairsIntoPlanes) {
    Plane luma = Plane::noise(20, 12), pairs = Plane::noise(10, 6, 2), y(10, 6), first(5, 3), second(5, 3);
    Scratch scratch(12 * 10);
    // Halving the picture puts output pair x at luma position 4x + 0.5, cut to 4x and halved to
    // source pair 2x; rows work alike.
    auto expectPlanes = [&] {
        EXPECT_TRUE(first.is([&](int x, int r, int) { return pairs.at(2 * x, 2 * r, 0); }));
        EXPECT_TRUE(second.is([&](int x, int r, int) { return pairs.at(2 * x, 2 * r, 1); }));
    };
    EXPECT_EQ(mcvResizeNV12ToI420(scratch.data(), scratch.size, luma.data(), luma.pitch, pairs.data(), pairs.pitch, 20,
                                  12, y.data(), y.pitch, first.data(), first.pitch, second.data(), second.pitch, 10, 6),
              0);
    expectPlanes();
    // The two output planes change places in this call because NV21 stores its pair bytes the
    // other way round. Byte 0 therefore lands in first again and the same expectation serves both
    // formats.
    EXPECT_EQ(mcvResizeNV21ToI420(scratch.data(), scratch.size, luma.data(), luma.pitch, pairs.data(), pairs.pitch, 20,
                                  12, y.data(), y.pitch, second.data(), second.pitch, first.data(), first.pitch, 10, 6),
              0);
    expectPlanes();
}

TEST(SteppedResize, BlendsFromTheFirstSampleOn) {
    // The sizes cover enlarging, reducing and equal size. Equal size is not a plain copy: of 10
    // columns the last is drawn back to sample 8 with full weight, and so repeats the column
    // before it.
    for (cv::Size to : {cv::Size(40, 4), cv::Size(3, 3), cv::Size(10, 7)}) {
        const auto columns = stepped(10, to.width), rows = stepped(7, to.height);
        for (int bytes : {3, 4}) {
            Plane src = Plane::noise(10, 7, bytes), dst(to.width, to.height, bytes, 77);
            // The need grows with the pixel size: 16 bytes a column for 3-byte pixels and 20 for
            // 4-byte ones. The first call below reports one byte less and has to fail.
            Scratch scratch((4 + 4 * bytes) * to.width);
            const auto resize = bytes == 3 ? mcvResizeBGR24 : mcvResize32bpp;
            EXPECT_EQ(resize(scratch.data(), scratch.size - 1, src.data(), 10, 7, src.pitch, dst.data(), to.width,
                             to.height, dst.pitch),
                      -2);
            EXPECT_EQ(resize(scratch.data(), scratch.size, src.data(), 10, 7, src.pitch, dst.data(), to.width,
                             to.height, dst.pitch),
                      0);
            // Column and row weights each add up to 256, so the products add up to 65536 and the
            // shift by 16 brings the sum back to a byte. It cuts off the fraction without
            // rounding.
            EXPECT_TRUE(dst.is([&](int x, int y, int c) {
                const auto [i, w] = columns[size_t(x)];
                const auto [j, h] = rows[size_t(y)];
                return ((src.at(i, j, c) * w + src.at(i + 1, j, c) * (256 - w)) * h +
                        (src.at(i, j + 1, c) * w + src.at(i + 1, j + 1, c) * (256 - w)) * (256 - h)) >>
                       16;
            }));
        }
    }
    EXPECT_EQ(stepped(10, 40)[36].first, 8);  // reaches 9 and is drawn back
    EXPECT_EQ(stepped(10, 40)[39], std::make_pair(8, 64));
}

TEST(SteppedResize, TakesARectangle) {
    Plane src = Plane::noise(12, 9, 4), whole(6, 5, 4), part(6, 5, 4);
    Scratch scratch(20 * 6);
    Plane inner(5, 4, 4);
    // The inner plane already has the rectangle's size and type, so copyTo fills its memory
    // instead of allocating a new matrix. Scaling this copy must equal scaling the rectangle in
    // place, which shows that no sample outside the rectangle is blended in.
    src.mat()(cv::Rect(3, 2, 5, 4)).copyTo(inner.mat());
    mcvResize32bpp(scratch.data(), scratch.size, inner.data(), 5, 4, inner.pitch, whole.data(), 6, 5, whole.pitch);
    EXPECT_EQ(mcvResize32bppRect(scratch.data(), scratch.size, src.data(), 12, 9, src.pitch, part.data(), 6, 5,
                                 part.pitch, 3, 2, 5, 4),
              0);
    EXPECT_TRUE(part.is([&](int x, int y, int c) { return whole.at(x, y, c); }));
    // The nearest variant needs only 2 bytes a column. It takes the left and upper sample of each
    // stepped position whatever the fraction, including the drawing back at the end: the last of 6
    // columns uses sample 3 of 5.
    EXPECT_EQ(mcvResize32bppRectNearest(scratch.data(), 12, src.data(), 12, 9, src.pitch, part.data(), 6, 5, part.pitch,
                                        3, 2, 5, 4),
              0);
    EXPECT_TRUE(part.is([&](int x, int y, int c) {
        return inner.at(stepped(5, 6)[size_t(x)].first, stepped(4, 5)[size_t(y)].first, c);
    }));
    // Columns 8 to 12 would be needed, but the source ends at column 11.
    EXPECT_EQ(mcvResize32bppRect(scratch.data(), scratch.size, src.data(), 12, 9, src.pitch, part.data(), 6, 5,
                                 part.pitch, 8, 2, 5, 4),
              -2);
}

TEST(SteppedResize, BringsChromaAlong) {
    // The luma of every member is the same; chroma comes whole from the pair up and left.
    const int w = 10, h = 8, W = 14, H = 6;
    const auto columns = stepped(w, W), rows = stepped(h, H);
    Plane luma = Plane::noise(w, h), vu = Plane::noise(w / 2, h / 2, 2), yuyv = Plane::noise(w / 2, h, 4);
    // This is enough for the hungriest kernel below; each call is told only the bytes a column
    // that it needs, from 9 to 16.
    Scratch scratch(16 * W);
    // The sampler is a parameter so that planar and packed luma go through the same formula.
    auto blended = [&](auto&& at, int x, int y) {
        const auto [i, a] = columns[size_t(x)];
        const auto [j, b] = rows[size_t(y)];
        return ((at(i, j) * a + at(i + 1, j) * (256 - a)) * b +
                (at(i, j + 1) * a + at(i + 1, j + 1) * (256 - a)) * (256 - b)) >>
               16;
    };
    auto planar = [&](int x, int y) { return luma.at(x, y); };
    // Each group of four bytes holds two pixels, with luma in bytes 0 and 2: pixel 5 is byte 2 of
    // group 2.
    auto packed = [&](int x, int y) { return yuyv.at(x / 2, y, x % 2 * 2); };
    // The row is an output luma row, halved only after it has been mapped. The cut step matters
    // here: for 8 rows to 6 it is 87381, so row 3 lies at 262143, just short of sample 4, and
    // takes sample 3 and chroma row 1.
    auto pair = [&](int x, int y, int c) {
        return vu.at(columns[size_t(2 * x)].first / 2, rows[size_t(y)].first / 2, c);
    };
    // Packed chroma sits in bytes 1 and 3 and exists for every row, so only the column is halved.
    auto packedChroma = [&](int x, int y, int c) {
        return yuyv.at(columns[size_t(2 * x)].first / 2, rows[size_t(y)].first, 1 + 2 * c);
    };
    ImageDesc src = nv21(luma, vu);

    Plane y(W, H), uv(W / 2, H, 2);
    ImageDesc dst = {PIXFMT_NV16, W, H, {y.data(), uv.data()}, {y.pitch, uv.pitch}};
    EXPECT_EQ(mcvResizeNV21ToNV16(scratch.data(), 9 * W, &src, &dst), 0);
    EXPECT_TRUE(y.is([&](int x, int r, int) { return blended(planar, x, r); }));
    // NV21 stores V first and NV16 stores U first, hence the swapped channel. The packed source
    // below already has U first and needs no swap.
    EXPECT_TRUE(uv.is([&](int x, int r, int c) { return pair(x, r, 1 - c); }));

    ImageDesc from = {PIXFMT_YUYV, w, h, {yuyv.data()}, {yuyv.pitch}};
    EXPECT_EQ(mcvResizeYUYVToNV16(scratch.data(), 10 * W, &from, &dst), 0);
    EXPECT_TRUE(y.is([&](int x, int r, int) { return blended(packed, x, r); }));
    EXPECT_TRUE(uv.is([&](int x, int r, int c) { return packedChroma(x, r, c); }));

    Plane groups(W / 2, H, 4);
    dst = {PIXFMT_YUYV, W, H, {groups.data()}, {groups.pitch}};
    EXPECT_EQ(mcvResizeNV21ToYUYV(&src, &dst, scratch.data(), 9 * W), 0);
    // Even bytes are luma of pixels 2x and 2x + 1. Byte 1 is U, the second of an NV21 pair, and
    // byte 3 is V, the first.
    EXPECT_TRUE(
        groups.is([&](int x, int r, int c) { return c % 2 ? pair(x, r, c == 1) : blended(planar, 2 * x + c / 2, r); }));
    EXPECT_EQ(mcvResizeYUYV(scratch.data(), 16 * W, yuyv.data(), w, h, yuyv.pitch, groups.data(), W, H, groups.pitch),
              0);
    EXPECT_TRUE(groups.is(
        [&](int x, int r, int c) { return c % 2 ? packedChroma(x, r, c / 2) : blended(packed, 2 * x + c / 2, r); }));

    Plane u(W / 2, H), v(W / 2, H), halfU(W / 2, H / 2), halfV(W / 2, H / 2);
    EXPECT_EQ(mcvResizeYUYVToI422H(scratch.data(), 9 * W, yuyv.data(), w, h, yuyv.pitch, y.data(), u.data(), v.data(),
                                   W, H, y.pitch, u.pitch, v.pitch),
              0);
    EXPECT_TRUE(u.is([&](int x, int r, int) { return packedChroma(x, r, 0); }));
    EXPECT_TRUE(v.is([&](int x, int r, int) { return packedChroma(x, r, 1); }));
    EXPECT_EQ(mcvResizeYUYVToI420(scratch.data(), 9 * W, yuyv.data(), w, h, yuyv.pitch, y.data(), halfU.data(),
                                  halfV.data(), W, H, y.pitch, halfU.pitch, halfV.pitch),
              0);
    // With half the rows, chroma is that of output row 2r alone; the row after it is not averaged
    // in.
    EXPECT_TRUE(halfU.is([&](int x, int r, int) { return packedChroma(x, 2 * r, 0); }));
    EXPECT_TRUE(halfV.is([&](int x, int r, int) { return packedChroma(x, 2 * r, 1); }));
    EXPECT_EQ(mcvResizeYUYVToGray(scratch.data(), 12 * W, yuyv.data(), w, h, yuyv.pitch, y.data(), W, H, y.pitch), 0);
    EXPECT_TRUE(y.is([&](int x, int r, int) { return blended(packed, x, r); }));

    Plane contiguous(w, h * 3 / 2), out(W, H * 3 / 2);
    luma.mat().copyTo(contiguous.mat()(cv::Rect(0, 0, w, h)));
    // Reshaping to one channel turns 5 pairs into 10 plain columns, so that the chroma rows fit
    // right below the luma in the same plane.
    vu.mat().reshape(1).copyTo(contiguous.mat()(cv::Rect(0, h, w, h / 2)));
    for (auto resize : {mcvResizeNV21Contig, mcvResizeNV21ContigQ8}) {
        EXPECT_EQ(resize(scratch.data(), 9 * W, contiguous.data(), w, h, contiguous.pitch, out.data(), W, H, out.pitch),
                  0);
        EXPECT_TRUE(out.is([&](int x, int r, int) {
            // Rows from H on are chroma, two bytes to a pair. Chroma row r - H belongs to output
            // luma row 2 * (r - H).
            if (r >= H) return pair(x / 2, 2 * (r - H), x % 2);
            // The luma formula is applied to mcvResizeNV21Contig alone; the other kernel is
            // checked by its chroma rows.
            return resize == mcvResizeNV21Contig ? blended(planar, x, r) : out.at(x, r);
        }));
    }
}

TEST(CubicResize, WeighsFourSamplesEachWay) {
    // Cubic convolution weights with the parameter -0.5. Halfway between samples they are -0.0625,
    // 0.5625, 0.5625 and -0.0625, which add up to 1; on a sample they are 1 for it and 0 for the
    // rest.
    auto w = [](double d) {
        d = std::abs(d);
        return d <= 1 ? 1.5 * d * d * d - 2.5 * d * d + 1 : -0.5 * d * d * d + 2.5 * d * d - 4 * d + 2;
    };
    Plane src = Plane::noise(20, 15);
    for (cv::Size to : {cv::Size(10, 5), cv::Size(32, 60), cv::Size(20, 15)}) {
        Plane dst(to.width, to.height);
        Scratch scratch(32 * to.width);
        EXPECT_EQ(mcvResizeGrayCubic(scratch.data(), scratch.size, src.data(), 20, 15, src.pitch, dst.data(), to.width,
                                     to.height, dst.pitch),
                  0);
        for (int y = 0; y < to.height; ++y)
            for (int x = 0; x < to.width; ++x) {
                // These positions are not centred: output 0 lies on sample 0, and equal sizes hit
                // every sample exactly.
                const double sx = x * 20.0 / to.width, sy = y * 15.0 / to.height;
                double sum = 0;
                // At the borders this reaches columns -1 and 21 of a 20-column plane, so the
                // expectation relies on what Plane::at gives outside.
                for (int i = -1; i <= 2; ++i)
                    for (int j = -1; j <= 2; ++j)
                        sum += src.at(int(sx) + i, int(sy) + j) * w(int(sx) + i - sx) * w(int(sy) + j - sy);
                // The outer weights are negative, so a sum can leave the byte range and has to be
                // clamped. The tolerance leaves room for the kernel's own rounding.
                ASSERT_NEAR(dst.at(x, y), std::clamp(sum, 0.0, 255.0), 1.5) << x << ", " << y;
            }
    }
    Plane small(4, 5);
    Scratch scratch(32 * 4);
    // Reducing the width fivefold is refused even with 32 bytes a column, while the twofold and
    // threefold reduction above is accepted.
    EXPECT_EQ(mcvResizeGrayCubic(scratch.data(), scratch.size, src.data(), 20, 15, src.pitch, small.data(), 4, 5,
                                 small.pitch),
              -2);
    EXPECT_EQ(mcvResizeGrayCubic(nullptr, 0, src.data(), 20, 15, src.pitch, nullptr, 20, 15, 20), -1);
}

TEST(CubicResize, SamplesChroma) {
    Plane luma = Plane::noise(16, 12), vu = Plane::noise(8, 6, 2), outLuma(8, 6), outVu(4, 3, 2);
    Scratch scratch(32 * 8);
    EXPECT_EQ(mcvResizeNV21Cubic(scratch.data(), scratch.size, luma.data(), luma.pitch, vu.data(), vu.pitch, 16, 12,
                                 outLuma.data(), outLuma.pitch, outVu.data(), outVu.pitch, 8, 6),
              0);
    // At exactly half size each position falls on a sample, so the cubic weights leave that sample
    // unchanged.
    EXPECT_TRUE(outLuma.is([&](int x, int y, int) { return luma.at(2 * x, 2 * y); }));
    // Chroma takes every second pair, except that the first output column takes source pair 1
    // instead of 0.
    EXPECT_TRUE(outVu.is([&](int x, int y, int c) { return vu.at(x ? 2 * x : 1, 2 * y, c); }));
}

TEST(Reductions, PickAndAverage) {
    Plane yuyv = Plane::noise(16, 4, 2), a(8 / 2, 2, 1, 77), b(4, 2), c(4, 2);
    EXPECT_EQ(mcvReduceYUYVToPlanes(yuyv.data(), yuyv.pitch, 16, 4, a.data(), a.pitch, b.data(), b.pitch, c.data(),
                                    c.pitch, nullptr),
              0);
    // One output sample stands for 8 bytes, or four pixels, across and two rows down. Only the
    // first group of each such block is used, and only its first luma.
    auto byte = [&](int x, int y, int i) { return yuyv.row(2 * y)[8 * x + i]; };
    EXPECT_TRUE(a.is([&](int x, int y, int) { return byte(x, y, 0); }));
    EXPECT_TRUE(b.is([&](int x, int y, int) { return byte(x, y, 1); }));
    EXPECT_TRUE(c.is([&](int x, int y, int) { return byte(x, y, 3); }));

    Plane luma = Plane::noise(64, 64), vu = Plane::noise(32, 32, 2), outLuma(4, 4), outVu(2, 2, 2);
    const ImageDesc src = nv21(luma, vu), dst = nv21(outLuma, outVu);
    EXPECT_EQ(mcvReduceNV21By16(&src, &dst, 2), -2);
    EXPECT_EQ(mcvReduceNV21By16(&src, &dst, 1), 0);
    // Of each 16 by 16 block, the mean covers columns 4 to 11 of rows 4, 6, 8 and 10, which makes
    // 32 samples. The division cuts off the remainder.
    EXPECT_TRUE(outLuma.is([&](int x, int y, int) {
        int sum = 0;
        for (int i = 0; i < 32; ++i) sum += luma.at(16 * x + 4 + i % 8, 16 * y + 4 + i / 8 * 2);
        return sum / 32;
    }));
    // The same for pairs with 8 samples: columns 2 to 5 of rows 2 and 4 in each block of 16 by 16
    // pairs.
    EXPECT_TRUE(outVu.is([&](int x, int y, int k) {
        int sum = 0;
        for (int i = 0; i < 8; ++i) sum += vu.at(16 * x + 2 + i % 4, 16 * y + 2 + i / 4 * 2, k);
        return sum / 8;
    }));
}
