// Grows the arms of a whole vector of neighbouring pixels at a time, one pixel a step, until none of them grows.
#include "core/support_arms.h"

#include <hwy/highway.h>

#include <algorithm>
#include <cstring>

#include "platform/large_memory.h"
#include "platform/memory.h"

namespace {

namespace hn = hwy::HWY_NAMESPACE;
const hn::ScalableTag<uint8_t> kBytes;
using Bytes = hn::Vec<decltype(kBytes)>;

struct Color {
    Bytes channel[3];
};

// The largest difference over the three channels. Subtracting the smaller from the larger keeps
// the unsigned bytes from wrapping.
Bytes distance(const Color& a, const Color& b) {
    Bytes most = hn::Zero(kBytes);
    for (int c = 0; c < 3; ++c)
        most = hn::Max(most, hn::Sub(hn::Max(a.channel[c], b.channel[c]), hn::Min(a.channel[c], b.channel[c])));
    return most;
}

// 255 where the distance lies below the limit (1 to 256), else 0.
Bytes below(Bytes distance, int limit) {
    // Distance < limit means that taking limit - 1 off with saturation leaves 0: for a limit of
    // 20, 19 gives 0 and 20 gives 1. Passing limit - 1 also lets 256 fit in a byte, and then each
    // distance passes.
    return hn::VecFromMask(
        kBytes, hn::Eq(hn::SaturatedSub(distance, hn::Set(kBytes, static_cast<uint8_t>(limit - 1))), hn::Zero(kBytes)));
}

// The image with room beside its rows, so that a vector may reach over their ends, and which steps between
// neighbours an arm may take: 255 or 0.
class ArmField {
public:
    // Lays out five planes in one block: three channels, then the steps to the right and down. The
    // margin covers the reach of an arm plus a whole vector, since a vector that starts inside the
    // row may end beyond it.
    ArmField(ParallelEngine* pool, const cv::Mat_<uint8_t> channels[3], const SupportArmRule& rule)
        : rows_(channels[0].rows), cols_(channels[0].cols), rule_(rule), lanes_(static_cast<int>(hn::Lanes(kBytes))),
          margin_(rule.length + lanes_), pitch_(cols_ + 2 * margin_), plane_(size_t(pitch_) * rows_),
          memory_(plane_ * 5) {
        runBands(pool, freeBands(pool, rows_), rows_, 1, [&](int, int first, int end) {
            for (int y = first; y < end; ++y) {
                const uint8_t *here[3], *below[3];
                for (int c = 0; c < 3; ++c) {
                    here[c] = channels[c][y];
                    // The last row is compared with itself; growRow's limit on the downward arm
                    // keeps that step from being used.
                    below[c] = channels[c][std::min(y + 1, rows_ - 1)];
                    uint8_t* row = at(c, y, -margin_);
                    std::memset(row, 0, pitch_);
                    std::memcpy(row + margin_, here[c], cols_);
                }
                // The zeros left outside the row and at its last column stop the horizontal arms
                // at the image's ends, so growRow needs no limit on them.
                std::memset(at(StepRight, y, -margin_), 0, pitch_);
                findSteps(here, here, 1, cols_ - 1, at(StepRight, y, 0));
                findSteps(here, below, 0, cols_, at(StepDown, y, 0));
            }
        });
    }

    void growRow(int y, SupportArms& arms) const {
        const int longest = rule_.length - 1;
        for (int x = 0; x < cols_; x += lanes_) {
            const uint8_t* pixel = at(0, y, x);
            const uint8_t *right = at(StepRight, y, x), *down = at(StepDown, y, x);
            // A step is stored at its left or upper pixel, so going left from x starts with the
            // step at x - 1, and going up with the one a row above.
            hn::StoreU(grow(pixel, right - 1, -1, longest), kBytes, arms.left[y] + x);
            hn::StoreU(grow(pixel, right, 1, longest), kBytes, arms.right[y] + x);
            // The rows have no margin above or below, so the number of steps is cut to the rows
            // that exist: at y = 2 an arm goes up by 2 at most.
            hn::StoreU(grow(pixel, down - pitch_, -pitch_, std::min(longest, y)), kBytes, arms.up[y] + x);
            hn::StoreU(grow(pixel, down, pitch_, std::min(longest, rows_ - 1 - y)), kBytes, arms.down[y] + x);
        }
    }

private:
    enum { StepRight = 3, StepDown = 4 };  // planes after the three channels

    uint8_t* at(int plane, int y, int x) const { return memory_.data() + plane * plane_ + y * pitch_ + margin_ + x; }

    // From the pixels of one row to those `ahead` columns further in another.
    void findSteps(const uint8_t* const from[3], const uint8_t* const to[3], int ahead, int count,
                   uint8_t* __restrict steps) const {
        const uint8_t *a0 = from[0], *a1 = from[1], *a2 = from[2];
        const uint8_t *b0 = to[0] + ahead, *b1 = to[1] + ahead, *b2 = to[2] + ahead;
        // Compares with edge - 1 so that an edge of 256 still fits in a byte and allows any step.
        const auto most = static_cast<uint8_t>(rule_.edge - 1);
        auto apart = [](uint8_t p, uint8_t q) { return static_cast<uint8_t>(std::max(p, q) - std::min(p, q)); };
        for (int x = 0; x < count; ++x)
            steps[x] =
                std::max(std::max(apart(a0[x], b0[x]), apart(a1[x], b1[x])), apart(a2[x], b2[x])) <= most ? 255 : 0;
    }

    Color color(const uint8_t* p) const {
        return {{hn::LoadU(kBytes, p), hn::LoadU(kBytes, p + plane_), hn::LoadU(kBytes, p + 2 * plane_)}};
    }

    // Each lane is a pixel of its own. It grows while the step between neighbours is allowed and
    // the pixel reached is still close to the starting pixel in color, by the near limit for the
    // first nearLength pixels and the far limit after them.
    Bytes grow(const uint8_t* pixel, const uint8_t* steps, ptrdiff_t stride, int longest) const {
        const Color own = color(pixel);
        Bytes growing = hn::Set(kBytes, 255), arm = hn::Zero(kBytes);
        for (int n = 1; n <= longest; ++n, steps += stride) {
            pixel += stride;
            // Once a lane is 0 it stays 0, so an arm can't resume behind a pixel that stopped it.
            growing = hn::And(
                growing, hn::And(hn::LoadU(kBytes, steps),
                                 below(distance(own, color(pixel)), n <= rule_.nearLength ? rule_.near : rule_.far)));
            if (hn::AllTrue(kBytes, hn::Eq(growing, hn::Zero(kBytes)))) break;
            // 255 is -1 in a byte, so subtracting it adds 1 to the lanes still growing. An arm
            // longer than 255 would wrap around.
            arm = hn::Sub(arm, growing);
        }
        return arm;
    }

    // The constructor's initializers build on one another and run in the order of these
    // declarations: the margin needs lanes_, the pitch the margin, the plane the pitch and the
    // memory the plane.
    int rows_, cols_;
    SupportArmRule rule_;
    int lanes_;
    ptrdiff_t margin_, pitch_;
    size_t plane_;
    Buffer<uint8_t> memory_;
};

}  // namespace

SupportArms growSupportArms(ParallelEngine* pool, const cv::Mat_<uint8_t> channels[3], const SupportArmRule& rule) {
    const int rows = channels[0].rows, cols = channels[0].cols;
    const ArmField field(pool, channels, rule);
    const int lanes = static_cast<int>(hn::Lanes(kBytes));
    auto plane = [&] {  // whole vectors may be written
        // With 100 columns and 32 lanes the plane is 128 wide. The returned view shows 100 of
        // them, and the last store of a row ends in the spare ones.
        const cv::Mat_<uint8_t> wide = newImage({(cols + lanes - 1) / lanes * lanes, rows}, CV_8U);
        return cv::Mat_<uint8_t>(wide, cv::Range::all(), cv::Range(0, cols));
    };
    SupportArms arms = {plane(), plane(), plane(), plane()};
    runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
        // Bands share the field read-only and write separate rows of the arms, so they need no
        // lock.
        for (int y = first; y < end; ++y) field.growRow(y, arms);
    });
    return arms;
}
