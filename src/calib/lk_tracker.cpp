// The tracker. Each point is followed by itself from the coarsest level to the view's own size: its window's gradients
// say how the brightness changes with a shift, and the shift is corrected until it hardly changes.
//
// Windows are sampled between pixels with weights of 14 bits, and their brightness has 5 fraction bits. All sums are
// exact integers, so every processor and every order of adding gives the same result.
#include "calib/lk_tracker.h"

#include <hwy/highway.h>

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstdlib>

namespace hn = hwy::HWY_NAMESPACE;

namespace {

constexpr int kGroup = 8;  // columns; a window's rows are padded to whole groups that have no gradient
using Ints = hn::CappedTag<int32_t, kGroup>;
using Shorts = hn::Rebind<int16_t, Ints>;
using Bytes = hn::Rebind<uint8_t, Ints>;
using IntVec = hn::Vec<Ints>;
using WideShorts = hn::CappedTag<int16_t, 2 * kGroup>;
using WideBytes = hn::Rebind<uint8_t, WideShorts>;
constexpr Ints kInts;
constexpr Shorts kShorts;
constexpr Bytes kBytes;
constexpr int kLanes = static_cast<int>(hn::MaxLanes(kInts));
constexpr int kWideLanes = static_cast<int>(hn::MaxLanes(WideShorts()));

// So many products of a brightness difference (13 bits and sign) and a gradient (12) fit into 32 bits.
constexpr int kExactTerms = 64;

IntVec load(const uint8_t* p) { return hn::PromoteTo(kInts, hn::LoadU(kBytes, p)); }
IntVec load(const int16_t* p) { return hn::PromoteTo(kInts, hn::LoadU(kShorts, p)); }

// Sums of products that are added up in 32-bit lanes as long as they fit.
struct ExactSum {
    IntVec lanes = hn::Zero(kInts);
    int64_t total = 0;
    void flush() {
        HWY_ALIGN int32_t parts[kLanes];
        hn::Store(lanes, kInts, parts);
        for (int32_t part : parts) total += part;
        lanes = hn::Zero(kInts);
    }
};

// Where a window's top left corner lies: in which pixel, and the weights of the four around it.
struct Corner {
    int x, y;
    int32_t w00, w01, w10, w11;
    Corner(int x, int y, cv::Point2f p) : x(x), y(y) {
        const float a = p.x - static_cast<float>(x), b = p.y - static_cast<float>(y);
        w00 = static_cast<int32_t>(std::lrint((1 - a) * (1 - b) * 16384));
        w01 = static_cast<int32_t>(std::lrint(a * (1 - b) * 16384));
        w10 = static_cast<int32_t>(std::lrint((1 - a) * b * 16384));
        w11 = 16384 - w00 - w01 - w10;
    }
};

// Samples `rows` pixels downwards for a few columns at once, and hands each row's sums of weighted neighbours to use().
template <class T, class Use>
HWY_INLINE void sampleColumns(const T* in, ptrdiff_t stride, int rows, const Corner& at, Use&& use) {
    const IntVec w00 = hn::Set(kInts, at.w00), w01 = hn::Set(kInts, at.w01);
    const IntVec w10 = hn::Set(kInts, at.w10), w11 = hn::Set(kInts, at.w11);
    IntVec left = load(in), right = load(in + 1);
    for (int r = 0; r < rows; ++r) {
        in += stride;
        const IntVec above = hn::Add(hn::Mul(left, w00), hn::Mul(right, w01));
        left = load(in);
        right = load(in + 1);
        use(r, hn::Add(above, hn::Add(hn::Mul(left, w10), hn::Mul(right, w11))));
    }
}

class PointTracker {
public:
    PointTracker(const FlowPyramid& prev, const FlowPyramid& next, const LkParams& params)
        : prev_(prev), next_(next), params_(params), width_(params.winSize.width), height_(params.winSize.height),
          pitch_((width_ + kGroup - 1) / kGroup * kGroup), slopePitch_(pitch_ + 2 * kGroup),
          halfWin_((width_ - 1) * 0.5f, (height_ - 1) * 0.5f), patch_(static_cast<size_t>(pitch_) * height_),
          ix_(patch_.size()), iy_(patch_.size()), inside_(pitch_, 0),
          slopes_(2 * static_cast<size_t>(slopePitch_) * (height_ + 1)) {
        std::fill_n(inside_.begin(), width_, -1);
        const cv::TermCriteria& c = params.criteria;
        maxCount_ = c.type & cv::TermCriteria::COUNT ? std::min(std::max(c.maxCount, 0), 100) : 30;
        const double epsilon = c.type & cv::TermCriteria::EPS ? std::min(std::max(c.epsilon, 0.0), 10.0) : 0.01;
        epsilon2_ = epsilon * epsilon;
    }

    // Returns the point's status.
    uint8_t track(cv::Point2f point, cv::Point2f& found, float* err) {
        const int top = static_cast<int>(std::min(prev_.levels.size(), next_.levels.size())) - 1;
        uint8_t status = 1;
        for (int level = top; level >= 0; --level) {
            const auto scale = static_cast<float>(1.0 / (1 << level));
            if (level < top)
                found *= 2.f;
            else
                found = (params_.useInitialFlow ? found : point) * scale;
            status = trackLevel(prev_.levels[level], next_.levels[level], point * scale, found, err, level == 0);
        }
        return status;
    }

private:
    // Whether a window that starts at p touches the level; (x, y) is then the pixel it starts in.
    bool touches(const FlowLevel& level, cv::Point2f p, int& x, int& y) const {
        const float fx = std::floor(p.x), fy = std::floor(p.y);
        if (!(fx >= -width_ && fx < level.width && fy >= -height_ && fy < level.height)) return false;
        x = static_cast<int>(fx);
        y = static_cast<int>(fy);
        return true;
    }

    uint8_t trackLevel(const FlowLevel& I, const FlowLevel& J, cv::Point2f point, cv::Point2f& found, float* err,
                       bool last) {
        int x, y;
        point -= halfWin_;
        if (!touches(I, point, x, y)) {
            if (last && err) *err = 0;
            return 0;
        }
        const Corner corner(x, y, point);
        samplePatch(I, corner);
        gradients(I, corner);
        blendGradients(corner);

        constexpr float kUnit = 1.f / (1 << 20);
        int64_t xx, xy, yy;
        gradientSums(xx, xy, yy);
        const float a11 = static_cast<float>(xx) * kUnit, a12 = static_cast<float>(xy) * kUnit;
        const float a22 = static_cast<float>(yy) * kUnit;
        const float det = a11 * a22 - a12 * a12;
        const float minEig = (a22 + a11 - std::sqrt((a11 - a22) * (a11 - a22) + 4.f * a12 * a12)) /
                             static_cast<float>(2 * width_ * height_);
        if (err && params_.minEigenvalues) *err = minEig;
        if (det < FLT_EPSILON || minEig < static_cast<float>(params_.minEigThreshold)) return 0;

        const float inverse = 1.f / det;
        cv::Point2f p = found - halfWin_, before;
        for (int j = 0; j < maxCount_; ++j) {
            if (!touches(J, p, x, y)) return 0;
            int64_t sx, sy;
            mismatch(J, Corner(x, y, p), sx, sy);
            const float b1 = static_cast<float>(sx) * kUnit, b2 = static_cast<float>(sy) * kUnit;
            const cv::Point2f delta((a12 * b2 - a22 * b1) * inverse, (a12 * b1 - a11 * b2) * inverse);
            p += delta;
            found = p + halfWin_;
            if (delta.ddot(delta) <= epsilon2_) break;
            // Swinging to and fro: the truth lies between.
            if (j > 0 && std::abs(delta.x + before.x) < 0.01 && std::abs(delta.y + before.y) < 0.01) {
                found -= delta * 0.5f;
                break;
            }
            before = delta;
        }
        if (!last || !err || params_.minEigenvalues) return 1;
        p = found - halfWin_;
        if (!touches(J, p, x, y)) return 0;
        *err = meanDifference(J, Corner(x, y, p));
        return 1;
    }

    static const uint8_t* pixel(const FlowLevel& level, int x, int y) {
        return level.data + static_cast<ptrdiff_t>(y) * level.stride + x;
    }

    // Calls use(position in the patch, brightness there) for every pixel of a window.
    template <class Use>
    HWY_INLINE void sample(const FlowLevel& level, const Corner& at, Use&& use) const {
        const IntVec half = hn::Set(kInts, 256);
        for (int c = 0; c < pitch_; c += kLanes)
            sampleColumns(pixel(level, at.x + c, at.y), level.stride, height_, at,
                          [&](int r, IntVec sum) { use(r * pitch_ + c, hn::ShiftRight<9>(hn::Add(sum, half))); });
    }

    void samplePatch(const FlowLevel& level, const Corner& at) {
        sample(level, at, [&](int i, IntVec value) { hn::StoreU(value, kInts, patch_.data() + i); });
    }

    // Scharr gradients of the pixels under the window, dx then dy. There are none beyond the level's edges.
    void gradients(const FlowLevel& level, const Corner& at) {
        int16_t *gx = slopes_.data(), *gy = gx + slopes_.size() / 2;
        const int columns = width_ + 1, left = std::max(-at.x, 0), right = std::min(columns, level.width - at.x);
        for (int r = 0; r <= height_; ++r, gx += slopePitch_, gy += slopePitch_) {
            if (at.y + r < 0 || at.y + r >= level.height) {
                std::fill(gx, gx + columns, int16_t{0});
                std::fill(gy, gy + columns, int16_t{0});
                continue;
            }
            const uint8_t* row = pixel(level, at.x, at.y + r);
            for (int c = 0; c < columns; c += kWideLanes) scharr(row + c, level.stride, gx + c, gy + c);
            for (int c = 0; c < left; ++c) gx[c] = gy[c] = 0;
            for (int c = right; c < columns; ++c) gx[c] = gy[c] = 0;
        }
    }

    static void scharr(const uint8_t* p, int stride, int16_t* gx, int16_t* gy) {
        constexpr WideShorts d;
        auto at = [&](const uint8_t* q) { return hn::PromoteTo(d, hn::LoadU(WideBytes(), q)); };
        const uint8_t *above = p - stride, *below = p + stride;
        const auto three = hn::Set(d, 3), ten = hn::Set(d, 10);
        const auto falling = hn::Sub(at(below + 1), at(above - 1)), rising = hn::Sub(at(above + 1), at(below - 1));
        const auto across = hn::Sub(at(p + 1), at(p - 1)), down = hn::Sub(at(below), at(above));
        hn::StoreU(hn::Add(hn::Mul(hn::Add(falling, rising), three), hn::Mul(across, ten)), d, gx);
        hn::StoreU(hn::Add(hn::Mul(hn::Sub(falling, rising), three), hn::Mul(down, ten)), d, gy);
    }

    void blendGradients(const Corner& at) {
        const IntVec half = hn::Set(kInts, 8192);
        for (int32_t* out : {ix_.data(), iy_.data()}) {
            const int16_t* in = slopes_.data() + (out == ix_.data() ? 0 : slopes_.size() / 2);
            for (int c = 0; c < pitch_; c += kLanes) {
                const IntVec inside = hn::LoadU(kInts, inside_.data() + c);
                sampleColumns(in + c, slopePitch_, height_, at, [&](int r, IntVec sum) {
                    const IntVec slope = hn::ShiftRight<14>(hn::Add(sum, half));
                    hn::StoreU(hn::And(slope, inside), kInts, out + r * pitch_ + c);
                });
            }
        }
    }

    void gradientSums(int64_t& xx, int64_t& xy, int64_t& yy) const {
        ExactSum a, b, c;
        const int size = pitch_ * height_;
        for (int i = 0; i < size;) {
            for (const int end = std::min(size, i + kExactTerms * kLanes); i < end; i += kLanes) {
                const IntVec x = hn::LoadU(kInts, ix_.data() + i), y = hn::LoadU(kInts, iy_.data() + i);
                a.lanes = hn::Add(a.lanes, hn::Mul(x, x));
                b.lanes = hn::Add(b.lanes, hn::Mul(x, y));
                c.lanes = hn::Add(c.lanes, hn::Mul(y, y));
            }
            a.flush(), b.flush(), c.flush();
        }
        xx = a.total, xy = b.total, yy = c.total;
    }

    // How the second view's window differs from the first one's, in terms of the gradients.
    void mismatch(const FlowLevel& level, const Corner& at, int64_t& sx, int64_t& sy) const {
        const IntVec half = hn::Set(kInts, 256);
        ExactSum x, y;
        int terms = 0;
        for (int c = 0; c < pitch_; c += kLanes, terms += height_) {
            if (terms + height_ > kExactTerms) x.flush(), y.flush(), terms = 0;
            const int32_t *patch = patch_.data() + c, *ix = ix_.data() + c, *iy = iy_.data() + c;
            sampleColumns(pixel(level, at.x + c, at.y), level.stride, height_, at, [&](int r, IntVec sum) {
                const int i = r * pitch_;
                const IntVec diff = hn::Sub(hn::ShiftRight<9>(hn::Add(sum, half)), hn::LoadU(kInts, patch + i));
                x.lanes = hn::Add(x.lanes, hn::Mul(diff, hn::LoadU(kInts, ix + i)));
                y.lanes = hn::Add(y.lanes, hn::Mul(diff, hn::LoadU(kInts, iy + i)));
            });
        }
        x.flush(), y.flush();
        sx = x.total, sy = y.total;
    }

    float meanDifference(const FlowLevel& level, const Corner& at) {
        std::vector<int32_t> other(patch_.size());
        sample(level, at, [&](int i, IntVec value) { hn::StoreU(value, kInts, other.data() + i); });
        int total = 0;
        for (int r = 0; r < height_; ++r)
            for (int i = r * pitch_; i < r * pitch_ + width_; ++i) total += std::abs(other[i] - patch_[i]);
        return static_cast<float>(total) / static_cast<float>(32 * width_ * height_);
    }

    const FlowPyramid &prev_, &next_;
    const LkParams& params_;
    const int width_, height_, pitch_, slopePitch_;
    const cv::Point2f halfWin_;
    int maxCount_;
    double epsilon2_;
    std::vector<int32_t> patch_, ix_, iy_;  // the first view's window: brightness and gradients
    std::vector<int32_t> inside_;           // all bits set for columns of the window, none for its padding
    std::vector<int16_t> slopes_;
};

}  // namespace

void caliTrackPyrLK(ParallelEngine* pool, const FlowPyramid& prevImg, const FlowPyramid& nextImg,
                    const std::vector<cv::Point2f>& prevPts, std::vector<cv::Point2f>& nextPts,
                    std::vector<uint8_t>& status, std::vector<float>* err, const LkParams& params) {
    const int n = static_cast<int>(prevPts.size());
    nextPts.resize(n);
    status.assign(n, 1);
    if (err) err->resize(n);
    runBands(pool, freeBands(pool, n), n, 1, [&](int, int first, int end) {
        PointTracker tracker(prevImg, nextImg, params);
        for (int i = first; i < end; ++i) status[i] = tracker.track(prevPts[i], nextPts[i], err ? &(*err)[i] : nullptr);
    });
}
