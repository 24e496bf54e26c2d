// Rectangles on a picture, each with a value: faces with the code of their turn, found subjects.
//
// By how much to turn a picture clockwise, or a face until it is upright, is written in several ways:
//     degrees             `orientation`, `angle`: requests, depth/, stereo/, calib/
//     face codes          1, 2, 3, 4 for 0, 90, 270, 180 degrees: `faceValues`, as apps give them; uprightAngle
//     face codes plus 2   `turnCode`, 3 to 6: the subject detector in nets/
//     quarter turns       `quarterTurns`, 0 to 3: kestrix/
//     portrait codes      `orientationCode`: the first face's code in portrait/, where 2 and 4 mirror the picture
#pragma once

#include <cstdint>

#include "quorvex_velantra.h"

// Never owns its arrays.
struct BoxList {
    FaceRect* boxes;
    uint32_t* values;
    int32_t count;
};

inline bool isFaceCode(uint32_t value) { return value >= 1 && value <= 4; }

// How far to turn a face clockwise until it is upright, in degrees. 0 for what is no face code.
inline int32_t uprightAngle(uint32_t faceCode) {
    constexpr int32_t kAngles[] = {0, 0, 90, 270, 180};
    return faceCode <= 4 ? kAngles[faceCode] : 0;
}

inline bool isRightAngle(int32_t degrees) { return degrees == 0 || degrees == 90 || degrees == 180 || degrees == 270; }

// The subject detector's result, in main-image pixels.
struct SubjectBoxes {
    FaceRect boxes[100];
    int32_t count;
    uint32_t values[100];
};
