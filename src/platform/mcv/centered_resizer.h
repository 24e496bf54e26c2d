// The core of all resizers with centre-aligned positions (resize_centered.h): one plane, in the way that Mode samples a
// row and blends two.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

#include "platform/mcv/mcv_status.h"

// One source row at the W destination columns: between columns x0 and x1, with f / 256 of x1.
inline void mcvResizeSampleRowLinear(const uint8_t* srcRow, uint16_t* out, int32_t W, const uint16_t* x0,
                                     const uint16_t* x1, const uint16_t* f) {
    for (int32_t x = 0; x < W; ++x) out[x] = uint16_t(srcRow[x0[x]] * (256 - f[x]) + srcRow[x1[x]] * f[x]);
}

// Two such rows together, with f / 256 of row1.
inline void mcvResizeBlendRowsLinear(const uint16_t* row0, const uint16_t* row1, uint8_t* dst, int32_t W, uint32_t f) {
    for (int32_t x = 0; x < W; ++x) dst[x] = uint8_t((row0[x] * (256 - f) + row1[x] * f) >> 16);
}

namespace mcv::centered {

struct Linear {
    using Value = uint16_t;
    static constexpr auto sample = mcvResizeSampleRowLinear;
    static constexpr auto blend = mcvResizeBlendRowsLinear;
};

// Between samples `first` and `second`, with weight / 256 of the second.
struct Tap {
    int first, second, weight;
};

// Fused rounds the position once, as the gray columns have it; it moves a weight here and there.
template <bool Fused>
Tap tapAt(int d, float scale, int size) {
    const float center = float(d) + 0.5f;
    const float s = Fused ? std::fma(center, scale, -0.5f) : center * scale - 0.5f;
    if (s < 0) return {0, 0, 0};
    const int i = std::min(int(s), size - 1);
    return {i, std::min(i + 1, size - 1), int((s - float(i)) * 256)};
}

struct SourcePlane {
    const uint8_t* data;
    int width, height, pitch;
};

template <class Mode, bool Fused>
class PlaneResizer {
public:
    PlaneResizer(uint8_t* buffer, const SourcePlane& src, int width, int height)
        : src_(src), width_(width), scaleY_(float(src.height) / float(height)) {
        auto* entries = reinterpret_cast<uint16_t*>(buffer);
        x0_ = entries;
        x1_ = entries + width;
        f_ = entries + 2 * width;
        upper_ = reinterpret_cast<typename Mode::Value*>(entries + 3 * width);
        lower_ = reinterpret_cast<typename Mode::Value*>(entries + 4 * width);
        const float scale = float(src.width) / float(width);
        for (int x = 0; x < width; ++x) {
            const Tap t = tapAt<Fused>(x, scale, src.width);
            x0_[x] = uint16_t(t.first);
            x1_[x] = uint16_t(t.second);
            f_[x] = uint16_t(t.weight);
        }
    }

    // Writes destination row y and returns the upper one of its source rows.
    int row(int y, uint8_t* out) {
        const Tap t = tapAt<false>(y, scaleY_, src_.height);
        if (t.first == heldLower_ && t.first != heldUpper_) {
            std::swap(upper_, lower_);
            load(lower_, t.second);
        } else if (t.first != heldUpper_ || t.second != heldLower_) {
            load(upper_, t.first);
            load(lower_, t.second);
        }
        heldUpper_ = t.first;
        heldLower_ = t.second;
        Mode::blend(upper_, lower_, out, width_, t.weight);
        return t.first;
    }

    int leftColumn(int x) const { return x0_[x]; }

private:
    void load(typename Mode::Value* out, int row) {
        Mode::sample(src_.data + int64_t(row) * src_.pitch, out, width_, x0_, x1_, f_);
    }

    SourcePlane src_;
    int width_;
    float scaleY_;
    uint16_t *x0_, *x1_, *f_;
    typename Mode::Value *upper_, *lower_;
    int heldUpper_ = -1, heldLower_ = -1;
};

template <class Mode>
int32_t resizeGray(uint8_t* buffer, int32_t bufferSize, const SourcePlane& src, uint8_t* dst, int width, int height,
                   int pitch, int firstRow, int endRow) {
    if (!buffer || !src.data || !dst) return MCV_NULL;
    if (bufferSize < int64_t(10) * width) return MCV_REFUSED;
    if (width < 1 || firstRow >= endRow) return MCV_OK;
    PlaneResizer<Mode, true> plane(buffer, src, width, height);
    for (int y = firstRow; y < endRow; ++y) plane.row(y, dst + int64_t(y) * pitch);
    return MCV_OK;
}

}  // namespace mcv::centered
