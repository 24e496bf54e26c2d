// Input image: turns an image that the caller hands to a run into the network's first feature map. The
// one layer that is bound to something outside the network.
#pragma once

#include <algorithm>

#include "nn/model.h"

struct InputImageRecord : McnnLayerUnit {
    // Takes over what the network's descriptor says about this input.
    void describe(const SuperNetInpImgInf& input) {
        enPixelFormat = input.enPixelFormat;
        enMeanNormShape = input.enMeanNormShape;
        iIsSubMean = input.iIsSubMean;
        iIsNorm = input.iIsNorm;
        keepMeanAndNorm(input.pfMean, input.pfNorm);
    }

    // The image of the next run. It stays the caller's.
    void bind(const McnnNetImage& image) { image_ = image; }

    void read(DescriptionReader& words) override { pstOutTens = {words.tensor()}; }

    // Writes the bound image, less the mean and scaled, as the planes of a tensor in main memory that has the
    // output's size.
    uint32_t fill(const McnnTensorSlot& out, int threads) const;

    uint32_t enPixelFormat = 0;
    uint32_t enMeanNormShape = 0;
    uint32_t iIsSubMean = 0;
    uint32_t iIsNorm = 0;
    std::vector<float> pfMean, pfNorm;
    bool takesPackedFloats = false;  // RGB and gray images may hold floats; the CPU reads bytes whatever they say

private:
    uint32_t convert(const McnnTensorSlot& out) const;
    void keepMeanAndNorm(const float* mean, const float* norm);

    McnnNetImage image_ = {};
};

// The entry, of those that the caller names, that belongs to an input layer. Null when there is none.
template <class Named>
const Named* findInput(const McnnLayerUnit& layer, int32_t count, const Named* entries, const McnnModel& model) {
    const uint32_t number = tensorNumber(layer.output().iImgId);
    const Named* end = entries + std::max(count, 0);
    const Named* found = std::find_if(entries, end, [&](const Named& entry) {
        return mcFindNetImgIdByName(entry.szImgName, model.pstNetInputImgIDMapTable) == number;
    });
    return found == end ? nullptr : found;
}

// Tells the input layers what the network's descriptor says about them. Throws BadBlob.
inline void describeInputs(int32_t count, const SuperNetInpImgInf* inputs, const McnnModel& model) {
    const int32_t named = static_cast<int32_t>(model.pstNetInputImgIDMapTable.size());
    if (count != named) refuse(MCNN_BAD_DESCRIPTION, "Input Image Num Err: %d %d \n", count, named);
    for (const auto& layer : model.pstLayerUnitHead) {
        if (layer->enLayerCode != LAYER_INPUT_IMAGE) continue;
        const SuperNetInpImgInf* entry = findInput(*layer, count, inputs, model);
        if (!entry) refuse(MCNN_BAD_DESCRIPTION, "No Matched Input Image ID \n");
        static_cast<InputImageRecord&>(*layer).describe(*entry);
    }
}

// Hands the input layers the images of a run.
inline uint32_t bindInputs(int32_t count, const McnnNetImage* images, const McnnModel& model) {
    for (const auto& layer : model.pstLayerUnitHead) {
        if (layer->enLayerCode != LAYER_INPUT_IMAGE) continue;
        const McnnNetImage* image = findInput(*layer, count, images, model);
        if (!image) {
            mcnnLog("No Matching Input Image\n");
            return MCNN_NO_INPUT_IMAGE;
        }
        static_cast<InputImageRecord&>(*layer).bind(*image);
    }
    return MCNN_OK;
}

// Writes packed pixels as float planes. 0; 0x242 for a null pointer, 0x244 when the format is unknown or
// does not give the planes that the slot has.
uint32_t mcCvtPixelToPlanes(const uint8_t* source, int32_t width, int32_t height, uint32_t format,
                            const McnnTensorSlot& planes);

// Bilinear resize of packed pixels with 1, 3 or 4 channels, at least 2 x 2 of them. At the top and left
// edge an enlargement continues the slope outwards. 0; 0x262 for a null pointer, 0x264 for other images.
// Throws std::bad_alloc.
uint32_t mcResizeBilinearU8(const uint8_t* source, int32_t channels, int32_t width, int32_t height, uint8_t* to,
                            int32_t toWidth, int32_t toHeight);
