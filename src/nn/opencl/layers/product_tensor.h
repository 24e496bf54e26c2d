// Tensors of stack and transpose, whose number of channels is written as a product.
#pragma once

#include "nn/layer.h"

// Six words: id, dimensions, outer count, height, width, inner count.
inline McnnTensorSlot readProductTensor(DescriptionReader& words, int32_t* outer = nullptr) {
    McnnTensorSlot slot = words.tensor();
    if (outer) *outer = slot.iImgChnl;
    const int64_t channels = int64_t(slot.iImgChnl) * words.integer();
    if (channels < 1 || channels * slot.iImgPitch > INT32_MAX / int64_t(sizeof(float)))
        throw BadBlob{MCNN_BAD_DESCRIPTION};
    slot.iImgChnl = int32_t(channels);
    return slot;
}
