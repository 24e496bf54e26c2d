// Self-rectification: features, the rows that they agree on, the turn of both views, the search range.
#include "kestrix/epipolar_rectify/self_rectify.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

#include "calib/lk_tracker.h"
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
            *dmin = s + 2 - half - kKxRangeRoom;
            break;
        }
    for (int s = last; s >= 1; --s)
        if (window(s) >= needHigh) {
            *dmax = s + 2 - half + kKxRangeRoom;
            break;
        }
    *dmax = *dmin + std::min(*dmax - *dmin, kKxMostDisparities) - 1;
}

// The context's search range. One that is too wide loses its upper end, which has to be the near one: near things are
// looked for once more. So the views change places where disparities fall with nearness.
void setRange(KxDepthContext* ctx, std::vector<KxPointMatch> matches, bool areLevel) {
    const bool falls = kxNearSign(ctx->quarterTurns) < 0;
    const KxMatrix3 *first = &ctx->mainHomography, *second = &ctx->auxHomography;
    if (falls) {
        std::swap(first, second);
        for (KxPointMatch& m : matches) std::swap(m.x1, m.x2), std::swap(m.y1, m.y2);
    }
    const int n = static_cast<int>(matches.size()), width = ctx->rectifiedWidth;
    int32_t &low = ctx->disparityMin, &high = ctx->disparityMax;
    if (areLevel)
        kxDisparityRangeFromMatches(matches.data(), n, width, &low, &high);
    else
        kxDisparityRangeFromHomographies(matches.data(), n, first, second, width, &low, &high);
    if (falls) low = -std::exchange(high, -low);
}

// The views stay as they are.
int32_t takeAsLevel(KxDepthContext* ctx, const std::vector<KxPointMatch>& matches) {
    ctx->mainHomography = ctx->auxHomography = KxMatrix3::Identity();
    setRange(ctx, matches, true);
    return 1;
}

// The second view's scale: row distances between pairs of matches, measured in both views. 1 when no match has
// enough steady partners.
float verticalScale(const std::vector<KxPointMatch>& matches, int height) {
    const float apart = static_cast<float>(height / 6);
    float total = 0;
    int pairs = 0;
    for (size_t i = 0; i < matches.size(); ++i) {
        float sum = 0, squares = 0;
        int n = 0;
        for (size_t j = i + 1; j < matches.size(); ++j) {
            const float rows = matches[i].y1 - matches[j].y1;
            if (!(std::abs(rows) > apart)) continue;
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
    const float scale = pairs > 0 ? total / static_cast<float>(pairs) : 0;
    return scale == 0 || (scale > 0.999f && scale < 1.001f) ? 1 : scale;
}

// Features lie on whole pixels, which lets the second view's scale come out wrong by half a percent. At the rim that is
// a pixel of disparity, of the ten or so that a phone's cameras give. Moves the second view's points to where their
// surroundings fit best.
void placeBetweenPixels(const uint8_t* mainImage, const uint8_t* auxImage, int W, int H,
                        std::vector<KxPointMatch>& matches) {
    LkParams params;
    params.useInitialFlow = true;
    const int window = params.winSize.width;
    std::vector<cv::Point2f> from, to;
    for (const KxPointMatch& m : matches) {
        from.emplace_back(m.x1, m.y1);
        to.emplace_back(m.x2, m.y2);
    }
    std::vector<uint8_t> found;
    caliTrackPyrLK(nullptr, caliBuildFlowPyramid(mainImage, W, W, H, window, 0),
                   caliBuildFlowPyramid(auxImage, W, W, H, window, 0), from, to, found, nullptr, params);
    for (size_t i = 0; i < matches.size(); ++i)
        if (found[i]) matches[i].x2 = to[i].x, matches[i].y2 = to[i].y;
}

// The matches that agree on the rows, turned so that the cameras lie beside each other, and without the second view's
// scale, which goes to the context.
std::vector<KxPointMatch> findMatches(KxDepthContext* ctx, const uint8_t* mainImage, const uint8_t* auxImage) {
    const int W = ctx->rectifiedWidth, H = ctx->rectifiedHeight;
    std::vector<KxPointMatch> matches = kxMatchFeatures(mainImage, W, H, auxImage, W, H);
    if (static_cast<int>(matches.size()) < kFewestMatches) return {};
    const bool turned = ctx->quarterTurns == 1 || ctx->quarterTurns == 3;
    placeBetweenPixels(mainImage, auxImage, W, H, matches);
    std::vector<cv::Point2d> mainPoints, auxPoints;
    for (KxPointMatch& m : matches) {
        if (turned) std::swap(m.x1, m.y1), std::swap(m.x2, m.y2);
        mainPoints.emplace_back(m.x1, m.y1);
        auxPoints.emplace_back(m.x2, m.y2);
    }
    const std::vector<uint8_t> inlier = kxFindRowInliers(mainPoints, auxPoints);
    size_t inliers = 0;
    for (size_t i = 0; i < matches.size(); ++i)
        if (inlier[i]) matches[inliers++] = matches[i];
    matches.resize(inliers);

    ctx->auxScale = verticalScale(matches, H);
    const float centreX = static_cast<float>((turned ? H : W) / 2), centreY = static_cast<float>((turned ? W : H) / 2);
    for (KxPointMatch& m : matches) {
        m.x2 = centreX + (m.x2 - centreX) / ctx->auxScale;
        m.y2 = centreY + (m.y2 - centreY) / ctx->auxScale;
    }
    return matches;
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
    const std::vector<KxPointMatch> matches = findMatches(ctx, mainImage, auxImage);
    const int n = static_cast<int>(matches.size());
    if (n < kFewestInliers) {
        if (ctx->mode == 0) return 0;
        ctx->mainHomography = ctx->auxHomography = KxMatrix3::Identity();
        ctx->disparityMin = -60;
        ctx->disparityMax = 20;
        return 1;
    }
    const auto level =
        std::count_if(matches.begin(), matches.end(), [](const KxPointMatch& m) { return std::abs(m.y1 - m.y2) < 2; });
    if (static_cast<float>(level) / static_cast<float>(n) > 0.98f) {
        takeAsLevel(ctx, matches);
        if (ctx->mode == 0) ctx->rectifyFlag = 0;
        return 1;
    }

    KxRectifyWork work;
    KxDepthContext::Kept& kept = ctx->kept;
    float score = kept.score;  // to beat; then that of the better solution
    const int32_t fit =
        kxEstimateRectifyRotation(&work, matches.data(), n, ctx->rectifiedWidth, ctx->rectifiedHeight, &score);
    if (fit == 0) {
        if (ctx->mode == 1) return takeAsLevel(ctx, matches);
        // Text and way out are fixed.
        std::puts("Rectify matrix may be error!");
        return 0;
    }
    if (ctx->mode == 1 || fit == 2) {
        ctx->mainHomography = work.mainHomography;
        ctx->auxHomography = work.auxHomography;
        setRange(ctx, matches, false);
        if (ctx->mode == 1) return 1;
        kept = {*ctx, score};
    } else {
        static_cast<KxRectification&>(*ctx) = kept;
    }
    kept.score += 0.5f;  // an old solution is easier to beat
    ctx->rectifyFlag = 0;
    return 1;
}
