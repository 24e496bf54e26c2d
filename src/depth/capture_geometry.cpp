// The working size and the key that says whether the engine's maps still fit.
#include "depth/capture_geometry.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "core/boxes.h"
#include "platform/status.h"

namespace {

constexpr double kMostSkew = 0.05;          // of the cameras' distance: the rows of near things part then
constexpr double kSmallestBaseline = 0.05;  // in the calibration's unit: less says nothing

// The size that the camera's settings ask for counts for pictures of its shape, to within a row, that are no smaller:
// maps scale both axes alike.
cv::Size workingSize(const RefocusEngine& e, int32_t mainWidth, int32_t mainHeight) {
    const int64_t width = e.camera.requestedWorkWidth & ~1, height = e.camera.requestedWorkHeight & ~1;
    const bool fits = width > 0 && height > 0 && width <= mainWidth && height <= mainHeight &&
                      std::abs(width * mainHeight - height * mainWidth) < mainWidth;
    return fits ? cv::Size(int(width), int(height))
                : dispDeriveWorkingSize(e.depthSettings.sizeClass, mainWidth, mainHeight);
}

// The calibration as it applies to the pictures of a capture.
RectifyCalib adaptedCalibration(const CameraSetup& camera, const RectMapKey& key) {
    RectifyCalib calib =
        caliRectifyFromRecord(caliTurnedRecord(camera.caliRecord, {key.mainWidth, key.mainHeight}, key.orientation));
    if (!camera.rectifyParamsSet) return calib;
    RectifyParams params = camera.rectifyParams;
    params.mainScale = static_cast<float>(key.mainWidth) / static_cast<float>(params.mainCamWidth);
    params.auxScale = static_cast<float>(key.auxWidth) / static_cast<float>(params.auxCamWidth);
    caliPrepareRectCalib(calib, params, &calib);
    return calib;
}

// Runs make(working size) unless the engine's maps have this key. The key comes without the working size.
template <class Make>
uint32_t setUp(RefocusEngine* engine, RectMapKey key, Make make) {
    if (!engine || !engine->camera.calibrated) return QVX_BAD_ARGUMENT;
    const cv::Size work = workingSize(*engine, key.mainWidth, key.mainHeight);
    engine->workWidth = work.width, engine->workHeight = work.height;
    if (work.width < 1 || work.height < 1) return QVX_BAD_ARGUMENT;
    key.workWidth = work.width, key.workHeight = work.height;
    key.calibrationStamp = engine->camera.calibrationStamp;

    RectificationMaps& maps = engine->maps;
    if (maps.mapsReady && maps.mapsKey == key) return QVX_OK;
    maps.mapsReady = false;
    maps.calib = adaptedCalibration(engine->camera, key);
    const uint32_t status = guarded([&] { return make(work); });
    maps.mapsReady = status == QVX_OK;
    maps.mapsKey = key;
    return status;
}

}  // namespace

cv::Size dispDeriveWorkingSize(int32_t sizeClass, int32_t width, int32_t height) {
    const int32_t limit = sizeClass == 1 ? 1008 : sizeClass == 2 ? 800 : sizeClass == 3 ? 640 : 1080;
    int32_t divisor = 1;
    while (std::max(width, height) / divisor > limit) ++divisor;
    return {width / divisor & ~1, height / divisor & ~1};
}

bool dispIsLevel(const CameraSetup& camera, cv::Size main, int32_t orientation) {
    if (!isRightAngle(orientation)) return false;
    const cv::Point2d aux = caliAuxPlace(caliTurnedRecord(camera.caliRecord, main, orientation), orientation);
    return std::abs(aux.y) <= std::max(kMostSkew * std::abs(aux.x), kSmallestBaseline);
}

uint32_t dispRectifySetupA(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t orientation) {
    const RectMapKey key = {RectMapKey::PipelineA, orientation, mainWidth, mainHeight, auxWidth, auxHeight};
    return setUp(engine, key, [&](cv::Size work) {
        RectificationMaps& maps = engine->maps;
        uint32_t size[2] = {uint32_t(work.width), uint32_t(work.height)}, margin[2];
        if (engine->depthSettings.auxMargin) {
            caliSizeForTilt(mainWidth, mainHeight, size, margin, maps.calib.mainCamera.fx, 2.0f);
            const float scale = static_cast<float>(work.width) / static_cast<float>(mainWidth);
            for (uint32_t& side : size) side = static_cast<uint32_t>(std::ceil(side * scale)) & ~1u;
        }
        maps.auxOffset = {(int32_t(size[0]) - work.width) >> 1, (int32_t(size[1]) - work.height) >> 1};
        return caliSetupRectifyA(&maps, mainWidth, mainHeight, auxWidth, auxHeight, work.width, work.height, size,
                                 &maps.calib, &engine->camera.distortion, engine->poolWide.get());
    });
}

uint32_t dispRectifySetupB(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t orientation) {
    const RectMapKey key = {RectMapKey::PipelineB, orientation, mainWidth, mainHeight, auxWidth, auxHeight};
    return setUp(engine, key, [&](cv::Size work) {
        RectificationMaps& maps = engine->maps;
        const RectifyCalib scaled =
            caliScaleRectCalib(maps.calib, static_cast<float>(work.width) / static_cast<float>(mainWidth));
        uint32_t width = 0, height = 0;
        const uint32_t status = caliRectifiedSize(&scaled, work.width, work.height, &width, &height);
        if (status != QVX_OK) return status;
        maps.auxOffset = {};
        return caliSetupRectifyB(&maps, mainWidth, mainHeight, auxWidth, auxHeight, int32_t(width), int32_t(height),
                                 work.width, work.height, &maps.calib, orientation, &engine->camera.distortion,
                                 engine->poolWide.get());
    });
}
