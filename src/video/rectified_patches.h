// The small parts of a frame pair that the focus distance is measured on, as two cameras side by side would see them.
#pragma once

#include "core/small_matrix.h"
#include "platform/numeric.h"
#include "video/focus_distance.h"

// The rectification of a frame pair.
struct DistRectification {
    struct Camera {
        Mat3 intrinsics;
        float distortion[5];  // k1, k2, p1, p2, k3
        Mat3 rotation;        // from the camera to the rectified view
        Mat3 toRay;           // from a pixel of the rectified view to the camera's ray
    } main, aux;
    Mat3 newIntrinsics;  // of both rectified views
    Vec3 baseline;       // newIntrinsics * translation
};
DistRectification bkvdDistStereoRectify(const float values[32], const ImageDesc& main, const ImageDesc& aux);

// Where a point of the main frame lies in the rectified main view; the point itself where that can't be said.
DistPoint bkvdDistRectifyPoint(DistPoint point, const DistRectification& r);

// Reads a frame at `count` positions; 0 outside.
using DistReadRow = void (*)(const ImageDesc& frame, const float* x, const float* y, int count, uint8_t* out);
// The mean of four pixels' brightness.
void bkvdDistReadGray(const ImageDesc& frame, const float* x, const float* y, int count, uint8_t* out);

// The mean of the byte at this place in a pixel, its right and lower neighbours' and the one's between them.
inline int meanOfFour(const ImageDesc& frame, int column, int row, int pixelBytes = 1, int byte = 0) {
    const uint8_t* upper = frame.plane[0] + int64_t(row) * frame.pitch[0] + int64_t(column) * pixelBytes + byte;
    const uint8_t* lower = upper + frame.pitch[0];
    return (upper[0] + upper[pixelBytes] + lower[0] + lower[pixelBytes]) >> 2;
}

// Such a reader: takes value(column, row) of each position, which has a next column and row.
template <class Value>
void readPositions(const ImageDesc& frame, const float* x, const float* y, int count, uint8_t* out, Value&& value) {
    for (int i = 0; i < count; ++i) {
        const int column = saturateToInt<int>(x[i]), row = saturateToInt<int>(y[i]);
        const bool inside = column >= 0 && row >= 0 && column < frame.width - 1 && row < frame.height - 1;
        out[i] = inside ? uint8_t(value(column, row)) : 0;
    }
}

// Samples each level's template around the point, and the strip of the second view that it is searched in. Columns run
// along the search direction.
void bkvdDistRectifyPyramid(FocusDistContext* context, DistPoint point, DistReadRow read = bkvdDistReadGray);
