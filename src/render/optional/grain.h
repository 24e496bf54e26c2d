// Blur takes the sensor's noise and the finest texture out of the background, which then looks too clean beside
// a sharp subject. This puts some of it back. No exported call turns it on (RenderSettings::grainMode).
#pragma once

#include <opencv2/core.hpp>

#include "still/refocus_engine.h"

// Changes dstY in place. Mode 1 takes the photograph's own fine detail, mode 2 draws grain; the grain depends on
// srcY, the settings and the cut into 8 bands alone. levelMap and edgeMap have half the photograph's sides: both
// modes leave pixels alone where the first is low and the second 0, unless grainEverywhere says otherwise.
void bokehGaussianStep(ParallelEngine* pool, const RenderSettings& settings, const cv::Mat& srcY, cv::Mat& dstY,
                       const cv::Mat& levelMap, const cv::Mat& edgeMap, int levelRef);

// Grain planes tile: rows and columns wrap around. 128 stands for no grain.
void bokehGrainResample(ParallelEngine* pool, const cv::Mat& in, cv::Mat& out);    // the same size, a little sharper
void bokehGrainUpsample2x(ParallelEngine* pool, const cv::Mat& in, cv::Mat& out);  // twice the sides
