// Turns by right angles, and the exchange of chroma bytes.
#include "platform/optional/filter_names.h"
#include "platform_plane.h"

namespace {

using Turn = uint32_t (*)(ParallelEngine*, int32_t, int32_t, const uint8_t*, int32_t, int32_t, int32_t, uint8_t*,
                          int32_t, int32_t, int32_t);

// Turns src into a new plane and checks the status. For 90 and 270 degrees, but also for a refused
// 45, the sides are exchanged. The fill of 77 shows whether a refused call wrote anything.
Plane turned(Turn turn, ParallelEngine* pool, int angle, Plane& src, uint32_t status = QVX_OK) {
    const bool sideways = angle % 180 != 0;
    Plane dst(sideways ? src.height : src.width, sideways ? src.width : src.height, src.bytes, 77);
    EXPECT_EQ(turn(pool, 8, angle, src.data(), src.pitch, src.width, src.height, dst.data(), dst.pitch, dst.width,
                   dst.height),
              status);
    return dst;
}

}  // namespace

TEST(Turns, MoveWholeElementsClockwise) {
    // Indexed by bytes per element less one: single bytes, pairs and triples.
    const Turn turns[] = {imgRotatePlaneBands, imgRotatePairsBands, imgRotateBands};
    for (int bytes = 1; bytes <= 3; ++bytes)
        for (cv::Size size : kPlaneSizes) {
            Plane src = Plane::noise(size.width, size.height, bytes);
            // The last column and row, from which mirrored positions are counted.
            const int w = size.width - 1, h = size.height - 1;
            withAndWithoutPool([&](ParallelEngine* pool) {
                // Each expectation names the source of an output pixel. For 90 degrees the
                // output's top left comes from the source's bottom left, and the source's top left
                // goes to the top right.
                EXPECT_TRUE(turned(turns[bytes - 1], pool, 90, src).is([&](int x, int y, int c) {
                    return src.at(y, h - x, c);
                }));
                EXPECT_TRUE(turned(turns[bytes - 1], pool, 180, src).is([&](int x, int y, int c) {
                    return src.at(w - x, h - y, c);
                }));
                EXPECT_TRUE(turned(turns[bytes - 1], pool, 270, src).is([&](int x, int y, int c) {
                    return src.at(w - y, x, c);
                }));
            });
        }
}

TEST(Turns, RefuseOtherAngles) {
    Plane src = Plane::noise(4, 3, 3);
    auto untouched = [](int, int, int) { return 77; };
    EXPECT_TRUE(turned(imgRotatePlaneBands, nullptr, 0, src, QVX_UNSUPPORTED).is(untouched));
    EXPECT_TRUE(turned(imgRotatePairsBands, nullptr, 45, src, QVX_UNSUPPORTED).is(untouched));
    EXPECT_TRUE(turned(imgRotateBands, nullptr, 360, src, QVX_UNSUPPORTED).is(untouched));
    // Turning by 0 is a plain copy in this function, while imgRotatePlaneBands refuses it above.
    EXPECT_TRUE(turned(imgRotateBands, nullptr, 0, src).is([&](int x, int y, int c) { return src.at(x, y, c); }));
}

TEST(Turns, McvRotateUndoesItself) {
    Plane src = Plane::noise(37, 21), there(21, 37), back(37, 21);
    mcvRotate(90, src.data(), src.pitch, 37, 21, there.data(), there.pitch, 21, 37);
    mcvRotate(270, there.data(), there.pitch, 21, 37, back.data(), back.pitch, 37, 21);
    EXPECT_TRUE(back.is([&](int x, int y, int) { return src.at(x, y); }));
    // Neither an odd angle nor a missing source may write: back must still hold the result of the
    // two turns, which is why the same check follows again.
    mcvRotate(45, there.data(), there.pitch, 21, 37, back.data(), back.pitch, 37, 21);
    mcvRotate(180, nullptr, 37, 37, 21, back.data(), back.pitch, 37, 21);
    EXPECT_TRUE(back.is([&](int x, int y, int) { return src.at(x, y); }));
}

TEST(ChromaSwap, ExchangesTheBytesOfEachPair) {
    withAndWithoutPool([](ParallelEngine* pool) {
        Plane plane = Plane::noise(131, 67, 2);
        // The exchange works in place, so the expected bytes have to come from a copy made
        // beforehand.
        const Plane before = plane;
        cv::Mat mat = plane.mat();
        EXPECT_EQ(imgSwapChromaBands(pool, 8, &mat), 0u);
        EXPECT_TRUE(plane.is([&](int x, int y, int c) { return before.at(x, y, 1 - c); }));
    });
}
