// Background by colour. Sums over windows come from tables, so their size doesn't matter.
#include "portrait/optional/colour_test.h"

#include <algorithm>
#include <vector>

namespace {

constexpr int kBackground = 240;  // and above: no doubt about it

// Sums over any rectangle of values that are given pixel by pixel.
class AreaSums {
public:
    // Entry (x + 1, y + 1) holds the sum of all values up to and including pixel (x, y). The extra
    // first row and column stay 0, so rectangles at the top or left border need no special case.
    template <class Value>
    AreaSums(int32_t width, int32_t height, Value&& value) : stride_(size_t(width) + 1), sums_(stride_ * (height + 1)) {
        for (int32_t y = 0; y < height; ++y) {
            uint32_t row = 0;  // whole sums may wrap: their differences don't
            for (int32_t x = 0; x < width; ++x) {
                row += value(x, y);
                sums_[stride_ * (y + 1) + x + 1] = sums_[stride_ * y + x + 1] + row;
            }
        }
    }
    // Right and bottom are exclusive here. The part above and the part to the left are taken away,
    // and their common corner, removed twice, is added back. The result is right as long as the
    // rectangle's own sum fits 32 bits.
    uint32_t operator()(const FaceRect& r) const {
        return at(r.right, r.bottom) - at(r.right, r.top) - at(r.left, r.bottom) + at(r.left, r.top);
    }

private:
    uint32_t at(int32_t x, int32_t y) const { return sums_[stride_ * size_t(y) + size_t(x)]; }
    // Must stay declared before sums_, whose initializer uses it.
    size_t stride_;
    std::vector<uint32_t> sums_;
};

}  // namespace

uint32_t pmaskGuidedCombine(MHandle, ParallelEngine* pool, const ImageDesc* guide, const ImageDesc* src,
                            ImageDesc* dst) {
    return guarded([&]() -> uint32_t {
        const int32_t width = src->width, height = src->height;
        const auto level = [&](int32_t x, int32_t y) { return src->plane[0][int64_t(y) * src->pitch[0] + x]; };
        // How much a pixel counts as subject: 255 for level 0, 16 for level 239, and nothing from
        // kBackground up.
        const auto subject = [&](int32_t x, int32_t y) {
            return level(x, y) < kBackground ? uint32_t(255 - level(x, y)) : 0u;
        };
        const auto colour = [&](int32_t x, int32_t y, int c) {
            return guide->plane[0][int64_t(y) * guide->pitch[0] + 3 * int64_t(x) + c];
        };
        const AreaSums weights(width, height, subject);
        const AreaSums counts(width, height, [&](int32_t x, int32_t y) { return level(x, y) < kBackground ? 1u : 0u; });
        std::vector<AreaSums> colours;
        for (int c = 0; c < 3; ++c)
            colours.emplace_back(width, height, [&](int32_t x, int32_t y) { return colour(x, y, c) * subject(x, y); });

        // 1.5 % of the shorter side, rounded: 480 pixels give 7, and so a window of 15 x 15.
        const int32_t r = int32_t(0.015 * std::min(guide->width, guide->height) + 0.5);
        // The tables are finished before the bands start and are only read from here on; each band
        // writes its own rows of dst.
        runBands(pool, freeBands(pool, height), height, 1, [&](int, int first, int end) {
            for (int32_t y = first; y < end; ++y)
                for (int32_t x = 0; x < width; ++x) {
                    const int v = level(x, y);
                    if (v <= 10 || v >= kBackground) continue;
                    const FaceRect window = {std::max(x - r, 0), std::max(y - r, 0), std::min(x + r + 1, width),
                                             std::min(y + r + 1, height)};
                    const uint32_t n = counts(window);
                    // An average weight of 196 or more means that the surrounding mask is at level
                    // 59 or darker, firm enough that colour isn't consulted.
                    if (n == 0 || weights(window) / n > 195) continue;
                    // Starting both at 0 makes an even shift count as well: 40 more in all three
                    // channels gives a spread of 40, not 0.
                    int low = 0, high = 0;
                    for (int c = 0; c < 3; ++c) {
                        // Divided by the plain count: half-sure surroundings pass for darker than they are.
                        const int difference = colour(x, y, c) - int(colours[size_t(c)](window) / (n * 255));
                        low = std::min(low, difference);
                        high = std::max(high, difference);
                    }
                    const int spread = high - low;
                    if (spread < 31) continue;
                    // Moves the level towards 255 in proportion to the spread, up to 240. Level
                    // 100 with a spread of 64 becomes 100 + 64 * 155 / 128 = 177.
                    const int raised = spread > 128 ? 240 : std::min(v + spread * (255 - v) / 128, 240);
                    dst->plane[0][int64_t(y) * dst->pitch[0] + x] = uint8_t(raised);
                }
        });
        return QVX_OK;
    });
}
