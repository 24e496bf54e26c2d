// Takes for the subject what lies near the focus in depth.
#include "render/portrait_chain.h"

#include "platform/numeric.h"
#include "render/blur_map.h"
#include "render/map_kernels.h"

namespace {

// As for a blur whose largest disc has this diameter, in working pixels.
BlurMap bokehBlurMapPortrait(const BokehRenderer& r, int focus, int32_t diameter) {
    return bokehBuildBlurMap(r, focus, diameter / 2);
}

}  // namespace

WorkImage bokehRenderPortrait(const BokehRenderer& r, int focus) {
    constexpr int32_t kDiameter = 17;
    BlurMap map = bokehBlurMapPortrait(r, focus, kDiameter);
    const float reach = map.range.step() * r.look.portraitReach + float(map.range.start);
    WorkImage& subject = map.blur;
    bokehThresholdBelow(r.pool, subject, subject, saturateToInt<int>(reach));
    WorkImage mask(*r.memory, r.dst.height, r.dst.width, CV_8U);
    fitMap(r.pool, subject, mask);

    // Row by row and nothing cleared before: the result may be the source itself.
    const cv::Mat from[] = {lumaOf(r.src), chromaOf(r.src)}, to[] = {lumaOf(r.dst), chromaOf(r.dst)};
    const cv::Mat black[] = {cv::Mat(1, to[0].cols, CV_8U, cv::Scalar(0)),
                             cv::Mat(1, to[1].cols, CV_8UC2, cv::Scalar(128, 128))};
    forRows(r.pool, to[0].rows, [&](int y) {
        cv::Mat out = to[0].row(y);
        bokehMaskBlend(nullptr, black[0], from[0].row(y), out, mask.row(y));
    });
    forRows(r.pool, to[1].rows, [&](int y) {
        cv::Mat out = to[1].row(y);
        bokehMaskBlendVU(nullptr, black[1], from[1].row(y), out, mask.row(2 * y));
    });
    return std::move(subject);
}
