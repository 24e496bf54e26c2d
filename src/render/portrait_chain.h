// Effect mode 6 without a portrait mask: the subject, found by its depth, cut out on black.
#pragma once

#include <vector>

#include "render/blur_map.h"
#include "render/renderer.h"

// diameter: of the largest disc that an ordinary render would have, in working pixels.
BlurMap bokehBlurMapPortrait(const BokehRenderer& r, int focus, int32_t diameter);

// Into r.dst. subjects: values of r.depthMap, at least one. Returns the mask of what lies there: 255 on the subjects.
WorkImage bokehRenderPortrait(const BokehRenderer& r, const std::vector<int>& subjects);
