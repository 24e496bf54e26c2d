// The way in: settles which depth map and which chain a render takes, and what the caller gets when it fails.
#include "render/render.h"

#include <algorithm>

#include "platform/color_bands.h"
#include "platform/image_desc.h"
#include "platform/median.h"
#include "platform/status.h"
#include "platform/tones.h"
#include "render/default_chain.h"
#include "render/optional/type12_chains.h"
#include "render/portrait_chain.h"
#include "render/renderer.h"
#include "still/disparity_blob.h"

namespace {

constexpr uint32_t kLeastDepthRange = 5;               // a flatter map has nothing to blur
constexpr int32_t kLeastRadius = 3, kMostRadius = 70;  // of the aperture; the second at intensity 100
// An effect mode that the public header has no name for.
constexpr uint32_t kPlainBlur = 4;

// Gives a render-only engine the map and the faces of a blob, or answers QVX_NOT_READY.
uint32_t readMap(RefocusEngine* engine, const uint8_t* blob, int32_t blobSize) {
    DisparityBlobView map;
    if (!readDisparityBlob(blob, blob && blobSize > 0 ? size_t(blobSize) : 0, &map)) return QVX_NOT_READY;
    engine->capture.faceCount = int32_t(std::min<uint32_t>(map.faceCount, 16));
    for (int32_t i = 0; i < engine->capture.faceCount; ++i) {
        const DisparityFace face = map.face(uint32_t(i));
        engine->capture.faceValues[i] = face.value;
        engine->capture.faceRects[i] = face.rect;
    }
    if (map.tagged) {
        engine->capture.disparityOffset = int32_t(map.disparityOffset);
        engine->capture.disparityRange = int32_t(map.disparityRange);
    }
    engine->capture.disparity.create(map.height, map.width, CV_8U);
    uint8_t least = 255, most = 0;
    for (int y = 0; y < map.height; ++y) {
        uint8_t* row = engine->capture.disparity.ptr(y);
        MMemCpy(row, map.row(y), size_t(map.width));
        for (int x = 0; x < map.width; ++x) {
            least = std::min(least, row[x]);
            most = std::max(most, row[x]);
        }
    }
    engine->capture.disparityMin = least;
    engine->capture.disparityMax = most;
    engine->capture.disparityReady = true;
    return QVX_OK;
}

int bokehFocusDepth(const cv::Mat& map, int x, int y) {
    return imgMedianAround(map.data, int32_t(map.step), map.cols, map.rows, x, y);
}

// The disparities that a render tells apart: the middle 90 % of the map, or 96 % where that is flat, and always what is
// in focus, however small it is.
struct DepthRange {
    uint32_t lo = 0, hi = 0;

    DepthRange(const cv::Mat& map, uint32_t inFocus) {
        imgHistPercentileRange(&map, &lo, &hi, 50);
        if (isFlat()) imgHistPercentileRange(&map, &lo, &hi, 20);
        lo = std::min(lo, inFocus);
        hi = std::max(hi, inFocus);
    }
    bool isFlat() const { return hi < lo + kLeastDepthRange; }
};

// The photograph as it is, in dst's format. QVX_UNSUPPORTED, with nothing written, when it can't be brought to that.
uint32_t bokehCopySource(RefocusEngine* engine, const ImageDesc* src, ImageDesc* dst) {
    ParallelEngine* pool = engine->poolWide.get();
    if (src->format == dst->format) return imgCopyByFormat(dst, src);
    if (isRgb24(src->format) && isRgb24(dst->format)) {
        forRows(pool, dst->height, [&](int y) {
            const uint8_t* from = src->plane[0] + int64_t(y) * src->pitch[0];
            uint8_t* to = dst->plane[0] + int64_t(y) * dst->pitch[0];
            for (int x = 0; x < 3 * dst->width; x += 3) {
                const uint8_t first = from[x];  // source and result may be one image
                to[x] = from[x + 2], to[x + 1] = from[x + 1], to[x + 2] = first;
            }
        });
    } else if (src->format == PIXFMT_BGR24 && dst->format == PIXFMT_YUYV) {
        imgCvtBGR24ToYUYVBands(pool, 8, src, dst);
    } else {
        BokehRenderer r;
        r.pool = pool;
        const uint32_t status = bokehSetIO(&r, src, dst);
        if (status != QVX_OK) return status;
        cv::Mat luma = lumaOf(r.dst), chroma = chromaOf(r.dst);
        copyImage(pool, lumaOf(r.src), luma);
        copyImage(pool, chromaOf(r.src), chroma);
        bokehWriteOutput(&r, dst);
    }
    return QVX_OK;
}

std::unique_ptr<BokehRenderer> makeRenderer(RefocusEngine* engine) {
    auto r = std::make_unique<BokehRenderer>();
    r->pool = engine->poolWide.get();
    r->settings = engine->renderSettings;
    r->look = engine->blurLook;
    r->effectMode = engine->effectMode;
    return r;
}

// Returns the levelMap that the render leaves.
WorkImage runChain(const BokehRenderer& r, int focus, int32_t radius) {
    if (r.settings.renderType == 1) return bokehRenderType1(r, focus, radius);
    if (r.settings.renderType == 2) return bokehRenderType2(r, focus, radius);
    if (r.effectMode == QVX_EFFECT_PORTRAIT) return bokehRenderPortrait(r, focus);
    return bokehRenderDefault(r, focus, radius);
}

// Leaves *rendered false when there is nothing to blur, or something failed.
uint32_t render(RefocusEngine* engine, const uint8_t* blob, int32_t blobSize, const ImageDesc* src,
                const RenderParam* param, ImageDesc* dst, bool* rendered) {
    if (engine->mode == QVX_RENDER_ONLY && engine->capture.disparity.empty()) {
        const uint32_t status = readMap(engine, blob, blobSize);
        if (status != QVX_OK) return status;
    }
    const cv::Mat& map = engine->capture.disparity;
    if (map.empty()) return QVX_OK;
    const int64_t fx = std::clamp(param->focusX, 0, src->width - 1), fy = std::clamp(param->focusY, 0, src->height - 1);
    const int x = int(fx * map.cols / src->width), y = int(fy * map.rows / src->height);
    const DepthRange range(map, uint32_t(bokehFocusDepth(map, x, y)));
    if (range.isFlat()) return QVX_OK;

    // A quarter-size working image needs half the aperture.
    const int halving = engine->renderSettings.quarterSize ? 1 : 0;
    const int32_t limit = (engine->renderSettings.intensityLimit + halving) >> halving;
    const int32_t intensity = std::min((std::max(param->intensity, 0) + halving) >> halving, limit);
    if (intensity <= 0) return QVX_OK;

    // The alternative chains know no other effect than blur.
    if (drawsLights(engine->renderSettings) && engine->effectMode != QVX_EFFECT_REFOCUS &&
        engine->effectMode != kPlainBlur)
        return QVX_UNSUPPORTED;

    auto matte = std::make_shared<BokehRenderer>();  // all that is asked for after the render
    std::unique_ptr<BokehRenderer> r = makeRenderer(engine);
    const uint32_t status = bokehSetIO(r.get(), src, dst);
    if (status != QVX_OK) return status;
    bokehInit(r.get(), map, range.lo, range.hi);
    bokehDepthStretch(r.get(), map);
    const int focus = bokehFocusDepth(r->depthMap, x, y);
    matte->levelMap = runChain(*r, focus, std::max((kMostRadius * intensity + 50) / 100, kLeastRadius));
    bokehWriteOutput(r.get(), dst);
    matte->pool = r->pool;
    engine->renderer = std::move(matte);
    *rendered = true;
    return QVX_OK;
}

}  // namespace

uint32_t bokehRender(RefocusEngine* engine, const uint8_t* blob, int32_t blobSize, const ImageDesc* src,
                     const RenderParam* param, ImageDesc* dst) {
    if (!engine || !src || !param || !dst) return QVX_BAD_ARGUMENT;
    if (engine->mode == QVX_RENDER_ONLY && !blob && blobSize <= 0) return QVX_BAD_ARGUMENT;
    if (engine->mode != QVX_RENDER_ONLY && !engine->capture.disparityReady) return QVX_NOT_READY;
    if (src->width != dst->width || src->height != dst->height || src->width < 2 || src->height < 2 ||
        !hasPlanes(*src) || !hasPlanes(*dst))
        return QVX_BAD_ARGUMENT;

    engine->renderer.reset();
    bool rendered = false;
    const uint32_t status = guarded([&] { return render(engine, blob, blobSize, src, param, dst, &rendered); });
    if (rendered) return status;
    const uint32_t copied = guarded([&] { return bokehCopySource(engine, src, dst); });
    return status != QVX_OK ? status : copied;
}

uint32_t bokehAlphaMatte(BokehRenderer* r, ImageDesc* out) {
    if (!r || !out || !out->plane[0] || out->width != 2 * r->levelMap.cols || out->height != 2 * r->levelMap.rows)
        return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        cv::Mat matte = lumaOf(*out);
        fitMap(r->pool, r->levelMap, matte);
        return QVX_OK;
    });
}
