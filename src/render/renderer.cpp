// Sets a renderer up: photographs, working images, depth.
#include "render/renderer.h"

#include "platform/area_mean.h"
#include "platform/box_mean.h"
#include "platform/color_bands.h"
#include "platform/rotate.h"
#include "platform/scale.h"
#include "render/depth_edges.h"
#include "render/map_kernels.h"
#include "render/optional/smooth.h"

namespace {

constexpr size_t kScratch = size_t(4) << 20;  // for the disc blur's sums

// Half the photograph's sides; all of it when that would be coarser than the disparity map, or nothing.
cv::Size workingSize(const BokehRenderer* r, cv::Size disparity) {
    const cv::Size full(r->src.width, r->src.height);
    // Compares the photograph's own sides, not the reduced ones. A 4001 by 3000 photograph with a
    // 640 by 480 map works at 2000 by 1500, or at 1000 by 750 with quarterSize.
    if (r->settings.fullSizeWork || full.width < disparity.width || full.height < disparity.height) return full;
    const int factor = r->settings.quarterSize ? 4 : 2;
    if (full.width < 2 * factor || full.height < 2 * factor) return full;
    return {full.width / factor, full.height / factor};
}

// An exact test: 4001 columns aren't twice 2000, so such a photograph goes through areaMean.
bool isHalf(const cv::Mat& full, const cv::Mat& half) {
    return full.cols == 2 * half.cols && full.rows == 2 * half.rows;
}

// Puts a smoothed luma plane in the place of the photograph's own, which stays as the caller gave it.
void smoothGuide(BokehRenderer* r) {
    static constexpr void (*filters[])(ParallelEngine*, const cv::Mat&, cv::Mat&) = {nullptr, bokehSmooth3x3,
                                                                                     bokehSmooth5x5, bokehSmooth7Tap};
    const int32_t kind = r->settings.guideSmoothing;
    // Keeps the index off the null entry and inside the table; for other kinds the luma stays as
    // it is.
    if (kind < 1 || kind > 3) return;
    // r->src points into this image from here on, so the renderer has to keep it for as long as
    // r->src is read.
    r->smoothedLuma = WorkImage(nullptr, r->src.height, r->src.width, CV_8U);
    filters[kind](r->pool, lumaOf(r->src), r->smoothedLuma);
    r->src.plane[0] = r->smoothedLuma.data;
    r->src.pitch[0] = int32_t(r->smoothedLuma.step);
}

void reduceSource(BokehRenderer* r) {
    const cv::Mat luma = lumaOf(r->src), chroma = chromaOf(r->src);
    if (isHalf(luma, r->workY)) {
        imgHalve(r->pool, luma, r->workY);
        imgHalve(r->pool, chroma, r->workVU);
    } else if (luma.size() == r->workY.size()) {
        copyImage(r->pool, luma, r->workY);
        copyImage(r->pool, chroma, r->workVU);
    } else {
        areaMean(r->pool, luma, r->workY);
        areaMean(r->pool, chroma, r->workVU);
    }
}

// Lines along the depth edges, about 8 working pixels wide, with soft borders.
void makeEdgeMap(BokehRenderer* r, const cv::Mat& disparity) {
    // Edges are found at the disparity map's size and only then scaled, so the step limits apply
    // to the map's own neighbouring values, whatever the working size.
    WorkImage edges(*r->memory, disparity.rows, disparity.cols, CV_8U);
    constexpr int kFaintStep = 10, kClearStep = 30;  // as Sobel's window sums them up
    bokehEdgeDetectBands(r->pool, disparity, edges, kFaintStep, kClearStep);
    WorkImage lines(*r->memory, r->edgeMap.rows, r->edgeMap.cols, CV_8U);
    fitMap(r->pool, edges, lines);
    constexpr int kGrowth = 1, kSoftness = 1;  // radii
    // The two means of radius 1 each reach one row further, so a band is worked on with 2 extra
    // rows on either side, which keepOwnRows drops. Without them, band borders would show in the
    // map.
    forOverlappingBands(r->pool, lines.rows, kGrowth + kSoftness, [&](const cv::Range& wide, const cv::Range& own) {
        WorkImage grown(*r->memory, wide.size(), lines.cols, CV_8U), soft(*r->memory, wide.size(), lines.cols, CV_8U);
        boxMean(nullptr, lines.rowRange(wide), grown, kGrowth);
        bokehBinarize(nullptr, grown);
        boxMean(nullptr, grown, soft, kSoftness);
        keepOwnRows(soft, wide, own, r->edgeMap);
    });
}

}  // namespace

OwnedImage::OwnedImage(int32_t width, int32_t height) {
    if (imgDescAlloc(nullptr, width, height, PIXFMT_NV21, &desc) != QVX_OK) throw std::bad_alloc();
}

uint32_t bokehSetIO(BokehRenderer* r, const ImageDesc* src, ImageDesc* dst) {
    // Both formats are checked before r is touched, so a refusal leaves it as it was.
    for (const ImageDesc* image : {src, static_cast<const ImageDesc*>(dst)})
        if (!isSemiPlanar420(image->format) && !isRgb24(image->format)) return QVX_UNSUPPORTED;

    r->src = *src;
    if (isRgb24(src->format)) {
        r->ownSrc = std::make_unique<OwnedImage>(src->width, src->height);
        r->src = r->ownSrc->desc;
        (src->format == PIXFMT_BGR24 ? imgCvtBGR24ToNV21Bands : imgCvtRGB24ToNV21Bands)(r->pool, 8, src, &r->src);
    }
    r->dst = *dst;
    if (isRgb24(dst->format)) {
        r->ownDst = std::make_unique<OwnedImage>(dst->width, dst->height);
        // The render goes into this NV21 image; the caller's RGB planes are filled only by
        // bokehWriteOutput.
        r->dst = r->ownDst->desc;
    }
    return QVX_OK;
}

void bokehWriteOutput(BokehRenderer* r, ImageDesc* dst) {
    // Has to come before the conversions, which read NV21: with an NV12 source and an RGB result,
    // r->dst is labelled NV21 but its chroma is still in NV12 order.
    if (r->src.format != r->dst.format) {
        cv::Mat chroma = chromaOf(r->dst);  // still in the source's order
        imgSwapChromaBands(r->pool, 8, &chroma);
    }
    imgCompleteChromaRows(*dst);
    if (dst->format == PIXFMT_BGR24) imgCvtNV21ToBGR24Bands(r->pool, 8, &r->dst, dst);
    if (dst->format == PIXFMT_RGB24) imgCvtNV21ToRGB24Bands(r->pool, 8, &r->dst, dst);
}

void bokehInit(BokehRenderer* r, const cv::Mat& disparity, uint32_t lo, uint32_t hi) {
    r->depthLow = uint8_t(lo);
    r->depthHigh = uint8_t(hi);
    const cv::Size size = workingSize(r, disparity.size());
    const size_t pixels = size_t(size.width) * size_t(size.height);
    // The block must exist before the images that are cut from it. workY, workVU and edgeMap take
    // about 2.5 of the 10 bytes per working pixel; the rest is left for later steps.
    r->memory = std::make_unique<WorkMemory>(10 * pixels + 8 * disparity.total() + kScratch);
    r->workY = WorkImage(*r->memory, size.height, size.width, CV_8U);
    r->workVU = WorkImage(*r->memory, size.height / 2, size.width / 2, CV_8UC2);
    r->edgeMap = WorkImage(*r->memory, size.height, size.width, CV_8U);
    // The order counts: smoothGuide redirects the luma plane of r->src, and reduceSource makes
    // workY from that plane.
    smoothGuide(r);
    reduceSource(r);
    makeEdgeMap(r, disparity);
}

// Needs bokehInit first, for the memory and the two limits, which must differ because their
// distance is a divisor.
void bokehDepthStretch(BokehRenderer* r, const cv::Mat& disparity) {
    const int lo = r->depthLow, hi = r->depthHigh;
    r->depthMap = WorkImage(*r->memory, disparity.rows, disparity.cols, CV_8U);
    const float scale = 128.0f / float(hi - lo);
    uint8_t table[256];
    // With lo 40 and hi 104 the scale is 2, so 50 becomes 132; whatever lies outside the limits is
    // clipped to 112 or 240.
    for (int i = 0; i < 256; ++i) table[i] = i <= lo ? 112 : i >= hi ? 240 : uint8_t(scale * float(i - lo) + 112.0f);
    forRows(r->pool, disparity.rows, [&](int y) {
        const uint8_t* d = disparity.ptr(y);
        uint8_t* o = r->depthMap.ptr(y);
        for (int x = 0; x < disparity.cols; ++x) o[x] = table[d[x]];
    });
}
