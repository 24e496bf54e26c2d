// Takes for the subject what lies near the focus in depth.
#include "render/portrait_chain.h"

#include <algorithm>

#include "platform/numeric.h"
#include "render/map_kernels.h"

BlurMap bokehBlurMapPortrait(const BokehRenderer& r, int focus, int32_t diameter) {
    return bokehBuildBlurMap(r, focus, std::max(diameter, 3) / 2);
}

WorkImage bokehRenderPortrait(const BokehRenderer& r, BlurMap blurMap) {
    const BlurRange& range = blurMap.range;
    WorkImage& subject = blurMap.levels;
    bokehThresholdBelow(r.pool, subject, subject,
                        saturateToInt<int>(range.step() * r.portraitFactor + float(range.start)));
    WorkImage mask(*r.memory, r.dst.height, r.dst.width, CV_8U);
    fitMap(r.pool, subject, mask);

    cv::Mat luma = lumaOf(r.dst), chroma = chromaOf(r.dst);
    luma.setTo(0);
    chroma.setTo(cv::Scalar(128, 128));
    bokehMaskBlend(r.pool, luma, lumaOf(r.src), luma, mask);
    bokehMaskBlendVU(r.pool, chroma, chromaOf(r.src), chroma, mask);
    return std::move(subject);
}
