// Effect mode 6: the subject cut out on black, and the alpha matte of every render.
#include <algorithm>

#include "platform/numeric.h"
#include "platform/status.h"
#include "render/blur_map.h"
#include "render/chains.h"
#include "render/map_kernels.h"
#include "render/render.h"

void bokehBlurMapPortrait(BokehRenderer* r, int focus, int32_t diameter) {
    r->lumaDiameter = std::max(diameter, 3) | 1;
    r->lumaLevelCount = (r->lumaDiameter - 1) / 2;
    bokehBuildBlurMap(r, focus);
}

void bokehRenderPortrait(BokehRenderer* r) {
    const float step = float(r->blurTop - r->blurStart) / float(r->lumaLevelCount);
    const int end = saturateToInt<int>(step * r->portraitFactor + float(r->blurStart));
    bokehThresholdBelow(r->pool, r->levelMap, r->levelMap, end);

    WorkImage mask(*r->memory, r->dst.height, r->dst.width, CV_8U);
    fitMap(r->pool, r->levelMap, mask);

    cv::Mat luma = lumaOf(r->dst), chroma = chromaOf(r->dst);
    luma.setTo(0);
    chroma.setTo(cv::Scalar(128, 128));
    bokehMaskBlend(r->pool, luma, lumaOf(r->src), luma, mask);
    bokehMaskBlendVU(r->pool, chroma, chromaOf(r->src), chroma, mask);
}

uint32_t bokehAlphaMatte(BokehRenderer* r, ImageDesc* out) {
    if (!r || !out || !out->plane[0] || out->width != 2 * r->levelMap.cols || out->height != 2 * r->levelMap.rows)
        return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        cv::Mat matte(out->height, out->width, CV_8U, out->plane[0], size_t(out->pitch[0]));
        fitMap(r->pool, r->levelMap, matte);
        return QVX_OK;
    });
}
