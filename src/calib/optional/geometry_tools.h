// A gray image back through maps, corner strengths as an image, plain singular values, and further names.
#pragma once

#include "calib/align_views.h"
#include "calib/gamma_match.h"
#include "calib/perspective_warp.h"
#include "calib/rectification.h"
#include "calib/rectify_maps.h"

// Writes each pixel of src where the maps point, as a 2 x 2 block; pixels hit more than once get the mean, others 0.
// Gray images; the maps have src's size and no row padding.
void caliSplatInverse(const ImageDesc* src, ImageDesc* dst, const float* mapX, const float* mapY);

// The strength of every pixel as a corner. kind: a CornerMeasure. k: the Harris constant. responseStride in elements.
uint32_t caliCornerResponse(const uint8_t* image, int32_t stride, int32_t* response, int32_t responseStride,
                            int32_t height, int32_t width, int32_t blockSize, int32_t kind, double k);

// a (m x n, row by row) = U * diag(w) * transposed v, U replacing a, w descending. 0 when m < n, else 1; the F form
// then leaves a line on standard error.
int32_t caliSvdD(double* a, int32_t m, int32_t n, double* w, double* v, double* work);
int32_t caliSvdF(float* a, int32_t m, int32_t n, float* w, float* v);

// caliWarpByInverse with the size of the elements in its name: A 8 bits, B 32.
inline uint32_t caliWarpByInverseA(ParallelEngine* pool, const uint8_t* src, int32_t srcPitch, uint8_t* dst,
                                   int32_t dstPitch, int32_t height, int32_t width, const double M[9],
                                   uint32_t interpolation) {
    return caliWarpByInverse(pool, src, srcPitch, dst, dstPitch, height, width, M, interpolation);
}
inline uint32_t caliWarpByInverseB(ParallelEngine* pool, const uint32_t* src, int32_t srcPitch, uint32_t* dst,
                                   int32_t dstPitch, int32_t height, int32_t width, const double M[9],
                                   uint32_t interpolation) {
    return caliWarpByInverse(pool, src, srcPitch, dst, dstPitch, height, width, M, interpolation);
}

inline void stereoGammaMatchA(const cv::Mat* mainLuma, cv::Mat* auxLuma) {
    const cv::Rect all({}, auxLuma->size());
    stereoGammaMatchRoiA(mainLuma, auxLuma, &all);
}

inline constexpr auto caliStereoRectify = caliRectifiedSize;
inline constexpr auto caliMapPointRect = caliSizeForTilt;

// Maps of the second view with a size of their own; but caliSetupRectifyA2 gives them the working size.
inline constexpr auto caliRectifyMapsPlain2 = caliRectifyMapsPlain;
inline constexpr auto caliRectifyMapsDist2 = caliRectifyMapsDist;
inline constexpr auto caliSetupRectifyA1 = caliSetupRectifyA;
inline uint32_t caliSetupRectifyA2(RectificationMaps* maps, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                                   int32_t auxHeight, int32_t workWidth, int32_t workHeight, const RectifyCalib* calib,
                                   const LensDistortion* distortion = nullptr) {
    const uint32_t size[2] = {uint32_t(workWidth), uint32_t(workHeight)};
    return caliSetupRectifyA(maps, mainWidth, mainHeight, auxWidth, auxHeight, workWidth, workHeight, size, calib,
                             distortion);
}

// Back maps, by the lens model and by a table.
inline void caliWarpByMatrix(uint32_t width, uint32_t height, float* mapX, float* mapY, const RectifyResult* result) {
    caliBackMapsPlain(nullptr, cv::Size(int(width), int(height)), mapX, mapY, *result);
}
inline void caliDistortionScale(int32_t width, uint32_t height, float* mapX, float* mapY, const RectifyResult* result,
                                const float given[11], uint32_t useGivenTable) {
    caliBackMapsDist(nullptr, cv::Size(width, int(height)), mapX, mapY, *result, given, useGivenTable & 1);
}

// Both views of a pair: M1 belongs to the first, M2 to the second. B also aligns a mask of the first view.
inline uint32_t caliAlignSecondViewA(ParallelEngine* pool, const double M1[9], const double M2[9], const cv::Mat& luma,
                                     const cv::Mat& chroma, const cv::Mat& second, cv::Mat lumaOut, cv::Mat chromaOut,
                                     cv::Mat secondOut) {
    const uint32_t status = caliAlignView(pool, M2, second, {}, secondOut);
    return status ? status : caliAlignView(pool, M1, luma, chroma, lumaOut, chromaOut);
}
inline uint32_t caliAlignSecondViewB(ParallelEngine* pool, const double M1[9], const double M2[9], const cv::Mat& luma,
                                     const cv::Mat& chroma, const cv::Mat& second, const cv::Mat& mask, cv::Mat lumaOut,
                                     cv::Mat chromaOut, cv::Mat secondOut, cv::Mat maskOut) {
    const uint32_t status = caliAlignSecondViewA(pool, M1, M2, luma, chroma, second, lumaOut, chromaOut, secondOut);
    return status ? status : caliAlignView(pool, M1, mask, {}, maskOut);
}
