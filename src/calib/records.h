// The records that calibration, matching and what stands on them hand to each other.
#pragma once

#include <cstdint>

// The calibration of the two cameras as both interfaces keep it: 30 floats, in this order. The
// packed values hold 100 * calibration size + tangential coefficient.
struct CaliRecord {
    float rotation[3];     // rotation vector between the cameras, radians
    float translation[3];  // the module's unit
    float k1Main, k2Main, packedWidthMain, packedHeightMain, k3Main, extraRadialMain[3];
    float k1Aux, k2Aux, packedWidthAux, packedHeightAux, k3Aux, extraRadialAux[3];
    float fxMain, fyMain, cxMain, cyMain;
    float fxAux, fyAux, cxAux, cyAux;
};
static_assert(sizeof(CaliRecord) == 120, "stored and compared as 30 floats");

// The same without the extra radial terms: 24 floats, what the older calibration layouts carry.
struct CaliRecordShort {
    float rotation[3], translation[3];
    float k1Main, k2Main, packedWidthMain, packedHeightMain, k3Main;
    float k1Aux, k2Aux, packedWidthAux, packedHeightAux, k3Aux;
    float fxMain, fyMain, cxMain, cyMain;
    float fxAux, fyAux, cxAux, cyAux;
};
static_assert(sizeof(CaliRecordShort) == 96, "24 floats");

// What the engines' SetRectifyParams calls take as `code`. No result depends on it.
inline constexpr int32_t kCalibFloatCount = 38;

// How the calibration applies to the pictures of a capture.
struct RectifyParams {
    int32_t calibFloatCount;
    int32_t mainCamWidth, mainCamHeight;
    float mainScale;  // picture width / camera width
    int32_t auxCamWidth, auxCamHeight;
    float auxScale;
    float angleOffset[3];  // degrees
};
static_assert(sizeof(RectifyParams) == 40, "compared byte by byte");

// First non-zero position of a mask's row or column and the one after its last; both -1 when there is none.
struct ValidSpan {
    int16_t first, end;
};

// One point of the scene in both views, in pixels of the rectified pair.
struct SelfCalibMatch {
    float x1, y1, x2, y2;
};
