// Decides the working size of a capture and has its rectification maps made, once for as long as they fit.
#include <cmath>

#include "calib/rectification.h"
#include "depth/depth.h"
#include "depth/views.h"
#include "platform/status.h"

namespace {

enum { kNoPipeline, kPipelineA, kPipelineB };

RectMapKey keyOf(const RefocusEngine& e, int32_t pipeline, int32_t orientation, int32_t mainWidth, int32_t mainHeight,
                 int32_t auxWidth, int32_t auxHeight) {
    RectMapKey key;
    key.pipeline = pipeline;
    key.orientation = orientation;
    key.mainWidth = mainWidth, key.mainHeight = mainHeight;
    key.auxWidth = auxWidth, key.auxHeight = auxHeight;
    key.workWidth = e.requestedWorkWidth, key.workHeight = e.requestedWorkHeight;
    key.calibrationStamp = 2 * e.calibrationStamp + e.rectifyParamsSet;
    return key;
}

// The calibration as it applies to pictures of these sizes, which is also what the engine keeps for the focal length.
RectifyCalib adaptedCalibration(RefocusEngine* e, int32_t mainWidth, int32_t auxWidth) {
    RectifyCalib calib = caliRectifyFromRecord(e->caliRecord);
    if (!e->rectifyParamsSet) return calib;
    RectifyParams& params = e->rectifyParams;
    params.mainScale = static_cast<float>(mainWidth) / static_cast<float>(params.mainCamWidth);
    params.auxScale = static_cast<float>(auxWidth) / static_cast<float>(params.auxCamWidth);
    caliPrepareRectCalib(calib, params, &calib);
    e->caliRecordCopy = caliRecordFromRectify(calib);
    return calib;
}

// Even; what the camera's settings ask for, else derived from the picture.
cv::Size setWorkingSize(RefocusEngine* e, int32_t mainWidth, int32_t mainHeight) {
    cv::Size size(e->requestedWorkWidth & ~1, e->requestedWorkHeight & ~1);
    if (e->requestedWorkWidth < 1 || e->requestedWorkHeight < 1)
        size = dispDeriveWorkingSize(e->sizeClass, mainWidth, mainHeight);
    e->workWidth = size.width, e->workHeight = size.height;
    return size;
}

// Runs make() for maps with this key unless the engine has them.
template <class Make>
uint32_t setUp(RefocusEngine* e, const RectMapKey& key, Make make) {
    if (e->mapsReady && e->mapsKey == key) return QVX_OK;
    e->mapsReady = false;
    const uint32_t status = guarded(make);
    e->mapsReady = status == QVX_OK;
    e->mapsKey = key;
    return status;
}

}  // namespace

uint32_t dispRectifySetupA(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight) {
    if (!engine || !engine->calibrated) return QVX_BAD_ARGUMENT;
    RefocusEngine& e = *engine;
    const cv::Size work = setWorkingSize(&e, mainWidth, mainHeight);
    if (work.width < 1 || work.height < 1) return QVX_BAD_ARGUMENT;
    return setUp(&e, keyOf(e, kPipelineA, 0, mainWidth, mainHeight, auxWidth, auxHeight), [&]() -> uint32_t {
        const RectifyCalib calib = adaptedCalibration(&e, mainWidth, auxWidth);
        cv::Size canvas = work;
        if (e.auxMargin) {
            uint32_t size[2], margin[2];
            caliMapPointRect(mainWidth, mainHeight, size, margin, calib.cameraA.fx, 2.0f);
            const float scale = static_cast<float>(work.width) / static_cast<float>(mainWidth);
            auto scaled = [&](uint32_t side) { return static_cast<int32_t>(std::ceil(side * scale)) & ~1; };
            canvas = {scaled(size[0]), scaled(size[1])};
        }
        e.canvasWidth = canvas.width, e.canvasHeight = canvas.height;
        e.auxOffsetX = (canvas.width - work.width) >> 1, e.auxOffsetY = (canvas.height - work.height) >> 1;
        if (!e.auxMargin)
            return caliSetupRectifyA2(&e, mainWidth, mainHeight, auxWidth, auxHeight, work.width, work.height, &calib);
        const uint32_t auxMapSize[2] = {uint32_t(canvas.width), uint32_t(canvas.height)};
        return caliSetupRectifyA1(&e, mainWidth, mainHeight, auxWidth, auxHeight, work.width, work.height, auxMapSize,
                                  &calib);
    });
}

uint32_t dispRectifySetupB(RefocusEngine* engine, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t orientation) {
    if (!engine || !engine->calibrated) return QVX_BAD_ARGUMENT;
    RefocusEngine& e = *engine;
    const cv::Size work = setWorkingSize(&e, mainWidth, mainHeight);
    if (work.width < 1 || work.height < 1) return QVX_BAD_ARGUMENT;
    return setUp(&e, keyOf(e, kPipelineB, orientation, mainWidth, mainHeight, auxWidth, auxHeight), [&]() -> uint32_t {
        const RectifyCalib calib = adaptedCalibration(&e, mainWidth, auxWidth);
        const RectifyCalib scaled =
            caliScaleRectCalib(calib, static_cast<float>(work.width) / static_cast<float>(mainWidth));
        uint32_t width = 0, height = 0;
        const uint32_t status = caliStereoRectify(&scaled, work.width, work.height, &width, &height);
        if (status != QVX_OK) return status;
        const cv::Size rectified(static_cast<int32_t>(width), static_cast<int32_t>(height));
        e.canvasWidth = rectified.width, e.canvasHeight = rectified.height;
        return caliSetupRectifyB(&e, mainWidth, mainHeight, auxWidth, auxHeight, rectified.width, rectified.height,
                                 work.width, work.height, &calib, orientation);
    });
}
