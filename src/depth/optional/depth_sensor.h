// The depth sensor's map (engine->sensor) as a guide for level 4 of the matcher. Run in this order; no exported call
// fills the map yet. picture: size of the main picture, pixels.
#pragma once

#include "calib/self_calibration.h"
#include "stereo/optional/depth_guide.h"
#include "still/refocus_engine.h"

// What the sensor shows of a capture, in working orientation.
struct SensorView {
    cv::Mat range, confidence;  // empty without a map, or when the matcher runs another level
    cv::Size picture;
    int32_t orientation = 0;
    BoxList faces = {};
};
uint32_t dispReadSensor(const RefocusEngine& engine, cv::Size picture, int32_t orientation, const BoxList& faces,
                        SensorView* view);
// The view as the matcher needs it: aligned like the main view of that size, with the disparities expected.
uint32_t dispGuideBySensor(const RefocusEngine& engine, cv::Size size, const SelfCalibArgs& found, SensorView* view,
                           SensorGuide* guide);

// ---- Their steps ----

// Whether there is a guide mode, and at least a tenth of the map is measured.
bool stereoCheckDepth16(const RefocusEngine* engine);

// Range (units of 32 mm) and confidence in the rectified working frame, turned by `orientation`. Both outputs: CV_8UC1
// of the sensor map's size, rows and columns exchanged for 90 and 270. QVX_UNSUPPORTED for another orientation.
uint32_t stereoPrepareDepthGuide(const RefocusEngine* engine, cv::Size picture, cv::Mat* rangeOut, cv::Mat* confOut,
                                 int32_t orientation);

// Warps both maps in place by a homography of the W x H image. QVX_NO_MEMORY, or QVX_NOT_READY when it moves too far.
uint32_t stereoWarpGuideMaps(const RefocusEngine* engine, int32_t W, int32_t H, const cv::Mat& homography,
                             cv::Mat* map1, cv::Mat* map2);

// Turns the range map into the disparities that the sensor expects (guideOut, CV_8UC1 of its size, above the smallest
// one searched), using the matches to find K and offset for StereoStageArgs. K is negative where near things have the
// smaller disparities.
void stereoGuideDisparity(const RefocusEngine* engine, cv::Size picture, int32_t orientation, const cv::Mat& range,
                          int32_t H, int32_t W, const SelfCalibMatch* matches, int32_t count, int32_t minDisparity,
                          int32_t maxDisparity, int32_t* shiftOut, int32_t* numDisparitiesOut, cv::Mat* guideOut,
                          double* K, double* offset);
