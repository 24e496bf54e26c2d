// Takes lights out of the ordinary blur and says how strongly their discs show.
#include "render/optional/light_weights.h"

#include <algorithm>

#include "render/highlight.h"
#include "render/work_image.h"

// Splits each pixel's influence between the ordinary blur and a disc drawn later. Blur strength
// times highlight gain decides: from 256 on the pixel is a light, which gets a small weight and
// passes its gain on as splat strength. Other pixels get strength 1 and, in this form, their plain
// blur as weight, so a gain below the limit has no effect. Ramp values must stay below 128, the
// number of rows in the gain table.
void bokehHighlightWeightMap(ParallelEngine* pool, const cv::Mat& ramp, const cv::Mat& highlight,
                             const cv::Mat& complement, cv::Mat& weights, cv::Mat& splats) {
    const HighlightGains& gain = highlightGains();
    forRows(pool, weights.rows, [&](int y) {
        const uint8_t *a = ramp.ptr(y), *h = highlight.ptr(y), *c = complement.ptr(y);
        int16_t* w = weights.ptr<int16_t>(y);
        uint8_t* splat = splats.ptr(y);
        for (int x = 0; x < weights.cols; ++x) {
            const int32_t blur = 127 - c[x], g = gain[a[x]][h[x]];
            const bool light = blur * g >= 256;
            // The blur cancels out, which leaves 128 / g: blur 100 with gain 10 gives 12800 / 1000
            // = 12. The divisor is at least 256 here.
            w[x] = int16_t(light ? blur * 128 / (blur * g) : blur);
            splat[x] = uint8_t(light ? g : 1);
        }
    });
}

void bokehHighlightWeightMapMasked(ParallelEngine* pool, const cv::Mat& ramp, const cv::Mat& highlight,
                                   const cv::Mat& complement, cv::Mat& weights, cv::Mat& splats, const cv::Mat& spots,
                                   cv::Mat& overflow, uint32_t largestDisc) {
    const int32_t cap = weightCap(largestDisc);
    const HighlightGains& gain = highlightGains();
    forRows(pool, weights.rows, [&](int y) {
        const uint8_t *a = ramp.ptr(y), *h = highlight.ptr(y), *c = complement.ptr(y), *spot = spots.ptr(y);
        int16_t* w = weights.ptr<int16_t>(y);
        uint8_t *splat = splats.ptr(y), *o = overflow.ptr(y);
        for (int x = 0; x < weights.cols; ++x) {
            const int32_t blur = 127 - c[x], g = gain[a[x]][h[x]];
            const bool light = spot[x] == 0 && blur * g >= 256;
            // Outside the lights the gain stays in the weight: blur 100 with gain 10 weighs 1000,
            // or the cap if that is lower, and sets the overflow mask.
            const int32_t weight = std::min(light ? blur * 128 / (blur * g) : blur * g, cap);
            w[x] = int16_t(weight);
            splat[x] = uint8_t(light ? g : 1);
            o[x] = weight > 255 ? 255 : 0;
        }
    });
}
