// Further names for steps of a render.
#pragma once

#include "render/default_chain.h"

// These are function pointers, not wrappers, so a call through either name runs the same code.
inline constexpr auto bokehOnSettingsChange = findHighlights;
inline constexpr auto bokehBlurMapDefault = planBlur;
inline constexpr auto bokehReduceFlat = nearlyEqualBlocks;
inline constexpr auto bokehReduceEdge = equalBlocks;
inline void bokehSetTuning(BokehRenderer* r, int32_t base, int32_t scale, int32_t count, float a, float b, float c) {
    // scale counts hundred-thousandths, so 250 becomes 0.0025; count is stored last.
    r->settings.morphTuning = {base + 195, float(scale / 100000.0), a, b, c, count};
}
