// Semi-global matching in four directions: along rows and columns, neighbours are drawn to the same disparity unless
// the picture has an edge between them.
#pragma once

#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/memory.h"
#include "stereo/selection.h"

struct ScanlinePrices {
    int smallStep, jump;  // for disparity steps of one, and for larger ones in even areas

    // The price of a jump between two cells whose gray values differ by step.
    int jumpAcross(int step) const {
        if (step < 3) return jump;
        if (step < 8) return smallStep + 3 * (jump - smallStep) / 4;
        return step < 20 ? smallStep + (jump - smallStep) / 2 : smallStep + (jump - smallStep) / 4;
    }
};

// The sum of the four directions' path costs, for a volume of any number of disparities.
Buffer<int16_t> stereoScanlineSums(ParallelEngine* pool, const Buffer<uint8_t>& costs, const cv::Mat_<uint8_t>& gray,
                                   int D, const ScanlinePrices& prices);

// Selects from summed costs: winners, confidences and the left-right check.
// worst: the type's largest value that the sums are thought to be kept in, 255 or 32767.
void stereoSelectAggregated(ParallelEngine* pool, const Buffer<int16_t>& sums, const StereoGrid& grid,
                            const DisparityRange& range, int worst, DisparityPlanes* out);

// Moves the winners (raw) to where they lie between whole disparities. costs: those that were summed. The sums would
// tell less, since the scan lines draw neighbours to the same whole disparity.
void stereoRefineWinners(ParallelEngine* pool, const Buffer<uint8_t>& costs, const DisparityRange& range,
                         DisparityPlanes* out);
