// The camera module's calibration data: from the bytes that a camera app hands in to the record that the
// library keeps. The container of the current layout is in calibration_blob.h.
//
// A parameter block holds 32 or more doubles P[0], P[1], ...:
//     0..3    fx, fy, cx, cy of the main camera, pixels
//     4       its skew, unused
//     5..7    its radial distortion k1, k2, k3
//     8, 9    100 * calibration width + tangential p1, 100 * calibration height + tangential p2
//     10..19  the same ten of the auxiliary camera
//     20..22  rotation between the cameras as axis times angle, radians
//     23..25  the same as three Euler angles, degrees
//     26..28  translation, normally millimetres
//     30, 31  which camera comes first
//     32..    further radial terms, see caliDecodeToRecord
#pragma once

#include <cstdint>

#include "calib/records.h"
#include "quorvex_velantra.h"

// The parameters that make a CaliRecordShort, in its order.
constexpr int kShortOrder[24] = {20, 21, 22, 26, 27, 28, 5, 6, 8, 9, 7, 15, 16, 18, 19, 17, 0, 1, 2, 3, 10, 11, 12, 13};

// ---- What SetCaliData does --------------------------------------------------------------------------------

// Decodes 2048 bytes (the current container), 512 or 4112 bytes (older layouts) into out and checks the result.
// *valid becomes 1 with QVX_OK, else 0. QVX_BAD_ARGUMENT: null pointer (nothing is touched), data that can't be
// decoded, or a record without camera sizes. QVX_UNSUPPORTED: another size, when out already holds a good record. kind
// and variant: 0, null.
uint32_t caliReadBlob(const CaliData* data, CaliRecord* out, uint32_t kind, void* variant, uint64_t* valid);

// ---- Decoders ---------------------------------------------------------------------------------------------

// The container's first entry, whatever its tag. Leaves out as it is when there is none to read.
void caliDecodeToRecord(const uint8_t block[2048], CaliRecord* out);

// The first n doubles of a container's parameter block. QVX_BAD_ARGUMENT unless size is 2048 and both focal lengths of
// the first camera exceed 10.
uint32_t caliReadBlobDoubles(const uint8_t* block, int32_t size, double* P, uint32_t n);

// From 2048 bytes (a container) or the float layouts of 200, 388, 512 and 4112 bytes; another size gives
// QVX_BAD_ARGUMENT. With swap the two cameras change places.
uint32_t caliDecodeToFloats(const uint8_t* block, int32_t size, CaliRecordShort* out, int32_t swap);
uint32_t caliDecodeToFloatsPlain(const uint8_t* block, int32_t size, CaliRecordShort* out);

// ---- Cameras and rotations --------------------------------------------------------------------------------

// Exchange the two cameras in place: in a parameter block, and in the older layouts' 32 floats.
void caliSwapCamerasD(double P[32]);
void caliSwapCamerasF(float layout[32]);

// Rotation vectors: axis times angle in radians. Angles in degrees; R row by row.
void caliEulerToRotVec(const double angles[3], double rotvec[3]);
void caliRotMatToRotVec(const double R[9], double rotvec[3]);
