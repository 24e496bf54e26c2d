// The maps that bring a pair of pictures into one geometry, row to row, and results back into the main picture.
//
//     calibration record -> RectifyCalib (rectify_calib.h) -> set-up, here -> remap.h: a captured pair through the maps
//     -> self_calibration.h, align_views.h: what the calibration left over -> ... matching ...
//     -> back by the homography (caliWarpByInverse) -> splat.h: back through the maps
//
// What ends in A serves captures held at a right angle. B serves all others: their rectified views are only partly
// the picture's, and validity masks or spans tell which part.
//
// Pools may be null; no result depends on them. Nothing here reads or writes outside the
// images, whatever a calibration says.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "calib/records.h"
#include "calib/rectify_calib.h"
#include "platform/memory.h"
#include "platform/task_pool.h"

// Measured lens distortion, which then counts at the edges in place of the calibration's.
struct LensDistortion {
    bool enabled = false;
    float main[11] = {}, aux[11] = {};  // percent at tenths of the half diagonal
    bool modelTables = false;  // the calibration's own values as a table, up to these entries. No exported call sets it
    int32_t firstMain = 9, firstAux = 8;
};

// What maps were made for. Maps with another key are made again.
struct RectMapKey {
    enum Pipeline { NoPipeline, PipelineA, PipelineB } pipeline = NoPipeline;
    int32_t orientation = 0;  // the request's
    int32_t mainWidth = 0, mainHeight = 0, auxWidth = 0, auxHeight = 0;
    int32_t workWidth = 0, workHeight = 0;
    uint32_t calibrationStamp = 0;
    bool operator==(const RectMapKey& o) const {
        return pipeline == o.pipeline && orientation == o.orientation && mainWidth == o.mainWidth &&
               mainHeight == o.mainHeight && auxWidth == o.auxWidth && auxHeight == o.auxHeight &&
               workWidth == o.workWidth && workHeight == o.workHeight && calibrationStamp == o.calibrationStamp;
    }
};

struct RectificationMaps {
    // Six f32 planes of positions, two u8 validity masks (set-up B).
    enum { MainMapX, MainMapY, AuxMapX, AuxMapY, BackMapX, BackMapY, MainValidMask, AuxValidMask, MapCount };
    cv::Mat rectMaps[MapCount];
    bool mapsReady = false;
    RectMapKey mapsKey;
    RectifyCalib calib = {};           // what they were made from, for pictures as they come
    int32_t snappedAngle = 0;          // 0, 90, 180 or 270, from set-up B
    cv::Point auxOffset;               // where the main view lies in the second one, which may be larger (set-up A)
    Buffer<ValidSpan> resultRowSpans;  // set-up B: which part of each row of the results is the picture's
};

// They create the planes and fill them; flags, key, offset and spans stay the caller's. Main and aux sizes are those
// of the pictures. distortion may be null.
// auxMapSize: width and height of the second view's maps.
uint32_t caliSetupRectifyA(RectificationMaps* maps, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t workWidth, int32_t workHeight, const uint32_t auxMapSize[2],
                           const RectifyCalib* calib, const LensDistortion* distortion = nullptr,
                           ParallelEngine* pool = nullptr);
// Also makes the validity masks and sets snappedAngle. QVX_NOT_READY when the orientation is too far from a right
// angle, or the cameras then lie above each other.
uint32_t caliSetupRectifyB(RectificationMaps* maps, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                           int32_t auxHeight, int32_t rectWidth, int32_t rectHeight, int32_t workWidth,
                           int32_t workHeight, const RectifyCalib* calib, int32_t orientation,
                           const LensDistortion* distortion = nullptr, ParallelEngine* pool = nullptr);
