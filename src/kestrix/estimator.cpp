// The estimator's handle: creation, calibration, settings and what can be read back.
#include "kestrix/estimator.h"

#include <algorithm>
#include <cmath>

#include "calib/rectify_maps.h"
#include "core/boxes.h"
#include "kestrix/depth_context.h"
#include "kestrix/frame_process.h"
#include "kestrix/remap_tables.h"
#include "nets/net_runner.h"
#include "platform/status.h"

namespace {

constexpr int kSmallestSide = 9, kLargestSide = 16000;
constexpr int kSmallestWorkSide = 4;
constexpr int kFewestRows = 165;  // of frames that are made smaller: features lie 60 pixels and more from every edge

bool isFrameSize(int32_t width, int32_t height) {
    return width >= kSmallestSide && width <= kLargestSide && height >= kSmallestSide && height <= kLargestSide;
}

cv::Size workSize(uint32_t mode, int width, int height) {
    const int most = mode == 0 ? 500 : 1100;
    int factor = (std::max(width, height) + most - 1) / most;
    const int rows = std::min(width, height);
    if (rows >= kFewestRows) factor = std::min(factor, rows / kFewestRows);
    return factor == 1 ? cv::Size(width, height) : cv::Size(width / factor / 2 * 2, height / factor / 2 * 2);
}

// Cameras side by side that look straight ahead, centres in the middle.
RectifyCalib plainCalibration(int32_t mainWidth, int32_t mainHeight, int32_t auxWidth, int32_t auxHeight) {
    RectifyCalib c = {};
    auto camera = [](int width, int height) {
        const float x = static_cast<float>(width / 2), y = static_cast<float>(height / 2);
        return RectifyCamera{x, y, x, y, 0, 0, 0, 0, 100.0f * width, 100.0f * height};
    };
    c.mainCamera = camera(mainWidth, mainHeight);
    c.auxCamera = camera(auxWidth, auxHeight);
    c.translation[0] = 10;
    return c;
}

// Planes of the rectified and the work size. Throws std::bad_alloc.
void allocatePlanes(KxDepthContext* ctx) {
    const size_t rectified = size_t(ctx->rectifiedWidth) * ctx->rectifiedHeight;
    const size_t work = size_t(ctx->workWidth) * ctx->workHeight;
    for (auto* map : {&ctx->mainBaseX, &ctx->mainBaseY, &ctx->auxBaseX, &ctx->auxBaseY, &ctx->mainJobX, &ctx->mainJobY,
                      &ctx->auxJobX, &ctx->auxJobY})
        map->assign(rectified, 0.0f);
    for (auto* map : {&ctx->warpX, &ctx->warpY}) map->assign(ctx->hasOwnShape ? work : 0, 0.0f);
    for (auto* plane : {&ctx->mainJobPlane, &ctx->auxJobPlane, &ctx->jobMap, &ctx->mapFrameMap, &ctx->carriedMap,
                        &ctx->mapFrameLuma, &ctx->launchLuma, &ctx->luma, &ctx->previousBlockMap})
        plane->assign(rectified, kKxNoDepth);
    ctx->validMask.assign(rectified, 255);
    ctx->previousBlockColour.assign(3 * rectified, 0);
    ctx->previousBlocksSeeded = false;
    ctx->mainWorkColourPixels.assign(3 * rectified, 0);
    ctx->disparityPixels.assign(work, 0);

    ctx->mainWorkColour.plane[0] = ctx->mainWorkColourPixels.data();
    imgDescGrayFromPlane(&ctx->disparityImage, ctx->disparityPixels.data(), ctx->workWidth, ctx->workHeight,
                         ctx->workWidth);
}

// Straight lines stay straight in the main camera's frames.
bool isStraight(const RectifyCalib& calib) {
    const RectifyCamera& lens = calib.mainCamera;
    const float* more = calib.extraRadialMain;
    const float terms[] = {lens.k1, lens.k2, lens.k3, more[0], more[1], more[2]};
    return std::all_of(std::begin(terms), std::end(terms), [](float k) { return k == 0; });
}

void buildBaseMaps(KxDepthContext* ctx, const RectifyCalib& calib) {
    RectifyMapsArgs args;
    args.mainW = ctx->mainWidth, args.mainH = ctx->mainHeight;
    args.auxW = ctx->auxWidth, args.auxH = ctx->auxHeight;
    args.workW = ctx->workWidth, args.workH = ctx->workHeight;
    args.rectW = ctx->rectifiedWidth, args.rectH = ctx->rectifiedHeight;
    args.mainMapX = ctx->mainBaseX.data(), args.mainMapY = ctx->mainBaseY.data();
    args.auxMapX = ctx->auxBaseX.data(), args.auxMapY = ctx->auxBaseY.data();
    args.calib = &calib;
    args.givenMain = ctx->mainDistortion, args.givenAux = ctx->auxDistortion;

    const bool tables = ctx->distortionFlag == 1;
    RectifyResult result = {};
    ctx->rectifiedDegrees = 0;
    if (!ctx->hasOwnShape) {  // all valid
        tables ? caliRectifyMapsDist(args, &result) : caliRectifyMapsPlain(args, &result);
        return;
    }
    args.mainMask = ctx->validMask.data();
    tables ? caliRectifyMapsDistB(args, &result) : caliRectifyMapsPlainB(args, &result);
    const float scale = static_cast<float>(args.mainW) / static_cast<float>(args.workW);
    kxBuildWarpMaps(args.mainMapX, args.mainMapY, args.rectW, args.rectH, scale, ctx->warpX.data(), ctx->warpY.data(),
                    args.workW, args.workH);
    ctx->rectifiedDegrees = static_cast<int32_t>(result.rectAngle + 0.5f);
}

}  // namespace

KxDepthContext* kxDepthCreate(MHandle memory, int32_t mainWidth, int32_t mainHeight, int32_t auxWidth,
                              int32_t auxHeight, uint32_t mode, const KxCameraParams* params) {
    if (mode > 1 || !isFrameSize(mainWidth, mainHeight) || !isFrameSize(auxWidth, auxHeight)) return nullptr;
    const cv::Size work = workSize(mode, mainWidth, mainHeight);
    if (std::min(work.width, work.height) < kSmallestWorkSide) return nullptr;
    KxDepthContext* ctx = new (std::nothrow) KxDepthContext;
    if (!ctx) return nullptr;
    ctx->mode = mode;
    ctx->mainWidth = mainWidth, ctx->mainHeight = mainHeight;
    ctx->auxWidth = auxWidth, ctx->auxHeight = auxHeight;
    ctx->workWidth = work.width, ctx->workHeight = work.height;
    ctx->camera =
        params ? caliRectifyFromRecord(*params) : plainCalibration(mainWidth, mainHeight, auxWidth, auxHeight);
    ctx->pool.reset(parallelEngineCreate(memory, 1));  // there is never more than one job
    if (!ctx->pool) {
        delete ctx;
        return nullptr;
    }
    // Without the network every job matches.
    netRunnerCreate(nullptr, kVideoPersonNet, loadVideoPersonNet, &ctx->personNet);
    return ctx;
}

void kxDepthDestroy(KxDepthContext** ctx) {
    if (!ctx || !*ctx) return;
    kxDepthWaitForJob(*ctx);
    netRunnerDestroy(&(*ctx)->personNet);
    delete *ctx;
    *ctx = nullptr;
}

void kxDepthSetDistortionCoef(KxDepthContext* ctx, const float* main, const float* aux, uint64_t flag) {
    const bool given = flag == 1 && main && aux;
    ctx->distortionFlag = given;
    if (!given) return;
    std::copy_n(main, 11, ctx->mainDistortion);
    std::copy_n(aux, 11, ctx->auxDistortion);
}

uint32_t kxDepthSetCaliData(KxDepthContext* ctx, int32_t, int32_t mainCamWidth, int32_t mainCamHeight,
                            int32_t auxCamWidth, int32_t auxCamHeight, const float* extra, float mainScale,
                            float auxScale) {
    if (!ctx || !extra) return QVX_BAD_ARGUMENT;
    kxDepthWaitForJob(ctx);
    ctx->jobWidth = ctx->jobHeight = 0;  // until the image degree is set
    return guarded([&]() -> uint32_t {
        const RectifyParams params = {kCalibFloatCount, mainCamWidth, mainCamHeight, mainScale,
                                      auxCamWidth,      auxCamHeight, auxScale,      {extra[0], extra[1], extra[2]}};
        RectifyCalib calib;
        caliPrepareRectCalib(ctx->camera, params, &calib);

        const RectifyCalib scaled =
            caliScaleRectCalib(calib, static_cast<float>(ctx->workWidth) / static_cast<float>(ctx->mainWidth));
        uint32_t width = 0, height = 0;
        const bool usable = caliRectifiedSize(&scaled, ctx->workWidth, ctx->workHeight, &width, &height) == QVX_OK;
        ctx->rectifiedWidth = static_cast<int32_t>(width);
        ctx->rectifiedHeight = static_cast<int32_t>(height);
        // Of a curved view the map has to be bent back, however alike the sizes are.
        ctx->hasOwnShape = usable && (ctx->hasOwnSize() || ctx->distortionFlag == 1 || !isStraight(calib));
        if (!ctx->hasOwnShape) {
            ctx->rectifiedWidth = ctx->workWidth;
            ctx->rectifiedHeight = ctx->workHeight;
        }
        allocatePlanes(ctx);
        buildBaseMaps(ctx, calib);
        kxDepthReset(ctx);
        return QVX_OK;
    });
}

void kxDepthSetImageDegree(KxDepthContext* ctx, int32_t degrees) {
    kxDepthWaitForJob(ctx);
    int turns = 0;
    if (isRightAngle(degrees)) {
        turns = degrees / 90;
    } else {
        const int64_t d = (int64_t(degrees) - ctx->rectifiedDegrees) % 360;
        int64_t best = d;
        for (int i = 1; i < 4; ++i)
            if (std::abs(d - 90 * i) < best) best = std::abs(d - 90 * i), turns = i;
    }
    ctx->quarterTurns = turns;
    ctx->jobWidth = ctx->rectifiedWidth;
    ctx->jobHeight = ctx->rectifiedHeight;
    ctx->mainWorkColour.width = ctx->jobWidth;
    ctx->mainWorkColour.height = ctx->jobHeight;
    for (int i = 0; i < 25; ++i) ctx->mainOffsets[i] = ctx->auxOffsets[i] = (i / 5 - 2) * ctx->jobWidth + i % 5 - 2;
}

void kxDepthSetFaces(KxDepthContext* ctx, const KxFaceList* faces) {
    const bool given = faces && faces->faces && faces->faceValues;
    ctx->faceCount = given ? std::clamp(faces->faceCount, 0, kKxMaxFaces) : 0;
    if (ctx->faceCount == 0) return;
    std::copy_n(faces->faces, ctx->faceCount, ctx->faces);
    std::copy_n(faces->faceValues, ctx->faceCount, ctx->faceValues);
}

void kxDepthSetFocus(KxDepthContext* ctx, int32_t x, int32_t y) {
    ctx->focusX = x;
    ctx->focusY = y;
}

// A job may still run; the next frame waits for it before anything that it uses is touched.
void kxDepthReset(KxDepthContext* ctx) {
    ctx->framePosition = ctx->mapFramePosition = ctx->launchPosition = {};
    ctx->rectifyFlag = 1;
    ctx->firstFrame = 1;
    ctx->newMapShare = 0.1f;
    ctx->faceCount = -1;
}

bool kxDepthBusy(const KxDepthContext* ctx) { return ctx->jobFinished.load(std::memory_order_acquire) == 0; }

ImageDesc* kxDepthGetDisparityImage(KxDepthContext* ctx) { return &ctx->disparityImage; }
int32_t kxDepthGetMaxDisparity(const KxDepthContext* ctx) { return ctx->disparityMax; }
int32_t kxDepthGetMinDisparity(const KxDepthContext* ctx) { return ctx->disparityMin; }

bool kxDepthVaries(const KxDepthContext* ctx) {
    const int range = ctx->disparityMax - ctx->disparityMin;
    if (range < 0 || range > 255) return false;
    int64_t histogram[256] = {};
    for (const uint8_t value : ctx->disparityPixels) ++histogram[value];

    const int64_t few = int64_t(ctx->disparityPixels.size()) / 20;
    int low = 0, high = 255;
    int64_t sum = 0;
    for (int b = 0; b < 255; ++b)
        if ((sum += histogram[b]) > few) {
            low = b;
            break;
        }
    sum = 0;
    for (int b = 255; b > 0; --b)
        if ((sum += histogram[b]) > few) {
            high = b;
            break;
        }
    const int step = 256 / (range + 1);
    return high / step > low / step;
}
