// Reads and writes disparity blobs. Blobs come from files: nothing in them is trusted before it is checked.
#include "still/disparity_blob.h"

namespace {

constexpr uint32_t kTag = 0xFFFF0001;

}  // namespace

DisparityFace DisparityBlobView::face(uint32_t i) const {
    DisparityFace f;
    MMemCpy(&f, faces + size_t(i) * sizeof f, sizeof f);
    return f;
}

bool readDisparityBlob(const uint8_t* data, size_t size, DisparityBlobView* out) {
    if (size < 16) return false;
    // A plain map with pixels can't be mistaken for a tagged one: as a width this value exceeds
    // INT32_MAX, which the checks below refuse.
    const bool tagged = wordAt(data) == kTag;
    // 28 is the tag, the four header words and the two words behind the faces, counted here so
    // that the rest is faces and pixels only.
    const size_t fixedBytes = tagged ? 28 : 16;
    if (size < fixedBytes) return false;
    const uint8_t* header = data + (tagged ? 4 : 0);
    const uint64_t width = wordAt(header), height = wordAt(header + 4), pitch = wordAt(header + 8);
    const uint32_t faceCount = wordAt(header + 12);
    const uint64_t faceBytes = uint64_t(faceCount) * sizeof(DisparityFace);
    const uint64_t rest = size - fixedBytes;
    // Faces are compared first because the unsigned subtraction would wrap. A plain map with pitch
    // 8, height 2 and one face takes 52 bytes: rest is 36, less 20 leaves 16, which is 8 * 2.
    if (faceBytes > rest || pitch * height != rest - faceBytes) return false;

    DisparityBlobView map;
    // With either side 0 the view keeps 0 for width, height and pitch, whatever the header says.
    if (width > 0 && height > 0) {
        if (width > pitch || pitch > INT32_MAX || height > INT32_MAX) return false;
        map.width = static_cast<int32_t>(width);
        map.height = static_cast<int32_t>(height);
        map.pitch = static_cast<int32_t>(pitch);
    }
    map.faceCount = faceCount;
    map.faces = header + 16;
    map.rows = map.faces + faceBytes;
    if (tagged) {
        map.tagged = true;
        map.disparityOffset = wordAt(map.rows);
        map.disparityRange = wordAt(map.rows + 4);
        map.rows += 8;
    }
    *out = map;
    return true;
}

void writeDisparityBlob(const DisparityBlobView& map, uint8_t* out) {
    const uint32_t header[] = {uint32_t(map.width), uint32_t(map.height), uint32_t(map.pitch), map.faceCount};
    const size_t faceBytes = size_t(map.faceCount) * sizeof(DisparityFace);
    MMemCpy(out, header, sizeof header);
    MMemCpy(out + sizeof header, map.faces, faceBytes);
    uint8_t* to = out + sizeof header + faceBytes;
    for (int32_t y = 0; y < map.height; ++y, to += map.pitch) {
        MMemCpy(to, map.row(y), size_t(map.width));
        // Needs width <= pitch, as readDisparityBlob ensures: a negative difference would become a
        // huge size_t.
        MMemSet(to + map.width, 0, size_t(map.pitch - map.width));
    }
}
