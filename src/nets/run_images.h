// What a network gets in one run, and what it answers.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "nets/net_runner.h"
#include "platform/large_memory.h"

using Planes = std::vector<float, LargeMemory<float>>;

// The images of one run; float inputs are made for it.
class RunImages {
public:
    RunImages(int32_t width, int32_t height) : width_(width), height_(height) {}

    // The pixels aren't copied: the record holds the pointer, so they must outlive the run.
    void input(const char* name, const uint8_t* pixels, int32_t channels) {
        record_.inputs[record_.iInpImgNum++] =
            image(name, MCNN_UINT8, channels, const_cast<uint8_t*>(pixels), width_, height_);
    }
    void input(const char* name, Planes planes) {
        // The record points into the floats kept here. When made_ grows, its vectors are moved and
        // keep their storage, so pointers from earlier calls stay valid.
        made_.push_back(std::move(planes));
        Planes& kept = made_.back();
        // Follows from the length: 3 * 320 * 320 floats at 320 x 320 are 3 channels. The planes
        // must therefore have the size given to the constructor.
        const int32_t channels = int32_t(kept.size() / (size_t(width_) * height_));
        record_.inputs[record_.iInpImgNum++] = image(name, MCNN_FLOAT, channels, kept.data(), width_, height_);
    }
    void output(const char* name, int32_t channels, int32_t width, int32_t height, float* planes) {
        record_.outputs[record_.iOutImgNum++] = image(name, MCNN_FLOAT, channels, planes, width, height);
    }
    uint32_t run(DeviceNet* net, int32_t threads) { return forwardDeviceNet(net, record_, threads); }
    // With one output, of the inputs' size.
    uint32_t run(DeviceNet* net, const char* outputName, int32_t channels, float* out, int32_t threads) {
        output(outputName, channels, width_, height_, out);
        return run(net, threads);
    }

private:
    static McnnNetImage image(const char* name, uint32_t type, int32_t channels, void* data, int32_t w, int32_t h) {
        McnnNetImage image = {0, type, "", channels, h, w, w, w * h, data};
        // Takes at most 20 characters of the name.
        std::strncpy(image.szImgName, name, 20);
        return image;
    }

    int32_t width_, height_;
    McnnRunRecord record_ = {};
    std::vector<Planes> made_;
};

// One plane for each byte of a pixel, value(byte) for every byte.
template <int Channels, class Value>
Planes toPlanes(const uint8_t* pixels, size_t count, const Value& value) {
    float table[256];
    // `value` is worked out once for each of the 256 bytes, so a costly conversion doesn't run for
    // every pixel.
    for (int i = 0; i < 256; ++i) table[i] = value(i);
    Planes planes(Channels * count);
    // Regroups by colour: the bytes b0 g0 r0 b1 g1 r1 become b0 b1 g0 g1 r0 r1.
    for (int c = 0; c < Channels; ++c)
        for (size_t i = 0; i < count; ++i) planes[c * count + i] = table[pixels[Channels * i + c]];
    return planes;
}

inline float toUnit(int byte) { return float(byte) / 255.f; }
inline Planes scaledPlanes(const NetRunner& runner, const uint8_t* picture) {
    return toPlanes<3>(picture, size_t(runner.width) * runner.height,
                       [&](int byte) { return (float(byte) - runner.mean) / runner.scale; });
}

// Notes where the person is, for the next run: 127, elsewhere 0.
inline void labelPerson(NetRunner& runner, const float* scores) {
    const size_t size = runner.labelMask.size();
    // Equal scores count as the person, while a NaN compares false and gives 0.
    for (size_t i = 0; i < size; ++i) runner.labelMask[i] = scores[i] - scores[size + i] <= 0.f ? 127 : 0;
}

// Stretches values of 0 and above to 0 .. 255; equal ones become 0.
inline void stretch(const float* values, size_t count, uint8_t* out) {
    // NaN fails both comparisons below, so it never becomes an end of the range.
    float low = INFINITY, high = 0.f;
    for (size_t i = 0; i < count; ++i) {
        low = values[i] < low ? values[i] : low;
        high = values[i] > high ? values[i] : high;
    }
    // For 2, 4 and 6 the scale is 255 / 4 = 63.75, and 4 becomes 127.5, cut to 127. Without a
    // spread it is 0, which avoids a division by zero.
    const float scale = high > low ? 255.f / (high - low) : 0.f;
    for (size_t i = 0; i < count; ++i) {
        const float value = scale * (values[i] - low);
        // NaN is the one value that differs from itself. It has to be caught, because its
        // conversion to an integer is undefined.
        out[i] = value == value ? uint8_t(std::min(value, 255.f)) : 0;
    }
}
