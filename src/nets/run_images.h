// What a network gets in one run, and what it answers.
#pragma once

#include <cstring>
#include <vector>

#include "nets/net_runner.h"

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

inline float toUnit(int byte) { return float(byte) / 255.f; }
