// Packs disparity maps into the container and restores them from it.
#include "interface/disparity_container.h"

#include <algorithm>
#include <numeric>

#include "platform/memory.h"
#include "still/disparity_blob.h"

namespace {

constexpr uint8_t kMagic[4] = {'P', 'M', 'P', 'D'};
constexpr uint32_t kHeaderBytes = 32, kPreambleBytes = 1024, kDataOffset = kHeaderBytes + kPreambleBytes;
constexpr uint32_t kChunks = 50, kChunkBytes = 1024, kSeparatorBytes = 128;
constexpr uint32_t kChunkStride = kChunkBytes + kSeparatorBytes;
constexpr uint32_t kWriterTag = 0;  // the trailer; the header has it, too
static_assert(kSmallestPackedBlob == kChunks * kChunkBytes, "");
static_assert(bkimContainerSize(0) == kDataOffset + kChunks * kSeparatorBytes + sizeof kWriterTag, "");

// The engine's map; faces gives it a place for its faces.
DisparityBlobView viewOf(const RefocusEngine& engine, DisparityFace faces[16]) {
    DisparityBlobView view;
    const CaptureResult& capture = engine.capture;
    view.width = capture.disparity.cols;
    view.height = capture.disparity.rows;
    view.pitch = static_cast<int32_t>(capture.disparity.step[0]);
    view.rows = capture.disparity.data;
    view.faceCount = static_cast<uint32_t>(std::clamp(capture.faceCount, 0, 16));
    for (uint32_t i = 0; i < view.faceCount; ++i) faces[i] = {capture.faceValues[i], capture.faceRects[i]};
    view.faces = reinterpret_cast<const uint8_t*>(faces);
    return view;
}

}  // namespace

uint32_t bkimEngineDisparitySize(const RefocusEngine* engine, uint32_t* size) {
    if (!engine || !size) return QVX_BAD_ARGUMENT;
    if (engine->capture.disparity.empty()) return QVX_NOT_READY;
    DisparityFace faces[16];
    *size = static_cast<uint32_t>(disparityBlobSize(viewOf(*engine, faces)));
    return QVX_OK;
}

uint32_t bkimEngineCopyDisparity(const RefocusEngine* engine, uint8_t* out) {
    if (!engine || !out) return QVX_BAD_ARGUMENT;
    if (engine->capture.disparity.empty()) return QVX_NOT_READY;
    DisparityFace faces[16];
    writeDisparityBlob(viewOf(*engine, faces), out);
    return QVX_OK;
}

uint32_t bkimFlipDisparityRows(uint8_t* blob, uint32_t size) {
    DisparityBlobView map;
    if (!readDisparityBlob(blob, size, &map)) return QVX_NOT_READY;
    uint8_t* top = blob + (map.rows - blob);
    uint8_t* bottom = top + int64_t(map.height - 1) * map.pitch;
    for (; top < bottom; top += map.pitch, bottom -= map.pitch) std::swap_ranges(top, top + map.pitch, bottom);
    return QVX_OK;
}

uint32_t bkimPackDisparity(uint8_t* blob, uint32_t raw, uint8_t* out, uint32_t total) {
    if (raw < kSmallestPackedBlob) return QVX_UNSUPPORTED;
    const uint32_t status = bkimFlipDisparityRows(blob, raw);
    if (status != QVX_OK) return status;

    const uint32_t header[] = {wordAt(kMagic), 2 | 100 << 16, 1, total, raw, kDataOffset, kWriterTag, 0};
    static_assert(sizeof header == kHeaderBytes, "");
    MMemCpy(out, header, sizeof header);
    MMemSet(out + kHeaderBytes, 0x80, kPreambleBytes);
    uint8_t* to = out + kDataOffset;
    for (uint32_t i = 0; i < kChunks; ++i, to += kChunkStride) {
        MMemCpy(to, blob + i * kChunkBytes, kChunkBytes);
        std::iota(to + kChunkBytes, to + kChunkStride, uint8_t(0));
    }
    MMemCpy(to, blob + kSmallestPackedBlob, raw - kSmallestPackedBlob);
    MMemCpy(out + total - sizeof kWriterTag, &kWriterTag, sizeof kWriterTag);
    return QVX_OK;
}

bool bkimIsContainer(const uint8_t* data, uint32_t size) {
    return size >= sizeof kMagic && std::equal(kMagic, kMagic + sizeof kMagic, data);
}

uint32_t bkimContainerRawSize(const uint8_t* container, uint32_t size) {
    if (size < kHeaderBytes) return 0;
    const uint32_t raw = wordAt(container + 16), dataOffset = wordAt(container + 20);
    const uint64_t end = uint64_t(dataOffset) + kChunks * kSeparatorBytes + raw;
    return raw >= kSmallestPackedBlob && end <= size ? raw : 0;
}

uint32_t bkimUnpackDisparity(const uint8_t* container, uint32_t size, uint8_t* out, uint32_t raw) {
    if (raw == 0 || raw != bkimContainerRawSize(container, size)) return QVX_NOT_READY;
    const uint8_t* from = container + wordAt(container + 20);
    for (uint32_t i = 0; i < kChunks; ++i, from += kChunkStride) MMemCpy(out + i * kChunkBytes, from, kChunkBytes);
    MMemCpy(out + kSmallestPackedBlob, from, raw - kSmallestPackedBlob);
    return bkimFlipDisparityRows(out, raw);
}
