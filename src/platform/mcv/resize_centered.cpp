// One resizer for a plane, linear or nearest, behind all the centre-aligned names.
#include "platform/mcv/resize_centered.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "platform/image_desc.h"

namespace {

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

struct Linear {
    using Value = uint16_t;
    static constexpr auto sample = mcvResizeSampleRowLinear;
    static constexpr auto blend = mcvResizeBlendRowsLinear;
};
struct Nearest {
    using Value = uint8_t;
    static constexpr auto sample = mcvResizeSampleRowNearest;
    static constexpr auto blend = mcvResizeBlendRowsNearest;
};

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

SourcePlane lumaOf(const ImageDesc& image) { return {image.plane[0], image.width, image.height, image.pitch[0]}; }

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

// Chroma samples of `Bytes` bytes (a pair, or one of a plane of its own) in each of the planes after the luma.
template <class Mode, int Planes, int Bytes>
int32_t resize420(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst, int firstRow,
                  int endRow) {
    if (!buffer || !src || !dst) return MCV_NULL;
    for (int p = 0; p <= Planes; ++p)
        if (!src->plane[p] || !dst->plane[p]) return MCV_NULL;
    if (bufferSize < int64_t(12) * dst->width) return MCV_REFUSED;
    if (dst->width < 1 || firstRow >= endRow) return MCV_OK;
    PlaneResizer<Mode, false> luma(buffer, lumaOf(*src), dst->width, dst->height);
    for (int y = firstRow; y < endRow; ++y) {
        const int upper = luma.row(y, dst->plane[0] + int64_t(y) * dst->pitch[0]);
        if (y % 2 || y / 2 >= dst->height / 2) continue;
        const int row = std::min(upper / 2, src->height / 2 - 1);
        for (int p = 1; p <= Planes; ++p) {
            const uint8_t* from = src->plane[p] + int64_t(row) * src->pitch[p];
            uint8_t* to = dst->plane[p] + int64_t(y / 2) * dst->pitch[p];
            for (int k = 0; k < dst->width / 2; ++k) {
                const int sample = std::min(luma.leftColumn(2 * k) / 2, src->width / 2 - 1);
                std::memcpy(to + Bytes * k, from + Bytes * sample, Bytes);
            }
        }
    }
    return MCV_OK;
}

// dstFirst and dstSecond take the first and second bytes of the pairs.
int32_t resizeToPlanes(uint8_t* buffer, int32_t bufferSize, const SourcePlane& luma, const uint8_t* pairs,
                       int pairsPitch, uint8_t* dstY, int dstYPitch, uint8_t* dstFirst, int firstPitch,
                       uint8_t* dstSecond, int secondPitch, int width, int height) {
    if (!buffer || !luma.data || !pairs || !dstY || !dstFirst || !dstSecond) return MCV_NULL;
    if (std::min({luma.width, luma.height, width, height}) < 3) return MCV_REFUSED;
    const int32_t status = resizeGray<Linear>(buffer, bufferSize, luma, dstY, width, height, dstYPitch, 0, height);
    if (status != MCV_OK) return status;

    auto step = [](int from, int to) { return ((uint32_t(from / 2) << 16) + uint32_t(to) / 4) / uint32_t(to / 2); };
    auto sample = [](int i, uint32_t step, int size) {
        return int(std::min<uint64_t>(uint64_t(i) * step >> 16, uint64_t(size / 2 - 1)));
    };
    const uint32_t stepX = step(luma.width, width), stepY = step(luma.height, height);
    for (int y = 0; y < height / 2; ++y) {
        const uint8_t* row = pairs + int64_t(sample(y, stepY, luma.height)) * pairsPitch;
        for (int x = 0; x < width / 2; ++x) {
            const uint8_t* pair = row + 2 * sample(x, stepX, luma.width);
            dstFirst[int64_t(y) * firstPitch + x] = pair[0];
            dstSecond[int64_t(y) * secondPitch + x] = pair[1];
        }
    }
    return MCV_OK;
}

}  // namespace

void mcvResizeSampleRowLinear(const uint8_t* srcRow, uint16_t* out, int32_t W, const uint16_t* x0, const uint16_t* x1,
                              const uint16_t* f) {
    for (int32_t x = 0; x < W; ++x) out[x] = uint16_t(srcRow[x0[x]] * (256 - f[x]) + srcRow[x1[x]] * f[x]);
}

void mcvResizeBlendRowsLinear(const uint16_t* row0, const uint16_t* row1, uint8_t* dst, int32_t W, uint32_t f) {
    for (int32_t x = 0; x < W; ++x) dst[x] = uint8_t((row0[x] * (256 - f) + row1[x] * f) >> 16);
}

void mcvResizeSampleRowNearest(const uint8_t* srcRow, uint8_t* out, int32_t W, const uint16_t* x0, const uint16_t* x1,
                               const uint16_t* f) {
    for (int32_t x = 0; x < W; ++x) out[x] = srcRow[f[x] < 128 ? x0[x] : x1[x]];
}

void mcvResizeBlendRowsNearest(const uint8_t* row0, const uint8_t* row1, uint8_t* dst, int32_t W, int32_t f) {
    std::memcpy(dst, f < 128 ? row0 : row1, size_t(W));
}

int32_t mcvResizeGrayNearestRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst,
                                 int32_t firstRow, int32_t endRow) {
    return resizeGray<Nearest>(buffer, bufferSize, lumaOf(*src), dst->plane[0], dst->width, dst->height, dst->pitch[0],
                               firstRow, endRow);
}

int32_t mcvResizeGrayLinearRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst,
                                int32_t firstRow, int32_t endRow) {
    return resizeGray<Linear>(buffer, bufferSize, lumaOf(*src), dst->plane[0], dst->width, dst->height, dst->pitch[0],
                              firstRow, endRow);
}

int32_t mcvResizeNV21NearestRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst,
                                 int32_t firstRow, int32_t endRow) {
    return resize420<Nearest, 1, 2>(buffer, bufferSize, src, dst, firstRow, endRow);
}

int32_t mcvResizeNV21LinearRows(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst,
                                int32_t firstRow, int32_t endRow) {
    return resize420<Linear, 1, 2>(buffer, bufferSize, src, dst, firstRow, endRow);
}

int32_t mcvResizeGray(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                      int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch) {
    return resizeGray<Linear>(buffer, bufferSize, {src, srcWidth, srcHeight, srcPitch}, dst, dstWidth, dstHeight,
                              dstPitch, 0, dstHeight);
}

int32_t mcvResizeGrayNearest(uint8_t* buffer, int32_t bufferSize, const uint8_t* src, int32_t srcWidth,
                             int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                             int32_t dstPitch) {
    return resizeGray<Nearest>(buffer, bufferSize, {src, srcWidth, srcHeight, srcPitch}, dst, dstWidth, dstHeight,
                               dstPitch, 0, dstHeight);
}

int32_t mcvResizeNV21Nearest(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst) {
    return resize420<Nearest, 1, 2>(buffer, bufferSize, src, dst, 0, dst ? dst->height : 0);
}

int32_t mcvResizeNV21Linear(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst) {
    return resize420<Linear, 1, 2>(buffer, bufferSize, src, dst, 0, dst ? dst->height : 0);
}

int32_t mcvResizeI420(uint8_t* buffer, int32_t bufferSize, const ImageDesc* src, const ImageDesc* dst) {
    return resize420<Linear, 2, 1>(buffer, bufferSize, src, dst, 0, dst ? dst->height : 0);
}

int32_t mcvResizeNV21ToI420(uint8_t* buffer, int32_t bufferSize, const uint8_t* srcY, int32_t srcYPitch,
                            const uint8_t* srcVU, int32_t srcVUPitch, int32_t srcWidth, int32_t srcHeight,
                            uint8_t* dstY, int32_t dstYPitch, uint8_t* dstU, int32_t dstUPitch, uint8_t* dstV,
                            int32_t dstVPitch, int32_t dstWidth, int32_t dstHeight) {
    return resizeToPlanes(buffer, bufferSize, {srcY, srcWidth, srcHeight, srcYPitch}, srcVU, srcVUPitch, dstY,
                          dstYPitch, dstV, dstVPitch, dstU, dstUPitch, dstWidth, dstHeight);
}

int32_t mcvResizeNV12ToI420(uint8_t* buffer, int32_t bufferSize, const uint8_t* srcY, int32_t srcYPitch,
                            const uint8_t* srcUV, int32_t srcUVPitch, int32_t srcWidth, int32_t srcHeight,
                            uint8_t* dstY, int32_t dstYPitch, uint8_t* dstU, int32_t dstUPitch, uint8_t* dstV,
                            int32_t dstVPitch, int32_t dstWidth, int32_t dstHeight) {
    return resizeToPlanes(buffer, bufferSize, {srcY, srcWidth, srcHeight, srcYPitch}, srcUV, srcUVPitch, dstY,
                          dstYPitch, dstU, dstUPitch, dstV, dstVPitch, dstWidth, dstHeight);
}
