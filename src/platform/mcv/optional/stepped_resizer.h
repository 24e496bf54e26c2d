// The core of all resizers whose positions advance by a constant step (resize_stepped.h).
#pragma once

#include <cstdint>
#include <utility>

#include "platform/mcv/mcv_status.h"

namespace mcv::stepped {

// Walks from 0 in equal steps: sample() with weight() / 256, the rest of the weight on the sample after it.
class Steps {
public:
    Steps(int size, int count, int fractionBits)
        : bits_(fractionBits), size_(size), step_((int64_t(size) << bits_) / count) {
        drawBack();
    }
    int sample() const { return int(at_ >> bits_); }
    int weight() const { return int((((at_ >> bits_) + 1) << bits_) - at_) >> (bits_ - 8); }
    void next() {
        at_ += step_;
        drawBack();
    }

private:
    void drawBack() {
        if (at_ >= int64_t(size_ - 1) << bits_) at_ = int64_t(size_ - 2) << bits_;
    }
    int bits_, size_;
    int64_t step_, at_ = 0;
};

struct Samples {
    const uint8_t* data;
    int width, height, pitch;
};

// Resizes the first `Values` bytes of pixels that are `Stride` bytes long, row after row.
template <int Values, int Stride>
class Resizer {
public:
    // Scratch for this many bytes a destination column.
    static constexpr int kScratch = 4 + 4 * Values;

    Resizer(uint8_t* buffer, const Samples& src, int width, int height, int fractionBits = 16)
        : src_(src), width_(width), rows_(src.height, height, fractionBits) {
        column_ = reinterpret_cast<uint16_t*>(buffer);
        weight_ = column_ + width;
        upper_ = weight_ + width;
        lower_ = upper_ + Values * width;
        Steps columns(src.width, width, fractionBits);
        for (int x = 0; x < width; ++x, columns.next()) {
            column_[x] = uint16_t(columns.sample());
            weight_[x] = uint16_t(columns.weight());
        }
    }

    // The next destination row, Values bytes every `step`; returns the upper one of its two source rows.
    int row(uint8_t* out, int step = Values) {
        const int upper = rows_.sample();
        if (upper == held_ + 1 && held_ >= 0) {
            std::swap(upper_, lower_);
            load(upper + 1, lower_);
        } else if (upper != held_) {
            load(upper, upper_);
            load(upper + 1, lower_);
        }
        held_ = upper;
        const int w = rows_.weight();
        for (int x = 0; x < width_; ++x)
            for (int c = 0; c < Values; ++c)
                out[x * step + c] = uint8_t((upper_[x * Values + c] * w + lower_[x * Values + c] * (256 - w)) >> 16);
        rows_.next();
        return upper;
    }

    // The source column left of destination column x.
    int column(int x) const { return column_[x]; }

private:
    void load(int row, uint16_t* out) const {
        const uint8_t* in = src_.data + int64_t(row) * src_.pitch;
        for (int x = 0; x < width_; ++x)
            for (int c = 0; c < Values; ++c) {
                const uint8_t* s = in + column_[x] * Stride + c;
                out[x * Values + c] = uint16_t(s[0] * weight_[x] + s[Stride] * (256 - weight_[x]));
            }
    }

    Samples src_;
    int width_;
    Steps rows_;
    uint16_t *column_, *weight_, *upper_, *lower_;
    int held_ = -1;  // upper_ holds this source row, lower_ the next
};

inline int32_t check(const uint8_t* buffer, int32_t bufferSize, int bytesPerColumn, const Samples& src,
                     const uint8_t* dst, int width, int smallest = 2) {
    if (!buffer || !src.data || !dst) return MCV_NULL;
    const bool fits = bufferSize >= int64_t(bytesPerColumn) * width && src.width >= smallest && src.height >= smallest;
    return fits ? MCV_OK : MCV_REFUSED;
}

template <int Bytes>
int32_t resizePixels(uint8_t* buffer, const Samples& src, uint8_t* dst, int width, int height, int pitch) {
    if (width < 1 || height < 1) return MCV_OK;
    Resizer<Bytes, Bytes> image(buffer, src, width, height);
    for (int y = 0; y < height; ++y) image.row(dst + int64_t(y) * pitch);
    return MCV_OK;
}

}  // namespace mcv::stepped
