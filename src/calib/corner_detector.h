// Finds well-textured points that can be followed from one view into the other.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

// What the corner search looks for.
struct CornerDetectParams {
    int32_t maxCorners = 250;
    // Of the strongest response; weaker corners are dropped. Responses grow with the fourth power of the contrast:
    // corners count down to about a seventh of the strongest one's. With only the most contrasty thing to go by, the
    // views would fit there alone, and the rest would get any depth.
    double qualityLevel = 0.0005;
    double minDistance = 15;  // pixels between two corners; below 1: any
    int32_t blockSize = 3;    // side of the window that a corner is judged by, 1 to 45
    bool useHarris = true;    // else the smaller eigenvalue
    double harrisK = 0.04;
};

struct CornerPoint {
    float x, y;  // whole pixels
    float response;
};

// Searches a gray view of at least 3 x 3 pixels. Writes up to maxCorners corners, strongest first, and their number.
// mask (null: none) has the image's stride; only where it is non-zero can corners lie.
// QVX_BAD_ARGUMENT for parameters out of range, with count untouched; QVX_NO_MEMORY.
uint32_t caliDetectCorners(const uint8_t* image, int32_t stride, int32_t height, int32_t width, CornerPoint* corners,
                           int32_t* count, const CornerDetectParams* params, const uint8_t* mask = nullptr);

// Hands out records by their `response`, largest first, until take(record) answers false; puts as many of them in
// order as that needs. Which of several equal corners gets into a full grid cell depends on where equal records end
// up, so this is a fixed algorithm and not std::sort: a quicksort with a median of three (of nine above 40 records)
// that gathers equal records beside the pivot.
template <class T, class Take>
void caliTakeByResponse(T* records, int32_t n, Take&& take) {
    auto before = [](const T& a, const T& b) { return a.response > b.response; };
    auto median = [&](T* a, T* b, T* c) {
        if (before(*a, *b)) return before(*b, *c) ? b : before(*a, *c) ? c : a;
        return before(*c, *b) ? b : before(*a, *c) ? a : c;
    };
    struct Run {
        T *first, *end;
        bool sorted;
    };
    std::vector<Run> waiting;  // the strongest on top
    if (n > 0) waiting.push_back({records, records + n, false});
    while (!waiting.empty()) {
        const auto [first, end, sorted] = waiting.back();
        waiting.pop_back();
        const auto count = static_cast<int32_t>(end - first);
        bool swapped = false;
        if (!sorted && count > 7) {
            T *low = first, *middle = first + count / 2, *high = end - 1;
            if (count > 40) {
                const int32_t d = count / 8;
                low = median(low, low + d, low + 2 * d);
                middle = median(middle - d, middle, middle + d);
                high = median(high - 2 * d, high - d, high);
            }
            T* const pivot = first;
            T* const chosen = median(low, middle, high);
            if (chosen != pivot) std::swap(*chosen, *pivot);

            // Equal records collect in [first, equalLeft) and (equalRight, end).
            T *left = first + 1, *equalLeft = left, *right = end - 1, *equalRight = right;
            for (;;) {
                for (; left <= right && !before(*pivot, *left); ++left) {
                    if (before(*left, *pivot)) continue;
                    if (left > equalLeft) std::swap(*equalLeft, *left);
                    ++equalLeft;
                    swapped = true;
                }
                for (; left <= right && !before(*right, *pivot); --right) {
                    if (before(*pivot, *right)) continue;
                    if (right < equalRight) std::swap(*equalRight, *right);
                    --equalRight;
                    swapped = true;
                }
                if (left > right) break;
                std::swap(*left++, *right--);
                swapped = true;
            }
            if (swapped) {
                const auto stronger = left - equalLeft, weaker = equalRight - right;
                const auto equalBefore = std::min(equalLeft - first, stronger);
                const auto equalBehind = std::min(end - 1 - equalRight, weaker);
                std::swap_ranges(first, first + equalBefore, left - equalBefore);
                std::swap_ranges(left, left + equalBehind, end - equalBehind);
                waiting.push_back({end - weaker, end, false});
                waiting.push_back({first + stronger, end - weaker, true});
                waiting.push_back({first, first + stronger, false});
                continue;
            }
        }
        if (!sorted)  // short, or nearly in order already
            for (T* p = first + 1; p < end; ++p)
                for (T* q = p; q > first && before(q[0], q[-1]); --q) std::swap(q[0], q[-1]);
        for (T* p = first; p < end; ++p)
            if (!take(*p)) return;
    }
}

template <class T>
void caliSortByResponse(T* records, int32_t n) {
    caliTakeByResponse(records, n, [](const T&) { return true; });
}
