/*
 * Computes box means with OpenCV and uses them to fit, in each window, a linear model of the map
 * over the guide's three colours. Planes come and go as plain pointers wrapped in matrix headers.
 * Results are built in planes of their own and written back last, so input and output may share
 * memory.
 */
#include "kestrix/optional/guided_filter.h"

#include <opencv2/imgproc.hpp>

#include "kestrix/matrix3.h"
#include "platform/status.h"

namespace {

constexpr int kBorder = cv::BORDER_REPLICATE | cv::BORDER_ISOLATED;

// Strictly larger: with radius 5 the window is 11 wide, so 12 by 12 pixels is the least that
// passes.
bool isLarger(int32_t width, int32_t height, int32_t radius) {
    return 2 * radius + 1 < width && 2 * radius + 1 < height;
}

// Planes of the caller, which OpenCV only reads.
template <class T>
cv::Mat_<T> planeOf(const T* data, int32_t width, int32_t height) {
    return cv::Mat_<T>(height, width, const_cast<T*>(data));
}

template <class T>
void boxMean(const T* src, T* dst, int32_t width, int32_t height, int32_t radius) {
    guarded([&] {
        cv::Mat_<T> mean;
        cv::boxFilter(planeOf(src, width, height), mean, -1, {2 * radius + 1, 2 * radius + 1}, {-1, -1}, true, kBorder);
        // The header already has the size and type of mean, so copyTo fills the caller's memory
        // instead of allocating.
        mean.copyTo(planeOf(dst, width, height));
        return QVX_OK;
    });
}

}  // namespace

void kxBoxFilterF(const float* src, float* dst, int32_t width, int32_t height, int32_t radius, MHandle memory) {
    boxMean(src, dst, width, height, radius);
}

void kxBoxFilterD(const double* src, double* dst, int32_t width, int32_t height, int32_t radius, MHandle memory) {
    if (isLarger(width, height, radius)) boxMean(src, dst, width, height, radius);
}

void kxBoxFilterU8(uint8_t* plane, int32_t width, int32_t height, int32_t radius, MHandle memory) {
    if (!isLarger(width, height, radius)) return;
    const int side = 2 * radius + 1;
    // A reciprocal in 1/65536, cut off, so that no mean exceeds 255. With radius 1 it's 65536 / 9
    // = 7281, and nine pixels of 255 give 2295 * 7281 >> 16 = 254.
    const uint32_t scale = 65536 / uint32_t(side * side);
    guarded([&] {
        cv::Mat_<int32_t> sums;
        cv::boxFilter(planeOf(plane, width, height), sums, CV_32S, {side, side}, {-1, -1}, false, kBorder);
        for (int32_t sum : sums) *plane++ = uint8_t(uint32_t(sum) * scale >> 16);
        return QVX_OK;
    });
}

void kxGuidedFilter(MHandle memory, const uint8_t* guide, int32_t radius, int32_t width, int32_t height, double* map,
                    double eps) {
    if (!isLarger(width, height, radius)) return;
    using Plane = cv::Mat_<double>;
    guarded([&] {
        auto box = [&](const cv::Mat& plane) {
            Plane mean;
            cv::boxFilter(plane, mean, -1, {2 * radius + 1, 2 * radius + 1}, {-1, -1}, true, kBorder);
            return mean;
        };
        Plane source = planeOf(map, width, height), I[3], mean[3], covariance[3], variance[3][3], a[3];
        cv::Mat colours;
        cv::Mat(height, width, CV_8UC3, const_cast<uint8_t*>(guide)).convertTo(colours, CV_64F, 1 / 255.0);
        cv::split(colours, I);
        const Plane sourceMean = box(source);
        for (int k = 0; k < 3; ++k) mean[k] = box(I[k]);
        for (int k = 0; k < 3; ++k) {
            covariance[k] = box(I[k].mul(source)) - mean[k].mul(sourceMean);
            // Mean of the products less the product of the means. The matrix is symmetric, so six
            // of the nine entries are computed and the others share their planes.
            for (int l = k; l < 3; ++l) variance[l][k] = variance[k][l] = box(I[k].mul(I[l])) - mean[k].mul(mean[l]);
            a[k].create(height, width);
        }
        Plane b(height, width);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                KxMatrix3 sigma;
                KxVector3 cov, centre;
                for (int k = 0; k < 3; ++k) {
                    // eps on the diagonal keeps sigma invertible where the guide is flat; there
                    // the slopes go to 0 and the result to the local mean.
                    for (int l = 0; l < 3; ++l) sigma(k, l) = variance[k][l](y, x) + (k == l ? eps : 0);
                    cov[k] = covariance[k](y, x);
                    centre[k] = mean[k](y, x);
                }
                const KxVector3 slope = mat3Inverse(sigma).transpose() * cov;
                for (int k = 0; k < 3; ++k) a[k](y, x) = slope[k];
                b(y, x) = sourceMean(y, x) - slope.dot(centre);
            }
        // A pixel lies in many windows, so their slopes and offsets are averaged before they're
        // applied to its own colour.
        Plane result = box(b);
        for (int k = 0; k < 3; ++k) result += box(a[k]).mul(I[k]);
        for (double v : result) *map++ = v > 1 ? 1 : v;
        return QVX_OK;
    });
}
