// From a matrix of 8-bit channels to one-channel planes and back.
#pragma once

#include <vector>

#include "tv/mat.h"

namespace tv {

// The first maxPlanes channels. A single channel is not copied: its plane shares the source's pixels.
void split(const Mat& src, std::vector<Mat>& planes, int maxPlanes);
// dst has the planes' size, and as many channels as there are planes.
void merge(const std::vector<Mat>& planes, Mat& dst);

}  // namespace tv
