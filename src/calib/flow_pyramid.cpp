// Builds the pyramids: a 5 x 5 Gaussian before every halving.
#include "calib/flow_pyramid.h"

#include <cstring>

namespace {

// Rows of one level with room for its margin on both sides.
struct Plane {
    uint8_t* data;  // pixel (0, 0)
    int stride, width, height, margin;
    uint8_t* row(int y) const { return data + static_cast<ptrdiff_t>(y) * stride; }
};

// Outwards on both sides at once: what is mirrored is there already, even when the margin is wider than the level.
void fillMargin(const Plane& p) {
    for (int y = 0; y < p.height; ++y) {
        uint8_t *first = p.row(y), *last = first + p.width - 1;
        for (int i = 1; i <= p.margin; ++i) {
            first[-i] = first[i];
            last[i] = last[-i];
        }
    }
    auto copyRow = [&](int to, int from) { std::memcpy(p.row(to) - p.margin, p.row(from) - p.margin, p.stride); };
    for (int i = 1; i <= p.margin; ++i) {
        copyRow(-i, i);
        copyRow(p.height - 1 + i, p.height - 1 - i);
    }
}

// The margin of src is filled already, which spares this loop all questions about edges.
void halve(const Plane& src, const Plane& dst) {
    const int width = dst.width;
    std::vector<uint16_t> columns(2 * width + 4);
    for (int y = 0; y < dst.height; ++y) {
        const uint8_t *r0 = src.row(2 * y - 2) - 2, *r1 = src.row(2 * y - 1) - 2, *r2 = src.row(2 * y) - 2;
        const uint8_t *r3 = src.row(2 * y + 1) - 2, *r4 = src.row(2 * y + 2) - 2;
        uint16_t* __restrict sum = columns.data();
        for (int x = 0; x < 2 * width + 3; ++x)
            sum[x] = static_cast<uint16_t>(r0[x] + r4[x] + 4 * (r1[x] + r3[x]) + 6 * r2[x]);
        uint8_t* __restrict out = dst.row(y);
        for (int x = 0; x < width; ++x) {
            const int i = 2 * x;
            const auto total =
                static_cast<uint16_t>(sum[i] + sum[i + 4] + 4 * (sum[i + 1] + sum[i + 3]) + 6 * sum[i + 2] + 128);
            out[x] = static_cast<uint8_t>(total >> 8);
        }
    }
}

}  // namespace

FlowPyramid caliBuildFlowPyramid(const uint8_t* image, int32_t stride, int32_t width, int32_t height,
                                 int32_t windowSize, int32_t maxLevel) {
    // Windows are read in steps of 16 pixels, and one more on each side for their gradients.
    const int margin = windowSize + 16;
    std::vector<Plane> planes;
    size_t total = 0;
    for (int w = width, h = height, level = 0;; w = (w + 1) / 2, h = (h + 1) / 2, ++level) {
        const int rowBytes = (w + 2 * margin + 15) & ~15;
        planes.push_back({nullptr, rowBytes, w, h, margin});
        total += static_cast<size_t>(rowBytes) * (h + 2 * margin);
        if (level == maxLevel || (w + 1) / 2 <= windowSize || (h + 1) / 2 <= windowSize) break;
    }

    FlowPyramid pyramid;
    pyramid.memory = Buffer<uint8_t>(total);
    uint8_t* next = pyramid.memory.data();
    for (size_t i = 0; i < planes.size(); ++i) {
        Plane& p = planes[i];
        p.data = next + static_cast<size_t>(margin) * p.stride + margin;
        next += static_cast<size_t>(p.stride) * (p.height + 2 * margin);
        if (i == 0) {
            for (int y = 0; y < height; ++y) std::memcpy(p.row(y), image + static_cast<ptrdiff_t>(y) * stride, width);
        } else {
            halve(planes[i - 1], p);
        }
        fillMargin(p);
        pyramid.levels.push_back({p.data, p.stride, p.width, p.height});
    }
    return pyramid;
}
