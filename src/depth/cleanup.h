// Repairs of a depth map between the matching and the refinement: what the picture's content (faces, skin, glare)
// says about the map. They change disparities and how much the refinement trusts them.
#pragma once

#include <opencv2/core.hpp>

#include "engine/refocus_engine.h"

// Images of one size in working orientation.
struct CleanupImages {
    ParallelEngine* pool = nullptr;
    cv::Mat luma, chroma;  // CV_8UC1; CV_8UC2 at half size, V before U
    cv::Mat mask;          // CV_8UC1, 0 to 255: how likely a pixel belongs to the subject
    cv::Mat support;       // CV_8UC1, 0 to 31: how much texture the matching had to go by
    cv::Mat candidate;     // CV_8UC1: disparities before the matcher's checks, 0 none
    cv::Mat disparity;     // CV_8UC1, changed: 0 none, small near, 255 far
    cv::Mat confidence;    // CV_32SC1, changed
};

// Checks the disparities around the subject against the faces' and pulls the subject to the depth of its face.
// disparityRange: how many pixels of disparity the 255 steps of the map span. Changes nothing when the faces lie at
// different depths, or when there are more detected subjects than faces. 0 or 4.
uint32_t dispPostFaces(CleanupImages& images, const BoxList& faces, const BoxList& detectorBoxes,
                       int32_t disparityRange);

// A face with its surroundings: grown by f1 to f4 of its size (left, right, top, bottom of the upright face), and
// `outer` by margin pixels more. Both are cut at the image's edge.
void dispFaceRegion(const FaceRect& face, uint32_t code, FaceRect* inner, int32_t margin, FaceRect* outer, int32_t rows,
                    int32_t cols, float f1, float f2, float f3, float f4);

// What dispPostFaces found out about near pixels outside the mask.
enum FaceClass : uint8_t {
    kClassOther = 0,
    kClassThin = 64,
    kClassSolid = 128,     // an area of its own
    kClassDoubtful = 192,  // connected to the face, thin
    kClassDoubtfulSolid = 255
};
// Fills gaps and replaces outliers around the face when the region is clean enough for it. 0 or 4.
uint32_t dispPostFaceHelper(CleanupImages& images, const cv::Mat& classes, const FaceRect& outer);

// The rest works on data that the library never sets at present: extra boxes and the engine's clean-up switches.

// Raises the mask where extra boxes show skin.
void dispBoostMaskNearBoxes(const cv::Mat& chroma, cv::Mat* mask, const BoxList& faces, const BoxList& extraBoxes);
// Gives the extra boxes' skin and surroundings plausible depths.
uint32_t dispPostBoxes(CleanupImages& images, const BoxList& faces, const BoxList& extraBoxes);
// Repairs overexposed areas, where the matching finds nothing or nonsense.
uint32_t dispPostOptional(CleanupImages& images, int32_t brightLimit);
// Trusts the far ends of the picture less, unless a face fills much of it.
void dispPostFinish(const RefocusEngine& engine, cv::Mat* confidence);
