// Small filters on 8-bit planes.
#include "render/optional/smooth.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

#include "platform/mirrored.h"
#include "render/work_image.h"

namespace {

// Smooths 8-bit planes with weighted means, or takes the middle value of a few neighbours, which
// removes single outliers without averaging. The weighted filters work in two directions, through
// OpenCV or in two integer passes. Both medians come down to this function, which needs only
// minima and maxima and no branches.
inline int median3(int a, int b, int c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); }

void gaussian(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst, int size) {
    (void)pool;  // OpenCV spreads it over its own threads
    // With a sigma of 0 OpenCV takes its fixed binomial weights for these sizes. BORDER_ISOLATED
    // keeps it from reading past a view into a larger image.
    cv::GaussianBlur(src, dst, cv::Size(size, size), 0, 0, cv::BORDER_REPLICATE | cv::BORDER_ISOLATED);
}

}  // namespace

void bokehSmooth3x3(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst) { gaussian(pool, src, dst, 3); }
void bokehSmooth5x5(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst) { gaussian(pool, src, dst, 5); }

void bokehSmooth7Tap(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst) {
    // The taps add up to 72 + 2 * 92 = 256, so a row sum is at most 65280 and fits 16 bits
    // unrounded.
    constexpr int kTaps[] = {72, 56, 28, 8};
    WorkImage across(nullptr, src.rows, src.cols, CV_16U);
    forRows(pool, src.rows, [&](int y) {
        const uint8_t* p = src.ptr(y);
        uint16_t* o = across.ptr<uint16_t>(y);
        for (int x = 0; x < src.cols; ++x) {
            int sum = kTaps[0] * p[x];
            for (int i = 1; i <= 3; ++i)
                sum += kTaps[i] * ((x >= i ? p[x - i] : p[x]) + (x + i < src.cols ? p[x + i] : p[x]));
            o[x] = uint16_t(sum);
        }
    });
    // Starts after the first pass is complete, since each row reads up to three rows above and
    // below.
    forRows(pool, src.rows, [&](int y) {
        const uint16_t* rows[7];
        // Unlike the columns, rows beyond the border repeat the outermost row.
        for (int i = 0; i < 7; ++i) rows[i] = across.ptr<uint16_t>(std::clamp(y + i - 3, 0, src.rows - 1));
        uint8_t* o = dst.ptr(y);
        for (int x = 0; x < src.cols; ++x) {
            // Both passes together scale by 65536; half of that rounds.
            uint32_t sum = uint32_t(kTaps[0]) * rows[3][x] + 32768;
            for (int i = 1; i <= 3; ++i) sum += uint32_t(kTaps[i]) * (uint32_t(rows[3 - i][x]) + rows[3 + i][x]);
            o[x] = uint8_t(sum >> 16);
        }
    });
}

void bokehMedian5(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst) {
    forRows(pool, src.rows, [&](int y) {
        const uint8_t *above = src.ptr(mirrored(y - 1, src.rows)), *p = src.ptr(y),
                      *below = src.ptr(mirrored(y + 1, src.rows));
        uint8_t* o = dst.ptr(y);
        for (int x = 0; x < src.cols; ++x) {
            const int a = above[x], c = p[x], l = p[mirrored(x - 1, src.cols)], r = p[mirrored(x + 1, src.cols)];
            // The smallest and largest of four values can't be the median of five. The middle two
            // remain, to be compared with the fifth: 9, 5 and 1, 7 leave 7 and 5, and with 3 below
            // the median is 5.
            o[x] = uint8_t(
                median3(below[x], std::min(std::max(a, c), std::max(l, r)), std::max(std::min(a, c), std::min(l, r))));
        }
    });
}

void bokehMedian3(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst) {
    forRows(pool, src.rows, [&](int y) {
        const uint8_t *p = src.ptr(y), *below = src.ptr(mirrored(y + 1, src.rows));
        uint8_t* o = dst.ptr(y);
        // Stops one short, since the last column has no right neighbour.
        for (int x = 0; x + 1 < src.cols; ++x) o[x] = uint8_t(median3(p[x], p[x + 1], below[x]));
        o[src.cols - 1] = p[src.cols - 1];
    });
}
