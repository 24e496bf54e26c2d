// Interest points of every size: the fast-Hessian detector over layers of growing filters, after Bay et al.
// Self-rectification makes do with the one size of surf.h.
#pragma once

#include <cstdint>
#include <vector>

#include "kestrix/epipolar_rectify/surf.h"
#include "platform/image_desc.h"

// The responses of one filter size at every step-th pixel. Where the filter leaves the image they are 0.
struct KxResponseLayer {
    int32_t width, height, step, filter;  // filter: pixels
    std::vector<int32_t> responses;
    std::vector<uint8_t> laplacian;
};

// An entry of layer at the grid position of a layer as coarse as `source` or coarser.
int32_t kxResponseAt(const KxResponseLayer& layer, int32_t row, int32_t col, const KxResponseLayer& source);
uint8_t kxResponseLaplacian(const KxResponseLayer& layer, int32_t row, int32_t col, const KxResponseLayer& source);

struct KxFastHessian {
    KxIntegralImage integral;
    int32_t octaves;  // 1 to 5: 3, 5, 7, 9 or 11 layers
    int32_t initialStep;
    int32_t threshold;
    std::vector<KxResponseLayer> layers;  // made by kxFastHessianGetIpoints
};

// At most maxPoints - 1 points without descriptors, found in the second of the three finest layers.
std::vector<KxInterestPoint> kxFastHessianGetIpoints(KxFastHessian* detector, int32_t maxPoints);
// The same with one filter size that suits the image's, each point moved to the best pixel around it.
std::vector<KxInterestPoint> kxFastHessianGetIpointsTh(const KxFastHessian* detector, int32_t maxPoints);

// QVX_BAD_ARGUMENT for a null argument or an image that isn't gray. out stands on sums.
int32_t kxIntegralImageGray(const ImageDesc* image, std::vector<uint32_t>* sums, KxIntegralImage* out);
int32_t kxIntegralImageFromBuffer(uint8_t* data, int32_t width, int32_t height, std::vector<uint32_t>* sums,
                                  KxIntegralImage* out);
