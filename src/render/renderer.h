// The record of one render: its settings, the two photographs, and every image that its steps hand on.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

#include "engine/refocus_engine.h"
#include "platform/image_desc.h"
#include "render/aperture.h"
#include "render/work_image.h"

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

// What tells small bright spots from other bright regions (morphSwitch and render types 1 and 2).
struct MorphTuning {
    int32_t lumaThreshold;
    float spotSize;  // of the picture's pixels
    float areaFactor, maxAspect, minFill;
    int32_t minArea;
};

// Working images have half the photograph's sides, unless it is smaller than the disparity map. Blur values
// (the levelMap) run from 1 to blurTop; up to blurStart a pixel stays sharp.
struct BokehRenderer {
    ParallelEngine* pool = nullptr;
    RenderSettings settings;
    uint32_t effectMode = 0;
    int32_t blurLevel = 0, highlightIntensity = 0;
    float gamma = 1.0f;           // exponent of the blur curve
    float portraitFactor = 1.0f;  // how many blur levels from the focus the subject reaches
    MorphTuning morphTuning = {};

    // The photographs as semi-planar images: the caller's planes, or ours for an RGB one.
    ImageDesc src = {}, dst = {};
    std::unique_ptr<OwnedImage> ownSrc, ownDst;
    WorkImage smoothedLuma;  // of src, when guideSmoothing is on

    uint8_t depthLow = 0, depthHigh = 255;  // the disparity map's 2 % and 98 % points
    int32_t blurStart = 0, blurTop = 0;
    int32_t lumaDiameter = 0, lumaLevelCount = 0;  // of the largest disc; how many sizes there are
    int32_t chromaDiameter = 0, chromaLevelCount = 0;
    std::vector<ApertureKernel> lumaApertures, chromaApertures;

    // Each image is made by the step that fills it and given back when the last reader is done: first touch of
    // fresh memory costs as much as many a step.
    std::unique_ptr<WorkMemory> memory;  // before the images, which give their memory back to it
    WorkImage levelMap;                  // on the heap: it outlives the render as the alpha matte
    WorkImage depthMap;                  // the disparity map, stretched to 112 .. 240
    WorkImage edgeMap;                   // above 0 near depth edges
    WorkImage workY, workVU;
    WorkImage outY, outVU;
    WorkImage highlightMap;  // how much a pixel's brightness adds to its weight
    WorkImage blendMask;     // where neighbouring disc sizes are mixed
    WorkImage weights;       // s16: what a pixel counts in the discs that cover it

    // Render types 1 and 2.
    WorkImage spotMap;   // 0 where a light may be
    WorkImage splatMap;  // above 1 on lights: how strongly their discs show

    // A new map of levelMap's size.
    WorkImage workingMap() const { return WorkImage(*memory, levelMap.rows, levelMap.cols, CV_8U); }
};

// Attaches the photographs: 0, or 3 for a format that can't be rendered. An RGB source is converted.
uint32_t bokehSetIO(BokehRenderer* r, const ImageDesc* src, ImageDesc* dst);

// Hands the rendered picture to dst where that isn't done yet: chroma order, RGB.
void bokehWriteOutput(BokehRenderer* r, ImageDesc* dst);

void bokehSetTuning(BokehRenderer* r, int32_t base, int32_t scale, int32_t count, float a, float b, float c);

// Makes the working images and fills workY, workVU and edgeMap. lo and hi: the disparity map's 2 % and 98 %
// points.
void bokehInit(BokehRenderer* r, const cv::Mat& disparity, uint32_t lo, uint32_t hi);

// Fills depthMap: the middle 90 % of the disparities spread over 112 .. 240, whatever the capture's range.
void bokehDepthStretch(BokehRenderer* r, const cv::Mat& disparity);

// Plane 0 or 1 of a semi-planar image, without copying.
cv::Mat lumaOf(const ImageDesc& image);
cv::Mat chromaOf(const ImageDesc& image);
