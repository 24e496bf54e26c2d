// Counts of 8-bit disparities, and what the clean-ups read from them. 0 means "no value" and is never counted.
#pragma once

#include <cstdint>

struct DisparityHistogram {
    uint32_t count[256] = {};
    uint32_t total = 0;

    void add(uint8_t disparity) {
        if (!disparity) return;
        ++count[disparity];
        ++total;
    }
    // The most frequent value, the smallest of several; 0 when nothing was counted.
    int32_t mode() const {
        int32_t best = 0;
        for (int32_t v = 1; v < 256; ++v)
            if (count[v] > count[best]) best = v;
        return best;
    }
    // The first value, from 0 up or from 255 down, with more than perMille of the pixels on its side.
    int32_t low(uint32_t perMille) const {
        int32_t v = 0;
        for (uint32_t sum = 0; v < 255 && (sum += count[v]) <= threshold(perMille);) ++v;
        return v;
    }
    int32_t high(uint32_t perMille) const {
        int32_t v = 255;
        for (uint32_t sum = 0; v > 0 && (sum += count[v]) <= threshold(perMille);) --v;
        return v;
    }

private:
    uint32_t threshold(uint32_t perMille) const {
        return static_cast<uint32_t>((uint64_t(total) * perMille + 500) / 1000);
    }
};
