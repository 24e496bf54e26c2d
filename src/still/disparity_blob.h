// The bytes in which a disparity map travels between captures, stored photographs and the renderer: the one
// reader and the one writer. All numbers are little-endian u32:
//
//     width, height, pitch, face count, the faces (value, left, top, right, bottom), pitch * height bytes of pixels
//
// A tagged blob starts with 0xFFFF0001 and has two more numbers between the faces and the pixels.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/memory.h"
#include "quorvex_velantra.h"

// Stored words start at any address.
inline uint32_t wordAt(const void* p) {
    uint32_t word;
    MMemCpy(&word, p, sizeof word);
    return word;
}

struct DisparityFace {
    uint32_t value;  // face code
    FaceRect rect;
};
static_assert(sizeof(DisparityFace) == 20, "stored as it is");

// A map and its faces inside somebody else's memory.
struct DisparityBlobView {
    int32_t width = 0, height = 0;  // both 0 for an empty map
    int32_t pitch = 0;
    uint32_t faceCount = 0;          // as many as the data holds, which may be more than an engine keeps
    const uint8_t* faces = nullptr;  // 20 bytes each, not aligned: read them with face()
    const uint8_t* rows = nullptr;   // top row first

    bool tagged = false;
    uint32_t disparityOffset = 0, disparityRange = 0;  // tagged blobs only

    DisparityFace face(uint32_t i) const;
    const uint8_t* row(int32_t y) const { return rows + int64_t(y) * pitch; }
};

// Reads either form. False unless the header fits the size to the byte and a row holds the width; out is then
// untouched. Data may be null when size is 0.
bool readDisparityBlob(const uint8_t* data, size_t size, DisparityBlobView* out);

// Size of a plain blob.
inline uint64_t disparityBlobSize(const DisparityBlobView& map) {
    return 16 + 20 * uint64_t(map.faceCount) + uint64_t(map.pitch) * uint64_t(map.height);
}

// Writes the plain form, disparityBlobSize(map) bytes. Row padding is written as 0 and not read: the last row may end
// with its last pixel.
void writeDisparityBlob(const DisparityBlobView& map, uint8_t* out);
