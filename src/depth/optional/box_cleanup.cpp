// Repairs around extra boxes, in overexposed areas and towards the picture's ends.
#include "depth/optional/box_cleanup.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "depth/histogram.h"
#include "depth/skin.h"
#include "platform/min_max.h"
#include "platform/status.h"
#include "platform/tones.h"

namespace {

// A box grown by a part of its size, as far as the image goes.
cv::Rect dispExpandBox(const FaceRect& box, int32_t rows, int32_t cols, float f) {
    // The margin on each side is f times the box's own width or height: columns 100 to 200 with f
    // = 0.2 become 80 to 220. The right and bottom ends are exclusive and stop at cols - 1 and
    // rows - 1, so the last column and row stay outside. A box beyond the image ends up with a
    // width or height of 0, which callers can loop over or test with empty().
    const float w = static_cast<float>(box.right - box.left), h = static_cast<float>(box.bottom - box.top);
    const int32_t left = std::max(static_cast<int32_t>(box.left - w * f), 0);
    const int32_t top = std::max(static_cast<int32_t>(box.top - h * f), 0);
    const int32_t right = std::min(static_cast<int32_t>(box.right + w * f), cols - 1);
    const int32_t bottom = std::min(static_cast<int32_t>(box.bottom + h * f), rows - 1);
    return {left, top, std::max(right - left, 0), std::max(bottom - top, 0)};
}

// An only extra box that shows the only face has been dealt with.
bool isTheFace(const BoxList& faces, const BoxList& extraBoxes) {
    if (faces.count != 1 || extraBoxes.count != 1) return false;
    auto rect = [](const FaceRect& r) { return cv::Rect(r.left, r.top, r.right - r.left, r.bottom - r.top); };
    const cv::Rect a = rect(faces.boxes[0]), b = rect(extraBoxes.boxes[0]);
    // The overlap is measured against the smaller box, so a 50 x 50 box inside a 100 x 100 face
    // gives 2500 / 2500 = 1 and counts as the face. With an empty box this is 0 / 0, which
    // compares false, and the extra box is still handled.
    return static_cast<float>((a & b).area()) / static_cast<float>(std::min(a.area(), b.area())) > 0.5f;
}

// Drops specks and closes gaps.
void cleanSkinMask(ParallelEngine* pool, cv::Mat* mask) {
    cv::Mat other(mask->size(), CV_8UC1);
    // Minimum before maximum removes skin spots narrower than the window, while larger ones get
    // back roughly their old outline.
    minFilter(pool, *mask, other, Window::Square3);
    maxFilter(pool, other, *mask, Window::Square3);
    // Three widenings followed by three narrowings: each 7 x 7 pass reaches 3 pixels, so gaps up
    // to about 18 pixels wide are filled. All widenings must come first, as alternating them would
    // close only small gaps. The swap leaves the newest result in *mask after each pass.
    for (int i = 0; i < 6; ++i) {
        (i < 3 ? maxFilter : minFilter)(pool, *mask, other, Window::Square7);
        std::swap(*mask, other);
    }
}

// Statistics come from the enlarged region, but only pixels of the box itself are changed. In
// these maps 0 means no disparity and larger values lie farther away. Results are written in
// place, so a later box that overlaps this one sees the repaired values.
void repairBox(CleanupImages& images, const FaceRect& box) {
    const cv::Rect region = dispExpandBox(box, images.disparity.rows, images.disparity.cols, 0.2f);
    if (region.empty()) return;
    cv::Mat skin(region.size(), CV_8UC1), skinMask(region.size(), CV_8UC1);
    DisparityHistogram histogram;
    int32_t skinCount = 0, emptySkin = 0;
    for (int32_t y = 0; y < region.height; ++y)
        for (int32_t x = 0; x < region.width; ++x) {
            const uint8_t s = skinLikelihoodAt(images.chroma, region.x + x, region.y + y);
            const uint8_t d = images.disparity.at<uint8_t>(region.y + y, region.x + x);
            skin.at<uint8_t>(y, x) = s;
            skinMask.at<uint8_t>(y, x) = s >= 193 ? 255 : 0;
            skinCount += s >= 193;
            emptySkin += d == 0 && s >= 225;
            histogram.add(d);
        }
    // mid splits near from far at three fifths of the spread: lo = 50 and hi = 100 give 80.
    const int32_t lo = histogram.low(40), hi = histogram.high(40), mid = lo + (hi - lo) * 3 / 5;
    // Both shares must be high: of 1000 pixels with 500 skin, 250 empty ones pass (0.5 and 0.25),
    // 150 don't (0.3 and 0.15). Without any skin the first quotient is 0 / 0, which compares
    // false.
    const bool skinIsEmpty = static_cast<float>(emptySkin) / static_cast<float>(skinCount) > 0.4f &&
                             static_cast<float>(emptySkin) / static_cast<float>(region.area()) > 0.2f;
    cleanSkinMask(images.pool, &skinMask);

    // Clipping to the region keeps the box inside the image and the offsets into skin and skinMask
    // from going negative.
    const cv::Rect inner = cv::Rect(box.left, box.top, box.right - box.left, box.bottom - box.top) & region;
    for (int32_t y = inner.y; y < inner.br().y; ++y)
        for (int32_t x = inner.x; x < inner.br().x; ++x) {
            const uint8_t s = skin.at<uint8_t>(y - region.y, x - region.x);
            uint8_t& d = images.disparity.at<uint8_t>(y, x);
            int32_t& confidence = images.confidence.at<int32_t>(y, x);
            if (d == 0) {
                // Holes are filled by skin likelihood: below 192 the far value, from 225 the near
                // one if the skin is largely empty, otherwise mid. The undecided case gets a
                // quarter of the confidence.
                const bool background = s < 192, face = s >= 225 && skinIsEmpty;
                d = static_cast<uint8_t>(background ? hi : face ? lo : mid);
                confidence = background || face ? 4096 : 1024;
            } else if (d < mid && s < 192) {
                // This pixel isn't skin by itself, so it can be in the mask only because the
                // closing filled a gap there. It goes to the far value with a confidence of 1,
                // next to nothing but not zero.
                if (skinMask.at<uint8_t>(y - region.y, x - region.x)) {
                    d = static_cast<uint8_t>(hi);
                    confidence = 1;
                } else {
                    // A near value without skin keeps its disparity at a sixteenth of its
                    // confidence, 4096 becoming 256.
                    confidence >>= 4;
                }
            }
        }
}

}  // namespace

void dispBoostMaskNearBoxes(const cv::Mat& chroma, cv::Mat* mask, const BoxList& faces, const BoxList& extraBoxes) {
    if (isTheFace(faces, extraBoxes)) return;
    for (int32_t i = 0; i < extraBoxes.count; ++i) {
        const cv::Rect region = dispExpandBox(extraBoxes.boxes[i], mask->rows, mask->cols, 0.2f);
        for (int32_t y = region.y; y < region.br().y; ++y)
            for (int32_t x = region.x; x < region.br().x; ++x) {
                uint8_t& m = mask->at<uint8_t>(y, x);
                // Low mask values are left as they are, so skin alone can't raise a pixel that the
                // mask has hardly marked.
                if (m <= 16) continue;
                const int32_t s = skinLikelihoodAt(chroma, x, y);
                // The gain grows with the distance from m up to s: m = 100 and s = 200 give 355 *
                // 100 >> 8 = 138. Where s isn't above m the factor is 255 / 256, and 100 becomes
                // 99. For s up to 255 the result stays within a byte. Pixels in several boxes go
                // through this once per box.
                m = static_cast<uint8_t>(((255 - m + std::max<int32_t>(m, s)) * m) >> 8);
            }
    }
}

uint32_t dispPostBoxes(CleanupImages& images, const BoxList& faces, const BoxList& extraBoxes) {
    if (isTheFace(faces, extraBoxes)) return QVX_OK;
    return guarded([&]() -> uint32_t {
        for (int32_t i = 0; i < extraBoxes.count; ++i) repairBox(images, extraBoxes.boxes[i]);
        return QVX_OK;
    });
}

uint32_t dispPostOptional(CleanupImages& images, int32_t brightLimit) {
    return guarded([&]() -> uint32_t {
        cv::Mat &disparity = images.disparity, &confidence = images.confidence, labels;
        const cv::Mat bright = images.luma > brightLimit;
        // Label 0 is everything that isn't bright; each bright area gets its own label from 1 up.
        // Areas touching only at a corner stay separate.
        const int32_t regions = cv::connectedComponents(bright, labels, 4, CV_32S);
        cv::Mat spread = disparity.clone(), other(spread.size(), CV_8UC1);
        // Bright pixels are blanked first, so that neither the limit nor the surroundings below
        // are drawn from the doubtful disparities themselves.
        spread.setTo(0, bright);
        uint32_t lo = 255, hi = 0;
        imgKnownPercentileRange(&spread, &lo, &hi, 20);
        // The limit between near and far lies three eighths up the range: lo = 40 and hi = 200
        // give 40 + 60 = 100.
        const int32_t limit =
            static_cast<int32_t>(lo) + ((static_cast<int32_t>(hi) - static_cast<int32_t>(lo)) * 3 >> 3);
        // Two 7 x 7 passes carry the largest disparity 6 pixels inwards, enough for an area's rim
        // to pick up what lies next to it.
        maxFilter(images.pool, spread, other, Window::Square7);
        maxFilter(images.pool, other, spread, Window::Square7);

        struct Region {
            int32_t total = 0, empty = 0, below = 0, above = 0;
            uint8_t around = 0;  // the farthest thing near it
            // An area is broken when more than 5% of it lies on each side of the limit, or more
            // than 20% is empty. Of 1000 pixels, 60 below and 700 above are enough; 10 below and
            // 990 above are not. total can't be 0 here, since every label but 0 has at least one
            // pixel and 0 is never asked.
            bool broken() const {
                return std::min(below, above) / static_cast<float>(total) > 0.05 ||
                       empty / static_cast<float>(total) > 0.2;
            }
        };
        std::vector<Region> region(regions);
        // Counting has to finish before the next loop starts, because that one overwrites the
        // disparities being counted.
        for (int32_t y = 0; y < labels.rows; ++y)
            for (int32_t x = 0; x < labels.cols; ++x) {
                Region& r = region[labels.at<int32_t>(y, x)];
                const uint8_t d = disparity.at<uint8_t>(y, x);
                ++(d == 0 ? r.empty : d < limit ? r.below : r.above);
                ++r.total;
                r.around = std::max(r.around, spread.at<uint8_t>(y, x));
            }
        for (int32_t y = 0; y < labels.rows; ++y)
            for (int32_t x = 0; x < labels.cols; ++x) {
                const int32_t label = labels.at<int32_t>(y, x);
                if (label == 0 || !region[label].broken()) continue;
                uint8_t& d = disparity.at<uint8_t>(y, x);
                int32_t& c = confidence.at<int32_t>(y, x);
                if (d >= limit) {
                    c >>= 2;
                } else {
                    // With a limit of 100, surroundings of 150 replace a near or missing value at
                    // moderate confidence. Surroundings of 80 say nothing about a far background,
                    // so the pixel becomes unknown.
                    const bool known = region[label].around >= limit;
                    d = known ? region[label].around : 0;
                    c = known ? 1024 : 0;
                }
            }
        return QVX_OK;
    });
}

void dispPostFinish(const RefocusEngine& engine, cv::Mat* confidence) {
    const int32_t rows = confidence->rows, cols = confidence->cols;
    // With this check on, the fading below happens only if there are faces and none has a longer
    // side above 18% of the picture's, for example 180 of 1000 pixels.
    if (engine.depthSettings.finishingFaceSizeCheck) {
        if (engine.capture.faceCount < 1) return;
        for (int32_t i = 0; i < engine.capture.faceCount; ++i) {
            const FaceRect& f = engine.capture.faceRects[i];
            const float side = static_cast<float>(std::max(f.right - f.left, f.bottom - f.top));
            if (side / static_cast<float>(std::max(rows, cols)) > 0.18f) return;
        }
    }
    const int64_t longSide = std::max(rows, cols), shortSide = std::min(rows, cols);
    if (longSide - shortSide < 2) return;
    // This is the squared radius of a circle that spans the long side. Distances stay squared
    // throughout, which saves a root per pixel.
    const int64_t circle = longSide * longSide >> 2;
    // Confidence runs out a quarter of the way, in squared distance, from the circle to the
    // corner. For 400 x 300: (62500 - 40000) * 0.25 = 5625.
    const int64_t fade =
        static_cast<int64_t>(static_cast<double>(((int64_t(rows) * rows + int64_t(cols) * cols) >> 2) - circle) * 0.25);
    // Only the two ends outside the central square can change, 50 columns each for 400 x 300.
    const int64_t strip = (longSide - shortSide) / 2;
    for (int32_t y = 0; y < rows; ++y) {
        int32_t* row = confidence->ptr<int32_t>(y);
        for (int32_t x = 0; x < cols; ++x) {
            const int64_t along = cols > rows ? x : y;
            if (along >= strip && along < longSide - strip) continue;
            const int64_t dx = x - cols / 2, dy = y - rows / 2, beyond = dx * dx + dy * dy - circle;
            if (beyond <= 0) continue;
            // At (40, 20) of a 400 x 300 map beyond is 2500, so 4096 becomes 4096 * 3125 / 5625 =
            // 2275. The product needs 64 bits on large maps. The test of fade avoids a division by
            // zero on tiny ones, and the lower bound of 1 also lifts a confidence of 0.
            const int64_t left = fade > 0 ? row[x] * std::max<int64_t>(fade - beyond, 0) / fade : 0;
            row[x] = static_cast<int32_t>(std::max<int64_t>(left, 1));
        }
    }
}
