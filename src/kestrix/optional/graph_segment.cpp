/*
 * Grows segments by joining pixels in a disjoint-set forest, from the weakest edge to the
 * strongest. findEdges delivers the edges in that order, and kxGraphSegment goes through them
 * once, so the order decides the result. Each root has a threshold that falls as its segment
 * grows. Afterwards the roots are numbered in scan order, and the largest segments are ranked into
 * the mask. Running out of memory ends the work inside guarded and leaves the return value at 0.
 */
#include "kestrix/optional/graph_segment.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <vector>

#include "kestrix/depth_map_estimator/regions.h"
#include "kestrix/optional/linear_algebra.h"
#include "platform/status.h"

namespace {

constexpr uint32_t kStrongest = 4096, kLastLabel = 99998, kMarked = 6;

struct KxGraphEdge {
    uint32_t weight;
    int32_t a, b;
};

// Weights of both edges of a pixel come from how much the picture bends there.
std::vector<KxGraphEdge> findEdges(const uint8_t* pixels, int width, int height) {
    std::vector<KxGraphEdge> edges;
    auto weigh = [&](int at, int next, int before) {
        uint32_t sum = 0;
        for (int c = 0; c < 3; ++c) {
            // At the left and top borders `before` is the pixel itself, and the bend becomes the
            // plain difference to the next pixel.
            const int bend = 2 * pixels[3 * at + c] - pixels[3 * next + c] - pixels[3 * before + c];
            sum += uint32_t(bend * bend);
        }
        // The weight is 512 times the root of sum: 16 gives 2048, and 63 still stays below
        // kStrongest. Stopping at 64 also keeps the shift within 32 bits.
        return sum >= 64 ? kStrongest : kxIntegerSqrt(sum << 18);
    };
    for (int y = 0; y + 1 < height; ++y)
        for (int x = 0; x + 1 < width; ++x) {
            const int at = y * width + x;
            edges.push_back({weigh(at, at + 1, x ? at - 1 : at), at, at + 1});
            edges.push_back({weigh(at, at + width, y ? at - width : at), at, at + width});
        }
    // Weights are compared in steps of 128, and a stable sort keeps scan order within a step, so
    // equal input gives equal segments.
    std::stable_sort(edges.begin(), edges.end(),
                     [](const KxGraphEdge& p, const KxGraphEdge& q) { return p.weight / 128 < q.weight / 128; });
    return edges;
}

// A forest that frees itself.
struct Forest : KxDisjointSet {
    MHandle memory;
    Forest(MHandle m, int32_t n) : memory(m) {
        kxDisjointSetCreate(memory, this, n);
        if (!elements) throw std::bad_alloc();
    }
    Forest(const Forest&) = delete;
    ~Forest() { kxDisjointSetFree(memory, this); }
};

}  // namespace

void* kxSegContextCreate(MHandle memory) {
    constexpr size_t kSize = 144;
    void* context = MMemAlloc(memory, kSize);
    if (!context) return nullptr;
    std::memset(context, 0, kSize);
    std::memcpy(context, &memory, sizeof memory);
    return context;
}

uint32_t kxGraphSegment(MHandle memory, const ImageDesc* image, ImageDesc* mask, uint32_t k) {
    const int width = image->width, height = image->height, size = width * height;
    uint32_t next = 0;
    guarded([&] {
        Forest set(memory, size);
        const auto readiness = int32_t(k * kStrongest);
        std::vector<int32_t> threshold(size, readiness);
        for (const KxGraphEdge& e : findEdges(image->plane[0], width, height)) {
            const int32_t a = kxDisjointSetFind(&set, e.a), b = kxDisjointSetFind(&set, e.b);
            const auto weight = int32_t(e.weight);
            // An edge of kStrongest never joins anything, however high the thresholds are.
            if (a == b || e.weight == kStrongest || weight > threshold[a] || weight > threshold[b]) continue;
            kxDisjointSetUnion(&set, a, b);
            const int32_t root = kxDisjointSetFind(&set, a);
            // The bonus shrinks with size: for k = 2 a single pixel has 8192, and a pair joined by
            // a weight of 512 has 512 + 8192 / 2 = 4608. k * kStrongest has to fit in 32 signed
            // bits.
            threshold[root] = weight + readiness / set.elements[root].size;
        }

        std::vector<uint32_t> rootLabel(size), labels(size), counts(kLastLabel + 1);
        uint32_t label = 1;
        for (int i = 0; i < size; ++i) {
            uint32_t& own = rootLabel[kxDisjointSetFind(&set, i)];
            if (own == 0) {
                own = label;
                // Once the numbers run out, further segments share kLastLabel, which keeps counts
                // within its size.
                label = std::min(label + 1, kLastLabel);
            }
            ++counts[labels[i] = own];
        }
        std::vector<uint8_t> rank(counts.size());
        for (uint32_t r = 1; r <= std::min(kMarked, label - 1); ++r) {
            const auto largest = std::max_element(counts.begin(), counts.begin() + label);  // not the shared last label
            rank[largest - counts.begin()] = uint8_t(r);
            *largest = 0;
        }
        for (int i = 0; i < size; ++i) mask->plane[0][i] = rank[labels[i]];
        next = label;
        return QVX_OK;
    });
    return next;
}
