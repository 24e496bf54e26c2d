// Fills gaps and outliers around a face from their surroundings, when the region is clean enough to do so.
#include "depth/face_region.h"

#include <algorithm>

#include "core/boxes.h"
#include "depth/skin.h"
#include "platform/flood_fill.h"
#include "platform/min_max.h"
#include "platform/scale.h"
#include "platform/status.h"
#include "platform/tones.h"

namespace {

// True when the region holds too much that looks near but belongs to nobody.
bool isCluttered(const cv::Mat& classes, const cv::Rect& region) {
    const cv::Mat inside = classes(region);
    // Both doubtful classes count, and a tenth of the region is enough: 1000 pixels of a region of
    // 100 by 100. The region must not be empty, as its area is the divisor; dispRepairAroundFace
    // returns early for that case.
    const int32_t doubtful =
        cv::countNonZero(inside == kClassDoubtful) + cv::countNonZero(inside == kClassDoubtfulSolid);
    if (static_cast<float>(doubtful) / static_cast<float>(region.area()) >= 0.1f) return true;

    // The fill overwrites what it measures, so it works on a copy. It gets the whole map, so an
    // area that reaches beyond the region counts with its full size.
    cv::Mat areas = classes.clone();
    int32_t large = 0, medium = 0;
    for (int32_t y = region.y; y < region.br().y; ++y)
        for (int32_t x = region.x; x < region.br().x; ++x) {
            if (areas.at<uint8_t>(y, x) != kClassSolid) continue;
            FloodFillRegion area;
            // The fill value, 127, is none of the classes, so the scan skips the rest of an area
            // it has measured and counts it once.
            imgFloodFill(areas.data, areas.cols, areas.rows, static_cast<int32_t>(areas.step[0]), x, y, kClassSolid - 1,
                         &area, 8);
            // An area of exactly 800 pixels is still medium, one of 150 is ignored. One large area
            // or four medium ones make the region cluttered.
            large += area.area > 800;
            medium += area.area > 150 && area.area <= 800;
        }
    return large > 0 || medium > 3;
}

// Spreads the largest (or smallest) values over 24 pixels, in place.
void dispSpreadExtremes(ParallelEngine* pool, bool largest, cv::Mat* image) {
    cv::Mat half(image->rows / 2, image->cols / 2, CV_8UC1), next(half.size(), CV_8UC1);
    if (half.empty()) return;
    imgHalve(pool, *image, half);
    // Each 7 by 7 pass reaches 3 pixels further, four passes 12, which are 24 at full size. After
    // each swap `half` holds the newest result.
    for (int i = 0; i < 4; ++i) {
        (largest ? maxFilter : minFilter)(pool, half, next, Window::Square7);
        std::swap(half, next);
    }
    imgDouble(pool, half, *image);
}

// far and near: the spread values around each pixel of the region. hi and lo: the region's range of disparities.
void dispFillFaceBox(CleanupImages& images, const cv::Rect& region, const cv::Mat& far, const cv::Mat& near, int32_t hi,
                     int32_t lo) {
    // The limits cut off the nearest and the farthest quarter. With lo 40 and hi 120 the quarter
    // is 20, so values below 60 pass as near and those above 100 as far.
    const int32_t range = hi - lo, quarter = range >> 2;
    const int32_t lowLimit = lo + quarter, highLimit = hi - quarter;
    for (int32_t y = 0; y < region.height; ++y)
        for (int32_t x = 0; x < region.width; ++x) {
            const int32_t row = region.y + y, col = region.x + x;
            const int32_t mask = images.mask.at<uint8_t>(row, col);
            const int32_t rawDisparity = images.rawDisparity.at<uint8_t>(row, col);
            // far and near are indexed from the region's corner, the other images from their own.
            // Where nothing is known around, far is 0 and near 255; clamped to lo and hi, they
            // pass neither limit and the gap stays.
            const int32_t farAround = std::max(std::min<int32_t>(far.at<uint8_t>(y, x), hi), lo);
            const int32_t nearAround = std::min(std::max<int32_t>(near.at<uint8_t>(y, x), lo), hi);
            uint8_t& disparity = images.disparity.at<uint8_t>(row, col);
            uint32_t& confidence = reinterpret_cast<uint32_t&>(images.confidence.at<int32_t>(row, col));
            auto set = [&](int32_t value, uint32_t trust) {
                disparity = static_cast<uint8_t>(value);
                confidence = trust;
            };
            // A gap outside the subject takes only far values, one well inside only near ones, and
            // the raw disparity goes before the spread one. Gaps with a mask from 128 to 224 stay
            // open. The last case replaces known values: with lo 40 and hi 120, a 50 with 115
            // around it is 65 off, more than half the range, and becomes 115 if mask and texture
            // are low. Likely skin halves the trust in that.
            if (disparity == 0 && mask < 128) {
                if (rawDisparity > highLimit && rawDisparity != 0)
                    set(rawDisparity, 4096);
                else if (farAround > highLimit)
                    set(farAround, 1024);
            } else if (disparity == 0 && mask >= 225) {
                if (rawDisparity < lowLimit && rawDisparity != 0)
                    set(rawDisparity, 4096);
                else if (nearAround < lowLimit)
                    set(nearAround, 1024);
            } else if (disparity != 0 && farAround - disparity > (range >> 1) && mask < 192 &&
                       images.texture.at<uint8_t>(row, col) <= 11) {
                set(farAround, skinLikelihoodAt(images.chroma, col, row) >= 128 ? 2048 : 4096);
            }
        }
}

}  // namespace

void dispFaceRegion(const FaceRect& face, uint32_t code, FaceRect* inner, int32_t margin, FaceRect* outer, int32_t rows,
                    int32_t cols, const FaceGrowth& growth) {
    const float width = static_cast<float>(face.right - face.left), height = static_cast<float>(face.bottom - face.top);
    // Clockwise from the left of the picture.
    const float upright[] = {growth.left, growth.top, growth.right, growth.bottom};
    const int32_t turns = uprightAngle(code) / 90;
    // Each quarter turn moves the shares on by one side. After one turn the picture's left grows
    // by growth.top, its top by growth.right, its right by growth.bottom and its bottom by
    // growth.left.
    const auto side = [&](int32_t i) { return upright[(i + turns) % 4]; };
    const int32_t left = static_cast<int32_t>(face.left - width * side(0));
    const int32_t top = static_cast<int32_t>(face.top - height * side(1));
    const int32_t right = static_cast<int32_t>(face.right + width * side(2));
    const int32_t bottom = static_cast<int32_t>(face.bottom + height * side(3));
    *inner = {std::max(left, 0), std::max(top, 0), std::min(right, cols - 1), std::min(bottom, rows - 1)};
    *outer = {std::max(left - margin, 0), std::max(top - margin, 0), std::min(right + margin, cols - 1),
              std::min(bottom + margin, rows - 1)};
}

uint32_t dispRepairAroundFace(CleanupImages& images, const cv::Mat& classes, const FaceRect& outer) {
    if (outer.right <= outer.left || outer.bottom <= outer.top) return QVX_OK;
    return guarded([&]() -> uint32_t {
        const cv::Rect region(outer.left, outer.top, outer.right - outer.left, outer.bottom - outer.top);
        // Copies, because the spreading works in place and the filling must see the surroundings
        // as they were before its own changes.
        cv::Mat far = images.disparity(region).clone(), near = far.clone();
        // An unknown 0 would win every minimum, so it becomes 255 here. In the maximum it loses
        // anyway.
        near.setTo(255, near == 0);
        uint32_t lo = 255, hi = 0;
        // The range is taken before the spreading, which would give the extremes a larger share of
        // the pixels.
        imgKnownPercentileRange(&far, &lo, &hi, 20);
        if (isCluttered(classes, region)) return QVX_OK;
        dispSpreadExtremes(images.pool, true, &far);
        dispSpreadExtremes(images.pool, false, &near);
        dispFillFaceBox(images, region, far, near, static_cast<int32_t>(hi), static_cast<int32_t>(lo));
        return QVX_OK;
    });
}
