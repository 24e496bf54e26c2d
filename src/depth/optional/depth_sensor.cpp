// Brings the depth sensor's map into the matcher's geometry and predicts disparities from it.
#include "depth/optional/depth_sensor.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

#include "calib/perspective_warp.h"
#include "platform/image_desc.h"
#include "platform/mirrored.h"
#include "platform/numeric.h"
#include "platform/rotate.h"
#include "platform/status.h"
#include "stereo/matcher.h"
#include "stereo/optional/depth_guide.h"

namespace {

// The largest value, 8191, shifted right by 5 gives 255, so a range in units of 32 mm just fits a
// byte.
constexpr uint16_t kRangeBits = 0x1FFF;  // millimetres; the bits above are the confidence

struct SensorMaps {
    cv::Mat_<uint8_t> range;       // units of 32 mm, 0 unknown
    cv::Mat_<uint8_t> confidence;  // 0 to 224
};

// Samples are read row after row without padding, so the map must hold at least width * height of
// them, which stereoCheckDepth16 makes sure of. A sample of 0x65DC is 1500 mm: range 46,
// confidence 96. Ranges below 32 mm become 0 and count as unknown from here on.
SensorMaps split(const DepthSensorMap& sensor) {
    const cv::Size size(sensor.depth16Width, sensor.depth16Height);
    SensorMaps maps = {cv::Mat_<uint8_t>(size), cv::Mat_<uint8_t>(size)};
    const uint16_t* sample = sensor.depth16Map.data();
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x, ++sample) {
            maps.range(y, x) = static_cast<uint8_t>((*sample & kRangeBits) >> 5);
            maps.confidence(y, x) = static_cast<uint8_t>((*sample >> 8) & 0xE0);
        }
    return maps;
}

// Samples a map of the main camera's frame at the working frame's positions. It stays 0 when there is no calibration,
// or when the rectification looks too far beyond it.
cv::Mat_<uint8_t> resampleToWork(const RefocusEngine& engine, cv::Size picture, const cv::Mat_<uint8_t>& src) {
    cv::Mat_<uint8_t> out(src.size(), uint8_t(0));
    const cv::Mat* maps = engine.maps.rectMaps;
    const cv::Mat &mapX = maps[RectificationMaps::MainMapX], &mapY = maps[RectificationMaps::MainMapY];
    if (!engine.camera.calibrated || mapX.empty() || mapY.size() != mapX.size()) return out;
    const float scaleX = static_cast<float>(picture.width) / src.cols;
    const float scaleY = static_cast<float>(picture.height) / src.rows;
    // Rounding may land one past the end: index 239 of 240 on 60 entries gives 60, hence the limit
    // to 59.
    auto nearest = [](int i, int from, int to) { return std::min(int(float(i) * to / from + 0.5f), to - 1); };
    cv::Mat_<cv::Vec2f> position(src.size());
    // Starting from the frame's own limits makes the margin 0 when all positions lie inside.
    float left = 0, top = 0, right = src.cols - 2.0f, bottom = src.rows - 2.0f;
    for (int y = 0; y < src.rows; ++y)
        for (int x = 0; x < src.cols; ++x) {
            const int r = nearest(y, src.rows, mapX.rows), c = nearest(x, src.cols, mapX.cols);
            // The rectification maps hold positions in picture pixels; dividing by the scale turns
            // them into positions in the sensor's map.
            const float px = mapX.at<float>(r, c) / scaleX, py = mapY.at<float>(r, c) / scaleY;
            position(y, x) = {px, py};
            left = std::min(left, px);
            top = std::min(top, py);
            right = std::max(right, px);
            bottom = std::max(bottom, py);
        }
    // How far the positions reach past the frame, in sensor pixels: for 240 columns, a left of
    // -5.3 and a right of 243.2 both ask for 6. More than half the longer side would be mostly
    // mirrored content, so the result then stays unknown.
    const int margin =
        std::max({saturateToInt<int>(-std::floor(left)), saturateToInt<int>(std::ceil(right)) - src.cols + 2,
                  saturateToInt<int>(-std::floor(top)), saturateToInt<int>(std::ceil(bottom)) - src.rows + 2});
    if (margin < 0 || margin > std::max(src.rows, src.cols) / 2) return out;
    for (int y = 0; y < src.rows; ++y)
        for (int x = 0; x < src.cols; ++x) {
            const int c = saturateToInt<int>(position(y, x)[0] + 0.5f),
                      r = saturateToInt<int>(position(y, x)[1] + 0.5f);
            // Nearest samples only: blending a near and a far range would invent a surface between
            // them.
            out(y, x) = src(mirrored(r, src.rows), mirrored(c, src.cols));
        }
    return out;
}

// dst must already have the turned size, since the rotation writes straight into its memory.
uint32_t rotate(ParallelEngine* pool, const cv::Mat& src, cv::Mat* dst, int32_t angle) {
    if (angle == 0) {
        src.copyTo(*dst);
        return QVX_OK;
    }
    return imgRotatePlaneBands(pool, 8, angle, src.data, static_cast<int32_t>(src.step), src.cols, src.rows, dst->data,
                               static_cast<int32_t>(dst->step), dst->cols, dst->rows);
}

// The map is both input and output. This works because the warp reads from a padded copy and
// writes to the original.
uint32_t warp(ParallelEngine* pool, cv::Mat* map, const cv::Mat& homography) {
    ImgRect bounds;
    caliWarpBounds(&homography, map->cols, map->rows, &bounds);
    const int32_t margin = caliWarpMargin(map->cols, map->rows, &bounds);
    if (margin > std::max(map->cols, map->rows)) return QVX_NOT_READY;
    cv::Mat padded;
    // The margin gives positions outside the map mirrored content to read. BORDER_ISOLATED keeps
    // OpenCV from taking those pixels from a larger image that the map may be a part of.
    cv::copyMakeBorder(*map, padded, margin, margin, margin, margin, cv::BORDER_REFLECT_101 | cv::BORDER_ISOLATED);
    const cv::Mat centre = padded(cv::Rect(margin, margin, map->cols, map->rows));
    ImageDesc src = {}, dst = {};
    imgDescGrayFromMat(&src, &centre);
    imgDescGrayFromMat(&dst, map);
    // centre is a view into padded, and these margins tell the warp how many pixels around it may
    // be read.
    const WarpMargins margins = {margin, margin, margin, margin};
    return caliWarpPerspective(pool, &src, &dst, &homography, WARP_NEAREST, &margins);
}

}  // namespace

uint32_t dispReadSensor(const RefocusEngine& engine, cv::Size picture, int32_t orientation, const BoxList& faces,
                        SensorView* view) {
    // Having no usable sensor isn't an error: the view stays untouched and its empty maps tell the
    // caller.
    if (engine.depthSettings.stereoLevels != 4 || !stereoCheckDepth16(&engine)) return QVX_OK;
    cv::Size size(engine.sensor.depth16Width, engine.sensor.depth16Height);
    // The maps are created in their final shape here because the rotation further down needs its
    // targets ready.
    if (orientation % 180 != 0) std::swap(size.width, size.height);
    view->range.create(size, CV_8UC1), view->confidence.create(size, CV_8UC1);
    view->picture = picture;
    view->orientation = orientation;
    view->faces = faces;
    return stereoPrepareDepthGuide(&engine, picture, &view->range, &view->confidence, orientation);
}

// The view's maps are warped in place, so call this once per view. guide->range then shares its
// pixels with the view.
uint32_t dispGuideBySensor(const RefocusEngine& engine, cv::Size size, const SelfCalibArgs& found, SensorView* view,
                           SensorGuide* guide) {
    // The matrix only wraps the caller's nine numbers, hence the cast; the warp copies them before
    // calculating.
    const cv::Mat homography(3, 3, CV_64F, const_cast<double*>(found.H1));
    const uint32_t status =
        stereoWarpGuideMaps(&engine, size.width, size.height, homography, &view->range, &view->confidence);
    if (status != QVX_OK) return status;
    guide->mode = engine.sensor.guideMode;
    std::copy(std::begin(engine.sensor.guideBoxes), std::end(engine.sensor.guideBoxes), guide->boxes);
    guide->orientation = view->orientation;
    guide->faces = view->faces;
    guide->range = view->range;
    // Zeros are needed, as stereoGuideDisparity writes only where the range is known.
    guide->disparity = cv::Mat::zeros(view->range.size(), CV_8UC1);
    int32_t shift, count;
    stereoGuideDisparity(&engine, view->picture, view->orientation, view->range, size.height, size.width,
                         found.matchesOut, found.matchCount, found.minDisparity, found.maxDisparity, &shift, &count,
                         &guide->disparity, &guide->K, &guide->offset);
    return QVX_OK;
}

bool stereoCheckDepth16(const RefocusEngine* engine) {
    const DepthSensorMap& sensor = engine->sensor;
    // The product is formed in size_t so that it can't overflow an int. The test for 0 below also
    // protects the division at the end.
    const size_t size = size_t(sensor.depth16Width) * sensor.depth16Height;
    if (sensor.guideMode == 0 || size == 0 || sensor.depth16Map.size() < size) return false;
    // Raw samples are counted, so one with confidence bits but no range still counts as measured.
    // A 240 x 180 map needs 4320 of them.
    const auto measured = size - std::count(sensor.depth16Map.begin(), sensor.depth16Map.begin() + size, 0);
    return static_cast<float>(measured) / static_cast<float>(size) >= 0.1f;
}

uint32_t stereoPrepareDepthGuide(const RefocusEngine* engine, cv::Size picture, cv::Mat* rangeOut, cv::Mat* confOut,
                                 int32_t orientation) {
    return guarded([&] {
        const SensorMaps maps = split(engine->sensor);
        ParallelEngine* pool = engine->poolWide.get();
        // Range and confidence take the same path, resampling first and rotation second, so they
        // stay aligned pixel by pixel. The rectification maps describe the unrotated frame, which
        // fixes this order.
        const uint32_t status = rotate(pool, resampleToWork(*engine, picture, maps.range), rangeOut, orientation);
        return status ? status : rotate(pool, resampleToWork(*engine, picture, maps.confidence), confOut, orientation);
    });
}

uint32_t stereoWarpGuideMaps(const RefocusEngine* engine, int32_t W, int32_t H, const cv::Mat& homography,
                             cv::Mat* map1, cv::Mat* map2) {
    return guarded([&]() -> uint32_t {
        const double x = double(map1->cols) / W, y = double(map1->rows) / H;
        const cv::Matx33d toMap(x, 0, 0, 0, y, 0, 0, 0, 1), toImage(1 / x, 0, 0, 0, 1 / y, 0, 0, 0, 1);
        // Read from right to left: map to image, the homography, back to the map. With a map a
        // fifth of the image's width, a shift by 10 image pixels becomes 2 map pixels.
        const cv::Mat scaled(toMap * cv::Matx33d(homography) * toImage);
        const uint32_t status = warp(engine->poolWide.get(), map1, scaled);
        // If this second warp fails, map1 has already been changed, so the pair no longer belongs
        // together.
        return status ? status : warp(engine->poolWide.get(), map2, scaled);
    });
}

void stereoGuideDisparity(const RefocusEngine* engine, cv::Size picture, int32_t orientation, const cv::Mat& range,
                          int32_t H, int32_t W, const SelfCalibMatch* matches, int32_t count, int32_t minDisparity,
                          int32_t maxDisparity, int32_t* shiftOut, int32_t* numDisparitiesOut, cv::Mat* guideOut,
                          double* K, double* offset) {
    cv::Mat_<uint8_t> full;
    // The matches are given in image pixels, so the ranges are enlarged to the image's size to
    // look them up directly.
    cv::resize(range, full, cv::Size(W, H), 0, 0, cv::INTER_NEAREST);
    const cv::Mat_<uint8_t> edges = stereoGuideEdges(engine->poolWide.get(), full);

    const CaliRecord& calibration = engine->camera.caliRecord;
    // The focal length is calibrated in picture pixels and scaled to working size by the long
    // sides, which makes this independent of a turn by 90 degrees.
    const float focal = (calibration.fxMain + calibration.fyMain) / 2 *
                        static_cast<float>(std::max(engine->workWidth, engine->workHeight)) /
                        static_cast<float>(std::max(picture.width, picture.height));
    // Turned by 180 degrees, near things lie further right in the second view, not further left.
    *K = std::fabs(calibration.translation[0]) * focal / 32 * (orientation == 180 ? -1 : 1);

    // The matches tell how far the second camera's view is off the one that the ranges predict.
    float found = 0, predicted = 0;
    int used = 0;
    for (const SelfCalibMatch* m = matches; m != matches + count; ++m) {
        // Matches slightly outside the image use the nearest border pixel.
        const int x = std::clamp(saturateToInt<int>(std::round(m->x1)), 0, W - 1);
        const int y = std::clamp(saturateToInt<int>(std::round(m->y1)), 0, H - 1);
        // At a range edge, a small misplacement would pair the match with the wrong surface, and
        // without a range there is nothing to predict.
        if (edges(y, x) || !full(y, x)) continue;
        const float dx = m->x1 - m->x2, dy = m->y1 - m->y2, length = std::sqrt(dx * dx + dy * dy);
        // K divided by the range is the expected disparity. A baseline of 12 mm and a focal length
        // of 800 give K = 12 * 800 / 32 = 300, and range 46 then predicts 6.5 pixels.
        predicted += static_cast<float>(*K / full(y, x));
        // The length includes any vertical displacement and takes its sign from the horizontal
        // direction, matching the sign of K. The mean difference becomes the offset: 9 found
        // against 6.5 predicted gives 2.5. Without usable matches it is 0, and the prediction
        // stands alone.
        found += m->x1 < m->x2 ? -length : length;
        ++used;
    }
    *offset = used ? (found - predicted) / static_cast<float>(used) : 0;

    // Guide values count from the smallest disparity searched, so dmin is subtracted below. With K
    // = 300, range 46, an offset of 2.5 and dmin = -16 the value is about 25. Results beyond a
    // byte are clamped.
    const DisparityRange searched = stereoSearchRange(minDisparity, maxDisparity);
    *shiftOut = -searched.dmin;
    *numDisparitiesOut = searched.D;
    // This runs over the small map, not the enlarged one. Unknown ranges are skipped, which avoids
    // dividing by zero and leaves what the caller put there.
    for (int y = 0; y < range.rows; ++y)
        for (int x = 0; x < range.cols; ++x)
            if (const uint8_t r = range.at<uint8_t>(y, x))
                guideOut->at<uint8_t>(y, x) = saturateToInt<uint8_t>(*K / r + *offset - searched.dmin + 0.5);
}
