// Further names for steps of a render.
#pragma once

#include "render/default_chain.h"

inline WorkImage bokehOnSettingsChange(const BokehRenderer& r) { return findHighlights(r); }
inline void bokehSetTuning(BokehRenderer* r, int32_t base, int32_t scale, int32_t count, float a, float b, float c) {
    r->settings.spots = {base + 195, float(scale / 100000.0), a, b, c, count};
}
