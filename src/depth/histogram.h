// Counts of 8-bit disparities, and what the clean-ups read from them. 0 means "no value" and is never counted.
#pragma once

#include <algorithm>
#include <cstdint>

struct DisparityHistogram {
    uint32_t count[256] = {};
    uint32_t total = 0;

    void add(uint8_t disparity) {
        if (!disparity) return;
        ++count[disparity];
        ++total;
    }
    // The mean of those `span` neighbouring values that are the most frequent together, the smallest of several; 0 when
    // nothing was counted. Disparities lie between whole pixels: the most frequent single one would be that of the
    // flattest thing, not of the largest.
    int32_t mode(int32_t span) const {
        uint64_t most = 0, mean = 0;
        for (int32_t first = 1; first < 256; ++first) {
            uint64_t pixels = 0, sum = 0;
            for (int32_t v = first; v < std::min(first + span, 256); ++v)
                pixels += count[v], sum += uint64_t(v) * count[v];
            if (pixels > most) most = pixels, mean = (sum + pixels / 2) / pixels;
        }
        return static_cast<int32_t>(mean);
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
