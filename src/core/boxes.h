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

// The subject detector's result, in main-image pixels.
struct SubjectBoxes {
    FaceRect boxes[100];
    int32_t count;
    int32_t values[100];
};
