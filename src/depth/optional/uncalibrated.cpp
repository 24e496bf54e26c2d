#include "depth/optional/uncalibrated.h"

#include <algorithm>
#include <cmath>
#include <utility>

uint32_t dispRunUncalibrated(RefocusEngine* engine, const ImageDesc* main, const ImageDesc* aux,
                             const DisparityRequest* request) {
    if (!engine || !main || !aux || !request || !isRightAngle(request->orientation)) return QVX_BAD_ARGUMENT;
    auto focal = [&](const ImageDesc& picture) {
        const float halfAngle = request->viewAngle * 3.1415927f / 360;
        return static_cast<float>(std::max(picture.width, picture.height)) / (2 * std::tan(halfAngle));
    };
    CaliRecord level = {};
    const double angle = request->orientation * CV_PI / 180;
    level.translation[0] = static_cast<float>(-10 * std::cos(angle));  // only the direction counts
    level.translation[1] = static_cast<float>(10 * std::sin(angle));
    level.fxMain = level.fyMain = focal(*main);
    level.fxAux = level.fyAux = focal(*aux);
    level.cxMain = main->width * 0.5f, level.cyMain = main->height * 0.5f;
    level.cxAux = aux->width * 0.5f, level.cyAux = aux->height * 0.5f;

    CameraSetup own = std::exchange(engine->camera, {});
    engine->camera.calibrationStamp = own.calibrationStamp;
    caliSetCalibration(&engine->camera, level);
    engine->depthSettings.useTwoFocal = false;
    const uint32_t status = dispRunPipeline(engine, main, aux, request);
    engine->depthSettings.useTwoFocal = true;
    own.calibrationStamp = engine->camera.calibrationStamp + 1;
    engine->camera = own;
    return status;
}
