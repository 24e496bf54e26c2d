// Rendering once more with a renderer that is set up already.
#pragma once

#include "render/renderer.h"

// Puts other images in the places of the attached ones: the same photograph, and a result of its size. Only NV12 and
// NV21 images are taken; for others the ones before stay. QVX_BAD_ARGUMENT for another size, with nothing changed.
uint32_t bokehUpdateIO(BokehRenderer* r, const ImageDesc* src, ImageDesc* dst);
