// The backdrop effect: the subject stays as photographed, all around it is black.
#pragma once

#include <memory>

#include "portrait/optional/lighting/light_effect.h"

// How much of the source shows, pixel by pixel: the mask through the tone table, at the source's size.
class ShelumaAlphaLayer {
public:
    explicit ShelumaAlphaLayer(ShelumaParam* param) : param_(param) {}
    ShelumaAlphaLayer(const ShelumaAlphaLayer&) = delete;
    ~ShelumaAlphaLayer() { shelumaFreeImage(param_->memory, &alpha_); }
    // Made on the first run that succeeds. The image stays the layer's.
    uint32_t run(ImageDesc* image);

private:
    uint32_t build(int32_t width, int32_t height);
    ShelumaParam* param_;
    ImageDesc alpha_ = {};
};

// A black picture of the source's size and format.
class ShelumaBackdropLayer {
public:
    explicit ShelumaBackdropLayer(ShelumaParam* param) : param_(param) {}
    uint32_t run(ImageDesc* image);

private:
    ShelumaParam* param_;
    Buffer<uint8_t> row_;  // one of luma, one of chroma: every row of the picture is the same
};

class ShelumaBackdropEffect final : public ShelumaEffect {
public:
    static constexpr uint32_t kId = 19;
    uint32_t effectId() const override { return kId; }
    uint32_t run() override;
    // Draws NV12 and NV21 sources; others leave the output alone.
    uint32_t blend();

private:
    std::unique_ptr<ShelumaAlphaLayer> alphaLayer_;
    std::unique_ptr<ShelumaBackdropLayer> backdropLayer_;
    ShelumaBlendLayer layer_ = {};
};
