// Decodes every accepted layout of calibration data into the records that the library keeps.
#include "calib/calibration_data.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "calib/calibration_blob.h"
#include "core/small_matrix.h"
#include "platform/memory.h"

namespace {

constexpr double kSmallestFocal = 10.0;     // pixels
// The test is written as "not at least this much", so that a NaN fails it as well.
constexpr float kSmallestCamera = 1000.0f;  // packed: a width or height of 10 pixels

template <class From>
CaliRecordShort toShortRecord(const From* P) {
    float values[24];
    // Each output position k takes P[kShortOrder[k]]: position 0 gets P[20], the first rotation
    // component, and position 16 gets P[0], fx of the main camera. The byte copy below relies on
    // the record being floats in just this order.
    std::transform(std::begin(kShortOrder), std::end(kShortOrder), values, [&](int i) { return float(P[i]); });
    CaliRecordShort record;
    MMemCpy(&record, values, sizeof record);
    return record;
}

// Leaves the extra radial terms as they are.
void fillRecord(const CaliRecordShort& s, CaliRecord* out) {
    std::copy_n(s.rotation, 3, out->rotation);
    std::copy_n(s.translation, 3, out->translation);
    out->k1Main = s.k1Main, out->k2Main = s.k2Main, out->k3Main = s.k3Main;
    out->packedWidthMain = s.packedWidthMain, out->packedHeightMain = s.packedHeightMain;
    out->k1Aux = s.k1Aux, out->k2Aux = s.k2Aux, out->k3Aux = s.k3Aux;
    out->packedWidthAux = s.packedWidthAux, out->packedHeightAux = s.packedHeightAux;
    out->fxMain = s.fxMain, out->fyMain = s.fyMain, out->cxMain = s.cxMain, out->cyMain = s.cyMain;
    out->fxAux = s.fxAux, out->fyAux = s.fyAux, out->cxAux = s.cxAux, out->cyAux = s.cyAux;
}

template <class T>
void swapCameras(T* P) {
    // Trades P[0..9] for P[10..19], which keeps each focal length, centre, distortion term and
    // packed size with its camera.
    std::swap_ranges(P, P + 10, P + 10);
    // Seen from the other camera, the Euler angles and the translation change sign. This has to
    // precede the next step, which reads the negated angles.
    for (int i = 23; i <= 28; ++i) P[i] = -P[i];
    const double angles[3] = {P[23], P[24], P[25]};
    double rotation[3];
    // The rotation vector is rebuilt from the angles instead of being negated, so P[20..22]
    // follows P[23..25] after a swap, whatever it held before. The local doubles let the float
    // layout share this code.
    caliEulerToRotVec(angles, rotation);
    std::copy_n(rotation, 3, P + 20);
}

// The 32 parameters of a container whose order of cameras is known.
uint32_t readPair(const uint8_t* block, double P[32], bool swap) {
    uint32_t tag;
    const uint32_t status = caliGetParamBlock(block, P, 32, &tag, nullptr);
    if (status != QVX_OK) return status;
    // P is filled and swapped even if the tag is then rejected, so callers must check the status
    // before using it.
    if (swap) caliSwapCamerasD(P);
    // Tag 0, from a raw block whose flags are both near 0, is refused because the order of its
    // cameras is unknown.
    return tag == blob::kTagAuxFirst || tag == blob::kTagMainFirst ? QVX_OK : QVX_BAD_ARGUMENT;
}

uint32_t focalStatus(double fx, double fy) {
    // Exactly 10 is refused, and so is a NaN, for which both comparisons are false.
    return fx > kSmallestFocal && fy > kSmallestFocal ? QVX_OK : QVX_BAD_ARGUMENT;
}

}  // namespace

uint32_t caliReadBlob(const CaliData* data, CaliRecord* out, uint32_t, void*, uint64_t* valid) {
    if (!data || !out || !data->data) return QVX_BAD_ARGUMENT;
    uint32_t status = QVX_OK;
    if (data->size == kCaliBlobSize) {
        // The decoder reports no status. If it finds nothing to read, this record stays zero,
        // replaces *out, and fails the size check below.
        CaliRecord record = {};
        caliDecodeToRecord(data->data, &record);
        *out = record;
    } else if (data->size == 512 || data->size == 4112) {
        CaliRecordShort decoded = {};
        // A focal length that is too small gives a bad status although decoded has been filled, so
        // *out can hold values that *valid declares unusable.
        status = caliDecodeToFloatsPlain(data->data, static_cast<int32_t>(data->size), &decoded);
        *out = {};
        fillRecord(decoded, out);
    } else {
        // Leaves *out alone, so the size check below judges the record from the earlier call.
        status = QVX_UNSUPPORTED;
    }
    // Also after a failure: without a good record from an earlier call, every failure is a bad argument.
    for (float size : {out->packedWidthMain, out->packedHeightMain, out->packedWidthAux, out->packedHeightAux})
        if (!(size >= kSmallestCamera)) status = QVX_BAD_ARGUMENT;
    *valid = status == QVX_OK;
    return status;
}

void caliDecodeToRecord(const uint8_t block[2048], CaliRecord* out) {
    // Cleared because a short entry fills only the start, and toShortRecord reads up to P[28].
    // Zeros also survive a change of byte order.
    double P[64] = {};
    uint32_t count = 0;
    // Also taken when the entry is longer than these 64 doubles, 512 bytes.
    if (caliGetEntryDoubles(block, P, 64, &count, 0) != QVX_OK) return;
    fillRecord(toShortRecord(P), out);
    if (count < 38) return;
    // With exactly 38 doubles the six extra terms are P[32..37]. Longer entries have one more
    // value in front of them, which moves the terms to P[33..38].
    const double* extra = P + (count == 38 ? 32 : 33);
    std::copy_n(extra, 3, out->extraRadialMain);
    std::copy_n(extra + 3, 3, out->extraRadialAux);
}

uint32_t caliReadBlobDoubles(const uint8_t* block, int32_t size, double* P, uint32_t n) {
    if (size != int32_t(kCaliBlobSize)) return QVX_BAD_ARGUMENT;
    const uint32_t status = caliGetParamBlock(block, P, n, nullptr, nullptr);
    // Reads two doubles, so P and n must allow for at least that many. The cameras are not
    // swapped: the container's first one is judged.
    return status != QVX_OK ? status : focalStatus(P[0], P[1]);
}

uint32_t caliDecodeToFloats(const uint8_t* block, int32_t size, CaliRecordShort* out, int32_t swap) {
    if (!out) return QVX_BAD_ARGUMENT;
    if (size == int32_t(kCaliBlobSize)) {
        double P[32] = {};
        const uint32_t status = readPair(block, P, swap != 0);
        // Up to here *out is untouched. Past this point it is written even if the focal lengths
        // then turn out too small.
        if (status != QVX_OK) return status;
        *out = toShortRecord(P);
        return focalStatus(P[0], P[1]);
    }
    if (size != 200 && size != 388 && size != 512 && size != 4112) return QVX_BAD_ARGUMENT;
    // The older layouts are a parameter block's first 29 values as floats, in one case behind four bytes.
    float P[32] = {};
    // The 29 floats take 116 bytes, which even the 200-byte layout holds. Copying bytes also
    // avoids any demand on the block's alignment.
    MMemCpy(P, block + (size == 4112 ? 4 : 0), 29 * sizeof(float));
    if (swap) caliSwapCamerasF(P);
    *out = toShortRecord(P);
    // Unlike the container path this judges both cameras. Taking the maximum relies on QVX_OK
    // being the smaller status.
    return std::max(focalStatus(P[0], P[1]), focalStatus(P[10], P[11]));
}

uint32_t caliDecodeToFloatsPlain(const uint8_t* block, int32_t size, CaliRecordShort* out) {
    return caliDecodeToFloats(block, size, out, 0);
}

void caliSwapCamerasD(double P[32]) { swapCameras(P); }
void caliSwapCamerasF(float layout[32]) { swapCameras(layout); }

// R applies the x angle first, then y, then z, each with the sign opposite to the usual
// right-handed matrix for column vectors: angles (a, 0, 0) give the rows 1 0 0, 0 cos sin, 0 -sin
// cos. Changing a sign or the order here would make swapped cameras disagree with their stored
// rotation.
void caliEulerToRotVec(const double angles[3], double rotvec[3]) {
    constexpr double kPi = 3.141592657;  // the value that the modules' calibration was made with
    double s[3], c[3];
    for (int i = 0; i < 3; ++i) {
        const double a = angles[i] / 180 * kPi;
        s[i] = std::sin(a);
        c[i] = std::cos(a);
    }
    // clang-format off
    const double R[9] = {c[1] * c[2],  c[0] * s[2] + s[0] * s[1] * c[2], s[0] * s[2] - c[0] * s[1] * c[2],
                         -c[1] * s[2], c[0] * c[2] - s[0] * s[1] * s[2], s[0] * c[2] + c[0] * s[1] * s[2],
                         s[1],         -s[0] * c[1],                     c[0] * c[1]};
    // clang-format on
    caliRotMatToRotVec(R, rotvec);
}

void caliRotMatToRotVec(const double R[9], double rotvec[3]) { rodriguesInverse(R, rotvec); }
