// Depth images: sound ones with changes.
#include <algorithm>

#include "gallery.h"

// Describes a gray map of at most 40 x 40 pixels with its extra block, lets the input change both,
// and allocates the pixels afterwards to fit what the descriptor then says.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static Gallery gallery(1);
    if (size < 3) return 0;
    const uint32_t faces = data[2] % 20;
    DepthImage depth = {};
    ImageDesc& image = depth.image;
    image.format = PIXFMT_GRAY;
    image.width = 1 + data[0] % 40;
    image.height = 1 + data[1] % 40;
    image.pitch[0] = image.width + data[2] / 64;
    std::vector<uint32_t> extra(2 + 5 * faces);
    extra[0] = 0xFFF00001;
    extra[1] = faces;
    const int32_t extraBytes = static_cast<int32_t>(extra.size() * 4);
    depth.extra = extra.data();
    depth.extraSize = extraBytes;
    forEachChange(data + 3, size - 3, [&](uint8_t field, uint32_t value) {
        const int32_t number = static_cast<int32_t>(value);
        switch (field % 6) {
            case 0: image.width = number; break;
            case 1: image.height = number; break;
            case 2: image.pitch[0] = number; break;
            // The number can shrink the size or make it negative, but not raise it above the bytes
            // that really stand behind the pointer.
            case 3: depth.extraSize = std::min(number, extraBytes); break;
            default: extra[field / 6 % extra.size()] = value;
        }
    });

    // The descriptor carries no length for its pixels: they are there as it says.
    const int64_t bytes = int64_t(image.height) * image.pitch[0];
    // The product is taken in 64 bits so that it cannot wrap. A negative one passes and gets a
    // single byte of pixels.
    if (bytes > 1 << 20) return 0;
    std::vector<uint8_t> pixels(static_cast<size_t>(std::max<int64_t>(bytes, 1)));
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i * 11);
    image.plane[0] = pixels.data();
    gallery.process(depth);
    return 0;
}
