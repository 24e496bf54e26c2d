// A run: the picture and the masks become the network's inputs, its two planes of scores a mask.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "nets/net_runner.h"
#include "nets/runner_types.h"
#include "nn/layers/vector_math.h"
#include "platform/mcv/filters_3x3.h"
#include "platform/mcv/resize_centered.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

using Planes = std::vector<float>;

// The images of one run; float inputs are made for it.
class RunImages {
public:
    RunImages(int32_t width, int32_t height) : width_(width), height_(height) {}

    void input(const char* name, const uint8_t* pixels, int32_t channels) {
        record_.inputs[record_.iInpImgNum++] = image(name, MCNN_UINT8, channels, const_cast<uint8_t*>(pixels));
    }
    void input(const char* name, Planes planes) {
        made_.push_back(std::move(planes));
        Planes& kept = made_.back();
        const int32_t channels = int32_t(kept.size() / (size_t(width_) * height_));
        record_.inputs[record_.iInpImgNum++] = image(name, MCNN_FLOAT, channels, kept.data());
    }
    uint32_t run(DeviceNet* net, const char* outputName, int32_t channels, float* out, int32_t threads) {
        record_.iOutImgNum = 1;
        record_.outputs[0] = image(outputName, MCNN_FLOAT, channels, out);
        record_.outputs[0].iImgPitch = width_;
        record_.outputs[0].iImgSize = width_ * height_;
        return forwardDeviceNet(net, record_, threads);
    }

private:
    McnnClNetImage image(const char* name, uint32_t type, int32_t channels, void* data) const {
        McnnClNetImage image = {};
        std::strncpy(image.szImgName, name, 20);
        image.enDataType = type;
        image.iImgChnl = channels;
        image.iImgHgt = height_;
        image.iImgWth = width_;
        image.iImgPitch = (width_ + 3) & ~3;
        image.iImgSize = image.iImgPitch * height_;
        image.pvImgData = data;
        return image;
    }

    int32_t width_, height_;
    McnnClRunRecord record_ = {};
    std::vector<Planes> made_;
};

// One plane for each byte of a pixel, value(byte) for every byte.
template <int Channels, class Value>
Planes toPlanes(const uint8_t* pixels, size_t count, const Value& value) {
    float table[256];
    for (int i = 0; i < 256; ++i) table[i] = value(i);
    Planes planes(Channels * count);
    for (int c = 0; c < Channels; ++c)
        for (size_t i = 0; i < count; ++i) planes[c * count + i] = table[pixels[Channels * i + c]];
    return planes;
}

float unit(int byte) { return float(byte) / 255.f; }

void addInput(const NetRunner& runner, RunnerInput kind, const char* name, const uint8_t* picture, RunImages& images) {
    const size_t size = size_t(runner.width) * runner.height;
    switch (kind) {
        case RunnerInput::None: return;
        case RunnerInput::Picture: return images.input(name, picture, 3);
        case RunnerInput::Label: return images.input(name, runner.labelMask.data(), 1);
        case RunnerInput::Regions: return images.input(name, runner.regionMask.data(), 1);
        case RunnerInput::Prior: return images.input(name, runner.priorMask.data(), 1);
        case RunnerInput::ScaledPlanes:
            return images.input(
                name, toPlanes<3>(picture, size, [&](int byte) { return (float(byte) - runner.mean) / runner.scale; }));
        case RunnerInput::UnitPlanes: return images.input(name, toPlanes<3>(picture, size, unit));
        case RunnerInput::SignedPlanes:
            return images.input(name,
                                toPlanes<3>(picture, size, [](int byte) { return float(2. * byte / 255. - 1.); }));
        case RunnerInput::LabelFloats:
            return images.input(name, toPlanes<1>(runner.labelMask.data(), size, [](int byte) { return float(byte); }));
        case RunnerInput::RegionFloats: return images.input(name, toPlanes<1>(runner.regionMask.data(), size, unit));
    }
}

// The first of two networks says on a small picture what is surely background or subject; the second one settles
// what lies between.
uint32_t runTwoNets(NetRunner& runner, const uint8_t* picture, float* out) {
    const int32_t s = runner.firstWidth, t = runner.firstHeight, w = runner.width, h = runner.height;
    if (s < 2 || t < 2) return QVX_BAD_ARGUMENT;
    const size_t small = size_t(s) * t, size = size_t(w) * h;
    std::vector<uint8_t> reduced(3 * small), trimap(small), sure(small), possible(small), scratch(small);
    uint32_t status = uint32_t(netRunnerPrepareBgrInput(runner.memory, picture, w, h, reduced.data(), s, t));
    if (status != QVX_OK) return status;

    Planes background(2 * small);
    RunImages first(s, t);
    first.input(runner.inputName[0], toPlanes<3>(reduced.data(), small, unit));
    status = first.run(&runner.net, runner.outputName, 2, background.data(), runner.threadCount);
    if (status != QVX_OK) return status;

    for (size_t i = 0; i < small; ++i) {
        sure[i] = double(background[i]) < 0.15 ? 255 : 0;
        possible[i] = double(background[i]) < 0.95 ? 255 : 0;
    }
    mcvMax3x3(possible.data(), possible.data(), scratch.data(), s, t);
    for (int i = 0; i < 2; ++i) mcvMin3x3(sure.data(), sure.data(), scratch.data(), s, t);
    for (size_t i = 0; i < small; ++i) trimap[i] = sure[i] == 255 ? 255 : possible[i] < 255 ? 0 : 127;

    std::vector<uint8_t> full(size), line(size_t(12) * w);
    status = uint32_t(mcvResizeGray(line.data(), 12 * w, trimap.data(), s, t, s, full.data(), w, h, w));
    if (status != QVX_OK) return status;
    RunImages second(w, h);
    second.input(runner.inputName[1], toPlanes<3>(picture, size, unit));
    second.input(runner.inputName[2], toPlanes<1>(full.data(), size, unit));
    status = second.run(&runner.secondNet, runner.secondOutputName, 1, out, runner.threadCount);
    for (size_t i = 0; i < size && status == QVX_OK; ++i)
        if (full[i] == 255 || full[i] == 0) out[i] = full[i] ? 1.f : 0.f;
    return status;
}

void updateLabels(const NetRunner& runner, LabelRule rule, const float* scores) {
    const size_t size = runner.labelMask.size();
    const float *f0 = scores, *f1 = scores + size;
    uint8_t* labels = runner.labelMask.data();
    if (rule == LabelRule::Background127)
        for (size_t i = 0; i < size; ++i) labels[i] = f0[i] - f1[i] <= 0.f ? 127 : 0;
    if (rule == LabelRule::Larger1)
        for (size_t i = 0; i < size; ++i) labels[i] = f0[i] > f1[i] ? 1 : 0;
}

uint32_t runNet(NetRunner& runner, const uint8_t* picture, float* out) {
    const uint32_t typeCode = netRunnerIdToType(uint32_t(runner.netId));
    if (typeCode == kTwoNetsType) return runTwoNets(runner, picture, out);
    const RunnerType& type = runnerType(typeCode);
    if (!type.supported || (type.needsRegions && runner.regionCount < 1)) return QVX_BAD_ARGUMENT;
    RunImages images(runner.width, runner.height);
    for (int i = 0; i < 3; ++i) addInput(runner, type.inputs[i], runner.inputName[i], picture, images);
    const int32_t threads =
        type.inputs[0] == RunnerInput::UnitPlanes ? 0 : runner.threadCount;  // 0: as many as it likes
    const uint32_t status = images.run(&runner.net, runner.outputName, runner.outChannels, out, threads);
    if (status == QVX_OK) updateLabels(runner, type.label, out);
    return status;
}

// Networks whose first plane, not the second, is the person.
bool personFirst(int32_t netId) { return netId == 25 || netId == 28 || netId == 29 || netId == 30; }

// Stretches values of 0 and above to 0 .. 255; equal ones become 0.
void stretch(const float* values, size_t count, uint8_t* out) {
    float low = INFINITY, high = 0.f;
    for (size_t i = 0; i < count; ++i) {
        low = values[i] < low ? values[i] : low;
        high = values[i] > high ? values[i] : high;
    }
    const float scale = high > low ? 255.f / (high - low) : 0.f;
    for (size_t i = 0; i < count; ++i) {
        const float value = scale * (values[i] - low);
        out[i] = value == value ? uint8_t(std::min(value, 255.f)) : 0;
    }
}

void toMask(int32_t netId, float* scores, size_t count, uint8_t* out) {
    if (netId == 18) {
        for (size_t i = 0; i < count; ++i) out[i] = clampToByte(saturateToInt<int>(scores[i] * 255.f));
        return;
    }
    if (netId == 17) return stretch(scores + count, count, out);
    const float* person = scores + (personFirst(netId) ? 0 : count);
    const float* other = scores + (personFirst(netId) ? count : 0);
    std::vector<float> likely(count);
    for (size_t i = 0; i < count; ++i) likely[i] = 1.f / (1.f + mcVecExp(other[i] - person[i]));
    stretch(likely.data(), count, out);
}

}  // namespace

int32_t netRunnerRun(NetRunner* runner, const uint8_t* image, int32_t, uint8_t* out, int32_t) {
    if (!runner || !image || !out) return QVX_BAD_ARGUMENT;
    return int32_t(guarded([&]() -> uint32_t {
        const size_t size = size_t(runner->width) * runner->height;
        std::vector<float> scores(size * std::max(runner->outChannels, 2));
        const uint32_t status = runNet(*runner, image, scores.data());
        if (status == QVX_OK) toMask(runner->netId, scores.data(), size, out);
        return status;
    }));
}

uint32_t netRunnerRunVideo(NetRunner* runner, const uint8_t* image, int32_t, float* out, int32_t) {
    if (!runner || !image || !out) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        const uint32_t status = runNet(*runner, image, out);
        const size_t size = size_t(runner->width) * runner->height;
        if (status == QVX_OK && personFirst(runner->netId)) std::swap_ranges(out, out + size, out + size);
        return status;
    });
}
