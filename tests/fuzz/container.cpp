// Disparity containers: a sound one, cut short and with changes.
#include "gallery.h"
#include "interface/disparity_container.h"
#include "still/disparity_blob.h"

namespace {

// Packs one sound container from a 320 x 160 map, half 60 and half 200, and keeps it for all runs.
// A run copies it without some bytes at its end, overwrites chosen words and lets the gallery read
// the result. The first four input bytes set the cut, the others are changes.
std::vector<uint8_t> goodContainer() {
    std::vector<uint8_t> pixels(320 * 160);
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = i % 320 < 160 ? 60 : 200;
    DisparityBlobView map;
    map.width = map.pitch = 320;
    map.height = 160;
    map.rows = pixels.data();
    std::vector<uint8_t> blob(disparityBlobSize(map));
    writeDisparityBlob(map, blob.data());
    const uint32_t raw = static_cast<uint32_t>(blob.size());
    std::vector<uint8_t> container(bkimContainerSize(raw));
    bkimPackDisparity(blob.data(), raw, container.data(), bkimContainerSize(raw));
    return container;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static Gallery gallery(0);
    static const std::vector<uint8_t> good = goodContainer();
    // The words that the readers look at: raw size, data offset, and the blob's header behind them.
    static const size_t fields[] = {0, 16, 20, 1056, 1060, 1064, 1068, 1072};
    if (size < 4) return 0;
    uint32_t cut;
    std::memcpy(&cut, data, 4);
    // The remainder is below good.size(), so at least one byte is left.
    std::vector<uint8_t> container(good.begin(), good.end() - cut % good.size());
    forEachChange(data + 4, size - 4, [&](uint8_t field, uint32_t value) {
        const size_t at = fields[field % std::size(fields)];
        // The cut may have taken this word away.
        if (at + 4 <= container.size()) std::memcpy(&container[at], &value, 4);
    });
    // Spare capacity could hide reads past the cut end.
    container.shrink_to_fit();
    gallery.process(container.data(), container.size());
    return 0;
}
