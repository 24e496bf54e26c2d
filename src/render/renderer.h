// What the steps of one render read: its settings, the two photographs, and the working images made from them.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/image_desc.h"
#include "render/work_image.h"
#include "still/refocus_engine.h"

// An NV21 image that the renderer puts between itself and an RGB photograph.
class OwnedImage {
public:
    OwnedImage() = default;
    OwnedImage(int32_t width, int32_t height);
    ~OwnedImage() { MMemFree(nullptr, desc.plane[0]); }
    OwnedImage(const OwnedImage&) = delete;
    OwnedImage& operator=(const OwnedImage&) = delete;
    ImageDesc desc = {};
};

// Working images have half the photograph's sides, unless it is smaller than the disparity map. The set-up functions
// below fill the record; from then on the steps only read it, and hand each other what they make.
struct BokehRenderer {
    ParallelEngine* pool = nullptr;
    RenderSettings settings;
    uint32_t effectMode = 0;
    BlurLook look;

    // The photographs as semi-planar images: the caller's planes, or ours for an RGB one.
    ImageDesc src = {}, dst = {};
    std::unique_ptr<OwnedImage> ownSrc, ownDst;
    WorkImage smoothedLuma;  // of src, when guideSmoothing is on

    uint8_t depthLow = 0, depthHigh = 255;  // the disparities that the render tells apart

    // Fresh memory costs as much as many a step, so all images of a render share one block.
    std::unique_ptr<WorkMemory> memory;  // before the images, which give their memory back to it
    WorkImage workY, workVU;
    WorkImage edgeMap;   // above 0 near depth edges
    WorkImage depthMap;  // the disparity map, stretched to 112 .. 240
    // How far neighbouring disparities lie apart there, at most.
    int depthStep() const { return (127 + depthHigh - depthLow) / (depthHigh - depthLow); }

    // After the render: how strongly each working pixel was blurred, or the subject mask.
    WorkImage levelMap;

    // A new image of the working size.
    WorkImage workingMap(int type = CV_8U) const { return WorkImage(*memory, workY.rows, workY.cols, type); }
};

// Attaches the photographs. QVX_UNSUPPORTED for a format that can't be rendered. An RGB source is converted.
uint32_t bokehSetIO(BokehRenderer* r, const ImageDesc* src, ImageDesc* dst);

// Hands the rendered picture to dst where that isn't done yet: chroma order, RGB.
void bokehWriteOutput(BokehRenderer* r, ImageDesc* dst);

// Makes the working images and fills workY, workVU and edgeMap. lo and hi: the disparities to tell apart; they differ.
void bokehInit(BokehRenderer* r, const cv::Mat& disparity, uint32_t lo, uint32_t hi);

// Fills depthMap: these disparities spread over 112 .. 240, whatever the capture's range.
void bokehDepthStretch(BokehRenderer* r, const cv::Mat& disparity);
