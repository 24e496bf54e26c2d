// What convolution and deconvolution share: the first words of their records, and a kernel's reach.
#pragma once

#include <algorithm>
#include <cstdint>

#include "nn/layer.h"
#include "nn/padding.h"

struct KernelRecord : McnnLayerUnit {
    int32_t iKnlSize_h, iKnlSize_w, stride_h, stride_w, iDilation_h, iDilation_w;
    int32_t iBiasTerm, iGroupNum;
    McnnPadParam stPad;
    McnnMatrix kernel;
    McnnVector bias;

    void readKernelWords(DescriptionReader& words) {
        for (int32_t* field : {&iKnlSize_h, &iKnlSize_w, &stride_h, &stride_w, &iDilation_h, &iDilation_w, &iBiasTerm,
                               &iGroupNum, &stPad.iPadTop, &stPad.iPadBottom, &stPad.iPadLeft, &stPad.iPadRight})
            *field = words.integer();
    }

    // What a kernel covers, from its first to its last tap.
    int64_t spanHgt() const { return (int64_t(iKnlSize_h) - 1) * iDilation_h + 1; }
    int64_t spanWth() const { return (int64_t(iKnlSize_w) - 1) * iDilation_w + 1; }

    // Weights of one output channel, were each group's kernels as deep as the whole input.
    int64_t weightsOfAllInputs() const {
        return std::clamp<int64_t>(int64_t(iKnlSize_h) * iKnlSize_w, 0, INT32_MAX) * input().iImgChnl;
    }
    bool hasNegativePad() const {
        return stPad.iPadTop < 0 || stPad.iPadBottom < 0 || stPad.iPadLeft < 0 || stPad.iPadRight < 0;
    }
};
