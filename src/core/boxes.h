// Rectangles on a picture, each with a value: faces with their orientation, found subjects.
#pragma once

#include <cstdint>

#include "quorvex_velantra.h"

// Never owns its arrays.
struct BoxList {
    FaceRect* boxes;
    uint32_t* values;
    int32_t count;
};

// The clockwise turn that makes a face upright, in degrees, by its orientation code: 1 to 4. 0 for others.
inline int32_t uprightAngle(uint32_t faceCode) {
    constexpr int32_t kAngles[] = {0, 0, 90, 270, 180};
    return faceCode <= 4 ? kAngles[faceCode] : 0;
}

// The subject detector's result, in main-image pixels.
struct SubjectBoxes {
    FaceRect boxes[100];
    int32_t count;
    int32_t values[100];
};
