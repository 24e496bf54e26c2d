// Maps from a calibration: for each pixel of a rectified view its position in a camera's picture, and back.
//
// Maps are f32 planes without row padding; an entry is a position in another image, in pixels, x to the right and y
// down. Pools may be null; no result depends on them.
#pragma once

#include <cstdint>

#include "calib/camera_geometry.h"
#include "calib/rectify_calib.h"
#include "core/small_matrix.h"
#include "platform/task_pool.h"

// What the back maps are made from.
struct RectifyResult {
    double fx, fy, cx, cy;              // the main camera in the working image
    double newFx, newFy, newCx, newCy;  // the rectified view's camera
    LensModel lens;
    Mat3 rotation;
    int32_t workWidth, workHeight;
    int32_t baselineVertical;  // 1 when the second camera sits above or below the first
    float rectAngle;           // in-plane turn of the second view, degrees
};

// The maps belong to the caller.
struct RectifyMapsArgs {
    ParallelEngine* pool = nullptr;
    int32_t mainW = 0, mainH = 0, auxW = 0, auxH = 0;  // the pictures
    int32_t workW = 0, workH = 0;
    int32_t rectW = 0, rectH = 0;      // size of both map pairs; B only
    int32_t auxMapW = 0, auxMapH = 0;  // size of the second view's maps, 0: the working size; not B
    float *mainMapX = nullptr, *mainMapY = nullptr, *auxMapX = nullptr, *auxMapY = nullptr;
    uint8_t *mainMask = nullptr, *auxMask = nullptr;  // 255 where the map points into the picture; B only
    const RectifyCalib* calib = nullptr;
    bool useGivenTables = false;  // Dist only: take the tables whole, not just their last entries
    const float *givenMain = nullptr, *givenAux = nullptr;  // Dist only: 11 floats, percent at tenths of the half
                                                            // diagonal
};

// The second view turned into the main camera's orientation; maps of the working size. Dist: lens distortion
// from tables.
void caliRectifyMapsPlain(const RectifyMapsArgs& args, RectifyResult* result);
void caliRectifyMapsDist(const RectifyMapsArgs& args, RectifyResult* result);
// Stereo rectification: both views turned, with validity masks.
void caliRectifyMapsPlainB(const RectifyMapsArgs& args, RectifyResult* result);
void caliRectifyMapsDistB(const RectifyMapsArgs& args, RectifyResult* result);

// Back maps: for each rectified pixel its position in the main working image.
void caliBackMapsPlain(ParallelEngine* pool, cv::Size size, float* mapX, float* mapY, const RectifyResult& result);
void caliBackMapsDist(ParallelEngine* pool, cv::Size size, float* mapX, float* mapY, const RectifyResult& result,
                      const float given[11], bool useGivenTable);
