// Self-rectification: features, the rows that they agree on, the turn of both views, the search range.
#include "kestrix/epipolar_rectify/self_rectify.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "kestrix/epipolar_rectify/rectify_solve.h"
#include "kestrix/epipolar_rectify/row_model.h"
#include "kestrix/epipolar_rectify/surf.h"
#include "platform/numeric.h"

namespace {

constexpr int kFewestMatches = 14, kFewestInliers = 8;

// disparity(match) before it is truncated. A limit needs a window of five bins that holds as many matches.
template <class Disparity>
void rangeOf(const KxPointMatch* matches, int32_t n, int32_t W, int needLow, int needHigh, int32_t* dmin, int32_t* dmax,
             Disparity&& disparity) {
    const int half = W / 2, last = W - 5;
    std::vector<int32_t> bins(std::max(W, 0) + 1, 0);
    for (int i = 0; i < n; ++i) ++bins[std::clamp(saturateToInt<int>(disparity(matches[i])), -half, half) + half];
    auto window = [&](int start) {
        return bins[start] + bins[start + 1] + bins[start + 2] + bins[start + 3] + bins[start + 4];
    };
    for (int s = 1; s <= last; ++s)
        if (window(s) >= needLow) {
            *dmin = s + 2 - half - 18;
            break;
        }
    for (int s = last; s >= 1; --s)
        if (window(s) >= needHigh) {
            *dmax = s + 2 - half + 18;
            break;
        }
    *dmax = *dmin + std::min(*dmax - *dmin, kKxMostDisparities) - 1;
}

void setIdentity(KxDepthContext* ctx) { ctx->mainHomography = ctx->auxHomography = KxMatrix3::Identity(); }

void keep(KxDepthContext* ctx, float score) {
    KxDepthContext::Kept& k = ctx->kept;
    k.score = score;
    k.mainHomography = ctx->mainHomography;
    k.auxHomography = ctx->auxHomography;
    k.disparityMin = ctx->disparityMin;
    k.disparityMax = ctx->disparityMax;
    k.auxScale = ctx->auxScale;
}

void restore(KxDepthContext* ctx) {
    const KxDepthContext::Kept& k = ctx->kept;
    ctx->mainHomography = k.mainHomography;
    ctx->auxHomography = k.auxHomography;
    ctx->disparityMin = k.disparityMin;
    ctx->disparityMax = k.disparityMax;
    ctx->auxScale = k.auxScale;
}

int32_t limitRange(KxDepthContext* ctx) {
    if (ctx->disparityMax - ctx->disparityMin >= kKxMostDisparities) {
        const int centre = (ctx->disparityMin + ctx->disparityMax + 1) / 2;
        ctx->disparityMin = centre - kKxMostDisparities / 2;
        ctx->disparityMax = ctx->disparityMin + kKxMostDisparities - 1;
    }
    return 1;
}

// Mode 1 goes on with the views as they are.
int32_t takeAsTheyAre(KxDepthContext* ctx) {
    if (ctx->mode == 0) return 0;
    setIdentity(ctx);
    ctx->disparityMin = -60;
    ctx->disparityMax = 20;
    return 1;
}

// The second view's scale: row distances between pairs of matches, measured in both views. 0 when no match has
// enough steady partners.
float verticalScale(const std::vector<KxPointMatch>& matches, const std::vector<uint8_t>& inlier, int height) {
    const float apart = static_cast<float>(height / 6);
    float total = 0;
    int pairs = 0;
    for (size_t i = 0; i + 1 < matches.size(); ++i) {
        if (!inlier[i]) continue;
        float sum = 0, squares = 0;
        int n = 0;
        for (size_t j = i + 1; j < matches.size(); ++j) {
            const float rows = matches[i].y1 - matches[j].y1;
            if (!inlier[j] || !(std::abs(rows) > apart)) continue;
            const float ratio = std::abs((matches[i].y2 - matches[j].y2) / rows);
            sum += ratio;
            squares += ratio * ratio;
            ++n;
        }
        const float count = static_cast<float>(n);
        if (n < 2 || !(squares / count - sum * sum / (count * count) < 0.0001f)) continue;
        total += sum;
        pairs += n;
    }
    return pairs > 0 ? total / static_cast<float>(pairs) : 0;
}

}  // namespace

void kxDisparityRangeFromMatches(const KxPointMatch* matches, int32_t n, int32_t W, int32_t* dmin, int32_t* dmax) {
    rangeOf(matches, n, W, 3, 3, dmin, dmax, [](const KxPointMatch& m) { return m.x1 - m.x2; });
}

void kxDisparityRangeFromHomographies(const KxPointMatch* matches, int32_t n, const KxMatrix3* Hmain,
                                      const KxMatrix3* Haux, int32_t W, int32_t* dmin, int32_t* dmax) {
    rangeOf(matches, n, W, 6, 3, dmin, dmax, [&](const KxPointMatch& m) {
        double x1 = m.x1, y1 = m.y1, x2 = m.x2, y2 = m.y2;
        caliMapPointH(*Hmain, x1, y1);
        caliMapPointH(*Haux, x2, y2);
        return x1 - x2;
    });
}

int32_t kxComputeRectification(KxDepthContext* ctx, const uint8_t* mainImage, const uint8_t* auxImage) {
    const int W = ctx->rectifiedWidth, H = ctx->rectifiedHeight;
    std::vector<KxPointMatch> matches = kxMatchFeatures(mainImage, W, H, auxImage, W, H);
    if (static_cast<int>(matches.size()) < kFewestMatches) return takeAsTheyAre(ctx);

    // The cameras lie beside each other in the turned view.
    const bool turned = ctx->quarterTurns == 1 || ctx->quarterTurns == 3;
    std::vector<cv::Point2d> mainPoints, auxPoints;
    for (KxPointMatch& m : matches) {
        if (turned) std::swap(m.x1, m.y1), std::swap(m.x2, m.y2);
        mainPoints.emplace_back(m.x1, m.y1);
        auxPoints.emplace_back(m.x2, m.y2);
    }
    const std::vector<uint8_t> inlier = kxFindRowInliers(mainPoints, auxPoints);

    const float measured = verticalScale(matches, inlier, H);
    const float scale = measured == 0 || (measured > 0.999f && measured < 1.001f) ? 1.0f : measured;
    const float centreX = static_cast<float>((turned ? H : W) / 2), centreY = static_cast<float>((turned ? W : H) / 2);
    for (KxPointMatch& m : matches) {
        m.x2 = centreX + (m.x2 - centreX) / scale;
        m.y2 = centreY + (m.y2 - centreY) / scale;
    }
    ctx->auxScale = scale;

    int k = 0, level = 0;
    for (size_t i = 0; i < matches.size(); ++i) {
        if (!inlier[i]) continue;
        matches[k] = matches[i];
        level += std::abs(matches[k].y1 - matches[k].y2) < 2;
        ++k;
    }
    if (k < kFewestInliers) return takeAsTheyAre(ctx);

    auto rangeFromMatches = [&] {
        kxDisparityRangeFromMatches(matches.data(), k, W, &ctx->disparityMin, &ctx->disparityMax);
    };
    auto rangeFromHomographies = [&] {
        kxDisparityRangeFromHomographies(matches.data(), k, &ctx->mainHomography, &ctx->auxHomography, W,
                                         &ctx->disparityMin, &ctx->disparityMax);
    };
    if (static_cast<float>(level) / static_cast<float>(k) > 0.98f) {  // row to row already
        setIdentity(ctx);
        rangeFromMatches();
        if (ctx->mode == 0) ctx->rectifyFlag = 0;
        return limitRange(ctx);
    }

    KxRectifyWork work;
    float score = ctx->kept.score;  // to beat; then that of the better solution
    const int32_t fit = kxEstimateRectifyRotation(&work, matches.data(), k, W, H, &score);
    if (fit == 0) {
        if (ctx->mode == 0) {
            std::puts("Rectify matrix may be error!");
            return 0;
        }
        setIdentity(ctx);
        rangeFromMatches();
        return limitRange(ctx);
    }
    const bool built = kxBuildRectifyMatrices(&work, &ctx->mainHomography, &ctx->auxHomography);
    if (ctx->mode == 1) {
        if (built) {
            rangeFromHomographies();
            return limitRange(ctx);
        }
        setIdentity(ctx);
        rangeFromMatches();
        return 1;
    }
    if (!built) {
        if (!(ctx->kept.score < 2)) return 0;
        restore(ctx);
    } else {
        const bool nothingKept = ctx->kept.score >= KxDepthContext::Kept().score;
        if (fit == 2 || nothingKept) {  // even a poor solution beats none
            rangeFromHomographies();
            keep(ctx, score);
        } else {
            restore(ctx);
        }
        ctx->kept.score += 0.5f;  // an old solution is easier to beat
    }
    ctx->rectifyFlag = 0;
    return limitRange(ctx);
}
