// Input image: turns an image that the caller hands to a run into the network's first feature map. The
// one layer that is bound to something outside the network.
#pragma once

#include "nn/layer.h"
#include "nn/net.h"

struct InputImageLayer final : McnnLayerUnit {
    // Takes over what the network's descriptor says about this input, found by its name.
    void describe(int32_t count, const SuperNetInpImgInf* inputs, McnnNet& net);

    // The image of the next run. It stays the caller's.
    void bind(const McnnNetImage& image) { image_ = image; }

    void read(DescriptionReader& words) override;
    uint32_t forward(int threads) override;

    uint32_t enPixelFormat = 0;
    uint32_t enMeanNormShape = 0;
    uint32_t iIsSubMean = 0;
    uint32_t iIsNorm = 0;
    McnnVector pfMean, pfNorm;

private:
    uint32_t convert() const;

    McnnNetImage image_ = {};
};

// Writes packed pixels as float planes. 0; 0x242 for a null pointer, 0x244 when the format is unknown or
// does not give the planes that the slot has.
uint32_t mcCvtPixelToPlanes(const uint8_t* source, int32_t width, int32_t height, uint32_t format,
                            const McnnTensorSlot& planes);

// Bilinear resize of packed pixels with 1, 3 or 4 channels, at least 2 x 2 of them. At the top and left
// edge an enlargement continues the slope outwards. 0, 0x262 (null pointer, no memory) or 0x264.
uint32_t mcResizeBilinearU8(const uint8_t* source, int32_t channels, int32_t width, int32_t height, uint8_t* to,
                            int32_t toWidth, int32_t toHeight);
