/*
 * Fits a linear model of the guide to a source in the window around each pixel. The constructor
 * does the part that depends on the guide alone: means, covariances and their inverse, which stay
 * in the object. fit() then needs only the source's mean and its covariances with the guide,
 * multiplies these by the stored inverse and averages the resulting a and b, so one object can
 * serve several sources. The work on a row touches no other row, which lets forRows share the rows
 * out; the window means between these steps come from the rules.
 */
#include "core/guided_filter.h"

#include <array>
#include <cmath>
#include <cstring>

#include "platform/large_memory.h"

namespace {

cv::Mat product(const cv::Mat& a, const cv::Mat& b, ParallelEngine* pool) {
    cv::Mat out = newImage(a.size(), CV_16UC1);
    forRows(pool, a.rows, [&](int y) {
        const uint8_t *p = a.ptr(y), *q = b.ptr(y);
        uint16_t* to = out.ptr<uint16_t>(y);
        // Even 255 * 255 = 65025 fits a uint16_t, so no product is cut off.
        for (int x = 0; x < a.cols; ++x) to[x] = uint16_t(p[x] * q[x]);
    });
    return out;
}

// meanOfProduct becomes the covariance; `more` is added to it.
void toCovariance(const cv::Mat& meanA, const cv::Mat& meanB, cv::Mat& meanOfProduct, float more,
                  ParallelEngine* pool) {
    forRows(pool, meanA.rows, [&](int y) {
        const float *a = meanA.ptr<float>(y), *b = meanB.ptr<float>(y);
        float* out = meanOfProduct.ptr<float>(y);
        // mean(a * b) - mean(a) * mean(b). out[x] is read before it is overwritten, so no further
        // plane is needed.
        for (int x = 0; x < meanA.cols; ++x) out[x] = more + (out[x] - a[x] * b[x]);
    });
}

// Fraction bits of Arm's 8-bit estimates of 1 / x, by the top 8 fraction bits of x.
constexpr std::array<uint32_t, 256> makeEstimates() {
    std::array<uint32_t, 256> table = {};
    // For i = 0, x just above 1: 524288 / 513 = 1022, (1022 + 1) / 2 = 511, and the low 8 bits of
    // that, 255, are the fraction.
    for (uint32_t i = 0; i < 256; ++i) table[i] = ((((1u << 19) / (2 * (256 + i) + 1) + 1) / 2) & 255) << 15;
    return table;
}
constexpr std::array<uint32_t, 256> kEstimates = makeEstimates();

float refinedEstimate(float v) {
    uint32_t bits;
    std::memcpy(&bits, &v, sizeof bits);
    // The sign stays and the exponent is mirrored: x = 1 has the exponent field 127, which becomes
    // 126, so its estimate is 1.99609375 / 2 = 0.998046875.
    const uint32_t estimate = (bits & 0x80000000) | (253 - (bits >> 23 & 255)) << 23 | kEstimates[bits >> 15 & 255];
    float e;
    std::memcpy(&e, &estimate, sizeof e);
    // Newton's step for 1 / v. A double holds the product of two floats exactly, so rounding waits
    // for the float. For v = 1 the first step takes the error from 2^-9 to 2^-18.
    const auto step = [v](float e) { return float(2. - double(v) * double(e)); };
    e = e * step(e);
    return step(e) * e;
}

// 1 / x; near-singular matrices keep their cofactors.
template <class Real>
Real reciprocal(Real determinant) {
    return std::abs(determinant) > Real(1e-6f) ? 1 / determinant : Real(1);
}

// The inverse of the symmetric matrix at columns first .. end - 1, in place. k(determinant) is its reciprocal.
template <class Real, class Reciprocal>
void invertColumns(float* const (&m)[6], int first, int end, const Reciprocal& k) {
    for (int x = first; x < end; ++x) {
        const Real a = m[0][x], b = m[1][x], c = m[2][x], d = m[3][x], e = m[4][x], f = m[5][x];
        const Real aa = d * f - e * e, ab = c * e - b * f, ac = b * e - c * d;
        // The determinant is the first row times its cofactors. For the diagonal 2, 4, 5, aa is 20
        // and the determinant 40, so m[0] becomes 0.5. The columns were copied to a .. f first
        // because the results overwrite them.
        const Real factor = k((b * ab + a * aa) + c * ac);
        m[0][x] = float(aa * factor);
        m[1][x] = float(ab * factor);
        m[2][x] = float(ac * factor);
        m[3][x] = float((a * f - c * c) * factor);
        m[4][x] = float((b * c - a * e) * factor);
        m[5][x] = float((a * d - b * b) * factor);
    }
}

// The plane of inverse_ that holds row r, column c; the matrix is symmetric, so (1,0) and (0,1)
// share plane 1.
constexpr int kPair[3][3] = {{0, 1, 2}, {1, 3, 4}, {2, 4, 5}};

}  // namespace

GuidedFit::GuidedFit(std::vector<cv::Mat> guide, float eps, GuidedFilterRules rules)
    : guide_(std::move(guide)), rules_(std::move(rules)) {
    for (const cv::Mat& plane : guide_) means_.push_back(rules_.mean(plane));
    for (size_t c = 0; c < guide_.size(); ++c)
        for (size_t d = c; d < guide_.size(); ++d) {
            // Starting d at c yields the upper triangle row by row, the order that invertColumns
            // and kPair count on.
            inverse_.push_back(rules_.mean(product(guide_[c], guide_[d], rules_.pool)));
            // eps goes on the variances only and damps a where the guide has little contrast: with
            // a variance of 100 and eps = 100, a source equal to the guide gets a = 100 / 200 =
            // 0.5.
            toCovariance(means_[c], means_[d], inverse_.back(), c == d ? eps : 0.f, rules_.pool);
        }
    invert();
}

void GuidedFit::invert() {
    // A width of 10 gives 8 columns by estimate and 2 by division. Under the other rules inFours
    // is 0, and the loops up to it do nothing.
    const int width = guide_[0].cols, inFours = rules_.inverse == GuidedFilterRules::Estimate ? width & ~3 : 0;
    forRows(rules_.pool, guide_[0].rows, [&](int y) {
        if (guide_.size() == 1) {
            float* v = inverse_[0].ptr<float>(y);
            for (int x = 0; x < inFours; ++x) v[x] = refinedEstimate(v[x]);
            for (int x = inFours; x < width; ++x) v[x] = 1.f / v[x];
            return;
        }
        float* m[6];
        for (int k = 0; k < 6; ++k) m[k] = inverse_[k].ptr<float>(y);
        if (rules_.inverse == GuidedFilterRules::Double) return invertColumns<double>(m, 0, width, reciprocal<double>);
        invertColumns<float>(m, 0, inFours, refinedEstimate);
        invertColumns<float>(m, inFours, width, reciprocal<float>);
    });
}

GuidedFit::Coefficients GuidedFit::fit(const cv::Mat& source) const {
    const size_t channels = guide_.size();
    Coefficients out;
    // b starts as the source's mean, which toCovariance needs below; only the row loop turns it
    // into the offset.
    out.b = rules_.mean(source);
    for (size_t c = 0; c < channels; ++c) {
        out.a.push_back(rules_.mean(product(guide_[c], source, rules_.pool)));
        toCovariance(means_[c], out.b, out.a[c], 0.f, rules_.pool);
    }
    const int width = source.cols;
    forRows(rules_.pool, source.rows, [&](int y) {
        float* b = out.b.ptr<float>(y);
        if (channels == 1) {
            float* a = out.a[0].ptr<float>(y);
            const float *inverse = inverse_[0].ptr<float>(y), *mean = means_[0].ptr<float>(y);
            for (int x = 0; x < width; ++x) {
                a[x] *= inverse[x];
                b[x] -= a[x] * mean[x];
            }
            return;
        }
        float* a[3];
        const float *inverse[6], *mean[3];
        for (int c = 0; c < 3; ++c) a[c] = out.a[c].ptr<float>(y), mean[c] = means_[c].ptr<float>(y);
        for (int k = 0; k < 6; ++k) inverse[k] = inverse_[k].ptr<float>(y);
        for (int x = 0; x < width; ++x) {
            // Copied because a[c][x] is overwritten below while the later rows of the product
            // still need the three covariances.
            const float covariance[3] = {a[0][x], a[1][x], a[2][x]};
            float products[3];
            for (int c = 0; c < 3; ++c) {
                const int* k = kPair[c];
                a[c][x] = (inverse[k[0]][x] * covariance[0] + inverse[k[1]][x] * covariance[1]) +
                          inverse[k[2]][x] * covariance[2];
                products[c] = a[c][x] * mean[c][x];
            }
            // Both orders are equal on paper but round differently in floats.
            b[x] = rules_.subtractOneByOne ? ((b[x] - products[0]) - products[1]) - products[2]
                                           : b[x] - ((products[0] + products[1]) + products[2]);
        }
    });
    out.b = rules_.mean(out.b);
    for (cv::Mat& a : out.a) a = rules_.mean(a);
    return out;
}
