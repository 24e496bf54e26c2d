// The domain transform in single precision, for images of any type.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

// Filters a one-channel image of any type in place, guided by another one of its size. Throws when memory runs out.
void dtfFilterMat(const cv::Mat& guide, cv::Mat* image, uint32_t iterations, float sigmaS, float sigmaR);
