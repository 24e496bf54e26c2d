// The ways to render: each chain turns the renderer's working images into the rendered photograph. The steps of
// the default chain are functions that the others call in their own order.
#pragma once

#include <cstdint>

#include "render/disc_blur.h"
#include "render/renderer.h"

// Render types 1 and 2, which draw lights as discs of their own.
inline bool drawsLights(const RenderSettings& settings) {
    return settings.renderType == 1 || settings.renderType == 2;
}

// Finds the lights: what follows from workY, the blur level and the highlight intensity. Fills highlightMap, and
// spotMap for chains that draw lights.
void bokehOnSettingsChange(BokehRenderer* r);

// ---- The default chain -------------------------------------------------------------------------------------

// Makes the discs for an aperture of this radius, in photograph pixels.
void bokehPrepareApertures(BokehRenderer* r, int32_t radius);
void bokehPrepareApertures(BokehRenderer* r, int32_t lumaDiameter, int32_t chromaDiameter);  // working pixels, odd
// Blur map, blend mask and pixel weights for a focus on depthMap's scale.
void bokehBlurMapDefault(BokehRenderer* r, int focus);
void bokehRenderDefault(BokehRenderer* r);

// Its steps, in order.
// workY to outY.
void blurLuma(BokehRenderer* r, FlatBlocks flatBlocks = bokehReduceFlat);
// Smooths outY where sharp and blurred regions meet.
void repairSeams(BokehRenderer* r);
// workVU to outVU.
void blurChroma(BokehRenderer* r, FlatBlocks flatBlocks = bokehReduceFlat);
// outY and outVU to the photograph, with its own detail where it is in focus.
void enlargeResult(BokehRenderer* r, bool keepsFocus = true);
// Takes the jags that the working size leaves out of the photograph's depth edges.
void smoothDepthEdges(BokehRenderer* r);
void addGrain(BokehRenderer* r);

// ---- Render types 1 and 2 ----------------------------------------------------------------------------------

// The whole chain, from the apertures on. radius as for bokehPrepareApertures.
void bokehRenderType1(BokehRenderer* r, int focus, int32_t radius);
void bokehRenderType2(BokehRenderer* r, int focus, int32_t radius);

// The odd disc diameters of type 2's two passes, in working pixels.
struct TwoPassSizes {
    int32_t luma[2], chroma[2];
};
TwoPassSizes bokehTwoPassSizes(int32_t radius);

// ---- The subject alone (effect mode 6) ---------------------------------------------------------------------

void bokehBlurMapPortrait(BokehRenderer* r, int focus, int32_t diameter);
// The subject on black. levelMap becomes the subject mask.
void bokehRenderPortrait(BokehRenderer* r);
