// Keeps what an app says of its cameras, and notes what that outdates.
#include "calib/camera_setup.h"

#include <algorithm>
#include <cstring>

void caliSetCalibration(CameraSetup* camera, const CaliRecord& record) {
    if (camera->calibrated && std::memcmp(&camera->caliRecord, &record, sizeof record) == 0) return;
    camera->caliRecord = record;
    camera->calibrated = true;
    ++camera->calibrationStamp;
}

void caliSetDistortion(CameraSetup* camera, const float* main, const float* aux) {
    std::copy_n(main, 11, camera->distortion.main);
    std::copy_n(aux, 11, camera->distortion.aux);
    camera->distortion.enabled = true;
    ++camera->calibrationStamp;
}

void caliFitToPictures(CameraSetup* camera, const CameraImageInfo& full, int32_t mainWidth, int32_t auxWidth) {
    const bool known = full.mainWidth > 0 && full.auxWidth > 0;
    RectifyParams params = {};
    if (known)
        params = {kCalibFloatCount, full.mainWidth, full.mainHeight, float(mainWidth) / float(full.mainWidth),
                  full.auxWidth, full.auxHeight, float(auxWidth) / float(full.auxWidth), {}};
    if (camera->rectifyParamsSet == known && std::memcmp(&camera->rectifyParams, &params, sizeof params) == 0) return;
    camera->rectifyParams = params;
    camera->rectifyParamsSet = known;
    ++camera->calibrationStamp;
}
