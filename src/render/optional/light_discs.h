// Draws lights back into the blurred picture as discs, for render types 1 and 2, which keep them out of the ordinary
// blur.
#pragma once

#include "render/default_chain.h"

// Stamps every pixel with a strength of 2 or more into the blurred luma and chroma, as a disc that grows with its blur
// value, up to a radius of radius / 2 working pixels.
void bokehTwoLevelBlend(const BokehRenderer& r, const BlurPlan& plan, const cv::Mat& strengths, int radius,
                        cv::Mat* luma, cv::Mat* chroma);
