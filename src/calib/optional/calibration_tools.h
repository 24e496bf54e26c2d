// Writes calibration containers, for tests and camera modules that come with older data, and reads further details.
#pragma once

#include "calib/calibration_blob.h"
#include "calib/calibration_data.h"
#include "calib/rectify_calib.h"

// ---- Containers -------------------------------------------------------------------------------------------

// QVX_BAD_ARGUMENT unless there are 1 to 200 payloads, each of at least one byte; CALI_TOO_LARGE when they don't fit.
uint32_t caliWriteBlob(const uint32_t tags[], const uint8_t* const payloads[], const int32_t lengths[], uint32_t count,
                       uint8_t out[2048]);
uint32_t caliWriteBlobOne(uint32_t tag, const uint8_t* payload, uint32_t length, uint8_t out[2048]);
void caliReverseBlock(uint8_t block[2048]);

// Turns the 512-byte module layout into a container.
uint32_t caliConvertLegacy512(const uint8_t* module, int32_t size, int32_t cameraXFirst, uint8_t* out, int32_t outSize);

uint32_t caliBlobIsBigEndian(const CaliBlobTable* table, uint64_t* out);
uint32_t caliBlobEntryCount(const CaliBlobTable* table, uint32_t* out);

// ---- Records ----------------------------------------------------------------------------------------------

// The 24 values of a CaliRecordShort as doubles, from a container.
uint32_t caliDecodeToDoublesPlain(const uint8_t* block, int32_t size, double out[24]);
// caliDecodeToFloats with the two cameras exchanged.
uint32_t caliDecodeToFloatsSwapped(const uint8_t* block, int32_t size, CaliRecordShort* out);
CaliRecord caliRecordFromRectify(const RectifyCalib& calib);
