// Random samples that are the same on every run.
#pragma once

#include <algorithm>
#include <cstdint>

class KxSampler {
public:
    explicit KxSampler(int count) : count_(static_cast<uint32_t>(count)) {}

    // Fills sample with different indexes below count. False when one isn't found in that many draws.
    bool draw(int* sample, int size, int draws) {
        if (count_ == 0) return false;
        for (int i = 0; i < size; ++i) {
            int left = draws;
            do {
                if (left-- == 0) return false;
                sample[i] = static_cast<int>(next() % count_);
            } while (std::find(sample, sample + i, sample[i]) != sample + i);
        }
        return true;
    }

private:
    uint32_t next() { return state_ = (state_ * 214013u + 2531011u) >> 16 & 0x7FFF; }

    uint32_t count_, state_ = 20151314;
};
