// A tilted ellipse around the chroma of skin, certain inside and fading towards its edge.
#include "depth/skin.h"

#include <array>
#include <cmath>

namespace {

// One entry for every other level of each difference.
using SkinLikelihoodTable = std::array<uint8_t, 128 * 128>;

SkinLikelihoodTable makeTable() {
    constexpr double kCertain = 0.67, kEdge = 1.068;  // distances from the centre
    SkinLikelihoodTable table;
    for (int i = 0; i < 128 * 128; ++i) {
        const double a = (2 * (i % 128) - 184) / 57.0, b = (2 * (i / 128) - 77) / 64.0;
        const double distance = std::sqrt((a * a + 0.86 * a * b + b * b) / 0.8151);
        const double fade = distance < kEdge ? std::pow((kEdge - distance) / (kEdge - kCertain), 0.55) : 0;
        table[i] = static_cast<uint8_t>(distance <= kCertain ? 255 : 255 * fade + 0.5);
    }
    return table;
}

}  // namespace

uint8_t skinLikelihood(uint8_t v, uint8_t u) {
    static const SkinLikelihoodTable table = makeTable();
    return table[(v >> 1) | (u >> 1) << 7];
}
