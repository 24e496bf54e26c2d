// Planes for testing image primitives, with padding after each row and guard bytes all around. Those made of noise, the
// sources, end with their last pixel, so that the address sanitizer sees a read beyond it.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

#include "platform/task_pool.h"

class Plane {
public:
    Plane(int width, int height, int bytes = 1, uint8_t fill = 0)
        : width(width), height(height), bytes(bytes), pitch(width * bytes + 5) {
        memory_.assign(size_t(pitch) * (height + 2), kGuard);
        for (int y = 0; y < height; ++y) std::fill_n(row(y), width * bytes, fill);
    }
    static Plane noise(int width, int height, int bytes = 1, uint32_t seed = 1) {
        Plane p(width, height, bytes);
        for (int y = 0; y < height; ++y)
            for (int i = 0; i < width * bytes; ++i) p.row(y)[i] = uint8_t((seed = seed * 1664525 + 1013904223) >> 24);
        p.memory_.resize(size_t(p.row(height - 1) - p.memory_.data()) + size_t(width) * bytes);
        p.memory_.shrink_to_fit();
        return p;
    }

    uint8_t* row(int y) { return memory_.data() + size_t(pitch) * (y + 1); }
    uint8_t* data() { return row(0); }
    cv::Mat mat() { return cv::Mat(height, width, CV_8UC(bytes), data(), size_t(pitch)); }

    // Beyond the borders the nearest pixel.
    int at(int x, int y, int channel = 0) const {
        x = std::clamp(x, 0, width - 1);
        y = std::clamp(y, 0, height - 1);
        return memory_[size_t(pitch) * (y + 1) + x * bytes + channel];
    }

    // Every byte is expected(x, y, channel), and nothing around the pixels changed.
    template <class Expected>
    testing::AssertionResult is(Expected&& expected) const {
        for (int y = -1; y <= height; ++y)
            for (int i = 0; i < pitch && size_t(pitch) * (y + 1) + i < memory_.size(); ++i) {
                const bool inside = y >= 0 && y < height && i < width * bytes;
                const int want = inside ? int(expected(i / bytes, y, i % bytes)) : kGuard;
                const int got = memory_[size_t(pitch) * (y + 1) + i];
                if (got != want)
                    return testing::AssertionFailure() << width << " x " << height << ": byte " << i << " of row " << y
                                                       << " is " << got << ", not " << want;
            }
        return testing::AssertionSuccess();
    }

    int width, height, bytes, pitch;

private:
    static constexpr uint8_t kGuard = 0xA5;
    std::vector<uint8_t> memory_;
};

// Smaller than any window or vector, odd ones, and some longer than a strip of working memory.
inline const std::vector<cv::Size> kPlaneSizes = {{1, 1},  {2, 1},   {1, 5},   {2, 2},   {5, 3},     {3, 16},
                                                  {17, 9}, {33, 17}, {64, 61}, {131, 7}, {2500, 19}, {9, 300}};

// The body runs without a pool and on one.
template <class Body>
void withAndWithoutPool(Body&& body) {
    static const TaskPool pool(parallelEngineCreate(nullptr, 4));
    body(nullptr);
    body(pool.get());
}
