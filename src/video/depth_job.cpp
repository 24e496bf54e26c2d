// Runs the estimator on the copied frame pair and prepares its map for the frames.
#include "video/depth_job.h"

#include <algorithm>

#include "platform/numeric.h"
#include "platform/status.h"
#include "platform/tones.h"
#include "video/blur_map.h"

namespace {

constexpr int kClipped = 5;            // thousandths of the map that its range leaves out at either end
constexpr int kLow = 64, kHigh = 192;  // where the range ends up

uint32_t estimate(VideoEngine* engine) {
    KxDepthContext* estimator = engine->estimator.get();
    const KxDepthStatus status = kxDepthProcess(estimator, &engine->jobMain.desc, &engine->jobAux.desc);
    if (status == kKxNoMatch) return QVX_VIDEO_NO_MATCH;
    if (status != kKxOk) return status == kKxNoMemory ? QVX_NO_MEMORY : QVX_FAILED;

    DepthMap& map = engine->back;
    const ImageDesc* disparity = kxDepthGetDisparityImage(estimator);
    map.isFlat = !kxDepthVaries(estimator);
    int32_t low, high;
    bkvdHistPercentileRange(disparity, &low, &high, kClipped);
    float stretch = 1.0f;
    uint8_t table[256];
    if (high != low) stretch = float(kHigh - kLow) / float(high - low);
    for (int i = 0; i < 256; ++i)
        table[i] = high == low ? uint8_t(i)
                   : i <= low  ? kLow
                   : i >= high ? kHigh
                               : uint8_t(stretch * float(i - low) + kLow);
    bkvdApplyLut(disparity, &map.image.desc, table);
    bkvdHistPercentileRange(&map.image.desc, &map.low, &map.high, kClipped);

    // Twice what one step of disparity spans in the stretched map.
    const int steps = std::max(kxDepthGetMaxDisparity(estimator) - kxDepthGetMinDisparity(estimator) + 1, 1);
    map.radiusScale = saturateToInt<int32_t>(2.0 * (stretch * float(256 / steps)));
    return QVX_OK;
}

}  // namespace

void bkvdDepthTask(void* argument) {
    auto* engine = static_cast<VideoEngine*>(argument);
    const uint32_t result = guarded([&] { return estimate(engine); });
    engine->lastJobResult = result;
    engine->newMapReady = result == QVX_OK;
    engine->jobDone.store(true, std::memory_order_release);
}

void bkvdHistPercentileRange(const ImageDesc* gray, int32_t* low, int32_t* high, int32_t permille) {
    const cv::Mat map = lumaOf(*gray);
    uint32_t from, to;
    imgHistPercentileRange(&map, &from, &to, permille);
    *low = int32_t(from);
    *high = int32_t(to);
}
