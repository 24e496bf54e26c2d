// Scaling by whichever way fits the sizes, and quarter turns.
#include "depth/views.h"

#include "platform/color_bands.h"
#include "platform/large_memory.h"
#include "platform/resize.h"
#include "platform/rotate.h"
#include "platform/scale.h"

namespace {

constexpr int32_t kBands = 8;

// For interleaved bytes too: channels are those of `in`.
uint32_t resizeBilinear(ParallelEngine* pool, const cv::Mat& in, cv::Mat* out) {
    ResizeTables tables;
    const uint32_t status = imgBuildResizeTables(in.cols, in.rows, in.channels(), out->cols, out->rows, &tables);
    return status == QVX_OK ? imgResizeBilinearBands(pool, kBands, &in, out, &tables) : status;
}

uint32_t resizeLuma(ParallelEngine* pool, const cv::Mat& in, cv::Mat* out) {
    if (in.size() == out->size()) {
        in.copyTo(*out);
        return QVX_OK;
    }
    if (in.cols == 4 * out->cols && in.rows == 4 * out->rows) {
        imgQuarter(pool, in, *out);
        return QVX_OK;
    }
    return resizeBilinear(pool, in, out);
}

uint32_t resizeChroma(ParallelEngine* pool, const cv::Mat& in, cv::Mat* out) {
    if (in.rows == 4 * out->rows && in.cols == 4 * out->cols) {
        imgQuarter(pool, in, *out);
        return QVX_OK;
    }
    if (in.rows == 2 * out->rows && in.cols == 2 * out->cols) {
        imgHalve(pool, in, *out);
        return QVX_OK;
    }
    return resizeBilinear(pool, in, out);
}

}  // namespace

uint32_t dispPrepareGuide(ParallelEngine* pool, const ImageDesc& main, cv::Mat* colour, cv::Mat* luma, cv::Mat* chroma,
                          int32_t W, int32_t H) {
    if (!isSemiPlanar420(main.format)) return QVX_UNSUPPORTED;
    *luma = newImage({W, H}, CV_8UC1);
    uint32_t status = resizeLuma(pool, lumaOf(main), luma);
    if (status != QVX_OK) return status;
    *chroma = newImage({W / 2, H / 2}, CV_8UC2);
    status = resizeChroma(pool, chromaOf(main), chroma);
    if (status != QVX_OK) return status;
    if (main.format == PIXFMT_NV12) imgSwapChromaBands(pool, kBands, chroma);
    if (!colour) return QVX_OK;

    *colour = newImage({W, H}, CV_8UC3);
    ImageDesc from = {}, to = {};
    imgDescNV21FromPlanes(&from, luma->data, static_cast<int32_t>(luma->step[0]), chroma->data,
                          static_cast<int32_t>(chroma->step[0]), H, W);
    imgDescBGR24FromMat(&to, colour);
    return imgCvtNV21ToBGR24Bands(pool, kBands, &from, &to);
}

cv::Mat dispRotateView(ParallelEngine* pool, const cv::Mat& in, int32_t angle) {
    if (angle == 0) return in;
    CV_Assert(angle == 90 || angle == 180 || angle == 270);
    const bool quarter = angle != 180;
    cv::Mat out(quarter ? in.cols : in.rows, quarter ? in.rows : in.cols, in.type());
    const auto rotate = in.elemSize() == 1   ? imgRotatePlaneBands
                        : in.elemSize() == 2 ? imgRotatePairsBands
                                             : imgRotateBands;
    rotate(pool, kBands, angle, in.data, static_cast<int32_t>(in.step[0]), in.cols, in.rows, out.data,
           static_cast<int32_t>(out.step[0]), out.cols, out.rows);
    return out;
}

void dispRotateResultBack(ParallelEngine* pool, cv::Mat* disparity, int32_t angle) {
    *disparity = dispRotateView(pool, *disparity, (360 - angle) % 360);
}
