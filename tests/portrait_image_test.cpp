// Image work of the mask: reduction, enlargement, turning, smoothing and combining.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "platform/yuv_pixel.h"
#include "platform_picture.h"
#include "portrait/area_reduce.h"
#include "portrait/mask_refine.h"
#include "portrait/mask_resize.h"
#include "portrait/optional/mask_arithmetic.h"
#include "portrait/optional/mask_tools.h"
#include "portrait/tone_tables.h"

namespace {

// The reduction as its definition says: every source pixel weighted, row by row, and what is left of a row that two
// output rows share carried over.
struct PlainReduction {
    // Computes the whole result at once into values, three numbers per pixel in B, G, R order, row
    // by row. The fixed-point steps are part of the definition, since the comparison is exact.
    PlainReduction(const Picture& src, int width, int height) : width(width), height(height) {
        const int w = src.desc.width, h = src.desc.height;
        const bool bgr = src.desc.format == PIXFMT_BGR24;
        // sx is the number of source columns per output column, and a the share of one source
        // pixel in an output pixel.
        const float sx = float(w) / float(width), a = 1 / (sx * (float(h) / float(height)));
        // Rounds to the nearest 16384th. For a reduction by 2 x 2 a whole pixel weighs 4096, and
        // four of them add up to 16384.
        const auto weight = [a](float f) { return uint64_t(int(2 * ((a * f) * 16384) + 1) >> 1); };
        // Height of an output row in 1024ths of a source row, rounded: 600 rows to 320 give 1920,
        // which is 1.875 rows.
        const int64_t step = ((int64_t(h) * 2048) / height + 1) >> 1;
        std::vector<uint64_t> sums(size_t(width) * 3), carried(sums.size());
        // pos is the lower edge of source row r in the same units, and k the output row being
        // collected.
        for (int64_t r = 0, k = 0, pos = 1024; r < h && k < height; ++r, pos += 1024) {
            std::fill(sums.begin(), sums.end(), 0);
            for (int x = 0; x < width; ++x)
                for (int c = 0; c < 3; ++c) {
                    const char letter = bgr ? "BGR"[c] : "YUV"[c];
                    const auto at = [&](int i) { return uint64_t(src.channel(letter, i, int(r))); };
                    // The output column spans begin to end, in source columns. With sx = 2.5
                    // column 1 spans 2.5 to 5: half of pixel 2, then pixels 3 and 4 whole.
                    const float begin = sx * float(x), end = begin + sx;
                    const int first = int(std::ceil(begin)), last = int(std::floor(end));
                    uint64_t& sum = sums[size_t(3 * x + c)];
                    if (begin < float(first)) sum += at(first - 1) * weight(float(first) - begin);
                    for (int i = first; i < last; ++i) sum += at(i) * weight(1);
                    // The threshold ignores slivers that come from float rounding; at the right
                    // border such a sliver would ask for a pixel beyond the row.
                    if (end - float(last) > 0.001) sum += at(last) * weight(end - float(last));
                }
            // How far this source row reaches past the end of the output row. The last source row
            // completes an output row even if it falls short.
            const int64_t over = pos - (k + 1) * step;
            const bool writes = over >= 0 || r == h - 1;
            for (size_t i = 0; i < sums.size(); ++i) {
                const uint64_t s = sums[i], before = carried[i];
                if (!writes) {
                    carried[i] += s;
                } else if (over <= 0) {
                    // The row belongs entirely to this output row. Shifting by 13, adding 1 and
                    // shifting by 1 divides by 16384 with rounding.
                    values.push_back(int((((before + s) >> 13) + 1) >> 1));
                    carried[i] = 0;
                } else {
                    // The source row is shared: with over = 256 three quarters go to the finished
                    // row and one quarter is carried to the next. The sum has 10 more fraction
                    // bits here, hence the shift by 23.
                    values.push_back(int((((s * uint64_t(1024 - over) + before * 1024) >> 23) + 1) >> 1));
                    carried[i] = ((s * uint64_t(over) >> 9) + 1) >> 1;
                }
            }
            k += writes;
        }
        // YUV is averaged first and converted afterwards, so the conversion sees means and not
        // single pixels.
        for (size_t i = 0; i < values.size(); i += 3) {
            // Weights are rounded one by one and may add up to more than 16384, as when 137.6
            // becomes 138, so a mean of white can exceed 255 and needs the clamp.
            uint8_t pixel[3];
            if (bgr)
                for (int c = 0; c < 3; ++c) pixel[c] = clampToByte(values[i + c]);
            else
                yuvToBgr(values[i], values[i + 1], values[i + 2], pixel);
            std::copy_n(pixel, 3, &values[i]);
        }
    }
    // Rows that rounding has left nothing for repeat the last one.
    int operator()(int x, int y, int c) const {
        // Fewer rows than height may exist. For 323 rows to 320 the step is 1034 instead of
        // 1033.6, the last source row completes output row 318, and 319 repeats it.
        const int rows = int(values.size()) / 3 / width;
        return values[size_t((std::min(y, rows - 1) * width + x) * 3 + c)];
    }
    int width, height;
    std::vector<int> values;
};

// The descriptor points into the plane, which has to outlive it.
ImageDesc grayOf(Plane& p) { return {PIXFMT_GRAY, p.width, p.height, {p.data()}, {p.pitch}}; }
ImageDesc bgrOf(Plane& p) { return {PIXFMT_BGR24, p.width, p.height, {p.data()}, {p.pitch}}; }

}  // namespace

TEST(PortraitImage, ReductionTakesTheMeanOfEachArea) {
    // Covers shared rows and columns, whole factors, unequal factors in the two directions, and
    // one case of equal size.
    const struct {
        uint32_t format;
        int width, height, toWidth, toHeight;
    } cases[] = {
        {PIXFMT_NV21, 800, 600, 320, 320}, {PIXFMT_NV21, 64, 48, 32, 24},       {PIXFMT_NV12, 1032, 520, 516, 260},
        {PIXFMT_NV21, 101, 99, 48, 48},    {PIXFMT_BGR24, 1001, 323, 320, 320}, {PIXFMT_BGR24, 33, 4790, 8, 320},
        {PIXFMT_YUYV, 66, 40, 20, 20},     {PIXFMT_I420, 66, 40, 20, 20},       {PIXFMT_NV21, 41, 39, 41, 39},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.format << std::dec << " " << c.width << " x " << c.height);
        const Picture source(c.format, c.width, c.height, true, true);
        // Computed once and compared with both runs, so the result must not depend on how the work
        // is cut into bands.
        const PlainReduction expected(source, c.toWidth, c.toHeight);
        withAndWithoutPool([&](ParallelEngine* pool) {
            Plane result(c.toWidth, c.toHeight, 3);
            ImageDesc out = bgrOf(result);
            ASSERT_EQ(reduceToBgr(pool, &source.desc, &out), 0u);
            EXPECT_TRUE(result.is(expected));
        });
    }
    Plane white(4032, 3024, 3, 255), result(320, 320, 3, 7), larger(4033, 10, 3, 7);
    ImageDesc in = bgrOf(white), out = bgrOf(result), wide = bgrOf(larger);
    EXPECT_EQ(pmaskConvertResize(nullptr, &in, &out), 0u);
    // 3024 rows to 320 give a step of 9677 instead of 9676.8. After 320 rows that is 64 / 1024 of
    // a source row too much, which the last output row lacks.
    EXPECT_TRUE(result.is([](int, int y, int) { return y < 319 ? 255 : 254; }));  // rounding leaves the last row short
    // An output wider than the source gives 0 as well, but the plane keeps its fill of 7.
    EXPECT_EQ(pmaskConvertResize(nullptr, &in, &wide), 0u);
    EXPECT_TRUE(larger.is([](int, int, int) { return 7; }));
    in.format = PIXFMT_RGB24;
    EXPECT_EQ(pmaskConvertResize(nullptr, &in, &out), 3u);

    Plane gray(1000, 1000, 3, 200), tiny(30, 30, 3);  // each pixel the mean of as many as in 110 megapixels
    in = bgrOf(gray), out = bgrOf(tiny);
    EXPECT_EQ(reduceToBgr(nullptr, &in, &out), 0u);
    EXPECT_TRUE(tiny.is([](int, int, int) { return 200; }));
}

TEST(PortraitImage, DoublingKeepsPixelsAtEvenPlaces) {
    for (int height : {1, 2, 3, 15, 16})
        withAndWithoutPool([&](ParallelEngine* pool) {
            Plane source = Plane::noise(21, height), result(42, 2 * height), inverted(42, 2 * height);
            ImageDesc in = grayOf(source), out = grayOf(result), other = grayOf(inverted);
            EXPECT_EQ(pmaskResizeImage(nullptr, pool, &in, &out), 0u);
            EXPECT_EQ(resizeInverted(pool, &in, &other), 0u);
            // An even column is the source pixel itself, an odd one the mean of two neighbours,
            // rounded down. Column 41 has no right neighbour and repeats pixel 20.
            const auto across = [&](int x, int y) { return (source.at(x / 2, y) + source.at((x + 1) / 2, y)) / 2; };
            // Rounds down twice, first across and then down. The pixels 1, 2 above 2, 3 give 1 and
            // 2, then 1, although their common mean is 2.
            const auto expected = [&](int x, int y, int) {
                return (across(x, y / 2) + across(x, std::min((y + 1) / 2, height - 1))) / 2;
            };
            EXPECT_TRUE(result.is(expected));
            // The inversion applies to the finished value, after both roundings.
            EXPECT_TRUE(inverted.is([&](int x, int y, int c) { return 255 - expected(x, y, c); }));
        });
}

TEST(PortraitImage, ResizesEveryFormatItKnows) {
    for (uint32_t format : {PIXFMT_GRAY, PIXFMT_BGR24, PIXFMT_NV12, PIXFMT_NV21, PIXFMT_I420}) {
        ImageDesc source = {}, result = {};
        ASSERT_EQ(pmaskAllocImage(nullptr, 20, 12, format, &source), 0u);
        ASSERT_EQ(pmaskAllocImage(nullptr, 36, 40, format, &result), 0u);
        const FormatGeometry& f = *formatGeometry(format);
        // Each plane holds its own constant, which any blend must reproduce. A mixed-up plane or a
        // wrong plane size shows at the last byte, the one checked below.
        for (int p = 0; p < f.planes; ++p)
            std::memset(source.plane[p], 40 + p, size_t(source.pitch[p]) * (12 >> f.plane[p].shiftY));
        EXPECT_EQ(pmaskResizeImage(nullptr, nullptr, &source, &result), 0u);
        for (int p = 0; p < f.planes; ++p)
            EXPECT_EQ(
                result.plane[p][((40 >> f.plane[p].shiftY) - 1) * result.pitch[p] + (36 >> f.plane[p].shiftX) - 1],
                40 + p)
                << format;
        pmaskFreeImage(nullptr, &source);
        pmaskFreeImage(nullptr, &result);
    }
    // Packed 4:2:2: the luma is that of a gray image, but for the last pair.
    Picture packed(PIXFMT_YUYV, 20, 12, true), larger(PIXFMT_YUYV, 50, 30, false);
    Plane gray(20, 12), resized(50, 30);
    // Copies the luma out of the packed pixels, so that the gray resize can serve as the
    // reference.
    for (int y = 0; y < 12; ++y)
        for (int x = 0; x < 20; ++x) gray.row(y)[x] = uint8_t(packed.channel('Y', x, y));
    ImageDesc from = grayOf(gray), to = grayOf(resized);
    EXPECT_EQ(pmaskResizeImage(nullptr, nullptr, &packed.desc, &larger.desc), 0u);
    EXPECT_EQ(pmaskResizeImage(nullptr, nullptr, &from, &to), 0u);
    for (int y = 0; y < 30; ++y)
        for (int x = 0; x < 46; ++x) ASSERT_EQ(larger.channel('Y', x, y), resized.at(x, y)) << x << " " << y;
    // Chroma is compared at two opposite corners, where the result has to equal the corner of the
    // source.
    EXPECT_EQ(larger.channel('U', 0, 0), packed.channel('U', 0, 0));
    EXPECT_EQ(larger.channel('V', 49, 29), packed.channel('V', 19, 11));

    ImageDesc odd = {PIXFMT_NV21, 3, 4, {}, {}}, unknown = {PIXFMT_I444, 4, 4, {}, {}};
    EXPECT_EQ(pmaskCheckImage(&odd), 2u);
    EXPECT_EQ(pmaskCheckImage(&unknown), 3u);
}

// Turns with a code and then applies the same code with the last argument 1, which has to bring
// the source back.
TEST(PortraitImage, TurnsAreUndone) {
    for (int bytes : {1, 3}) {
        Plane source = Plane::noise(7, 5, bytes);
        for (uint32_t code = 0; code <= 5; ++code) {
            // Codes 2 and 3 exchange width and height.
            const bool turned = code == 2 || code == 3;
            Plane there(turned ? 5 : 7, turned ? 7 : 5, bytes), back(7, 5, bytes);
            EXPECT_EQ(
                pmaskRotateImage(nullptr, source.data(), 7, 5, source.pitch, bytes, there.data(), there.pitch, code, 0),
                0u);
            // Code 2 mirrors along the diagonal, 3 turns by 270 degrees clockwise, 4 puts the
            // bottom row on top, and 0, 1 and 5 copy.
            EXPECT_TRUE(there.is([&](int x, int y, int c) {
                return code == 2   ? source.at(y, x, c)
                       : code == 3 ? source.at(6 - y, x, c)
                       : code == 4 ? source.at(x, 4 - y, c)
                                   : source.at(x, y, c);
            }));
            // The way back starts from the turned plane, so its width and height are passed, not
            // those of the source.
            EXPECT_EQ(pmaskRotateImage(nullptr, there.data(), there.width, there.height, there.pitch, bytes,
                                       back.data(), back.pitch, code, 1),
                      0u);
            EXPECT_TRUE(back.is([&](int x, int y, int c) { return source.at(x, y, c); })) << code;
        }
    }
}

TEST(PortraitImage, AllocationKeepsWhatFits) {
    ImageDesc image = {};
    ASSERT_EQ(pmaskAllocImage(nullptr, 7, 5, PIXFMT_I420, &image), 0u);
    // The 7 luma columns take a pitch of 8. Chroma is rounded up to 4 columns and 3 rows, so its
    // planes lie 12 bytes apart.
    EXPECT_EQ(image.pitch[0], 8);
    EXPECT_EQ(image.plane[2] - image.plane[1], 3 * 4);
    // The last byte of the last plane serves as a mark: it survives the second call because an
    // image that already fits keeps its memory.
    image.plane[2][11] = 9;
    EXPECT_EQ(pmaskAllocImage(nullptr, 7, 5, PIXFMT_I420, &image), 0u);
    EXPECT_EQ(image.plane[2][11], 9);
    EXPECT_EQ(pmaskAllocImage(nullptr, 7, 5, PIXFMT_NV16, &image), 3u);
    EXPECT_EQ(pmaskAllocImage(nullptr, 0, 5, PIXFMT_GRAY, &image), 2u);
    ASSERT_EQ(pmaskAllocImage(nullptr, 9, 5, PIXFMT_GRAY, &image), 0u);
    FaceRect box;
    // 255 counts as outside the mask, so the box is empty and its right edge 0. The 9 columns have
    // a pitch of 12.
    std::memset(image.plane[0], 255, 12 * 5);
    pmaskGetMaskBounds(&image, &box);
    EXPECT_EQ(box.right, 0);
    // Sets the pixels (3, 1) and (4, 2).
    image.plane[0][12 + 3] = image.plane[0][24 + 4] = 1;
    pmaskGetMaskBounds(&image, &box);
    // Packs the four edges into decimal digits: left 3, top 1, right 5, bottom 3. Right and bottom
    // lie one past the last mask pixel.
    EXPECT_EQ(box.left * 1000 + box.top * 100 + box.right * 10 + box.bottom, 3153);
    pmaskFreeImage(nullptr, &image);
    // Freeing an image a second time has to be harmless.
    pmaskFreeImage(nullptr, &image);
}

TEST(PortraitImage, DomainTransformKeepsEdges) {
    withAndWithoutPool([&](ParallelEngine* pool) {
        Plane step(360, 120, 1, 0);
        for (int y = 0; y < 120; ++y) std::fill_n(step.row(y) + 180, 180, 255);
        ImageDesc image = grayOf(step);
        // The call that differs just in its last argument, 30 instead of 50, is refused with 2.
        EXPECT_EQ(pmaskDomainTransform(pool, &image, 1, 100, 30), 2u);
        EXPECT_EQ(pmaskDomainTransform(pool, &image, 1, 100, 50), 0u);
        // The edge at column 180 must stay perfectly sharp, with no value between 0 and 255.
        EXPECT_TRUE(step.is([](int x, int, int) { return x < 180 ? 0 : 255; }));
        // Coordinates grow far beyond 16 bits here, and no window reaches over an edge.
        Plane stripes(4000, 130, 1, 0);
        // Five columns dark, five bright, which makes 799 full-height edges in a row.
        for (int y = 0; y < 130; ++y)
            for (int x = 0; x < 4000; ++x) stripes.row(y)[x] = x / 5 % 2 ? 255 : 0;
        image = grayOf(stripes);
        EXPECT_EQ(pmaskDomainTransform(pool, &image, 1, 100, 50), 0u);
        EXPECT_TRUE(stripes.is([](int x, int, int) { return x / 5 % 2 ? 254 : 0; }));  // 5 * 255 / 5, rounded down
        Plane narrow(50, 110, 1, 255);
        image = grayOf(narrow);
        pmaskDomainTransform(pool, &image, 1, 100, 50);
        // Even a constant 255 comes out one lower in this plane, while the bright half of the step
        // above keeps 255.
        EXPECT_TRUE(narrow.is([](int, int, int) { return 254; }));
    });
}

TEST(PortraitImage, FiltersAndCombinations) {
    withAndWithoutPool([&](ParallelEngine* pool) {
        // A radius of 49 makes a window of 99 x 99, larger than the 33 x 20 plane, so most of it
        // is repeated border.
        for (int radius : {0, 1, 3, 5, 49}) {
            Plane source = Plane::noise(33, 20), inPlace = source;
            ImageDesc image = grayOf(inPlace);
            // Input and output are the same image, so the filter must not read pixels it has
            // already replaced.
            EXPECT_EQ(pmaskBoxFilter(nullptr, pool, &image, &image, radius), 0u);
            const int side = 2 * radius + 1;
            // The division is replaced by a factor cut down to an integer, 466033 for a side of 3.
            // For a side of 99 it is 427, and a white area comes out as 254. The sum times the
            // factor stays below 2^32.
            const uint32_t reciprocal = (1u << 22) / uint32_t(side * side);
            EXPECT_TRUE(inPlace.is([&](int x, int y, int) {
                uint32_t sum = 0;
                for (int j = -radius; j <= radius; ++j)
                    for (int i = -radius; i <= radius; ++i) sum += uint32_t(source.at(x + i, y + j));
                return int((sum * reciprocal + (1u << 21)) >> 22);
            })) << radius;
            // Two passes are two filters.
            Plane twice = source;
            ImageDesc blurred = grayOf(twice);
            EXPECT_EQ(pmaskBlurXY(nullptr, pool, &blurred, radius, 1, 0), 0u);
            // inPlace has been through the first filter and checked above; this second one, of
            // radius 1, makes it the reference for the two passes of pmaskBlurXY.
            EXPECT_EQ(pmaskBoxFilter(nullptr, pool, &image, &image, 1), 0u);
            EXPECT_TRUE(twice.is([&](int x, int y, int) { return inPlace.at(x, y); }));
        }
        Plane a = Plane::noise(9, 3, 1, 1), b = Plane::noise(9, 3, 1, 2), larger = a, curved = a;
        ImageDesc p = grayOf(a), q = grayOf(b), out = grayOf(larger), tones = grayOf(curved);
        // The last argument chooses: 1 takes the larger value, 0 the smaller. out starts as a copy
        // of a and is input and output at once here.
        EXPECT_EQ(pmaskMinImages(pool, &out, &q, &out, 1), 0u);
        EXPECT_TRUE(larger.is([&](int x, int y, int) { return std::max(a.at(x, y), b.at(x, y)); }));
        EXPECT_EQ(pmaskMinImages(pool, &p, &q, &out, 0), 0u);
        EXPECT_TRUE(larger.is([&](int x, int y, int) { return std::min(a.at(x, y), b.at(x, y)); }));
        EXPECT_EQ(pmaskApplyLutParallel(pool, &tones, pmaskBrightenTable, pmaskSCurveTable), 0u);
        // The first table is applied first and its result looked up in the second; the other order
        // would give different tones.
        EXPECT_TRUE(curved.is([&](int x, int y, int) { return pmaskSCurveTable[pmaskBrightenTable[a.at(x, y)]]; }));
        // One column less than the inputs is enough for a refusal.
        out.width = 8;
        EXPECT_EQ(pmaskMinImages(pool, &p, &q, &out, 0), 2u);
    });
}
