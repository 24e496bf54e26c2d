// A weighted median of eight pixels together, which each take the blur of neighbours that look like them.
#include "render/blur_map_edges.h"

#include <hwy/highway.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <vector>

#include "platform/min_max.h"
#include "platform/numeric.h"
#include "render/map_kernels.h"
#include "render/renderer.h"

namespace hn = hwy::HWY_NAMESPACE;

namespace {

constexpr int kLanes = 8;  // neighbouring pixels that are worked on together
constexpr int kMaxWindow = 19;

using Ints = hn::CappedTag<int32_t, kLanes>;
using Floats = hn::Rebind<float, Ints>;

template <size_t N>
std::array<float, N> gaussian(float sigma) {
    std::array<float, N> weights;
    const float c = -0.5f / (sigma * sigma);
    for (size_t i = 0; i < N; ++i) weights[i] = std::exp(c * float(i * i));
    return weights;
}

// Every second row and column of the window, its middle not among them.
class GuidedMedian {
public:
    explicit GuidedMedian(const GuidedMedianArgs& a)
        : a_(a), half_(a.window / 2), byLuma_(gaussian<256>(a.sigmaY)), byChroma_(gaussian<512>(a.sigmaC)) {
        const float c = -0.5f / (a.sigmaS * a.sigmaS);
        for (int dy = -half_; dy <= half_; dy += 2)
            for (int dx = -half_; dx <= half_; dx += 2) byDistance_.push_back(std::exp(c * float(dx * dx + dy * dy)));
    }

    void row(int y) const {
        const uint8_t *mask = a_.mask.ptr(y), *src = a_.src.ptr(y);
        std::copy_n(src, a_.src.cols, a_.dst.ptr(y));
        if (y < half_ || y >= a_.src.rows - half_) return;
        const int end = a_.src.cols - half_;
        auto wanted = [&](int x) { return mask[x] && src[x] > a_.threshold; };
        Window w;
        for (int x = half_; (x = nextSet(mask, x, end)) < end; ++x) {
            if (!wanted(x)) continue;
            const int count = std::min(kLanes, end - x);
            load(x, y, count, &w);
            int32_t medians[kLanes];
            for (size_t lane = 0; lane < kLanes; lane += hn::Lanes(Ints())) findMedians(&w, lane, medians + lane);
            for (int i = 0; i < count; ++i)
                if (wanted(x + i)) a_.dst.ptr(y)[x + i] = uint8_t(medians[i]);
            x += count - 1;
        }
    }

private:
    static constexpr int kRow = 32;  // at least kLanes + kMaxWindow - 1
    struct Window {
        uint8_t src[kMaxWindow][kRow], luma[kMaxWindow][kRow];
        uint16_t chroma[kMaxWindow][kRow];
        float bins[256][kLanes];  // the weight of each value, for each pixel
        int low, high;            // the values in the window
    };

    // Copies of the rows: wide reads must not leave the photograph.
    void load(int x, int y, int count, Window* w) const {
        const size_t width = size_t(count + 2 * half_);
        for (int i = 0; i < a_.window; ++i) {
            const int from = y + i - half_;
            if (i % 2 && i != half_) continue;
            std::memcpy(w->src[i], a_.src.ptr(from) + x - half_, width);
            std::memcpy(w->luma[i], a_.luma.ptr(from) + x - half_, width);
            std::memcpy(w->chroma[i], a_.chroma.ptr(from) + 2 * (x - half_), 2 * width);
        }
        w->low = w->high = w->src[0][0];
        for (int i = 0; i < a_.window; i += 2)
            for (size_t j = 0; j < width; ++j) {
                w->low = std::min<int>(w->low, w->src[i][j]);
                w->high = std::max<int>(w->high, w->src[i][j]);
            }
        std::fill(w->bins[w->low], w->bins[w->high + 1], 0.0f);
    }

    // For each pixel the first value at which the weights pass half of their total; 0 when there is no weight.
    // lane: the first pixel.
    void findMedians(Window* w, size_t lane, int32_t* medians) const {
        const Ints d;
        const Floats f;
        const hn::Rebind<uint8_t, Ints> bytes;
        const hn::Rebind<uint16_t, Ints> pairs;
        const auto low8 = hn::Set(d, 255);
        auto lumaAt = [&](int dy, int dx) { return hn::PromoteTo(d, hn::LoadU(bytes, w->luma[dy] + dx + lane)); };
        auto chromaAt = [&](int dy, int dx) { return hn::PromoteTo(d, hn::LoadU(pairs, w->chroma[dy] + dx + lane)); };
        const auto luma = lumaAt(half_, half_), chroma = chromaAt(half_, half_);
        const auto first = hn::And(chroma, low8), second = hn::ShiftRight<8>(chroma);
        auto total = hn::Zero(f);
        int32_t lumaSteps[kLanes], chromaSteps[kLanes];
        float weights[kLanes];
        const float* distance = byDistance_.data();
        for (int dy = 0; dy < a_.window; dy += 2)
            for (int dx = 0; dx < a_.window; dx += 2) {
                const auto c = chromaAt(dy, dx);
                const auto lumaStep = hn::Abs(hn::Sub(lumaAt(dy, dx), luma));
                const auto chromaStep =
                    hn::Add(hn::Abs(hn::Sub(hn::And(c, low8), first)), hn::Abs(hn::Sub(hn::ShiftRight<8>(c), second)));
                hn::StoreU(lumaStep, d, lumaSteps);
                hn::StoreU(chromaStep, d, chromaSteps);
                const uint8_t* values = w->src[dy] + dx + lane;
                for (size_t i = 0; i < hn::Lanes(d); ++i) {
                    weights[i] = byLuma_[size_t(lumaSteps[i])] * byChroma_[size_t(chromaSteps[i])] * *distance;
                    w->bins[values[i]][lane + i] += weights[i];
                }
                ++distance;
                total = hn::Add(total, hn::LoadU(f, weights));
            }

        const auto middle = hn::Mul(total, hn::Set(f, 0.5f));
        auto sum = hn::Zero(f), median = hn::Zero(f), found = hn::Zero(f);
        for (int value = w->low; value <= w->high; ++value) {
            sum = hn::Add(sum, hn::LoadU(f, w->bins[value] + lane));
            const auto passed = hn::VecFromMask(f, hn::Gt(sum, middle));
            median = hn::Or(median, hn::And(hn::AndNot(found, passed), hn::Set(f, float(value))));
            found = passed;  // sums only grow
        }
        hn::StoreU(hn::ConvertTo(d, median), d, medians);
    }

    const GuidedMedianArgs& a_;
    const int half_;
    const std::array<float, 256> byLuma_;
    const std::array<float, 512> byChroma_;
    std::vector<float> byDistance_;
};

}  // namespace

void bokehGuidedWeightedMedian(ParallelEngine* pool, const GuidedMedianArgs& args) {
    const GuidedMedian median(args);
    forRows(pool, args.src.rows, [&](int y) { median.row(y); });
}

WorkImage bokehRefineBlurMapEdges(const BokehRenderer& r, const cv::Mat& coarse, const BlurRange& range,
                                  WorkImage* blur) {
    const float step = range.step(), start = float(range.start);
    const int strong =
        std::min(saturateToInt<int>(step * float(range.discs) * 0.25f + start), saturateToInt<int>(2 * step + start));

    // Inside strongly blurred regions nobody sees the borders.
    WorkImage ring = r.workingMap();
    {
        const MHandle memory = *r.memory;
        WorkImage above(memory, coarse.rows, coarse.cols, CV_8U), core(memory, coarse.rows, coarse.cols, CV_8U);
        bokehThresholdAbove(nullptr, coarse, above, strong);
        minFilter(r.pool, above, core, Window::Disc4);
        fitMap(r.pool, core, ring);
    }

    forRows(r.pool, ring.rows, [&](int y) {
        const uint8_t* edge = r.edgeMap.ptr(y);
        uint8_t* o = ring.ptr(y);
        for (int x = 0, cols = ring.cols; x < cols; ++x) o[x] = uint8_t(edge[x] * (o[x] < 255));
    });

    WorkImage refined = r.workingMap();
    const cv::Mat chroma = chromaOf(r.src);  // one pair a pixel at the working size
    const int threshold = saturateToInt<int>(1.2f * start);
    constexpr float kSigmaS = 24, kSigmaY = 16, kSigmaC = 8;
    bokehGuidedWeightedMedian(
        r.pool, {*blur, r.workY, chroma, ring, refined, kMaxWindow, threshold, kSigmaS, kSigmaY, kSigmaC});
    *blur = std::move(refined);
    return ring;
}
