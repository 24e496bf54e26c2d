// Sums of products over windows of feature maps: the core under convolution, deconvolution and matrix
// products.
#pragma once

#include <cstdint>
#include <vector>

#include "nn/tensor.h"

// How the products of one output value are added: channel by channel, and within a channel tap by tap.
// Float addition is not associative, so the order is part of a layer's result.
enum class SumOrder {
    BiasLast,    // rounded products from 0, then the bias
    Separate,    // rounded products onto the bias
    Fused,       // fused multiply-adds onto the bias
    Fused3x3,    // the same; an odd last output channel takes two chains a channel
    FusedPlane,  // the same over the whole plane as one row, for single taps
    Columns3x3,  // one fused chain a kernel column
    Lanes4x4,    // one chain a kernel column: first row rounded, the others fused
    Pairs2x2     // rounded products; an odd last input channel adds its left column first
};

struct ConvTap {
    int64_t y, x;  // from the window's first row and column
};

// out(m, y, x) = bias(m) + sum of weight(m, c, t) * in(c, y * strideY + t.y - top, x * strideX + t.x - left),
// for each group of channels by itself. Outside the input lies a border.
struct Convolution {
    McnnTensorSlot input;
    McnnTensorSlot output;
    int32_t groups = 1;
    int64_t top = 0, left = 0;
    int32_t strideY = 1, strideX = 1;
    bool repeatBorder = false;
    float borderValue = 0;
    std::vector<ConvTap> taps;
    const float* weights = nullptr;  // [output channel][input channel of the group][tap]
    const float* bias = nullptr;     // null: 0
    SumOrder order = SumOrder::Separate;
    // The last width % columnStep columns add up a channel's products before they add them to the sum.
    int32_t columnStep = 1;
};

// False when there is no memory for the work buffers.
bool convolve(const Convolution& conv, int threads);
