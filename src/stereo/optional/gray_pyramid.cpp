/*
 * Halves images and turns colour into gray, both in integers with rounding. Halving works in bands
 * of output rows, which share only the source and write separate rows.
 */
#include "stereo/optional/gray_pyramid.h"

#include <algorithm>
#include <vector>

// Sizes round down: 101 rows give 50, and a single row gives an empty image.
cv::Mat_<uint8_t> stereoPyrDownGray(ParallelEngine* pool, const cv::Mat_<uint8_t>& src) {
    constexpr int weights[] = {1, 4, 6, 4, 1};
    // The highest even column: 6 for a width of 8 as well as of 7.
    const int rows = src.rows / 2, cols = src.cols / 2, last = (src.cols - 1) / 2 * 2;
    cv::Mat_<uint8_t> half(rows, cols);
    runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
        std::vector<int32_t> columns(src.cols);  // weighted sums of five rows
        for (int y = first; y < end; ++y) {
            std::fill(columns.begin(), columns.end(), 0);
            for (int i = 0; i < 5; ++i) {
                const uint8_t* row = src[std::min(std::max(2 * y + i - 2, 0), src.rows - 1)];
                for (int x = 0; x < src.cols; ++x) columns[x] += weights[i] * row[x];
            }
            for (int x = 0; x < cols; ++x) {
                // The weights add up to 16 in each direction, 256 together, so 128 rounds the
                // shift by 8.
                int32_t sum = 128;
                for (int i = 0; i < 5; ++i) sum += weights[i] * columns[std::min(std::max(2 * x + i - 2, 0), last)];
                half(y, x) = static_cast<uint8_t>(sum >> 8);
            }
        }
    });
    return half;
}

// The weights add up to 16384, so white stays 255 and 8192 rounds the shift.
cv::Mat_<uint8_t> stereoBgrToGray(const cv::Mat_<uint8_t> channels[3]) {
    cv::Mat_<uint8_t> gray(channels[0].size());
    for (int y = 0; y < gray.rows; ++y) {
        const uint8_t *b = channels[0][y], *g = channels[1][y], *r = channels[2][y];
        for (int x = 0; x < gray.cols; ++x)
            gray(y, x) = static_cast<uint8_t>((1868 * b[x] + 9617 * g[x] + 4899 * r[x] + 8192) >> 14);
    }
    return gray;
}
