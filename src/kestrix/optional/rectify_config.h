// A rectification that is fixed instead of measured: from a small text file, or from calibrated cameras.
//
// The file has four lines: the work size it was made for, the main view's homography, the second view's (nine numbers
// each, row by row) and the disparity range.
#pragma once

#include <cstdint>

#include "kestrix/depth_context.h"
#include "kestrix/estimator.h"

// 1 when the context now holds the file's rectification, scaled to its own work size; 0, with a line on standard
// output, for a file that can't be read, is damaged or has another aspect ratio. The context is then as it was.
int32_t kxReadRectifyConfig(const char* path, KxDepthContext* ctx);
// 0 when the file can't be written.
int32_t kxWriteRectifyConfig(const char* path, const KxDepthContext* ctx);

// The transpose of what rodrigues() in core gives, in single precision.
void kxRodriguesToMatrix(const float* rotationVector, KxMatrix3* R);

// Homographies that bring both cameras of `params` side by side, seen with focal lengths fx, fy in an image of W x H.
// Identities without params. 0.
int32_t kxRotationSetup(KxMatrix3* mainH, KxMatrix3* auxH, const KxCameraParams* params, int32_t W, int32_t H, float fx,
                        float fy);
