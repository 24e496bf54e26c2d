// Reads the calibration container.
#include "calib/calibration_blob.h"

#include <algorithm>
#include <memory>
#include <numeric>

#include "platform/memory.h"
#include "quorvex_velantra.h"

using namespace blob;

namespace {

constexpr uint32_t kBlockOf32 = 32 * sizeof(double);

// 0xFFB2, 0xFFC2 and 0xFFE1 stand in the table too, but hold something else.
constexpr uint32_t kParamTags[] = {kTagAuxFirst, kTagMainFirst, 0xFFC3, 0xFFD1};
constexpr uint32_t kKnownTags[] = {kTagAuxFirst, 0xFFB2, kTagMainFirst, 0xFFC2, 0xFFC3, 0xFFD1, 0xFFE1};

template <size_t N>
bool contains(const uint32_t (&tags)[N], uint32_t tag) {
    return std::find(tags, tags + N, tag) != tags + N;
}

// The container's own fields are big-endian whatever the flag says about the payloads: bytes 0x07,
// 0xE8 give 2024.
uint32_t read16(const uint8_t* p) { return uint32_t(p[0]) << 8 | p[1]; }

void copyParams(const uint8_t* payload, uint32_t length, void* dst, int32_t limit) {
    // Must come before the cast, which would turn a negative limit into a huge room.
    if (limit < 1) return;
    const uint32_t room = static_cast<uint32_t>(limit);
    MMemCpy(dst, payload, std::min(length, room));
    // Applies to a payload of exactly 256 bytes. With room for 512, bytes 256 to 263 become 0 and
    // the rest keep the caller's values; with room for 260, only four bytes are cleared.
    if (length == kBlockOf32 && room > length)
        MMemSet(static_cast<uint8_t*>(dst) + length, 0, std::min<size_t>(room - length, sizeof(double)));
}

struct FreeTable {
    void operator()(CaliBlobTable* table) const { caliBlobFree(table); }
};
using TableOwner = std::unique_ptr<CaliBlobTable, FreeTable>;

// Fills out only after every entry has passed. On a refusal the half-built table is freed here and
// out stays empty.
uint32_t parse(const uint8_t* stored, TableOwner& out) {
    TableOwner table(new CaliBlobTable);
    const uint8_t* block = table->block;
    std::reverse_copy(stored, stored + kCaliBlobSize, table->block);
    const uint32_t count = read16(block + kCount);
    // The limit also keeps entryOffset from wrapping below zero: the last possible entry, 199,
    // stands at 2024 - 8 * 199 = 432.
    if (count > kMaxEntries ||
        !std::all_of(block + kMarker, block + kCaliBlobSize, [](uint8_t b) { return b == kMarkerByte; }))
        return QVX_BAD_ARGUMENT;
    table->payloadBigEndian = block[kFlags] & kBigEndianFlag;
    table->entries.reserve(count);
    for (uint32_t i = 0; i < count; ++i) {
        const uint8_t* p = block + entryOffset(i);
        const CaliBlobEntry entry = {read16(p), read16(p + 2), read16(p + 4), read16(p + 6)};
        // The range is tested before the checksum reads the payload. Offset and length are 16-bit
        // values, so their sum can't overflow; a payload may end at byte 2047 at the latest.
        if (!contains(kKnownTags, entry.tag) || entry.length == 0 || entry.offset + entry.length > kCaliBlobSize - 1 ||
            caliChecksum16(block + entry.offset, entry.length) != entry.checksum)
            return QVX_BAD_ARGUMENT;
        table->entries.push_back(entry);
    }
    out = std::move(table);
    return QVX_OK;
}

}  // namespace

uint32_t caliParseBlob(const uint8_t block[2048], CaliBlobTable** out) {
    if (!out) return QVX_BAD_ARGUMENT;
    *out = nullptr;
    // Both the table and its entry list are allocated in parse, and a failure must reach the
    // caller as a status, not as an exception.
    try {
        TableOwner table;
        // After a refusal the owner is still empty, so release() hands the caller a null pointer
        // together with the status.
        const uint32_t status = parse(block, table);
        *out = table.release();
        return status;
    } catch (const std::bad_alloc&) {
        return QVX_NO_MEMORY;
    }
}

void caliBlobFree(CaliBlobTable* table) { delete table; }

uint32_t caliBlobGetEntry(const CaliBlobTable* table, int32_t index, CaliBlobEntryInfo* out) {
    // The sign is tested first because a negative index would become a large size_t in the
    // comparison.
    if (!table || !out || index < 0 || size_t(index) >= table->entries.size()) return QVX_BAD_ARGUMENT;
    *out = {table->entries[index].tag, table->entries[index].length};
    return QVX_OK;
}

uint32_t caliBlobCopyPayload(const CaliBlobTable* table, int32_t index, void* dst, int32_t limit) {
    CaliBlobEntryInfo entry;
    // The entry lookup also rejects a null table and a bad index, so the next line can dereference
    // both.
    if (!dst || caliBlobGetEntry(table, index, &entry) != QVX_OK) return QVX_BAD_ARGUMENT;
    copyParams(table->block + table->entries[index].offset, entry.length, dst, limit);
    return QVX_OK;
}

uint32_t caliReadRawPayload(const uint8_t block[2048], void* dst, int32_t limit) {
    uint8_t front[kCaliBlobSize];
    std::reverse_copy(block, block + kCaliBlobSize, front);
    // The length is the third 16-bit field of entry 0. It is unchecked here and could be as large
    // as 65535, hence the cap at the block's size.
    copyParams(front, std::min(read16(front + kTable + 4), kCaliBlobSize), dst, limit);
    return QVX_OK;
}

uint32_t caliGetParamBlock(const uint8_t block[2048], double* P, uint32_t n, uint32_t* tag, uint64_t* bigEndian) {
    if (tag) *tag = 0;
    if (bigEndian) *bigEndian = 0;
    // Capping n at 256 doubles keeps the byte count at 2048 or less, so the product fits the
    // signed limit.
    const int32_t limit = static_cast<int32_t>(std::min<uint32_t>(n, kCaliBlobSize / sizeof(double)) * sizeof(double));
    uint32_t found = 0;
    double order[32] = {};  // P may be too short for the two values that tell which camera comes first

    CaliBlobTable* parsed;
    caliParseBlob(block, &parsed);
    const TableOwner table(parsed);
    // Only the null pointer selects the raw path, the parser's status being dropped. The bytes are
    // then taken in the order they have, and found stays 0.
    if (!table) {
        caliReadRawPayload(block, P, limit);
        caliReadRawPayload(block, order, sizeof order);
    } else {
        if (bigEndian) *bigEndian = table->payloadBigEndian;
        // Table order decides, not the position of the payloads: the first entry with a parameter
        // tag wins.
        const auto entry = std::find_if(table->entries.begin(), table->entries.end(),
                                        [](const CaliBlobEntry& e) { return contains(kParamTags, e.tag); });
        if (entry == table->entries.end()) return QVX_BAD_ARGUMENT;
        found = entry->tag;
        const int32_t index = static_cast<int32_t>(entry - table->entries.begin());
        caliBlobCopyPayload(table.get(), index, P, limit);
        caliBlobCopyPayload(table.get(), index, order, sizeof order);
        if (table->payloadBigEndian) {
            caliSwapDoubles(P, limit / sizeof(double));
            // Values that a short payload left at 0 are unaffected by the swap.
            caliSwapDoubles(order, 32);
        }
    }
    // The flags inside the payload outrank the entry's tag: 1 and 0 mean auxiliary first, 0 and 1
    // main first, and a tie such as 1 and 1 also gives main first. When both are near 0 the
    // entry's tag stands, which for a raw block is 0.
    if (tag) *tag = order[30] + order[31] < 0.1 ? found : order[30] > order[31] ? kTagAuxFirst : kTagMainFirst;
    return QVX_OK;
}

uint32_t caliGetEntryDoubles(const uint8_t block[2048], double* P, uint32_t n, uint32_t* count, int32_t index) {
    CaliBlobTable* parsed;
    const uint32_t status = caliParseBlob(block, &parsed);
    // Takes ownership before the status is looked at, so each return below frees the table.
    const TableOwner table(parsed);
    if (status != QVX_OK) return status;
    CaliBlobEntryInfo entry;
    if (caliBlobGetEntry(table.get(), index, &entry) != QVX_OK) return CALI_NO_ENTRY;
    // The product is formed in 64 bits so that a large n can't wrap. With n = 64, payloads of up
    // to 512 bytes pass.
    if (entry.length > uint64_t(n) * sizeof(double)) return CALI_SHORT_BUFFER;
    // The limit equals the length, so no 33rd double is cleared here and whatever lies behind the
    // payload in P stays.
    caliBlobCopyPayload(table.get(), index, P, static_cast<int32_t>(entry.length));
    if (count) *count = entry.length / sizeof(double);
    if (table->payloadBigEndian) caliSwapDoubles(P, n);
    return QVX_OK;
}

uint32_t caliChecksum16(const uint8_t* data, uint32_t length) {
    // A wrap of the 32-bit sum would do no harm, since 65536 divides its modulus.
    return std::accumulate(data, data + length, 0u) & 0xFFFF;
}

void caliSwapDoubles(void* data, uint32_t n) {
    auto* bytes = static_cast<uint8_t*>(data);
    // Works on bytes, so data needs no alignment for doubles.
    for (uint32_t i = 0; i < n; ++i) std::reverse(bytes + 8 * size_t(i), bytes + 8 * size_t(i) + 8);
}
