// Render types 1 and 2: alternatives to the default chain that draw lights as discs of their own. The second blurs
// twice, with smaller discs. No exported call selects them (RenderSettings::renderType).
#pragma once

#include <cstdint>

#include "render/renderer.h"

inline bool drawsLights(const RenderSettings& settings) { return settings.renderType == 1 || settings.renderType == 2; }

// Into r.dst. focus: a value of depthMap; radius of the aperture, in photograph pixels. Return the blur map.
WorkImage bokehRenderType1(const BokehRenderer& r, int focus, int32_t radius);
WorkImage bokehRenderType2(const BokehRenderer& r, int focus, int32_t radius);

// The odd disc diameters of type 2's two passes, in working pixels.
struct TwoPassSizes {
    int32_t luma[2], chroma[2];
};
TwoPassSizes bokehTwoPassSizes(int32_t radius);
