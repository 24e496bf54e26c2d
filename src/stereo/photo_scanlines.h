// Scan lines and selection for the costs of a photograph. The sums of the four directions are never stored: a band
// of rows gets both vertical directions from path costs kept at its edges, and its disparities right away.
#pragma once

#include "stereo/scanlines.h"
#include "stereo/stripes.h"

// The same planes as stereoScanlineSums, stereoSelectAggregated and stereoRefineWinners in turn, for costs up to 24 and
// prices up to 12 on a grid that holds every column.
void stereoScanline4(ParallelEngine* pool, const stripes::Volume& costs, const cv::Mat_<uint8_t>& gray,
                     const StereoGrid& grid, const DisparityRange& range, const ScanlinePrices& prices,
                     DisparityPlanes* out);
