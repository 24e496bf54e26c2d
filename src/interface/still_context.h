// What stands behind a camera app's handle.
#pragma once

#include <memory>

#include "nets/subject_detector.h"
#include "platform/memory.h"
#include "portrait/mask_pipeline.h"
#include "quorvex_velantra.h"
#include "still/refocus_engine.h"

// First word of a depth image's extra block.
constexpr uint32_t kDepthExtraTag = 0xFFF00001;

struct StillContext {
    std::unique_ptr<RefocusEngine> engine;  // always there

    // Set by the app.
    CaliRecord caliRecord = {};
    uint64_t calibValid = 0;  // the last calibration data was good
    CameraImageInfo cameraInfo = {};
    float viewAngle = 60.0f;  // degrees; the last one that a capture gave
    bool effectModeSet = false;
    uint32_t effectMode = QVX_EFFECT_REFOCUS;

    // Of effect mode 0.
    struct DetectorDeleter {
        void operator()(SuperNetDetector* detector) const { superNetDetectorDestroy(nullptr, &detector); }
    };
    std::unique_ptr<SuperNetDetector, DetectorDeleter> detector;

    // Of effect mode 6.
    bool lightsPortraits = false;  // from that mode on until effect mode 0
    PortraitMask portraitMask;     // kept between captures

    // The last capture.
    SubjectBoxes detectorResult = {};  // of the subject detector
    bool maskReady = false;            // maskImage is the capture's portrait mask, and there is no new map
    Buffer<uint8_t> maskPixels;
    ImageDesc maskImage = {};  // describes maskPixels

    // Memory that the app has been shown, and what is needed to hand out more of it.
    uint32_t rawDisparitySize = 0;  // of the map whose size the app asked for
    Buffer<uint8_t> blobBuffer;     // the last depth image's pixels
    Buffer<uint32_t> extraBlock;    // and its faces
    Buffer<uint8_t> mattePixels;
    ImageDesc matteImage = {};                  // describes mattePixels
    int32_t sourceWidth = 0, sourceHeight = 0;  // of the last picture to render

    // Captures and renders need both.
    bool ready() const { return calibValid && effectModeSet; }

    // A render-only handle keeps the map that it was given.
    void forgetCapture() {
        if (engine->mode == QVX_FULL) {
            engine->capture.disparity.release();
            engine->capture.disparityReady = true;  // also when the new one fails before its map is begun
        }
        detectorResult.count = 0;
        maskReady = false;
    }
};
