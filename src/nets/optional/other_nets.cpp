/*
 * Runs a network by the recipe that the table of runner types has for it. runOtherNet looks up the
 * type, gathers up to three inputs from the picture and the runner's masks, and runs the net into
 * the score planes; networks of the two-step type go to runTwoNets instead. Some types derive a
 * label mask from the scores and take it as an input of the next run, so the order of a runner's
 * runs matters. The setters below leave the hints that a later run picks up.
 */
#include "nets/optional/other_nets.h"

#include <algorithm>

#include "nets/optional/runner_types.h"
#include "nets/optional/two_nets.h"
#include "nets/run_images.h"
#include "platform/numeric.h"

namespace {

// The picture and the byte masks go in as pointers and must stay in place until the run is over,
// whereas the float forms are new planes that `images` keeps. None adds nothing, so the caller can
// walk all three slots.
void addInput(const NetRunner& runner, RunnerInput kind, const char* name, const uint8_t* picture, RunImages& images) {
    const size_t size = size_t(runner.width) * runner.height;
    switch (kind) {
        case RunnerInput::None: return;
        case RunnerInput::Picture: return images.input(name, picture, 3);
        case RunnerInput::Label: return images.input(name, runner.labelMask.data(), 1);
        case RunnerInput::Regions: return images.input(name, runner.regionMask.data(), 1);
        case RunnerInput::Prior: return images.input(name, runner.priorMask.data(), 1);
        case RunnerInput::ScaledPlanes: return images.input(name, scaledPlanes(runner, picture));
        case RunnerInput::UnitPlanes: return images.input(name, toPlanes<3>(picture, size, toUnit));
        case RunnerInput::SignedPlanes:
            return images.input(name,
                                toPlanes<3>(picture, size, [](int byte) { return float(2. * byte / 255. - 1.); }));
        case RunnerInput::LabelFloats:
            return images.input(name, toPlanes<1>(runner.labelMask.data(), size, [](int byte) { return float(byte); }));
        case RunnerInput::RegionFloats: return images.input(name, toPlanes<1>(runner.regionMask.data(), size, toUnit));
    }
}

}  // namespace

uint32_t runOtherNet(NetRunner& runner, const uint8_t* picture, float* scores) {
    const uint32_t typeCode = netSizeOf(runner.netId).type;
    if (typeCode == kTwoNetsType) return runTwoNets(runner, picture, scores);
    const RunnerType& type = runnerType(typeCode);
    // Type 20, which ids without a network get, is unsupported and ends here. So does a type that
    // needs regions when the runner has none.
    if (!type.supported || (type.needsRegions && runner.regionCount < 1)) return QVX_BAD_ARGUMENT;
    RunImages images(runner.width, runner.height);
    for (int i = 0; i < 3; ++i) addInput(runner, type.inputs[i], runner.inputName[i], picture, images);
    const int32_t threads =
        type.inputs[0] == RunnerInput::UnitPlanes ? 0 : runner.threadCount;  // 0: as many as it likes
    const uint32_t status = images.run(&runner.net, runner.outputName, runner.outChannels, scores, threads);
    if (status != QVX_OK) return status;
    if (type.label == LabelRule::Background127) labelPerson(runner, scores);
    const size_t size = runner.labelMask.size();
    // Has to come before the swap below, as it compares the planes in the order in which the
    // network wrote them.
    if (type.label == LabelRule::Larger1)
        for (size_t i = 0; i < size; ++i) runner.labelMask[i] = scores[i] > scores[size + i] ? 1 : 0;
    const int32_t id = runner.netId;
    // These are the nets of types 16 and 18, whose plane 0 is the person. The planes change places
    // so that callers find the person in plane 1, as with other networks.
    if (id == 25 || id == 28 || id == 29 || id == 30) std::swap_ranges(scores, scores + size, scores + size);
    return QVX_OK;
}

bool maskOfOtherNet(int32_t netId, const float* scores, size_t count, uint8_t* out) {
    // `count` is the size of one plane, so this reads plane 1.
    if (netId == 17) stretch(scores + count, count, out);
    // Network 18 goes through runTwoNets, which writes a single plane, so the scores are read from
    // the start.
    if (netId == 18)
        for (size_t i = 0; i < count; ++i) out[i] = clampToByte(saturateToInt<int>(scores[i] * 255.f));
    return netId == 17 || netId == 18;
}

uint32_t netRunnerSetRegions(NetRunner* runner, const RegionList* regions) {
    if (!runner || !regions || regions->count > NetRunner::kRegions || (regions->count > 0 && !regions->rects))
        return QVX_BAD_ARGUMENT;
    runner->regionCount = regions->count;
    // A count of zero or less copies nothing and the mask is cleared; runOtherNet then refuses the
    // types that need regions.
    std::copy_n(regions->rects, std::max(regions->count, 0), runner->regions);
    return netRunnerFillRegionMask(runner->regions, runner->width, runner->height, runner->regionCount,
                                   runner->regionMask.data());
}

uint32_t netRunnerFillRegionMask(const FaceRect* rects, int32_t width, int32_t height, int32_t count, uint8_t* mask) {
    std::fill_n(mask, size_t(width) * height, uint8_t(0));
    for (int32_t i = 0; i < count; ++i) {
        // Right and bottom are inclusive here. At a width of 160, a right of 200 is cut to 159; a
        // left of 170 then lies beyond it and nothing is filled.
        const int32_t left = std::max(rects[i].left, 0), right = std::min(rects[i].right, width - 1);
        const int32_t top = std::max(rects[i].top, 0), bottom = std::min(rects[i].bottom, height - 1);
        for (int32_t y = top; y <= bottom && left <= right; ++y)
            std::fill(mask + size_t(y) * width + left, mask + size_t(y) * width + right + 1, uint8_t(255));
    }
    return QVX_OK;
}

uint32_t netRunnerPrepareWorkImage(NetRunner* runner, const uint8_t* data, int32_t pitch) {
    if (!runner || !data || pitch < runner->width) return QVX_BAD_ARGUMENT;
    // The source may have padded rows, but the mask is packed with exactly width bytes a row.
    for (int32_t y = 0; y < runner->height; ++y)
        std::copy_n(data + size_t(y) * size_t(pitch), runner->width, runner->priorMask.data() + y * runner->width);
    return QVX_OK;
}

uint32_t netRunnerSetThreadNum(NetRunner* runner, int32_t n) {
    if (!runner || n < 1) return QVX_BAD_ARGUMENT;
    runner->threadCount = n;
    return QVX_OK;
}
