// Labels, and the clean-up of doubtful regions.
#include "kestrix/depth_map_estimator/regions.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/numeric.h"
#include "platform/status.h"

void kxDisjointSetCreate(MHandle memory, KxDisjointSet* set, int32_t n) {
    set->elements = static_cast<KxDisjointSet::Element*>(MMemAlloc(memory, n * sizeof(KxDisjointSet::Element)));
    if (!set->elements) return;
    for (int32_t i = 0; i < n; ++i) set->elements[i] = {0, i, 1};
    set->setCount = uint32_t(n);
}

void kxDisjointSetFree(MHandle memory, KxDisjointSet* set) {
    if (set->elements) MMemFree(memory, set->elements);
}

int32_t kxDisjointSetFind(KxDisjointSet* set, int32_t i) {
    int32_t root = i;
    while (set->elements[root].parent != root) root = set->elements[root].parent;
    return set->elements[i].parent = root;
}

void kxDisjointSetUnion(KxDisjointSet* set, int32_t a, int32_t b) {
    KxDisjointSet::Element* e = set->elements;
    if (e[a].rank > e[b].rank) std::swap(a, b);
    e[a].parent = b;
    e[b].size += e[a].size;
    if (e[a].rank == e[b].rank) ++e[b].rank;
    --set->setCount;
}

uint32_t kxLabelRegions(MHandle memory, const uint8_t* map, uint32_t* labels, int32_t width, int32_t height) {
    constexpr uint32_t kLastLabel = 99998;
    const int32_t size = width * height;
    KxDisjointSet set;
    kxDisjointSetCreate(memory, &set, size);
    if (!set.elements) return 0;
    auto join = [&](int32_t i, int32_t j) {
        if (map[i] != map[j]) return;
        const int32_t a = kxDisjointSetFind(&set, i), b = kxDisjointSetFind(&set, j);
        if (a != b) kxDisjointSetUnion(&set, a, b);
    };
    for (int32_t y = 0, i = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x, ++i) {
            if (x + 1 < width) join(i, i + 1);
            if (y + 1 < height) join(i, i + width);
        }
    // A root's label lies in its rank, which nobody needs any more.
    for (int32_t i = 0; i < size; ++i) set.elements[i].rank = 0;
    uint32_t next = 1;
    for (int32_t i = 0; i < size; ++i) {
        int32_t& label = set.elements[kxDisjointSetFind(&set, i)].rank;
        if (label == 0) {
            label = int32_t(next);
            next = std::min(next + 1, kLastLabel);
        }
        labels[i] = uint32_t(label);
    }
    kxDisjointSetFree(memory, &set);
    return next;
}

namespace {

constexpr uint32_t kMostRegions = 1199;

struct KxRegionInfo {
    int32_t value = 0, count = 0;
    int64_t confidence = 0, intensity = 0, squares = 0;  // sums
    bool replace = false;
    int32_t minX = INT32_MAX, maxX = 0, minY = INT32_MAX, maxY = 0;
};

// Which regions touch each other: a row of bits for each.
class Neighbours {
public:
    Neighbours(MHandle memory, uint32_t regions)
        : words_((regions + 63) / 64), bits_(size_t(words_) * regions, memory) {
        std::fill(bits_.begin(), bits_.end(), uint64_t(0));
    }
    void connect(uint32_t a, uint32_t b) {
        row(a)[b / 64] |= uint64_t(1) << b % 64;
        row(b)[a / 64] |= uint64_t(1) << a % 64;
    }
    // In rising order.
    template <class Visit>
    void forEach(uint32_t region, const Visit& visit) const {
        for (uint32_t w = 0; w < words_; ++w)
            for (uint64_t rest = row(region)[w]; rest; rest &= rest - 1) visit(w * 64 + __builtin_ctzll(rest));
    }
    int count(uint32_t region) const {
        int n = 0;
        for (uint32_t w = 0; w < words_; ++w) n += __builtin_popcountll(row(region)[w]);
        return n;
    }

private:
    uint64_t* row(uint32_t region) const { return bits_.data() + size_t(region) * words_; }
    uint32_t words_;
    Buffer<uint64_t> bits_;
};

bool isDoubtful(const KxRegionInfo& r, int neighbours, int blocks, int D) {
    const int64_t mean = r.intensity / (r.count + 1), variance = r.squares / (r.count + 1) - mean * mean;
    const bool isSmall = r.count < blocks / 100;
    const bool fillsItsBox = (r.maxX + 1 - r.minX) * (r.maxY + 1 - r.minY) * 8 < r.count * 10;
    const int rim = kxRegionRim(D);
    return (neighbours <= 1 && isSmall) || r.value < rim || r.value > D - rim ||
           (variance < 2000 && isSmall && fillsItsBox) || r.count < blocks / 400;
}

}  // namespace

void kxRegionFilter(MHandle memory, const uint8_t* gray, uint8_t* map, const uint8_t* confidence, int32_t gridWidth,
                    int32_t gridHeight, int32_t D) {
    guarded([&] {
        const int blocks = gridWidth * gridHeight;
        const Buffer<uint32_t> labels(blocks, memory);
        const uint32_t end = kxLabelRegions(memory, map, labels.data(), gridWidth, gridHeight);
        if (end - 1 > kMostRegions) return QVX_OK;  // also when it failed
        const Buffer<KxRegionInfo> regions(end, memory);
        Neighbours neighbours(memory, end);
        std::fill(regions.begin(), regions.end(), KxRegionInfo());
        for (int32_t y = 0, i = 0; y < gridHeight; ++y)
            for (int32_t x = 0; x < gridWidth; ++x, ++i) {
                KxRegionInfo& r = regions[labels[i]];
                r.value = map[i];
                ++r.count;
                r.confidence += confidence[i];
                r.intensity += gray[i];
                r.squares += gray[i] * gray[i];
                r.minX = std::min(r.minX, x);
                r.maxX = std::max(r.maxX, x);
                r.minY = std::min(r.minY, y);
                r.maxY = std::max(r.maxY, y);
                if (x + 1 < gridWidth && labels[i] != labels[i + 1]) neighbours.connect(labels[i], labels[i + 1]);
                if (y + 1 < gridHeight && labels[i] != labels[i + gridWidth])
                    neighbours.connect(labels[i], labels[i + gridWidth]);
            }
        for (uint32_t l = 1; l < end; ++l) regions[l].replace = isDoubtful(regions[l], neighbours.count(l), blocks, D);

        // From the trusted regions inwards, until nothing changes any more.
        for (bool changed = true; changed;) {
            changed = false;
            for (uint32_t l = 1; l < end; ++l) {
                if (!regions[l].replace) continue;
                float weights = 0, values = 0;
                neighbours.forEach(l, [&](uint32_t other) {
                    const KxRegionInfo& r = regions[other];
                    const float weight = r.replace ? 0.f : std::sqrt(float(r.confidence));
                    if (!(weight > weights)) return;  // only who outweighs all before
                    weights += weight;
                    values += weight * float(r.value);
                });
                if (weights == 0) continue;
                regions[l].value = int32_t(values / weights);
                regions[l].replace = false;
                changed = true;
            }
        }
        for (int i = 0; i < blocks; ++i) map[i] = uint8_t(regions[labels[i]].value);
        return QVX_OK;
    });
}
