/*
 * Resizes by area in two steps, rows and then columns. The shares that source samples have in each
 * new row and column are worked out once, before the bands start, and the bands only read them.
 * Each band adds up weighted source rows in a line of floats of its own, then weights the columns
 * of that line into the pixels of one new row.
 */
#include "platform/area_mean.h"

#include <algorithm>
#include <vector>

namespace {

// The samples that one of the new line covers, with their shares of it.
struct Cover {
    int first;
    std::vector<float> shares;
};

// With size 5 and count 2 the scale is 2.5: the first entry covers samples 0-2 with shares 0.4,
// 0.4, 0.2, the second samples 2-4 with 0.2, 0.4, 0.4. Shares add up to 1 but for rounding. When
// enlarging, an entry may cover a single sample.
std::vector<Cover> covers(int size, int count) {
    const double scale = double(size) / count;
    std::vector<Cover> all(static_cast<size_t>(count));
    for (int i = 0; i < count; ++i) {
        // The limit keeps a rounding error in the last product from adding a sample past the end.
        const double begin = i * scale, end = std::min<double>((i + 1) * scale, size);
        all[i].first = int(begin);
        for (int k = int(begin); k < end; ++k)
            all[i].shares.push_back(float((std::min<double>(k + 1, end) - std::max<double>(k, begin)) / scale));
    }
    return all;
}

}  // namespace

void areaMean(ParallelEngine* pool, const cv::Mat& src, cv::Mat& dst) {
    const std::vector<Cover> rows = covers(src.rows, dst.rows), columns = covers(src.cols, dst.cols);
    const int channels = src.channels(), width = src.cols * channels;
    runBands(pool, freeBands(pool, dst.rows), dst.rows, 1, [&](int, int first, int end) {
        std::vector<float> sums(static_cast<size_t>(width));
        for (int y = first; y < end; ++y) {
            // Column shares add up to about 1, so the half survives the second step: a mean of
            // 99.6 arrives as 100.1 and is cut to 100.
            std::fill(sums.begin(), sums.end(), 0.5f);  // rounds the mean
            float* __restrict sum = sums.data();
            for (size_t k = 0; k < rows[y].shares.size(); ++k) {
                const uint8_t* from = src.ptr(rows[y].first + int(k));
                const float share = rows[y].shares[k];
                for (int x = 0; x < width; ++x) sum[x] += share * float(from[x]);
            }
            uint8_t* to = dst.ptr(y);
            for (const Cover& column : columns)
                for (int c = 0; c < channels; ++c) {
                    // Channels are interleaved, so this starts at channel c of the first covered
                    // column and moves on by whole pixels.
                    const float* from = sum + column.first * channels + c;
                    float mean = 0;
                    for (const float share : column.shares) {
                        mean += share * *from;
                        from += channels;
                    }
                    *to++ = uint8_t(std::min(mean, 255.f));
                }
        }
    });
}
