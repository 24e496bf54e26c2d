// The detector over several filter sizes.
#include "kestrix/optional/fast_hessian.h"

#include <algorithm>

#include "kestrix/depth_map_estimator/census.h"
#include "kestrix/optional/linear_algebra.h"
#include "platform/log.h"

namespace {

KxHessian responseInside(const KxIntegralImage& image, int x, int y, int filter) {
    const int reach = (filter - 1) / 2;
    if (x <= reach || y <= reach || x + reach >= image.width || y + reach >= image.height) return {0, 0};
    return kxHessianResponse(image, x, y, filter / 3, reach);
}

KxResponseLayer buildLayer(const KxIntegralImage& image, int step, int filter) {
    KxResponseLayer layer = {image.width / step, image.height / step, step, filter, {}, {}};
    for (int r = 0; r < layer.height; ++r)
        for (int c = 0; c < layer.width; ++c) {
            const KxHessian h = responseInside(image, c * step, r * step, filter);
            layer.responses.push_back(h.response);
            layer.laplacian.push_back(h.trace >= 0);
        }
    return layer;
}

// At least as strong as the threshold and all eight neighbours.
bool isPeak(const KxResponseLayer& layer, int row, int col, const KxResponseLayer& source, int threshold) {
    const int32_t value = kxResponseAt(layer, row, col, source);
    if (value < threshold) return false;
    for (int r = row - 1; r <= row + 1; ++r)
        for (int c = col - 1; c <= col + 1; ++c)
            if (kxResponseAt(layer, r, c, source) > value) return false;
    return true;
}

KxInterestPoint pointAt(int x, int y, int filter, int laplacian, int response) {
    return {
        static_cast<float>(x), static_cast<float>(y), 0.1333f * static_cast<float>(filter), 0, laplacian, response, {}};
}

}  // namespace

int32_t kxResponseAt(const KxResponseLayer& layer, int32_t row, int32_t col, const KxResponseLayer& source) {
    const int scale = layer.width / source.width;
    return layer.responses[size_t(scale) * (int64_t(row) * layer.width + col)];
}

uint8_t kxResponseLaplacian(const KxResponseLayer& layer, int32_t row, int32_t col, const KxResponseLayer& source) {
    const int scale = layer.width / source.width;
    return layer.laplacian[size_t(scale) * (int64_t(row) * layer.width + col)];
}

std::vector<KxInterestPoint> kxFastHessianGetIpoints(KxFastHessian* detector, int32_t maxPoints) {
    std::vector<KxInterestPoint> points;
    detector->layers.clear();
    if (detector->octaves < 1 || detector->initialStep < 1) return points;
    constexpr int kFilters[] = {9, 15, 21, 39, 51, 75, 99, 147, 195, 291, 387};
    const int count = 1 + 2 * std::min(detector->octaves, 5);
    for (int i = 0; i < count; ++i)
        detector->layers.push_back(
            buildLayer(detector->integral, detector->initialStep << (i < 3 ? 0 : (i - 1) / 2), kFilters[i]));

    const KxResponseLayer &middle = detector->layers[1], &top = detector->layers[2];
    const int border = std::max(top.filter, (top.filter + 1) / (2 * top.step) + 1);
    for (int r = border; r < top.height - border; ++r)
        for (int c = border; c < top.width - border; ++c) {
            if (static_cast<int>(points.size()) >= maxPoints - 1) return points;
            if (isPeak(middle, r, c, top, detector->threshold))
                points.push_back(pointAt(top.step * c, top.step * r, middle.filter,
                                         kxResponseLaplacian(middle, r, c, top), kxResponseAt(middle, r, c, top)));
        }
    return points;
}

std::vector<KxInterestPoint> kxFastHessianGetIpointsTh(const KxFastHessian* detector, int32_t maxPoints) {
    std::vector<KxInterestPoint> points;
    const KxIntegralImage& image = detector->integral;
    const int step = detector->initialStep;
    if (step < 1) return points;
    const uint32_t size = kxIntegerSqrt(static_cast<uint32_t>(int64_t(image.width) * image.height * 255 / 6 >> 15));
    const int filter = std::max(3 * (2 * static_cast<int>(size / 6) + 1), 15);
    const KxResponseLayer layer = buildLayer(image, step, filter);
    const int border = (filter - 1 + step) / step;
    for (int r = border; r < layer.height - border; ++r)
        for (int c = border; c < layer.width - border; ++c) {
            if (static_cast<int>(points.size()) >= maxPoints - 1) return points;
            if (!isPeak(layer, r, c, layer, detector->threshold)) continue;
            if (step == 1) {
                points.push_back(
                    pointAt(c, r, filter, kxResponseLaplacian(layer, r, c, layer), kxResponseAt(layer, r, c, layer)));
                continue;
            }
            KxInterestPoint best = pointAt(0, 0, filter, 0, detector->threshold);
            for (int dy = 1 - step; dy < step; ++dy)
                for (int dx = 1 - step; dx < step; ++dx) {
                    if (dx == 0 && dy == 0) continue;
                    const int x = c * step + dx, y = r * step + dy;
                    const KxHessian h = responseInside(image, x, y, filter);
                    if (h.response > best.response) best = pointAt(x, y, filter, h.trace >= 0, h.response);
                }
            if (best.response > detector->threshold) points.push_back(best);
        }
    return points;
}

int32_t kxIntegralImageGray(const ImageDesc* image, std::vector<uint32_t>* sums, KxIntegralImage* out) {
    constexpr const char* kSource = "surf_matcher/src/intergral_image";
    if (!image || !sums || !out) {
        platformLog(LOG_PRIORITY_ERROR, "kestrix", "NULL pointer error, %s, line %d", kSource, 37);
        return 2;
    }
    if (image->format != PIXFMT_GRAY) {
        platformLog(LOG_PRIORITY_ERROR, "kestrix", "Image's format should be TD_COLOR_FMT_GRAY, %s, line %d", kSource,
                    43);
        return 2;
    }
    const cv::Mat gray = lumaOf(*image);
    sums->resize(gray.total());
    kxIntegralImage(gray.clone().data, sums->data(), gray.cols, gray.rows);
    *out = {sums->data(), image->width, image->height};
    return 0;
}

int32_t kxIntegralImageFromBuffer(uint8_t* data, int32_t width, int32_t height, std::vector<uint32_t>* sums,
                                  KxIntegralImage* out) {
    ImageDesc image;
    imgDescGrayFromPlane(&image, data, width, height, width);
    return kxIntegralImageGray(&image, sums, out);
}
