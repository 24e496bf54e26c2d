// The form in which an app stores a disparity map with its photograph: a plain disparity blob with the bottom
// row first, between a header and a trailer, and with 128 counting bytes after each of its first 50 kilobytes.
#pragma once

#include <cstdint>

#include "still/refocus_engine.h"

// The engine's map as a plain blob. QVX_NOT_READY when it has none.
uint32_t bkimEngineDisparitySize(const RefocusEngine* engine, uint32_t* size);
uint32_t bkimEngineCopyDisparity(const RefocusEngine* engine, uint8_t* out);

// Reverses the order of the pixel rows in place, in either form of blob. QVX_NOT_READY for bytes that are no blob.
uint32_t bkimFlipDisparityRows(uint8_t* blob, uint32_t size);

constexpr uint32_t kSmallestPackedBlob = 50 * 1024;

// With the header, the preamble, 50 separators of 128 bytes and the trailer.
constexpr uint32_t bkimContainerSize(uint32_t raw) { return raw + 7460; }

// Writes the container of a blob of raw bytes, at least kSmallestPackedBlob, into out, which holds
// total = bkimContainerSize(raw) bytes. Turns the blob's rows over on the way.
uint32_t bkimPackDisparity(uint8_t* blob, uint32_t raw, uint8_t* out, uint32_t total);

bool bkimIsContainer(const uint8_t* data, uint32_t size);

// Size of the blob inside; 0 when the container is cut short or damaged.
uint32_t bkimContainerRawSize(const uint8_t* container, uint32_t size);

// Restores that blob into out, with the top row first. QVX_NOT_READY when what comes out is no blob.
uint32_t bkimUnpackDisparity(const uint8_t* container, uint32_t size, uint8_t* out, uint32_t raw);
