// What a depth sensor contributes to level 4: the disparities that its ranges predict, mixed into the costs where the
// picture has little texture, and corrections of the finished map.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "core/boxes.h"
#include "stereo/matcher.h"

struct StereoStageArgs;

// What the stage is told of the sensor. The maps are CV_8UC1, turned like the main view, of any size.
struct SensorGuide {
    int32_t mode = 0;
    uint32_t boxes[8] = {};           // two, in the sensor's own orientation: left, top, right, bottom
    int32_t orientation = 0;          // degrees
    cv::Mat range, disparity;         // measured, and the disparities that follow from it
    double K = 1000.0, offset = 0.0;  // disparity = K / range + offset
    BoxList faces = {};
};

struct DepthGuide {
    bool guideUsable = false;     // maps are present
    int mode = 0;                 // 1, or 2: corrections look at the guide boxes only
    FaceRect boxes[2] = {};       // in the range map, turned like it
    cv::Size boxFrame;            // size of that map
    cv::Mat_<uint8_t> range;      // units of 32 mm, 0 unknown; these three have the main view's size
    cv::Mat_<uint8_t> disparity;  // predicted, above the smallest one searched; 0 unknown
    cv::Mat_<uint8_t> edges;      // 255 at range steps and near them
    double K = 0, offset = 0;     // disparity = K / range + offset; K below 0: near things have the smaller ones
    BoxList faces = {};
};

// Brings the stage's guide inputs to the main view's size. QVX_BAD_ARGUMENT for an orientation that is no right angle.
uint32_t stereoInitDepthGuide(const StereoStageArgs& args, DepthGuide* guide);

// 255 where neighbouring ranges differ by two units and more, widened by a disc of radius 4 twice.
cv::Mat_<uint8_t> stereoGuideEdges(ParallelEngine* pool, const cv::Mat_<uint8_t>& range);

// How steady the sensor is around each pixel: 0 to 255.
cv::Mat_<uint8_t> stereoGuideWeight(const cv::Mat_<uint8_t>& range, const cv::Mat_<uint8_t>& luma);

// Mixes a cost that is lowest at the predicted disparity into cells with little texture.
void stereoGuideBlendCost(Buffer<uint8_t>& costs, const DepthGuide& guide, const cv::Mat_<uint8_t>& weight,
                          const StereoResult& result, const DisparityRange& range);

// Moves the guide's offset towards what the map says, by whole disparities. True when it was more than two off, or when
// there was nothing to compare.
bool stereoGuideCheckOffset(DepthGuide* guide, const StereoResult& result, const DisparityRange& range);
