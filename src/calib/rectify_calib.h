// The calibration in the form that the rectification works with, adapted to the pictures of a capture.
#pragma once

#include <cstdint>

#include "calib/records.h"

// Not pi, and not the value of caliEulerToRotVec either: results depend on both.
constexpr double kRectifyPi = 3.141592647;

struct RectifyCamera {
    float fx, fy, cx, cy;  // pixels
    float skew;
    float k1, k2, k3;
    float packedWidth, packedHeight;  // 100 * calibration size + tangential coefficient
};

struct RectifyCalib {
    RectifyCamera mainCamera, auxCamera;
    float rotation[3];  // rotation vector between the cameras, radians
    float eulerAngles[3];
    float translation[3];
    float extraRadialMain[3], extraRadialAux[3];  // k4, k5, k6
};

RectifyCalib caliRectifyFromRecord(const CaliRecord& record);

// Adapts the calibration to the pictures of a capture: principal points moved by half the difference between
// calibrated and picture size, focal lengths and principal points scaled, angle offsets applied. The packed
// sizes are gone afterwards. out may be &src.
void caliPrepareRectCalib(const RectifyCalib& src, const RectifyParams& params, RectifyCalib* out);

// The calibration for pictures enlarged by factor.
RectifyCalib caliScaleRectCalib(const RectifyCalib& calib, float factor);

// Size of the stereo-rectified image (multiples of 8) for a working image of width x height that calib
// describes: scale it first, by working width / main width. QVX_NOT_READY when the calibration gives no usable size.
uint32_t caliRectifiedSize(const RectifyCalib* calib, int32_t width, int32_t height, uint32_t* outWidth,
                           uint32_t* outHeight);

// The margin (even) that an image needs so that a tilt by angle degrees still fits, and the size with it.
void caliSizeForTilt(uint32_t width, uint32_t height, uint32_t outSize[2], uint32_t margin[2], float focal,
                     float angle);
