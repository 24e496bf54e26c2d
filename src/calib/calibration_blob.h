// The 2048-byte calibration container: up to 200 tagged payloads with checksums.
//
// The block is stored back to front: stored byte j is byte 2047 - j of the view that all offsets count in.
// There the payloads start at 0, the table grows downwards from 2024, and the header ends the block.
#pragma once

#include <cstdint>
#include <vector>

constexpr uint32_t kCaliBlobSize = 2048;

namespace blob {
// Offsets from the front of the block.
constexpr uint32_t kTable = 2024, kFlags = 2037, kCount = 2038, kMarker = 2040;
constexpr uint32_t kEntryBytes = 8, kMaxEntries = 200;
constexpr uint32_t kTagMainFirst = 0xFFC1, kTagAuxFirst = 0xFFB1;  // parameter blocks, by whose camera they begin with
constexpr uint8_t kBigEndianFlag = 1, kMarkerByte = 0xFF;
// Where entry i of the table stands; entry 0 is the last in the block.
inline uint32_t entryOffset(uint32_t i) { return kTable - kEntryBytes * i; }
}  // namespace blob

enum CaliStatus : uint32_t {
    CALI_TOO_LARGE = 9,          // the payloads don't fit into a container
    CALI_NO_ENTRY = 0x8000,      // no entry with this index
    CALI_SHORT_BUFFER = 0x8001,  // the payload is longer than the caller's buffer
};

struct CaliBlobEntry {
    uint32_t tag, offset, length, checksum;
};

struct CaliBlobTable {
    uint8_t block[kCaliBlobSize];   // front to back
    uint64_t payloadBigEndian = 0;  // byte order of the payloads' doubles
    std::vector<CaliBlobEntry> entries;
};

// ---- Reading ----------------------------------------------------------------------------------------------

// QVX_BAD_ARGUMENT for a damaged container or a null out, or QVX_NO_MEMORY: *out is then null. Free it by caliBlobFree.
uint32_t caliParseBlob(const uint8_t block[2048], CaliBlobTable** out);
void caliBlobFree(CaliBlobTable* table);

struct CaliBlobEntryInfo {
    uint32_t tag, length;
};
uint32_t caliBlobGetEntry(const CaliBlobTable* table, int32_t index, CaliBlobEntryInfo* out);

// Copies up to limit bytes. Behind a payload of 32 doubles the 33rd reads as 0 where the buffer reaches it.
uint32_t caliBlobCopyPayload(const CaliBlobTable* table, int32_t index, void* dst, int32_t limit);

// For blocks without a valid table: the payload at offset 0, with the length that stands in the first entry's
// place.
uint32_t caliReadRawPayload(const uint8_t block[2048], void* dst, int32_t limit);

// The first parameter block's doubles, at most n. A block that is no container is read as raw payload, with
// status QVX_OK. tag and bigEndian may be null.
uint32_t caliGetParamBlock(const uint8_t block[2048], double* P, uint32_t n, uint32_t* tag, uint64_t* bigEndian);

// The doubles of one entry, whatever its tag. count may be null.
uint32_t caliGetEntryDoubles(const uint8_t block[2048], double* P, uint32_t n, uint32_t* count, int32_t index);

// ---- Bytes ------------------------------------------------------------------------------------------------

uint32_t caliChecksum16(const uint8_t* data, uint32_t length);  // sum of the bytes, modulo 65536
void caliSwapDoubles(void* data, uint32_t n);                   // byte order of each of n doubles
