// The two layers of the backdrop effect, and their blend.
#include "portrait/optional/lighting/backdrop_effect.h"

#include <cstring>

#include "platform/status.h"
#include "portrait/mask_resize.h"

// Fades an NV12 or NV21 source to black by an alpha picture made from the mask. The effect's run
// creates both layers, lets them fill layer_ with descriptors of alpha and backdrop, and then
// blends. Each layer keeps its pixels from one run to the next and doesn't look for a changed
// source or mask, so new ones need a new effect. The descriptors in layer_ point into memory that
// the layers own.
uint32_t ShelumaAlphaLayer::run(ImageDesc* image) {
    int32_t width, height;
    uint32_t status = param_->getSourceSize(&width, &height);
    if (status == QVX_OK && !alpha_.plane[0]) status = build(width, height);
    if (status == QVX_OK) *image = alpha_;
    return status;
}

uint32_t ShelumaAlphaLayer::build(int32_t width, int32_t height) {
    ImageDesc mask, toned = {};
    param_->getMask(&mask);
    // Tested before anything is allocated, so a run without a mask leaves alpha_ empty.
    if (!mask.plane[0]) return QVX_BAD_ARGUMENT;
    const bool fits = mask.width == width && mask.height == height;
    alpha_ = {PIXFMT_GRAY, width, height, {}, {}};
    uint32_t status = shelumaAllocImage(param_->memory, &alpha_);
    if (status == QVX_OK && fits)
        status = shelumaApplyLut(param_->memory, param_->pool, shelumaAlphaToneTable, &mask, &alpha_);
    // The lookup needs two images of one size, so a mask of another size is toned at its own size
    // first and then scaled. The tone table thus sees the mask's original values, not interpolated
    // ones.
    if (status == QVX_OK && !fits) {
        toned = {PIXFMT_GRAY, mask.width, mask.height, {}, {}};
        status = shelumaAllocImage(param_->memory, &toned);
        if (status == QVX_OK)
            status = shelumaApplyLut(param_->memory, param_->pool, shelumaAlphaToneTable, &mask, &toned);
        if (status == QVX_OK) status = scaleGray(param_->memory, &toned, &alpha_);
        shelumaFreeImage(param_->memory, &toned);
    }
    // An empty plane is what tells run to build. Freeing a half-made alpha makes the next run
    // start over instead of using it.
    if (status != QVX_OK) shelumaFreeImage(param_->memory, &alpha_);
    return status;
}

uint32_t ShelumaBackdropLayer::run(ImageDesc* image) {
    int32_t width, height;
    const uint32_t status = param_->getSourceSize(&width, &height);
    if (status != QVX_OK) return status;
    return guarded([&]() -> uint32_t {
        // The extra byte completes the last chroma pair of an odd width: 5 pixels need three
        // pairs, 6 bytes.
        const size_t bytes = size_t(width) + 1;
        if (row_.empty()) {
            row_ = Buffer<uint8_t>(2 * bytes, param_->memory);
            std::memset(row_.data(), 0, bytes);
            // Luma 0 with both chroma values at 128 is black, whichever of U and V comes first.
            std::memset(row_.data() + bytes, 128, bytes);
        }
        // Fetched for its format alone. The planes are then replaced by the two rows with a pitch
        // of 0, so that rowOf finds the same bytes for every y.
        param_->getSource(image);
        *image = {image->format, width, height, {row_.data(), row_.data() + bytes}, {0, 0}};
        return QVX_OK;
    });
}

uint32_t ShelumaBackdropEffect::run() {
    return guarded([&]() -> uint32_t {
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
        // The backdrop's luma is 0, so its term drops out of the blend's formula: 200 under alpha
        // 128 gives 25600 >> 8 = 100.
        const auto at = [=](const ImageDesc& image) { return image.plane[0] + int64_t(y) * image.pitch[0] + x; };
        *at(output) = uint8_t(*at(source) * *at(layer_.alpha) >> 8);
    };
    // For a 5 by 3 source the blend covers 4 by 2. This loop adds column 4 and the next one row 2.
    if (source.width & 1)
        for (int32_t y = 0; y < source.height; ++y) mixPixel(source.width - 1, y);
    if (source.height & 1)
        for (int32_t x = 0; x < source.width; ++x) mixPixel(x, source.height - 1);
    return status;
}
