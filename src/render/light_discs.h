// Draws lights back into the blurred picture as discs, for render types 1 and 2, which keep them out of the
// ordinary blur.
#pragma once

#include "render/renderer.h"

// Into outY and outVU, from splatMap: every pixel with a strength of 2 or more is stamped as a disc that grows
// with its blur value, up to a radius of radius / 2 working pixels.
void bokehTwoLevelBlend(BokehRenderer* r, int radius);
