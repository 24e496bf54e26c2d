// A run of two networks, which no carried one takes.
#pragma once

#include "nets/net_runner.h"

// The first of two networks says on a small picture what is surely background or subject; the second one settles
// what lies between.
uint32_t runTwoNets(NetRunner& runner, const uint8_t* picture, float* out);

// Bring a BGR24 image, or a part of it, to another size.
int32_t netRunnerPrepareBgrInput(MHandle memory, const uint8_t* src, int32_t srcWidth, int32_t srcHeight, uint8_t* dst,
                                 int32_t dstWidth, int32_t dstHeight);
uint32_t netRunnerCopyBgrImage(MHandle memory, const ImageDesc* src, ImageDesc* dst, const FaceRect* crop);
