// Detected boxes: sorting them by score and dropping those that overlap a better one.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

struct ScoredBox {
    float xmin, ymin, xmax, ymax;
    float score;
    uint32_t label;
};

// Highest score first. Equal scores end up in an order of their own, which results rely on, so no other
// sort can take its place.
inline void mcSortByScoreDesc(ScoredBox* boxes, int32_t first, int32_t last) {
    while (first < last) {
        const float pivot = boxes[(first + last) / 2].score;
        int32_t i = first, j = last;
        while (i <= j) {
            while (boxes[i].score > pivot) ++i;
            while (boxes[j].score < pivot) --j;
            if (i <= j) std::swap(boxes[i++], boxes[j--]);
        }
        // The two parts don't touch each other; the shorter one goes first, which bounds the depth.
        if (j - first < last - i) {
            mcSortByScoreDesc(boxes, first, j);
            first = i;
        } else {
            mcSortByScoreDesc(boxes, i, last);
            last = j;
        }
    }
}

// Keeps, of `count` boxes in the order of their scores, each that overlaps none kept before it by more
// than the threshold (shared area / joint area). `border` is 1 where both edges of a box are pixels of it.
inline std::vector<ScoredBox> suppressOverlaps(const ScoredBox* boxes, int32_t count, float threshold, float border) {
    const auto area = [=](const ScoredBox& b) { return (b.xmax - b.xmin + border) * (b.ymax - b.ymin + border); };
    const auto shared = [=](const ScoredBox& a, const ScoredBox& b) {
        if (a.xmin > b.xmax || a.xmax < b.xmin || a.ymin > b.ymax || a.ymax < b.ymin) return 0.f;
        const float width = std::min(a.xmax, b.xmax) - std::max(a.xmin, b.xmin) + border;
        const float height = std::min(a.ymax, b.ymax) - std::max(a.ymin, b.ymin) + border;
        return width * height;
    };
    std::vector<ScoredBox> kept;
    for (int32_t i = 0; i < count; ++i) {
        const ScoredBox& box = boxes[i];
        const bool overlaps = std::any_of(kept.begin(), kept.end(), [&](const ScoredBox& other) {
            const float both = shared(box, other);
            return both / ((area(box) + area(other)) - both) > threshold;
        });
        if (!overlaps) kept.push_back(box);
    }
    return kept;
}
