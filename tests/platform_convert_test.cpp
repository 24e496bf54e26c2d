// Every colour converter against a model that looks up one pixel at a time.
#include <cmath>
#include <functional>

#include "platform/color_bands.h"
#include "platform/mcv/optional/color_cvt.h"
#include "platform/mcv/optional/converters.h"
#include "platform/optional/forced_cpus.h"
#include "platform_picture.h"

namespace {

// ---- The colours of one pixel: R, G, B to Y, U, V or back, before they are cut to 0 .. 255 ----

using Color = cv::Vec3d;
using Equation = Color (*)(double, double, double);

Color forward(double r, double g, double b, double u, double v) {
    const double y = std::floor((19 * r + 38 * g + 7 * b) / 64);
    return {y, std::floor((b - y) * u) + 128, std::floor((r - y) * v) + 128};
}
Color integerForward(double r, double g, double b) { return forward(r, g, b, 9 / 16.0, 91 / 128.0); }
Color coarseForward(double r, double g, double b) { return forward(r, g, b, 1 / 2.0, 7 / 8.0); }
Color mixedForward(double r, double g, double b) { return forward(r, g, b, 9 / 16.0, 23 / 32.0); }

// Towards zero; a sum that should be a whole number counts as one.
double truncated(double v) { return std::trunc(v + std::copysign(1e-9, v)); }
Color decimalForward(double r, double g, double b) {
    return {truncated(0.299 * r + 0.587 * g + 0.114 * b), truncated(-0.1678 * r - 0.3313 * g + 0.5 * b) + 128,
            truncated(0.5 * r - 0.4187 * g - 0.0813 * b) + 128};
}

Color integerInverse(double y, double u, double v) {
    u = (u - 128) / 32, v = (v - 128) / 32;
    return {y + std::floor(45 * v), y - std::floor(23 * v) - std::floor(11 * u), y + std::floor(57 * u)};
}
Color roundedInverse(double y, double u, double v) {
    u = (u - 128) / 32, v = (v - 128) / 32;
    return {std::floor(y + 45 * v + 0.5), std::floor(y - 23 * v - 11 * u + 0.5), std::floor(y + 57 * u + 0.5)};
}
Color decimalInverse(double y, double u, double v) {
    u -= 128, v -= 128;
    return {truncated(y + 1.402 * v), truncated(y - 0.714 * v - 0.344 * u), truncated(y + 1.772 * u)};
}

Color same(double a, double b, double c) { return {a, b, c}; }

// ---- The converters ----

enum Sizes {
    Every,        // an odd last column and row have chroma of their own
    RoundedDown,  // they take their neighbours'
    Pairs,        // the destination keeps its odd last column
    Blocks,       // and its odd last row; both rows of a block have the chroma of the first
};

struct Case {
    std::function<uint32_t(const ImageDesc*, ImageDesc*, uint8_t alpha)> convert;
    uint32_t from, to;
    Equation colors;
    Sizes sizes;
    cv::Size smallest = {2, 2};
    int slot = -1;
};

const cv::Size kFlat(2, 1), kAny(1, 1), kSquare(2, 2);

const Case kConverters[] = {
    {mcvCvtBGR24ToNV12, PIXFMT_BGR24, PIXFMT_NV12, integerForward, Every, kSquare, 24},
    {mcvCvtRGB24ToNV12, PIXFMT_RGB24, PIXFMT_NV12, integerForward, Every},
    {mcvCvtBGRA32ToNV12, PIXFMT_BGRA32, PIXFMT_NV12, integerForward, Every, kSquare, 19},
    {mcvCvtRGBA32ToNV12, PIXFMT_RGBA32, PIXFMT_NV12, integerForward, Every, kSquare, 16},
    {mcvCvtBGR24ToNV21, PIXFMT_BGR24, PIXFMT_NV21, integerForward, Every, kSquare, 23},
    {mcvCvtRGB24ToNV21, PIXFMT_RGB24, PIXFMT_NV21, integerForward, Every},
    {mcvCvtBGRA32ToNV21, PIXFMT_BGRA32, PIXFMT_NV21, decimalForward, Every, kSquare, 18},
    {mcvCvtRGBA32ToNV21, PIXFMT_RGBA32, PIXFMT_NV21, decimalForward, Every, kSquare, 15},
    {mcvCvtBGR24ToI420, PIXFMT_BGR24, PIXFMT_I420, integerForward, Every, kSquare, 22},
    {mcvCvtRGB24ToI420, PIXFMT_RGB24, PIXFMT_I420, integerForward, Every, kSquare, 21},
    {mcvCvtBGRA32ToI420, PIXFMT_BGRA32, PIXFMT_I420, integerForward, Every, kSquare, 20},
    {mcvCvtRGBA32ToI420, PIXFMT_RGBA32, PIXFMT_I420, integerForward, Every, kSquare, 17},
    {mcvCvtBGRA32ToNV16, PIXFMT_BGRA32, PIXFMT_NV16, coarseForward, Every, kSquare, 40},
    {mcvCvtRGBA32ToNV16, PIXFMT_RGBA32, PIXFMT_NV16, mixedForward, Every, kSquare, 42},
    {mcvCvtBGR24ToI422H, PIXFMT_BGR24, PIXFMT_I422H, integerForward, RoundedDown, kFlat},
    {mcvCvtRGB24ToI422H, PIXFMT_RGB24, PIXFMT_I422H, integerForward, RoundedDown, kFlat},
    {mcvCvtRGB24ToYV24, PIXFMT_RGB24, PIXFMT_YV24, integerForward, Every, kAny},

    {mcvCvtBGR24ToYUYV, PIXFMT_BGR24, PIXFMT_YUYV, integerForward, RoundedDown, kFlat, 45},
    {mcvCvtRGB24ToYUYV, PIXFMT_RGB24, PIXFMT_YUYV, integerForward, RoundedDown, kFlat},
    {mcvCvtRGBA32ToYUYV, PIXFMT_RGBA32, PIXFMT_YUYV, integerForward, RoundedDown, kFlat},
    {mcvCvtBGR24ToYVYU, PIXFMT_BGR24, PIXFMT_YVYU, integerForward, RoundedDown, kFlat},
    {mcvCvtRGB24ToYVYU, PIXFMT_RGB24, PIXFMT_YVYU, integerForward, RoundedDown, kFlat},
    {mcvCvtBGR24ToUYVY, PIXFMT_BGR24, PIXFMT_UYVY, integerForward, RoundedDown, kFlat},
    {mcvCvtRGB24ToUYVY, PIXFMT_RGB24, PIXFMT_UYVY, integerForward, RoundedDown, kFlat},
    {mcvCvtBGR24ToVYUY, PIXFMT_BGR24, PIXFMT_VYUY, integerForward, RoundedDown, kFlat},
    {mcvCvtRGB24ToVYUY, PIXFMT_RGB24, PIXFMT_VYUY, integerForward, RoundedDown, kFlat},

    {mcvCvtNV21ToBGR24, PIXFMT_NV21, PIXFMT_BGR24, roundedInverse, Blocks, kSquare, 2},
    {mcvCvtNV21ToRGB24, PIXFMT_NV21, PIXFMT_RGB24, integerInverse, Blocks, kSquare, 1},
    {mcvCvtNV21ToBGRA32, PIXFMT_NV21, PIXFMT_BGRA32, decimalInverse, Blocks, kSquare, 4},
    {mcvCvtNV21ToRGBA32, PIXFMT_NV21, PIXFMT_RGBA32, roundedInverse, Blocks, kSquare, 0},
    {mcvCvtNV12ToBGR24, PIXFMT_NV12, PIXFMT_BGR24, roundedInverse, Blocks, kSquare, 8},
    {mcvCvtNV12ToBGRA32, PIXFMT_NV12, PIXFMT_BGRA32, integerInverse, Blocks, kSquare, 7},
    {mcvCvtNV12ToRGBA32, PIXFMT_NV12, PIXFMT_RGBA32, integerInverse, Blocks, kSquare, 6},
    {mcvCvtI420ToBGR24, PIXFMT_I420, PIXFMT_BGR24, integerInverse, Blocks, kSquare, 14},
    {mcvCvtI420ToRGB24, PIXFMT_I420, PIXFMT_RGB24, integerInverse, Blocks, kSquare, 10},
    {mcvCvtI420ToBGRA32, PIXFMT_I420, PIXFMT_BGRA32, integerInverse, Blocks, kSquare, 13},
    {mcvCvtI420ToRGBA32, PIXFMT_I420, PIXFMT_RGBA32, integerInverse, Blocks, kSquare, 9},
    {mcvCvtYV12ToBGR24, PIXFMT_YV12, PIXFMT_BGR24, integerInverse, Every},
    {mcvCvtYV12ToRGB24, PIXFMT_YV12, PIXFMT_RGB24, integerInverse, Every},
    {mcvCvtNV16ToBGRA32, PIXFMT_NV16, PIXFMT_BGRA32, integerInverse, Pairs, kSquare, 41},
    {mcvCvtNV16ToRGBA32, PIXFMT_NV16, PIXFMT_RGBA32, integerInverse, Pairs, kSquare, 43},
    {mcvCvtYUYVToBGR24, PIXFMT_YUYV, PIXFMT_BGR24, integerInverse, RoundedDown, kFlat, 44},
    {mcvCvtYUYVToRGB24, PIXFMT_YUYV, PIXFMT_RGB24, integerInverse, RoundedDown, kFlat},
    {mcvCvtYUYVToRGBA32, PIXFMT_YUYV, PIXFMT_RGBA32, integerInverse, RoundedDown, kFlat},

    {mcvCvtI420ToNV21, PIXFMT_I420, PIXFMT_NV21, same, Blocks, kSquare, 11},
    {mcvCvtNV21ToI420, PIXFMT_NV21, PIXFMT_I420, same, Blocks, kSquare, 3},
    {mcvCvtNV12ToI420, PIXFMT_NV12, PIXFMT_I420, same, Blocks, kSquare, 5},
    {mcvCvtI422HToI420, PIXFMT_I422H, PIXFMT_I420, same, Pairs, kSquare, 25},
    {mcvCvtI422HToNV21, PIXFMT_I422H, PIXFMT_NV21, same, Pairs, kSquare, 26},
    {mcvCvtI422HToNV12, PIXFMT_I422H, PIXFMT_NV12, same, Pairs, kSquare, 27},
    {mcvCvtI422HToYUYV, PIXFMT_I422H, PIXFMT_YUYV, same, Pairs, kSquare, 28},
    {mcvCvtI422HToNV16, PIXFMT_I422H, PIXFMT_NV16, same, Pairs, kSquare, 29},
    {mcvCvtI422VToI420, PIXFMT_I422V, PIXFMT_I420, same, Blocks, kSquare, 30},
    {mcvCvtI422VToNV21, PIXFMT_I422V, PIXFMT_NV21, same, Blocks, kSquare, 31},
    {mcvCvtI422VToNV12, PIXFMT_I422V, PIXFMT_NV12, same, Blocks, kSquare, 32},
    {mcvCvtI422VToYUYV, PIXFMT_I422V, PIXFMT_YUYV, same, Blocks, kSquare, 33},
    {mcvCvtI422VToNV16, PIXFMT_I422V, PIXFMT_NV16, same, Blocks, kSquare, 34},
    {mcvCvtI444ToI420, PIXFMT_I444, PIXFMT_I420, same, Blocks, kSquare, 35},
    {mcvCvtI444ToNV21, PIXFMT_I444, PIXFMT_NV21, same, Blocks, kSquare, 36},
    {mcvCvtI444ToNV12, PIXFMT_I444, PIXFMT_NV12, same, Blocks, kSquare, 37},
    {mcvCvtI444ToYUYV, PIXFMT_I444, PIXFMT_YUYV, same, Blocks, kSquare, 38},
    {mcvCvtI444ToNV16, PIXFMT_I444, PIXFMT_NV16, same, Pairs, kSquare, 39},
    {mcvCvtYUYVToNV12, PIXFMT_YUYV, PIXFMT_NV12, same, Pairs},
    {mcvCvtYUYVToI420, PIXFMT_YUYV, PIXFMT_I420, same, Blocks},
    {mcvCvtI420ToYUYV, PIXFMT_I420, PIXFMT_YUYV, same, Blocks, kSquare, 12},
    {mcvCvtNV12ToYUYV, PIXFMT_NV12, PIXFMT_YUYV, same, Blocks},
    {mcvCvtNV21ToYUYV, PIXFMT_NV21, PIXFMT_YUYV, same, Pairs},
    {mcvCvtYUV24ToNV21, PIXFMT_YUV24, PIXFMT_NV21, same, RoundedDown},
    {mcvCvtNV21ToYUV24, PIXFMT_NV21, PIXFMT_YUV24, same, RoundedDown},

    {mcvCvtRGB24ToRGB565, PIXFMT_RGB24, PIXFMT_RGB565, same, Every},
    {mcvCvtBGR24ToRGB565, PIXFMT_BGR24, PIXFMT_RGB565, same, Every},
    {mcvCvtRGB24ToBGR565, PIXFMT_RGB24, PIXFMT_BGR565, same, Every},
    {mcvCvtBGR24ToBGR565, PIXFMT_BGR24, PIXFMT_BGR565, same, Every},
    {mcvCvtBGR24ToARGB32, PIXFMT_BGR24, PIXFMT_ARGB32, same, Every, kAny},
    {mcvCvtRGB24ToARGB32, PIXFMT_RGB24, PIXFMT_ARGB32, same, Every, kAny},
    {mcvCvtRGBA32ToBGR24, PIXFMT_RGBA32, PIXFMT_BGR24, same, Every, kAny},
    {mcvCvtRGB24ToBGR24, PIXFMT_RGB24, PIXFMT_BGR24, same, Every, kAny},
};

// ---- The model ----

int expectedByte(const Case& c, const Picture& src, const Picture& dst, int plane, int x, int y, int byte, int alpha) {
    const char letter = dst.pattern.planes[size_t(plane)][size_t(byte)];
    const int wholeWidth = src.desc.width & ~1, wholeHeight = src.desc.height & ~1;
    x = x * dst.subX(plane) + (letter == 'y');
    y *= dst.subY(plane);
    if (x >= (c.sizes == Pairs || c.sizes == Blocks ? wholeWidth : src.desc.width)) return Picture::kOld;
    if (y >= (c.sizes == Blocks ? wholeHeight : src.desc.height)) return Picture::kOld;
    const bool sharedChroma = dst.subX(plane) == 2 && (letter == 'U' || letter == 'V');
    if (c.sizes == RoundedDown && sharedChroma && x == wholeWidth) return Picture::kOld;
    if (letter == 'A') return alpha;

    Color color;
    if (src.pattern.planes[0].find('Y') == std::string::npos) {
        color = c.colors(src.channel('R', x, y), src.channel('G', x, y), src.channel('B', x, y));
    } else {
        const int chromaX = c.sizes == RoundedDown ? std::min(x, wholeWidth - 1) : x;
        const int chromaY = c.sizes == Blocks ? y & ~1 : y;
        color =
            c.colors(src.channel('Y', x, y), src.channel('U', chromaX, chromaY), src.channel('V', chromaX, chromaY));
    }
    for (double& v : color.val) v = std::clamp(v, 0.0, 255.0);

    if (letter == 'l' || letter == 'h') {
        const int r = int(color[0]) / 8, g = int(color[1]) / 4, b = int(color[2]) / 8;
        const int word = c.to == PIXFMT_RGB565 ? r * 2048 + g * 32 + b : b * 2048 + g * 32 + r;
        return letter == 'l' ? word % 256 : word / 256;
    }
    return int(color[letter == 'Y' || letter == 'y' || letter == 'R' ? 0 : letter == 'U' || letter == 'G' ? 1 : 2]);
}

void expectConverts(const Case& c) {
    SCOPED_TRACE(std::string(patternOf(c.from).name) + " to " + patternOf(c.to).name);
    constexpr int kAlpha = 0x42;
    for (cv::Size size :
         {cv::Size(1, 1), cv::Size(2, 1), cv::Size(1, 2), cv::Size(2, 2), cv::Size(5, 3), cv::Size(17, 9),
          cv::Size(33, 4), cv::Size(67, 5), cv::Size(513, 2), cv::Size(1026, 3), cv::Size(20, 61)}) {
        const Picture src(c.from, size.width, size.height, true, c.sizes == RoundedDown);
        Picture dst(c.to, size.width, size.height, false, c.sizes == RoundedDown);
        const bool fits = size.width >= c.smallest.width && size.height >= c.smallest.height;
        EXPECT_EQ(c.convert(&src.desc, &dst.desc, kAlpha), fits ? 0 : ~1u) << size;
        for (size_t p = 0; p < dst.planes.size(); ++p)
            EXPECT_TRUE(dst.planes[p].is([&](int x, int y, int byte) {
                return fits ? expectedByte(c, src, dst, int(p), x, y, byte, kAlpha) : Picture::kOld;
            })) << "plane "
                << p;
    }
}

}  // namespace

TEST(Converters, ConvertEveryPixelAndNothingElse) {
    for (const Case& c : kConverters) expectConverts(c);
}

TEST(Converters, GiveKnownColors) {
    auto pixel = [](const mcv::Converter& convert, Color color) {
        Picture src(convert.source, 2, 2, false), dst(convert.destination, 2, 2, false);
        const std::string letters = src.pattern.planes[0] == "Y" ? "YUV" : "RGB";
        for (size_t p = 0; p < src.planes.size(); ++p)
            for (int y = 0; y < src.planes[p].height; ++y)
                for (int i = 0; i < src.planes[p].width * src.planes[p].bytes; ++i) {
                    const size_t c = letters.find(src.pattern.planes[p][size_t(i % src.planes[p].bytes)]);
                    if (c != std::string::npos) src.planes[p].row(y)[i] = uint8_t(color[int(c)]);
                }
        EXPECT_EQ(convert(&src.desc, &dst.desc), 0u);
        const char* out = letters == "RGB" ? "YUV" : "RGB";
        return Color(dst.channel(out[0], 1, 1), dst.channel(out[1], 1, 1), dst.channel(out[2], 1, 1));
    };
    EXPECT_EQ(pixel(mcvCvtBGR24ToNV21, {200, 100, 50}), Color(124, 86, 182));
    EXPECT_EQ(pixel(mcvCvtBGR24ToNV21, {0, 0, 255}), Color(27, 255, 108));
    EXPECT_EQ(pixel(mcvCvtBGRA32ToNV21, {255, 0, 0}), Color(76, 86, 255));
    EXPECT_EQ(pixel(mcvCvtBGRA32ToNV21, {37, 37, 37}), Color(37, 128, 128));
    EXPECT_EQ(pixel(mcvCvtBGRA32ToNV16, {255, 128, 0}), Color(151, 52, 219));
    EXPECT_EQ(pixel(mcvCvtRGBA32ToNV16, {255, 128, 0}), Color(151, 43, 202));
    EXPECT_EQ(pixel(mcvCvtI420ToBGR24, {100, 129, 128}), Color(100, 100, 101));
    EXPECT_EQ(pixel(mcvCvtNV21ToBGR24, {100, 129, 128}), Color(100, 100, 102));
    EXPECT_EQ(pixel(mcvCvtNV21ToBGRA32, {10, 127, 128}), Color(10, 10, 8));
}

TEST(Converters, RefuseOtherFormatsAndNull) {
    const Picture src(PIXFMT_RGB24, 4, 4, true);
    Picture dst(PIXFMT_NV12, 4, 4, false);
    EXPECT_EQ(mcvCvtBGR24ToNV12(&src.desc, &dst.desc), ~1u);
    EXPECT_EQ(mcvCvtRGB24ToNV21(&src.desc, &dst.desc), ~1u);
    EXPECT_EQ(mcvCvtRGB24ToNV12(nullptr, &dst.desc), ~0u);
    EXPECT_EQ(mcvCvtRGB24ToNV12(&src.desc, nullptr), ~0u);
    EXPECT_TRUE(dst.planes[0].is([](int, int, int) { return Picture::kOld; }));
}

TEST(PhotoConversion, ConvertsEveryPixelAndNothingElse) {
    using Convert = uint32_t (*)(ParallelEngine*, int32_t, const ImageDesc*, ImageDesc*);
    withAndWithoutPool([](ParallelEngine* pool) {
        auto on = [=](Convert convert) {
            return [=](const ImageDesc* src, ImageDesc* dst, uint8_t) { return convert(pool, 8, src, dst); };
        };
        const Case cases[] = {
            {on(imgCvtBGR24ToNV21Bands), PIXFMT_BGR24, PIXFMT_NV21, integerForward, RoundedDown},
            {on(imgCvtRGB24ToNV21Bands), PIXFMT_RGB24, PIXFMT_NV21, integerForward, RoundedDown},
            {on(imgCvtNV21ToBGR24Bands), PIXFMT_NV21, PIXFMT_BGR24, roundedInverse, RoundedDown},
            {on(imgCvtNV21ToRGB24Bands), PIXFMT_NV21, PIXFMT_RGB24, integerInverse, RoundedDown},
            {on(imgCvtBGR24ToYUYVBands), PIXFMT_BGR24, PIXFMT_YUYV, integerForward, RoundedDown, kFlat},
        };
        for (const Case& c : cases) {
            expectConverts(c);
            const Picture src(c.from, 16, 16, true);
            Picture larger(c.to, 16, 17, false);
            EXPECT_EQ(c.convert(&src.desc, &larger.desc, 0), ~1u);
            EXPECT_TRUE(larger.planes[0].is([](int, int, int) { return Picture::kOld; }));
        }
    });
}

TEST(ChromaForEveryPixel, TurnsIntoBgr) {
    Plane luma = Plane::noise(37, 21), vu = Plane::noise(37, 21, 2, 3);
    luma.row(0)[0] = 128;
    vu.row(0)[0] = vu.row(0)[1] = 128;
    withAndWithoutPool([&](ParallelEngine* pool) {
        Plane dst(37, 21, 3, 77);
        imgNV21ToBGR24Q14Bands(pool, 8, luma.data(), luma.pitch, vu.data(), vu.pitch, 37, 21, dst.data(), dst.pitch);
        EXPECT_EQ(dst.at(0, 0, 0) + dst.at(0, 0, 1) + dst.at(0, 0, 2), 3 * 128);
        EXPECT_TRUE(dst.is([&](int x, int y, int c) {
            const double l = luma.at(x, y), v = vu.at(x, y, 0) - 128, u = vu.at(x, y, 1) - 128;
            const double exact[] = {l + 29049 / 16384.0 * u, l - 11698 / 16384.0 * v - 5636 / 16384.0 * u,
                                    l + 22987 / 16384.0 * v};
            return std::clamp(int(std::floor(exact[c] + 0.5)), 0, 255);
        }));
    });
}

TEST(ColorCvt, RunsTheConverterOfEachSlot) {
    parallelEngineCpuFolder = "/nowhere";  // creating one brings CPUs online
    McvColorCvt* cvt = mcvColorCvtCreate(nullptr);
    ASSERT_NE(cvt, nullptr);
    int slots = 0;
    for (Case c : kConverters) {
        const Picture src(c.from, 8, 8, true);
        Picture dst(c.to, 8, 8, false);
        EXPECT_EQ(mcvColorCvtSlot(&src.desc, &dst.desc), c.slot);
        c.convert = [=](const ImageDesc* src, ImageDesc* dst, uint8_t alpha) {
            return mcvColorCvtProcess(cvt, src, dst, &alpha);
        };
        if (c.slot >= 0) {
            ++slots;
            expectConverts(c);
        } else {
            EXPECT_EQ(c.convert(&src.desc, &dst.desc, 0), ~1u);
            EXPECT_TRUE(dst.planes[0].is([](int, int, int) { return Picture::kOld; }));
        }
    }
    EXPECT_EQ(slots, 46);

    const Picture src(PIXFMT_NV21, 2, 2, true);
    Picture dst(PIXFMT_RGBA32, 2, 2, false);
    EXPECT_EQ(mcvColorCvtProcess(cvt, &src.desc, &dst.desc, nullptr), 0u);
    EXPECT_EQ(dst.channel('A', 1, 1), 255);
    EXPECT_EQ(mcvColorCvtProcess(cvt, nullptr, &dst.desc, nullptr), ~0u);
    EXPECT_EQ(mcvColorCvtDestroy(nullptr, cvt), 0u);
    EXPECT_EQ(mcvColorCvtDestroy(nullptr, nullptr), ~0u);
}
