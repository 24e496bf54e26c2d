// Fills gaps and outliers around a face from their surroundings.
#pragma once

#include "depth/face_cleanup.h"

// How far to grow a face, in shares of its own size. Sides are those of the upright face.
struct FaceGrowth {
    float left, right, top, bottom;
};

// A face with its surroundings, and `outer` by margin pixels more. Both are cut at the image's edge.
void dispFaceRegion(const FaceRect& face, uint32_t code, FaceRect* inner, int32_t margin, FaceRect* outer, int32_t rows,
                    int32_t cols, const FaceGrowth& growth);

// What dispPostFaces found out about near pixels outside the mask.
enum FaceClass : uint8_t {
    kClassOther = 0,
    kClassThin = 64,
    kClassSolid = 128,     // an area of its own
    kClassDoubtful = 192,  // connected to the face, thin
    kClassDoubtfulSolid = 255
};
// Fills gaps and outliers of the region, when it is clean enough for that. QVX_OK or QVX_NO_MEMORY.
uint32_t dispRepairAroundFace(CleanupImages& images, const cv::Mat& classes, const FaceRect& outer);
