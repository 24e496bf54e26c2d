// What an app says of its two cameras, for photographs and films alike.
#pragma once

#include "calib/rectification.h"
#include "quorvex_velantra.h"

struct CameraSetup {
    bool calibrated = false;
    CaliRecord caliRecord = {};
    bool rectifyParamsSet = false;
    RectifyParams rectifyParams = {};
    LensDistortion distortion;
    uint32_t calibrationStamp = 0;  // raised by everything that outdates the maps but the pictures' sizes
    int32_t requestedWorkWidth = 0, requestedWorkHeight = 0;  // of photographs; 0: derived from the picture
};

void caliSetCalibration(CameraSetup* camera, const CaliRecord& record);
// Measured lens distortion: 11 percentages for each camera.
void caliSetDistortion(CameraSetup* camera, const float* main, const float* aux);
// Where the auxiliary camera lies, seen from the main one, in pictures that are turned clockwise by so many degrees: x
// to the right, y down, in the calibration's unit.
cv::Point2d caliAuxPlace(const CaliRecord& record, int32_t orientation);
// The calibration is for pictures as the sensors make them. The orientation brings the auxiliary camera to the right:
// when it wouldn't do so with the sensors' pictures, and main pictures of this size may be turned ones, the app has
// turned its pictures by one to three quarters. This is the calibration of such. Pictures that stand where the sensors'
// lie were turned in any case: where the orientation doesn't fit that, the cameras stay one above the other.
CaliRecord caliTurnedRecord(const CaliRecord& record, cv::Size main, int32_t orientation);
// Tells how the calibration, which is for the cameras' full images, applies to pictures of these sizes. Ones of another
// shape were cut out of the middle. Without the full sizes the calibration applies as it is.
void caliFitToPictures(CameraSetup* camera, const CameraImageInfo& full, cv::Size main, cv::Size aux);
