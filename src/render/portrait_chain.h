// Effect mode 6 without a portrait mask: the subject, found by its depth, cut out on black.
#pragma once

#include "render/blur_map.h"
#include "render/renderer.h"

// diameter: of the largest disc that an ordinary render would have, in working pixels.
BlurMap bokehBlurMapPortrait(const BokehRenderer& r, int focus, int32_t diameter);

// Into r.dst. Returns the subject mask: 255 on the subject.
WorkImage bokehRenderPortrait(const BokehRenderer& r, BlurMap blurMap);
