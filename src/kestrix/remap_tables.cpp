// Remap tables for the depth job.
#include "kestrix/remap_tables.h"

#include <algorithm>
#include <cmath>

#include "platform/numeric.h"

namespace {

KxMatrix3 translation(double x, double y) {
    KxMatrix3 m = KxMatrix3::Identity();
    m(0, 2) = x;
    m(1, 2) = y;
    return m;
}

KxMatrix3 scaling(double x, double y) { return Vec3(x, y, 1).asDiagonal().toDenseMatrix(); }

struct BaseTables {
    const float *x, *y;
    int width, height;
};

// Both tables at a position between four entries: (x0, y0), its right neighbour x1 and the two below.
void sample(const BaseTables& t, int x0, int x1, int y0, float fx, float fy, float* outX, float* outY) {
    const int64_t row = int64_t(y0) * t.width;
    const int64_t below = row + (y0 + 1 < t.height ? t.width : 0);
    auto at = [&](const float* m) {
        const float top = m[row + x0] + fx * (m[row + x1] - m[row + x0]);
        const float bottom = m[below + x0] + fx * (m[below + x1] - m[below + x0]);
        return top + fy * (bottom - top);
    };
    *outX = at(t.x);
    *outY = at(t.y);
}

// Positions outside take the border cell, continued by their own fractions.
void samplePosition(const BaseTables& t, float X, float Y, int low, float* outX, float* outY) {
    const int x = saturateToInt<int>(X), y = saturateToInt<int>(Y);
    const int x0 = std::max(std::min(x, t.width - 2), low), y0 = std::max(std::min(y, t.height - 2), low);
    sample(t, x0, x0 + 1, y0, X - static_cast<float>(x), Y - static_cast<float>(y), outX, outY);
}

}  // namespace

void kxBuildWarpMaps(const float* baseX, const float* baseY, int32_t bw, int32_t bh, float scale, float* warpX,
                     float* warpY, int32_t ww, int32_t wh) {
    constexpr int kMostSteps = 30;
    constexpr float kExact = 0.02f;  // pixels
    const BaseTables base = {baseX, baseY, bw, bh};
    const float right = static_cast<float>(bw - 1), bottom = static_cast<float>(bh - 1);
    // One step towards the frame position of (x, y). Both images have one scale, so what is missing there is nearly
    // the way to go here. Returns how far it went.
    auto approach = [&](int x, int y, float& u, float& v) {
        const int x0 = std::min(static_cast<int>(u), bw - 2), y0 = std::min(static_cast<int>(v), bh - 2);
        float frameX, frameY;
        sample(base, x0, x0 + 1, y0, u - static_cast<float>(x0), v - static_cast<float>(y0), &frameX, &frameY);
        const float fromX = u, fromY = v;
        u = std::max(0.0f, std::min(right, u + static_cast<float>(x) - frameX / scale));
        v = std::max(0.0f, std::min(bottom, v + static_cast<float>(y) - frameY / scale));
        return std::max(std::abs(u - fromX), std::abs(v - fromY));
    };
    // From the middle outwards, each pixel from where its neighbour ended: there a lens is at its best. Where the
    // calibration folds the rim of the picture, only that is lost.
    const int middleX = ww / 2, middleY = wh / 2;
    auto outwards = [](int i, int middle) { return i <= middle ? middle - i : i; };
    auto inner = [](int at, int middle) { return at < middle ? at + 1 : at > middle ? at - 1 : at; };
    const int64_t middle = int64_t(middleY) * ww + middleX;
    warpX[middle] = right / 2, warpY[middle] = bottom / 2;
    for (int row = 0; row < wh; ++row)
        for (int column = 0; column < ww; ++column) {
            const int x = outwards(column, middleX), y = outwards(row, middleY);
            const int64_t from = column > 0 ? int64_t(y) * ww + inner(x, middleX) : int64_t(inner(y, middleY)) * ww + x;
            float u = warpX[from], v = warpY[from];
            // Nothing is known of what lies outside the frame: its rim takes the depth of the pixels beside it.
            const int insideX = std::clamp(x, 1, ww - 2), insideY = std::clamp(y, 1, wh - 2);
            for (int step = 0; step < kMostSteps && approach(insideX, insideY, u, v) > kExact; ++step) {
            }
            warpX[int64_t(y) * ww + x] = u;
            warpY[int64_t(y) * ww + x] = v;
        }
}

void kxApplyHomographyToMapsAll(const float* baseX, const float* baseY, float* jobX, float* jobY, int32_t bw,
                                int32_t bh, int32_t ow, int32_t oh, const double* D) {
    const BaseTables base = {baseX, baseY, bw, bh};
    float d[9];
    for (int i = 0; i < 9; ++i) d[i] = static_cast<float>(D[i]);
    const bool affine = std::abs(d[6]) < 1e-7f;
    for (int r = 0; r < oh; ++r) {
        const float y = static_cast<float>(r);
        float u = d[2] + d[1] * y, v = d[5] + d[4] * y, w = d[8] + d[7] * y;
        float *outX = jobX + int64_t(r) * ow, *outY = jobY + int64_t(r) * ow;
        int c = 0;
        if (!affine) {
            for (; c < ow; ++c, u += d[0], v += d[3], w += d[6])
                samplePosition(base, u * (1 / w), v * (1 / w), 1, outX + c, outY + c);
            continue;
        }
        const float q = 1 / w;
        // Hardly any change of scale: four columns at a time share their row and fractions.
        if (q > 0.999f && q < 1.001f && d[0] > 0.99f && d[0] < 1.01f && bw >= 4) {
            for (; c + 4 <= ow; c += 4, u += 4 * d[0], v += 4 * d[3]) {
                const float X = q * u, Y = q * v;
                const int x = saturateToInt<int>(X), y0 = saturateToInt<int>(Y);
                const int left = std::max(std::min(x, bw - 4), 0), top = std::max(std::min(y0, bh - 4), 0);
                for (int k = 0; k < 4; ++k)
                    sample(base, left + k, std::min(left + k + 1, bw - 1), top, X - static_cast<float>(x),
                           Y - static_cast<float>(y0), outX + c + k, outY + c + k);
            }
        }
        for (; c < ow; ++c, u += d[0], v += d[3]) samplePosition(base, q * u, q * v, 0, outX + c, outY + c);
    }
}

void kxBuildRectifyMaps(const float* baseX, const float* baseY, float* jobX, float* jobY, int32_t bw, int32_t bh,
                        int32_t ow, int32_t oh, KxMatrix3* H, int32_t quarterTurns, float a, float b, float sx,
                        float sy) {
    // Turned by a quarter, the homography and the scales see x and y exchanged.
    const bool turned = quarterTurns == 1 || quarterTurns == 3;
    KxMatrix3 swap = KxMatrix3::Identity();
    if (turned) swap << 0, 1, 0, 1, 0, 0, 0, 0, 1;
    const int cx = (turned ? oh : ow) / 2, cy = (turned ? ow : oh) / 2;
    const int gx = (turned ? bh : bw) / 2, gy = (turned ? bw : bh) / 2;

    *H = swap * translation(cx, cy) * scaling(turned ? b : a, turned ? a : b) * translation(-cx, -cy) * *H *
         translation(cx, cy) * scaling(sx, sy) * translation(-gx, -gy) * swap;
    const KxMatrix3 back = mat3Inverse(*H);
    kxApplyHomographyToMapsAll(baseX, baseY, jobX, jobY, bw, bh, ow, oh, back.data());
}
