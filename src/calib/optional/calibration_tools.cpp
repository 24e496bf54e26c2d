/*
 * Packs payloads into a container, turns the older module layout into one, and reads details back
 * out. A block is built in mirrored order, payloads from its start and the table, count and marker
 * behind them, and is turned round as the last step. The conversion gathers its values in an array
 * of 32 that goes out as doubles in a single payload; the reader of doubles picks its values from
 * such an array through kShortOrder.
 */
#include "calib/optional/calibration_tools.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>

#include "platform/memory.h"

using namespace blob;

namespace {

constexpr uint32_t kHeaderBytes = 16;
constexpr uint8_t kFiller = 0x5A;

// High byte first; bits above the lowest 16 are dropped. The final reversal in caliWriteBlob turns
// this round: 0x0102 is written as 01 02 and stands as 02 01 in the finished block.
void write16(uint8_t* p, uint32_t value) {
    p[0] = static_cast<uint8_t>(value >> 8);
    p[1] = static_cast<uint8_t>(value);
}

// Copies the bytes because data + offset need not be aligned for T. They are taken in the
// machine's own byte order.
template <class T>
T valueAt(const uint8_t* data, int offset) {
    T value;
    MMemCpy(&value, data + offset, sizeof value);
    return value;
}

}  // namespace

uint32_t caliWriteBlob(const uint32_t tags[], const uint8_t* const payloads[], const int32_t lengths[], uint32_t count,
                       uint8_t out[2048]) {
    if (count < 1 || count > kMaxEntries || std::any_of(lengths, lengths + count, [](int32_t n) { return n < 1; }))
        return QVX_BAD_ARGUMENT;
    const uint32_t tableBytes = kEntryBytes * count + kHeaderBytes;
    // Adds in 64 bits: two lengths of 2,000,000,000 would overflow an int32_t, but here they are
    // simply too large.
    if (std::accumulate(lengths, lengths + count, int64_t(tableBytes)) > int64_t(kCaliBlobSize)) return CALI_TOO_LARGE;

    uint32_t offset = 0;
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t length = static_cast<uint32_t>(lengths[i]);
        MMemCpy(out + offset, payloads[i], length);
        uint8_t* entry = out + entryOffset(i);
        write16(entry, tags[i]);
        write16(entry + 2, offset);
        write16(entry + 4, length);
        write16(entry + 6, caliChecksum16(payloads[i], length));
        offset += length;
    }
    // Fills the gap up to the table with the first payload over and over, each byte XORed with
    // kFiller. A payload of 3 bytes supplies its bytes 0, 1, 2, 0, 1 and so on.
    for (uint32_t i = 0; offset < kCaliBlobSize - tableBytes; ++i, ++offset)
        out[offset] = payloads[0][i % static_cast<uint32_t>(lengths[0])] ^ kFiller;
    MMemSet(out + kTable + kEntryBytes, 0, kCount - (kTable + kEntryBytes));
    write16(out + kCount, count);
    MMemSet(out + kMarker, kMarkerByte, kCaliBlobSize - kMarker);
    // Has to come last, since all offsets above count in the unreversed block.
    caliReverseBlock(out);
    return QVX_OK;
}

uint32_t caliWriteBlobOne(uint32_t tag, const uint8_t* payload, uint32_t length, uint8_t out[2048]) {
    // Without the limit, a length above INT32_MAX could turn negative and give QVX_BAD_ARGUMENT
    // instead of CALI_TOO_LARGE.
    const int32_t lengths[] = {static_cast<int32_t>(std::min<uint32_t>(length, INT32_MAX))};
    return caliWriteBlob(&tag, &payload, lengths, 1, out);
}

// Its own inverse: a second call restores the block.
void caliReverseBlock(uint8_t block[2048]) { std::reverse(block, block + kCaliBlobSize); }

uint32_t caliConvertLegacy512(const uint8_t* module, int32_t size, int32_t cameraXFirst, uint8_t* out,
                              int32_t outSize) {
    if (!module || !out || size != 512 || outSize != int32_t(kCaliBlobSize)) return QVX_BAD_ARGUMENT;
    float P[32] = {};
    // Fills ten values for one camera; p[4] stays 0. The module has one focal length, used for
    // both axes. The size pair changes order and is scaled by 100: a stored 30, 40 becomes p[8] =
    // 4000, p[9] = 3000.
    auto camera = [&](float* p, int focal, int centre, int heightWidth, int radial) {
        p[0] = p[1] = valueAt<float>(module, focal);
        p[2] = valueAt<int16_t>(module, centre);
        p[3] = valueAt<int16_t>(module, centre + 2);
        MMemCpy(p + 5, module + radial, 3 * sizeof(float));
        p[8] = 100.0f * valueAt<int16_t>(module, heightWidth + 2);
        p[9] = 100.0f * valueAt<int16_t>(module, heightWidth);
    };
    camera(cameraXFirst ? P : P + 10, 12, 16, 184, 216);
    camera(cameraXFirst ? P + 10 : P, 40, 44, 188, 228);

    const float sign = cameraXFirst ? 1.0f : -1.0f;
    double angles[3], rotation[3];
    // The first two angles are stored the other way round. They turn from radians to degrees, so
    // 0.01 becomes about 0.573.
    const int angleOffsets[3] = {164, 160, 168};
    for (int i = 0; i < 3; ++i) {
        P[23 + i] = sign * static_cast<float>(valueAt<float>(module, angleOffsets[i]) * 180.0 / M_PI);
        P[26 + i] = sign * valueAt<float>(module, 172 + 4 * i);
        angles[i] = P[23 + i];
    }
    caliEulerToRotVec(angles, rotation);
    std::copy_n(rotation, 3, P + 20);
    P[31] = cameraXFirst ? 1.0f : 0.0f;

    // The payload holds doubles, 256 bytes in all, though the values were rounded to float in P.
    double wide[32];
    std::copy_n(P, 32, wide);
    return caliWriteBlobOne(kTagMainFirst, reinterpret_cast<const uint8_t*>(wide), sizeof wide, out);
}

uint32_t caliBlobIsBigEndian(const CaliBlobTable* table, uint64_t* out) {
    if (!table || !out) return QVX_BAD_ARGUMENT;
    *out = table->payloadBigEndian;
    return QVX_OK;
}

uint32_t caliBlobEntryCount(const CaliBlobTable* table, uint32_t* out) {
    if (!table || !out) return QVX_BAD_ARGUMENT;
    *out = static_cast<uint32_t>(table->entries.size());
    return QVX_OK;
}

uint32_t caliDecodeToDoublesPlain(const uint8_t* block, int32_t size, double out[24]) {
    CaliRecordShort record;
    if (size != int32_t(kCaliBlobSize) || !out) return QVX_BAD_ARGUMENT;
    // Decoded only for its status; the values come from the second read, which keeps them as
    // doubles.
    if (const uint32_t status = caliDecodeToFloatsPlain(block, size, &record)) return status;
    double P[32] = {};
    caliReadBlobDoubles(block, size, P, 32);
    std::transform(std::begin(kShortOrder), std::end(kShortOrder), out, [&](int i) { return P[i]; });
    return QVX_OK;
}

uint32_t caliDecodeToFloatsSwapped(const uint8_t* block, int32_t size, CaliRecordShort* out) {
    return caliDecodeToFloats(block, size, out, 1);
}

CaliRecord caliRecordFromRectify(const RectifyCalib& c) {
    // Fields that are not assigned below stay zero.
    CaliRecord out = {};
    const RectifyCamera &a = c.mainCamera, &b = c.auxCamera;
    std::copy_n(c.rotation, 3, out.rotation);
    std::copy_n(c.translation, 3, out.translation);
    out.k1Main = a.k1, out.k2Main = a.k2, out.k3Main = a.k3;
    out.packedWidthMain = a.packedWidth, out.packedHeightMain = a.packedHeight;
    out.k1Aux = b.k1, out.k2Aux = b.k2, out.k3Aux = b.k3;
    out.packedWidthAux = b.packedWidth, out.packedHeightAux = b.packedHeight;
    std::copy_n(c.extraRadialMain, 3, out.extraRadialMain);
    std::copy_n(c.extraRadialAux, 3, out.extraRadialAux);
    out.fxMain = a.fx, out.fyMain = a.fy, out.cxMain = a.cx, out.cyMain = a.cy;
    out.fxAux = b.fx, out.fyAux = b.fy, out.cxAux = b.cx, out.cyAux = b.cy;
    return out;
}
