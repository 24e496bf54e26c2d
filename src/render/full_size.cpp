// The last steps at the size of the photograph.
#include "render/full_size.h"

#include <algorithm>

#include "platform/numeric.h"
#include "platform/scale.h"
#include "render/work_image.h"

// Doubles chroma planes and mixes the photograph's own pixels back into a rendered plane, in two
// functions that share no state. The enlargement writes its band of source rows to dst from row 0
// on, but reads one source row beyond the band, so that neighbouring bands join; only the
// picture's last row is paired with itself. The blend goes row by row and lets the blur values
// decide between copying one of its inputs and mixing both.
void bokehUpsampleVU2x(const cv::Mat& src, int first, int end, cv::Mat& dst) {
    for (int y = first; y < end; ++y) {
        const uint8_t *p = src.ptr(y), *q = src.ptr(std::min(y + 1, src.rows - 1));
        uint8_t *even = dst.ptr(2 * (y - first)), *odd = dst.ptr(2 * (y - first) + 1);
        imgDoublePairsOntoRows(p, q, src.cols, even, odd);
        if (dst.cols > 2 * src.cols)
            for (uint8_t* row : {even, odd}) std::copy_n(row + 2 * dst.cols - 4, 2, row + 2 * dst.cols - 2);
        if (y == end - 1 && dst.rows > 2 * (end - first)) std::copy_n(odd, 2 * dst.cols, dst.ptr(dst.rows - 1));
    }
}

void bokehFocusBandBlend(ParallelEngine* pool, const cv::Mat& photograph, const cv::Mat& blurMap, int start,
                         const cv::Mat& rendered, cv::Mat& out, float scale) {
    const int first = std::max(start, 2);
    const int end = saturateToInt<int>(float(first) + scale);  // the first blur value that stays as rendered
    const int low = std::min(first / 2, end - 1);              // below it, and below 2: the photograph alone
    // The photograph's share drops by one part per blur value: with start 20 and scale 10, low is
    // 10, end 30 and whole 21, so it gets 21 parts below 10, 20 at 10, 1 at 29 and none at 30.
    // Because low stays under end, whole is at least 2 and can be divided by.
    const int whole = end + 1 - low;
    const uint32_t reciprocal = uint32_t(1048576 / whole);

    // A blur value stands for two bytes of a row.
    const int bytes = out.cols * out.channels(), pairs = std::min(bytes / 2, blurMap.cols);
    forRows(pool, out.rows, [&](int y) {
        const uint8_t *p = photograph.ptr(y), *q = rendered.ptr(y);
        const uint8_t* blur = blurMap.ptr(std::min(out.channels() == 1 ? y / 2 : y, blurMap.rows - 1));
        uint8_t* o = out.ptr(y);
        auto blend = [=](int i, int m) {
            const int share = m < std::max(low, 2) ? whole : std::max(end - m, 0);
            return uint8_t((uint32_t(share * p[i] + (whole - share) * q[i]) * reciprocal + 524288) >> 20);
        };
        // Most of a row is a copy of one or the other, in long runs.
        constexpr int kChunk = 16;
        const uint8_t* copied = nullptr;  // by the run that began at pair `runStart`
        int runStart = 0;
        // Copying waits until the source changes, so that like chunks go out in one piece. After a
        // mixed chunk copied is null, and there is nothing to write.
        auto endRun = [&](int i) {
            if (copied) MMemCpy(o + 2 * runStart, copied + 2 * runStart, size_t(2 * (i - runStart)));
        };
        for (int i = 0; i < pairs; i += kChunk) {
            const int count = std::min(kChunk, pairs - i);
            uint8_t least = 255, most = 0;
            for (int j = 0; j < count; ++j) {
                least = std::min(least, blur[i + j]);
                most = std::max(most, blur[i + j]);
            }
            const uint8_t* wanted = least >= end ? q : most < std::max(low, 2) ? p : nullptr;
            if (wanted != copied) {
                endRun(i);
                copied = wanted;
                runStart = i;
            }
            if (wanted) continue;
            uint8_t mixed[2 * kChunk];
            for (int j = 0; j < count; ++j) {
                mixed[2 * j] = blend(2 * (i + j), blur[i + j]);
                mixed[2 * j + 1] = blend(2 * (i + j) + 1, blur[i + j]);
            }
            std::copy_n(mixed, 2 * count, o + 2 * i);
        }
        endRun(pairs);
        // An odd luma width leaves a byte without a pair: with 101 columns and 51 blur values,
        // pairs is 50 and byte 100 uses the last value.
        for (int i = 2 * pairs; i < bytes; ++i) o[i] = blend(i, blur[blurMap.cols - 1]);
    });
}
