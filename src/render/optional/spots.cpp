// Measures bright regions and sorts them by shape.
#include "render/optional/spots.h"

#include <algorithm>

#include "platform/flood_fill.h"
#include "platform/min_max.h"
#include "render/map_kernels.h"

namespace {

struct Region {
    int area;
    float aspect;  // longer side / shorter side of its box
    float fill;    // of its box
};

// Every region of 255 becomes 128, or 0 when erase(region) says so.
template <class Erase>
void sortRegions(cv::Mat& mask, Erase erase) {
    // Filled pixels no longer equal 255, so the scan meets each region once, at its first pixel in
    // row order.
    for (int y = 0; y < mask.rows; ++y)
        for (int x = 0; x < mask.cols; ++x) {
            if (mask.ptr(y)[x] != 255) continue;
            FloodFillRegion r;
            auto fill = [&](uint8_t value) {
                if (imgFloodFill(mask.data, mask.cols, mask.rows, int(mask.step), x, y, value, &r, 4) != QVX_OK)
                    throw std::bad_alloc();
            };
            // This fill also measures, leaving area and box in r. A later fill(0) from the same
            // pixel passes r again, so region is worked out before it.
            fill(128);
            const int width = r.maxX - r.minX + 1, height = r.maxY - r.minY + 1;
            // A box of 12 by 4 with 36 pixels set gives aspect 3 and fill 0.75.
            const Region region = {int(r.area), float(std::max(width, height)) / float(std::min(width, height)),
                                   float(r.area) / float(width * height)};
            if (erase(region)) fill(0);
        }
}

// A disc fills 0.79 of its box; small ones are ragged.
float leastFill(int area) { return 0.51f + -0.0099999979f * float(std::clamp((100 - area) / 2, 0, 4)); }

int areaOf(const cv::Mat& map, float share) { return int(float(map.total()) * share); }

}  // namespace

void bokehMorphType12(ParallelEngine* pool, const cv::Mat& highlight, cv::Mat& spots, float size) {
    const int largest = areaOf(highlight, size);
    bokehThresholdAbove(pool, highlight, spots, 0);
    // Here the compact regions are the ones erased. leastFill asks for 0.51 from area 99 up and
    // 0.47 from 92 down. The area test is strict, so a size of 0 erases nothing.
    sortRegions(spots,
                [&](const Region& r) { return r.area < largest && r.aspect <= 5.0f && r.fill >= leastFill(r.area); });
}

void bokehMorphChain(ParallelEngine* pool, cv::Mat& highlight, const cv::Mat& luma, int value, const SpotRule& t) {
    auto image = [&] { return WorkImage(nullptr, highlight.rows, highlight.cols, CV_8U); };
    const int largest = areaOf(highlight, t.spotSize);

    WorkImage spots = image();
    bokehThresholdAbove(pool, highlight, spots, 0);
    // The test is negated against bokehMorphType12: compact regions stay at 128 and the rest drop
    // to 0.
    sortRegions(spots, [&](const Region& r) {
        return !(r.area < largest && r.area >= t.minArea && r.aspect <= 3.0f && r.fill >= leastFill(r.area));
    });

    // Bright regions of the picture, closed over gaps of up to 6 pixels.
    WorkImage bright = image(), grown = image();
    bokehThresholdAbove(pool, luma, bright, t.lumaThreshold);
    maxFilter(pool, bright, grown, Window::Square7);
    minFilter(pool, grown, bright, Window::Square7);
    // This extra growth enters the measurement: a lone 10 by 10 square is judged as 12 by 12, area
    // 144. If it is kept, the last maxFilter makes it 14 by 14.
    maxFilter(pool, bright, grown, Window::Square3);
    const int largestBright = int(float(largest) * t.areaFactor);
    sortRegions(grown, [&](const Region& r) {
        return !(r.area < largestBright && r.aspect <= t.maxAspect && r.fill >= t.minFill);
    });
    maxFilter(pool, grown, bright, Window::Square3);

    // A pixel keeps its value only when both masks hold 128. Elsewhere min never raises it: with
    // value 40, 200 becomes 40 and 25 stays.
    forRows(pool, highlight.rows, [&](int y) {
        const uint8_t *a = spots.ptr(y), *b = bright.ptr(y);
        uint8_t* h = highlight.ptr(y);
        for (int x = 0; x < highlight.cols; ++x)
            if (!(a[x] == 128 && b[x] == 128)) h[x] = uint8_t(std::min<int>(h[x], value));
    });
}
