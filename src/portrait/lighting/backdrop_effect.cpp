// The two layers of the backdrop effect, and their blend.
#include "portrait/lighting/backdrop_effect.h"

#include <cstring>

#include "platform/status.h"

// The entries never fall, so a higher mask value never keeps less of the photo; the first five are
// 0 and the last seven 255.
const uint8_t shelumaAlphaToneTable[256] = {
    0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 4, 4, 4, 4, 4, 4, 5, 5, 5, 5, 5, 6, 6,
    6, 6, 7, 7, 7, 7, 8, 8, 8, 9, 9, 9, 9, 10, 10, 10, 11, 11, 11, 12, 12, 13, 13, 13, 14, 14, 15, 15, 16, 16, 16, 17,
    17, 18, 18, 19, 19, 20, 21, 21, 22, 22, 23, 24, 24, 25, 25, 26, 27, 27, 28, 29, 30, 30, 31, 32, 33, 33, 34, 35, 36,
    37, 38, 39, 39, 40, 41, 42, 43, 44, 45, 46, 47, 49, 51, 54, 58, 61, 66, 70, 75, 80, 85, 90, 95, 100, 106, 111, 116,
    121, 126, 131, 136, 141, 146, 152, 158, 164, 169, 175, 181, 186, 191, 196, 201, 205, 208, 211, 213, 214, 215, 216,
    217, 218, 219, 220, 221, 222, 222, 223, 224, 225, 226, 226, 227, 228, 229, 229, 230, 231, 231, 232, 233, 233, 234,
    235, 235, 236, 236, 237, 237, 238, 238, 239, 239, 240, 240, 241, 241, 242, 242, 243, 243, 243, 244, 244, 245, 245,
    245, 246, 246, 246, 247, 247, 247, 247, 248, 248, 248, 249, 249, 249, 249, 250, 250, 250, 250, 250, 251, 251, 251,
    251, 251, 251, 252, 252, 252, 252, 252, 252, 252, 253, 253, 253, 253, 253, 253, 253, 253, 254, 254, 254, 254, 254,
    254, 254, 254, 254, 254, 254, 255, 255, 255, 255, 255, 255, 255,
};

// Builds the alpha when there is none yet and hands out the same planes afterwards: a first plane
// in alpha_ means that it is done, and the mask is not read again. The caller gets a descriptor
// only; the memory stays with the layer.
uint32_t ShelumaAlphaLayer::run(ImageDesc* image) {
    int32_t width, height;
    uint32_t status = param_->getSourceSize(&width, &height);
    if (status == QVX_OK && !alpha_.plane[0]) status = build(width, height);
    if (status == QVX_OK) *image = alpha_;
    return status;
}

// Tones the mask into alpha_, which has the source's size. A mask of another size is toned at its
// own size into a temporary image and scaled after that, so that the curve works on the mask's own
// values.
uint32_t ShelumaAlphaLayer::build(int32_t width, int32_t height) {
    ImageDesc mask, toned = {};
    param_->getMask(&mask);
    if (!mask.plane[0]) return QVX_BAD_ARGUMENT;
    const bool fits = mask.width == width && mask.height == height;
    alpha_ = {PIXFMT_GRAY, width, height, {}, {}};
    uint32_t status = shelumaAllocImage(param_->memory, &alpha_);
    if (status == QVX_OK && fits)
        status = shelumaApplyLut(param_->memory, param_->pool, shelumaAlphaToneTable, &mask, &alpha_);
    if (status == QVX_OK && !fits) {
        toned = {PIXFMT_GRAY, mask.width, mask.height, {}, {}};
        status = shelumaAllocImage(param_->memory, &toned);
        if (status == QVX_OK)
            status = shelumaApplyLut(param_->memory, param_->pool, shelumaAlphaToneTable, &mask, &toned);
        if (status == QVX_OK) status = scaleGray(param_->memory, &toned, &alpha_);
        // Reached after a failure as well, so the temporary image is released on every path.
        shelumaFreeImage(param_->memory, &toned);
    }
    // This also clears alpha_.plane[0], which run() tests, so the next run builds again and
    // doesn't hand out a half-made alpha.
    if (status != QVX_OK) shelumaFreeImage(param_->memory, &alpha_);
    return status;
}

uint32_t ShelumaBackdropLayer::run(ImageDesc* image) {
    int32_t width, height;
    const uint32_t status = param_->getSourceSize(&width, &height);
    if (status != QVX_OK) return status;
    return guarded([&]() -> uint32_t {
        // One byte more than the width lets an odd one hold whole chroma pairs: 5 pixels need 3
        // pairs, or 6 bytes.
        const size_t bytes = size_t(width) + 1;
        if (row_.empty()) {
            row_ = Buffer<uint8_t>(2 * bytes, param_->memory);
            std::memset(row_.data(), 0, bytes);
            std::memset(row_.data() + bytes, 128, bytes);
        }
        // Only the format is kept from the source. A pitch of 0 makes every row of a plane the
        // same one, so one row of luma 0 and one of chroma 128 stand for a whole black picture,
        // which may only be read.
        param_->getSource(image);
        *image = {image->format, width, height, {row_.data(), row_.data() + bytes}, {0, 0}};
        return QVX_OK;
    });
}

uint32_t ShelumaBackdropEffect::run() {
    return guarded([&]() -> uint32_t {
        // The layers outlive the run, so that their alpha and their black row can be used again.
        if (!alphaLayer_) alphaLayer_ = std::make_unique<ShelumaAlphaLayer>(param_);
        if (!backdropLayer_) backdropLayer_ = std::make_unique<ShelumaBackdropLayer>(param_);
        uint32_t status = alphaLayer_->run(&layer_.alpha);
        if (status == QVX_OK) status = backdropLayer_->run(&layer_.backdrop);
        return status == QVX_OK ? blend() : status;
    });
}

uint32_t ShelumaBackdropEffect::blend() {
    ImageDesc source, output;
    param_->getSource(&source);
    param_->getOutput(&output);
    if (!isSemiPlanar420(source.format)) return QVX_OK;
    const auto mix = source.format == PIXFMT_NV12 ? shelumaBlendNv12 : shelumaBlendNv21;
    const uint32_t status = mix(param_->memory, param_->pool, &source, &output, &layer_, 1);
    // The blend works on squares of four pixels. An odd side's last pixels have luma only.
    const auto mixPixel = [&](int32_t x, int32_t y) {
        // The backdrop's luma is 0, so its term drops out and this gives what the blend would:
        // source 200 and alpha 128 make 100.
        const auto at = [=](const ImageDesc& image) { return image.plane[0] + int64_t(y) * image.pitch[0] + x; };
        *at(output) = uint8_t(*at(source) * *at(layer_.alpha) >> 8);
    };
    if (source.width & 1)
        for (int32_t y = 0; y < source.height; ++y) mixPixel(source.width - 1, y);
    if (source.height & 1)
        for (int32_t x = 0; x < source.width; ++x) mixPixel(x, source.height - 1);
    return status;
}
