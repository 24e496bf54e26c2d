// Takes for a subject what lies near it in depth.
#include "render/portrait_chain.h"

#include <algorithm>

#include "platform/numeric.h"
#include "render/map_kernels.h"
#include "render/work_image.h"

namespace {

constexpr int32_t kDiameter = 17;

WorkImage findSubject(const BokehRenderer& r, int depth) {
    BlurMap map = bokehBlurMapPortrait(r, depth, kDiameter);
    const float reach = map.range.step() * r.look.portraitReach + float(map.range.start);
    bokehThresholdBelow(r.pool, map.blur, map.blur, saturateToInt<int>(reach));
    return std::move(map.blur);
}

}  // namespace

BlurMap bokehBlurMapPortrait(const BokehRenderer& r, int focus, int32_t diameter) {
    return bokehBuildBlurMap(r, focus, std::max(diameter, 3) / 2);
}

WorkImage bokehRenderPortrait(const BokehRenderer& r, const std::vector<int>& subjects) {
    WorkImage all = findSubject(r, subjects[0]);
    for (size_t i = 1; i < subjects.size(); ++i) bokehMaskMax(r.pool, all, findSubject(r, subjects[i]));
    WorkImage mask(*r.memory, r.dst.height, r.dst.width, CV_8U);
    fitMap(r.pool, all, mask);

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
    return all;
}
