// Setters for any engine that keeps a CameraSetup as its `camera`. QVX_BAD_ARGUMENT for null pointers.
#pragma once

#include "calib/camera_setup.h"

// Hands calibration inputs to the CameraSetup inside an engine, checking the arguments first so
// that a refused call changes nothing. Records and distortion coefficients go through the caliSet
// functions, while the rectify parameters and the distortion switch are written directly and raise
// calibrationStamp here.
template <class Engine>
uint32_t setEngineCalibration(Engine* engine, const CaliRecord* record, uint32_t size) {
    if (!engine || !record || size != sizeof *record) return QVX_BAD_ARGUMENT;
    caliSetCalibration(&engine->camera, *record);
    return QVX_OK;
}

// extra: angle offsets in degrees.
template <class Engine>
uint32_t setEngineRectifyParams(Engine* engine, int32_t code, int32_t mainCamWidth, int32_t mainCamHeight,
                                int32_t auxCamWidth, int32_t auxCamHeight, const double extra[3], float mainScale,
                                float auxScale) {
    if (!engine || !extra) return QVX_BAD_ARGUMENT;
    engine->camera.rectifyParams = {
        code,        mainCamWidth, mainCamHeight, mainScale,
        auxCamWidth, auxCamHeight, auxScale,      {float(extra[0]), float(extra[1]), float(extra[2])}};
    engine->camera.rectifyParamsSet = true;
    // Rises on each accepted call, even when the values are the same as before.
    ++engine->camera.calibrationStamp;
    return QVX_OK;
}

template <class Engine>
uint32_t setEngineDistortion(Engine* engine, const float* main, const float* aux) {
    if (!engine || !main || !aux) return QVX_BAD_ARGUMENT;
    caliSetDistortion(&engine->camera, main, aux);
    return QVX_OK;
}

template <class Engine>
uint32_t enableEngineDistortion(Engine* engine, uint64_t flag) {
    if (!engine) return QVX_BAD_ARGUMENT;
    // Any nonzero flag switches it on, 2 as well as 1. The coefficients are left alone.
    engine->camera.distortion.enabled = flag != 0;
    ++engine->camera.calibrationStamp;
    return QVX_OK;
}
