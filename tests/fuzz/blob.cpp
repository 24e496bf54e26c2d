// Disparity blobs: as they come, and sound ones with changes.
#include "gallery.h"

// Renders from the raw input, then from a blob with a header of bounded sizes, whose words the
// rest of the input overwrites. The bytes behind the header are a fixed pattern.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static Gallery gallery(1);
    if (size < 3) return 0;
    gallery.process(data, size);

    const uint32_t width = data[0] % 40, height = data[1] % 40, faces = data[2] % 20, pitch = width + data[2] / 64;
    std::vector<uint32_t> words = {width, height, pitch, faces};
    words.resize(4 + 5 * faces);
    if (data[2] & 32) {
        words.insert(words.begin(), 0xFFFF0001);
        words.resize(words.size() + 2);
    }
    forEachChange(data + 3, size - 3, [&](uint8_t field, uint32_t value) { words[field % words.size()] = value; });
    // Pitch and height are the values from before the changes, so whatever the header claims, the
    // rows get at most 42 * 39 = 1638 bytes.
    std::vector<uint8_t> blob(words.size() * 4 + pitch * height);
    std::memcpy(blob.data(), words.data(), words.size() * 4);
    for (size_t i = words.size() * 4; i < blob.size(); ++i) blob[i] = static_cast<uint8_t>(i * 37);
    gallery.process(blob.data(), blob.size());
    return 0;
}
