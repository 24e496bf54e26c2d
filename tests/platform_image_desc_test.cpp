// Images by pixel format: one allocation, whole copies and rectangles.
#include "platform/image_desc.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace {

// An image of any format with its own pitch; every byte of memory counts, the padding too.
struct Picture {
    // Every plane gets the full image height, more than subsampled chroma needs, so a copy that
    // writes too many chroma rows lands in memory that is compared. The pointers in desc lead into
    // this object's vectors; a copied Picture would still point at the first one's bytes.
    Picture(uint32_t format, int width, int height, int padding, uint8_t fill) {
        desc.format = format;
        desc.width = width;
        desc.height = height;
        const FormatGeometry* f = formatGeometry(format);
        for (int p = 0; p < f->planes; ++p) {
            desc.pitch[p] = width * f->plane[p].bytes + padding;  // wide enough for every plane
            memory[p].assign(size_t(desc.pitch[p]) * height, fill);
            desc.plane[p] = memory[p].data();
        }
    }
    void count() {
        // Byte i of each plane becomes (i + 1) mod 256. Starting at 1 keeps the first bytes
        // different from a destination filled with 0.
        for (auto& plane : memory) std::iota(plane.begin(), plane.end(), uint8_t(1));
    }
    ImageDesc desc = {};
    std::vector<uint8_t> memory[3];
};

// The bytes of dst that a copy should have changed: rows x bytes from (x, y), taken from src at (sx, sy).
struct Copied {
    // x and sx count bytes, not pixels: with 4 bytes per pixel, pixel 3 is sx = 12.
    int plane, rows, bytes, x = 0, y = 0, sx = 0, sy = 0;
};

void expectCopied(const Picture& dst, const Picture& src, uint8_t fill, const std::vector<Copied>& parts) {
    std::vector<uint8_t> expected[3];
    // Whole buffers are compared, so one byte changed in the padding or outside the parts fails
    // the test. Planes the format lacks are empty on both sides.
    for (int p = 0; p < 3; ++p) expected[p].assign(dst.memory[p].size(), fill);
    for (const Copied& c : parts)
        for (int y = 0; y < c.rows; ++y)
            for (int x = 0; x < c.bytes; ++x)
                expected[c.plane][(c.y + y) * dst.desc.pitch[c.plane] + c.x + x] =
                    src.memory[c.plane][(c.sy + y) * src.desc.pitch[c.plane] + c.sx + x];
    for (int p = 0; p < 3; ++p) EXPECT_EQ(dst.memory[p], expected[p]) << "plane " << p;
}

}  // namespace

TEST(ImageDesc, AllocatesOneBlockWithItsPlanes) {
    const struct {
        uint32_t format;
        // Luma rows are padded to a multiple of 4, 641 to 644 and 5 to 8. The I420 chroma pitch is
        // half the luma pitch, 50, and each chroma plane begins right where the one before ends:
        // 100 * 50 = 5000, then 50 * 25 more.
        int width, height, pitch, chromaPitch, plane1, plane2;
    } cases[] = {
        {PIXFMT_NV21, 641, 479, 644, 644, 644 * 479, 0},
        {PIXFMT_I420, 100, 50, 100, 50, 5000, 5000 + 50 * 25},
        {PIXFMT_GRAY, 5, 3, 8, 0, 0, 0},
    };
    for (const auto& c : cases) {
        ImageDesc d = {};
        ASSERT_EQ(imgDescAlloc(nullptr, c.width, c.height, c.format, &d), 0u);
        EXPECT_EQ(d.pitch[0], c.pitch);
        EXPECT_EQ(d.pitch[1], c.chromaPitch);
        EXPECT_EQ(d.plane[1] ? d.plane[1] - d.plane[0] : 0, c.plane1);
        EXPECT_EQ(d.plane[2] ? d.plane[2] - d.plane[0] : 0, c.plane2);
        // All planes lie in one block that starts at plane 0, so this single call releases them
        // all.
        MMemFree(nullptr, d.plane[0]);
    }
    ImageDesc d = {};
    // The luma plane alone would take 3,600,000,000 bytes, more than a signed 32-bit size can
    // hold.
    EXPECT_EQ(imgDescAlloc(nullptr, 60000, 60000, PIXFMT_NV21, &d), 4u);
    EXPECT_EQ(imgDescAlloc(nullptr, 8, 8, PIXFMT_BGR24, &d), 3u);
}

TEST(ImageDesc, CopiesEveryPixelAndNoPadding) {
    const struct {
        uint32_t format;
        std::vector<Copied> parts;
    } cases[] = {
        {PIXFMT_GRAY, {{0, 5, 7}}},
        {PIXFMT_GRAY32, {{0, 5, 28}}},
        {PIXFMT_BGR24, {{0, 5, 21}}},
        {PIXFMT_YUYV, {{0, 5, 14}}},
        {PIXFMT_NV21, {{0, 5, 7}, {1, 2, 7}}},
        {PIXFMT_NV61, {{0, 5, 7}, {1, 5, 7}}},
        {PIXFMT_I420, {{0, 5, 7}, {1, 2, 3}, {2, 2, 3}}},
        {PIXFMT_I422H, {{0, 5, 7}, {1, 5, 3}, {2, 5, 3}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.format);
        // The pitches differ by 3 bytes, so copying a plane in one run would shift each row after
        // the first. The odd size fixes how chroma is cut: 5 rows give 2, and 7 pixels give 3
        // bytes in a separate chroma plane but 7 in an interleaved one.
        Picture src(c.format, 7, 5, 0, 0), dst(c.format, 7, 5, 3, 0);
        src.count();
        EXPECT_EQ(imgCopyByFormat(&dst.desc, &src.desc), 0u);
        expectCopied(dst, src, 0, c.parts);
    }
}

TEST(ImageDesc, CopiesARectangleWithWholeChromaPairs) {
    // Right and bottom are exclusive, so both rectangles are 4 x 4. Both left edges are odd; for
    // interleaved chroma they round down to a whole pair, byte 3 to 2 and byte 1 to 0.
    const ImgRect from = {3, 2, 7, 6}, to = {1, 0, 5, 4};
    const struct {
        uint32_t format;
        std::vector<Copied> parts;
    } cases[] = {
        {PIXFMT_GRAY32, {{0, 4, 16, 4, 0, 12, 2}}},
        {PIXFMT_NV21, {{0, 4, 4, 1, 0, 3, 2}, {1, 2, 4, 0, 0, 2, 1}}},
        {PIXFMT_NV16, {{0, 4, 4, 1, 0, 3, 2}, {1, 4, 4, 0, 0, 2, 2}}},
        {PIXFMT_I420, {{0, 4, 4, 1, 0, 3, 2}, {1, 2, 2, 0, 0, 1, 1}, {2, 2, 2, 0, 0, 1, 1}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.format);
        Picture src(c.format, 8, 8, 1, 0), dst(c.format, 8, 8, 2, 0);
        src.count();
        EXPECT_EQ(imgCopyRectByFormat(&dst.desc, &to, &src.desc, &from), 0u);
        expectCopied(dst, src, 0, c.parts);
        // Top equals bottom, so there is nothing to copy, and that counts as success.
        const ImgRect nothing = {2, 3, 6, 3};
        EXPECT_EQ(imgCopyRectByFormat(&dst.desc, &nothing, &src.desc, &nothing), 0u);
    }
    const ImgRect sevenRight = {1, 0, 8, 8}, sevenLeft = {0, 0, 7, 8};
    Picture src(PIXFMT_NV21, 8, 8, 1, 0), dst(PIXFMT_NV21, 8, 8, 2, 0);
    src.count();
    EXPECT_EQ(imgCopyRectByFormat(&dst.desc, &sevenLeft, &src.desc, &sevenRight), 0u);
    // Seven luma bytes move, but only three whole pairs fit in a width of 7, hence 6 chroma bytes.
    // They come from byte 0, as the source edge 1 rounds down.
    expectCopied(dst, src, 0, {{0, 8, 7, 0, 0, 1, 0}, {1, 4, 6}});
}

TEST(ImageDesc, HasPlanesWhoseRowsHoldTheWidth) {
    Picture bgr(PIXFMT_BGR24, 16, 16, 0, 0);
    EXPECT_TRUE(hasPlanes(bgr.desc));
    // The pitch is 48 bytes and 17 pixels need 51. The two large widths would pass a 32-bit
    // product: 3 * 2^30 turns negative when signed, and the last wraps to 2.
    for (int32_t width : {17, 1 << 30, 1431655766}) {  // times 3 the last is 2 in 32 bits
        bgr.desc.width = width;
        EXPECT_FALSE(hasPlanes(bgr.desc)) << width;
    }
}

TEST(ImageDesc, RefusesCopiesThatDoNotFit) {
    Picture nv21(PIXFMT_NV21, 16, 16, 0, 0), nv12(PIXFMT_NV12, 16, 16, 0, 0), small(PIXFMT_NV21, 14, 16, 0, 0);
    Picture yvyu(PIXFMT_YVYU, 16, 16, 0, 0), bgr(PIXFMT_BGR24, 16, 16, 0, 0);
    // Code 2 stands for arguments that do not match, in format, size or a null image; code 3 for a
    // format the function does not handle. BGR24 can be copied whole but not by rectangle.
    EXPECT_EQ(imgCopyByFormat(&nv21.desc, &nv12.desc), 2u);
    EXPECT_EQ(imgCopyByFormat(&nv21.desc, &small.desc), 2u);
    EXPECT_EQ(imgCopyByFormat(&nv21.desc, nullptr), 2u);
    EXPECT_EQ(imgCopyByFormat(&yvyu.desc, &yvyu.desc), 3u);
    const ImgRect ten = {0, 0, 10, 10}, eleven = {0, 0, 10, 11};
    EXPECT_EQ(imgCopyRectByFormat(&nv21.desc, &ten, &nv21.desc, &eleven), 2u);
    EXPECT_EQ(imgCopyRectByFormat(&bgr.desc, &ten, &bgr.desc, &ten), 3u);
}
