// Effect mode 6 without a portrait mask: the subject, found by its depth, cut out on black.
#pragma once

#include "render/renderer.h"

// Into r.dst. focus: a value of depthMap. Returns the subject mask: 255 on the subject.
WorkImage bokehRenderPortrait(const BokehRenderer& r, int focus);
