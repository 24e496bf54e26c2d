// What stands behind a camera app's video handle.
#pragma once

#include <memory>

#include "quorvex_velantra.h"
#include "video/focus_distance.h"
#include "video/video_engine.h"

struct VideoContext {
    std::unique_ptr<VideoEngine> engine;          // always there
    std::unique_ptr<FocusDistContext> focusDist;  // null until the first frame pair, or without memory
    uint32_t focusDistStamp = 0;                  // the engine's calibrationStamp that it was made for
    uint32_t initMode = 0;

    // Set by the app.
    CaliRecord caliRecord = {};
    uint64_t calibValid = 0;
    CameraImageInfo cameraInfo = {};
    int32_t distanceParam = 0;

    // What frames leave for the next one.
    uint32_t frameCount = 0;         // frames that reached the engine
    bool refreshing = false;         // the last one asked for new depth
    int32_t frozenFrames = 0;        // those that didn't, since depth started afresh
    int32_t okRun = 0, warnRun = 0;  // frames in a row that are fine, or aren't
    uint32_t reportedStatus = QVX_OK;
};
