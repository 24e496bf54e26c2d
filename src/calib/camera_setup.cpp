// Keeps what an app says of its cameras, and notes what that outdates.
#include "calib/camera_setup.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "calib/camera_geometry.h"

namespace {

// How much of a camera's full image a picture of some shape shows. The picture may stand where the image lies.
cv::Size shownPart(cv::Size full, cv::Size picture) {
    if (full.height < 1 || picture.empty()) return full;
    if (full.width > full.height ? picture.width < picture.height : picture.width > picture.height)
        std::swap(full.width, full.height);
    const double shape = double(picture.width) / picture.height;
    return {std::min(full.width, cvRound(full.height * shape)), std::min(full.height, cvRound(full.width / shape))};
}

// The calibration of pictures that were turned clockwise by a quarter.
CaliRecord turnedByAQuarter(CaliRecord r) {
    auto turn = [](float& fx, float& fy, float& cx, float& cy, float& packedWidth, float& packedHeight) {
        std::swap(fx, fy), std::swap(cx, cy), std::swap(packedWidth, packedHeight);
        cx = static_cast<float>(packedSize(packedWidth)) - cx;
    };
    turn(r.fxMain, r.fyMain, r.cxMain, r.cyMain, r.packedWidthMain, r.packedHeightMain);
    turn(r.fxAux, r.fyAux, r.cxAux, r.cyAux, r.packedWidthAux, r.packedHeightAux);
    for (float* vector : {r.rotation, r.translation}) {
        std::swap(vector[0], vector[1]);
        vector[0] *= -1;
    }
    return r;
}

}  // namespace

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

cv::Point2d caliAuxPlace(const CaliRecord& record, int32_t orientation) {
    const double angle = orientation * CV_PI / 180, x = -record.translation[0], y = -record.translation[1];
    return {x * std::cos(angle) - y * std::sin(angle), x * std::sin(angle) + y * std::cos(angle)};
}

CaliRecord caliTurnedRecord(const CaliRecord& record, cv::Size main, int32_t orientation) {
    const cv::Point2d aux = caliAuxPlace(record, orientation);
    const int64_t lying = packedSize(record.packedWidthMain) - packedSize(record.packedHeightMain);
    const int64_t sameShape = lying * (main.width - main.height);  // a square, with 0, can be turned or not
    int quarters = 0;  // clockwise, by which the app has turned its pictures
    if (std::abs(aux.y) > std::abs(aux.x))
        quarters = sameShape > 0 ? 0 : aux.y < 0 ? 1 : 3;
    else if (sameShape < 0)
        quarters = 1;  // or 3: the orientation is wrong, and leaves the cameras one above the other
    else if (aux.x < 0)
        quarters = 2;
    CaliRecord out = record;
    while (quarters-- > 0) out = turnedByAQuarter(out);
    return out;
}

void caliFitToPictures(CameraSetup* camera, const CameraImageInfo& full, cv::Size main, cv::Size aux) {
    const bool known = full.mainWidth > 0 && full.auxWidth > 0;
    RectifyParams params = {};
    if (known) {
        const cv::Size m = shownPart({full.mainWidth, full.mainHeight}, main);
        const cv::Size a = shownPart({full.auxWidth, full.auxHeight}, aux);
        const float mainScale = float(main.width) / float(m.width), auxScale = float(aux.width) / float(a.width);
        params = {kCalibFloatCount, m.width, m.height, mainScale, a.width, a.height, auxScale, {}};
    }
    if (camera->rectifyParamsSet == known && std::memcmp(&camera->rectifyParams, &params, sizeof params) == 0) return;
    camera->rectifyParams = params;
    camera->rectifyParamsSet = known;
    ++camera->calibrationStamp;
}
