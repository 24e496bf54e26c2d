// A run of two networks, which no carried one takes.
#pragma once

#include "nets/net_runner.h"

// The first of two networks says on a small picture what is surely background or subject; the second one settles
// what lies between.
uint32_t runTwoNets(NetRunner& runner, const uint8_t* picture, float* out);
