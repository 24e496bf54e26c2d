// Box mean and clipped derivative, written so that the compiler turns them into 16-bit vector code.
#include "stereo/image_filters.h"

#include <algorithm>
#include <vector>

// Works row by row: stereoBoxMean3 and stereoXPrefilterRow do the rows that their caller names,
// while stereoSobelX16 and stereoBoxMeanS16 split a whole image into bands and return a new one. A
// band writes only its own output rows but reads neighbouring source rows across its limits, so
// bands need no lock, and the output must not be the source. Edges differ: the 3 x 3 mean and the
// Sobel rows mirror, the derivatives put a constant in the outer columns, and the wide mean
// repeats the edge pixel.
void stereoBoxMean3(const cv::Mat_<uint8_t>& src, int first, int end, cv::Mat_<uint8_t>* mean) {
    const int rows = src.rows, cols = src.cols;
    // One spare entry at each end makes sums[-1] and sums[cols] valid, so the loop over the
    // windows needs no edge case.
    std::vector<uint16_t> padded(cols + 2);
    uint16_t* const sums = padded.data() + 1;  // of three rows
    for (int y = first; y < end; ++y) {
        const uint8_t *above = src[mirrored(y - 1, rows)], *row = src[y], *below = src[mirrored(y + 1, rows)];
        for (int x = 0; x < cols; ++x) sums[x] = static_cast<uint16_t>(above[x] + row[x] + below[x]);
        // Both spare entries copy finished column sums, so they can be set only after the loop
        // above.
        sums[-1] = sums[mirrored(-1, cols)];
        sums[cols] = sums[mirrored(cols, cols)];
        uint8_t* out = (*mean)[y];
        for (int x = 0; x < cols; ++x) {
            // Rounded division by 9: exact for sums up to 2295.
            const auto sum = static_cast<uint16_t>(sums[x - 1] + sums[x] + sums[x + 1] + 4);
            // 7282 is 65536 / 9 rounded up, so multiples of 9 don't fall short: a sum of 14 gives
            // 18 * 7282 = 131076, just above 2 * 65536, hence 2.
            out[x] = static_cast<uint8_t>((uint32_t(sum) * 7282) >> 16);
        }
    }
}

void stereoXPrefilterRow(const uint8_t* above, const uint8_t* row, const uint8_t* below, uint8_t* out, int width,
                         int cap) {
    out[0] = out[width - 1] = static_cast<uint8_t>(cap);
    for (int x = 1; x < width - 1; ++x) {
        const int s = (above[x + 1] - above[x - 1]) + 2 * (row[x + 1] - row[x - 1]) + (below[x + 1] - below[x - 1]);
        // With cap 31, responses of -40, 0 and 50 become 0, 31 and 62; a flat area thus gives the
        // same value as the outer columns.
        out[x] = static_cast<uint8_t>(std::min(std::max(s + cap, 0), 2 * cap));
    }
}

cv::Mat_<int16_t> stereoSobelX16(ParallelEngine* pool, const cv::Mat_<uint8_t>& src) {
    const int rows = src.rows, cols = src.cols;
    cv::Mat_<int16_t> slope(rows, cols);
    runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) {
            const uint8_t *above = src[mirrored(y - 1, rows)], *row = src[y], *below = src[mirrored(y + 1, rows)];
            int16_t* out = slope[y];
            out[0] = out[cols - 1] = 0;
            for (int x = 1; x < cols - 1; ++x)
                out[x] = static_cast<int16_t>((above[x + 1] - above[x - 1]) + 2 * (row[x + 1] - row[x - 1]) +
                                              (below[x + 1] - below[x - 1]));
        }
    });
    return slope;
}

cv::Mat_<int16_t> stereoBoxMeanS16(ParallelEngine* pool, const cv::Mat_<int16_t>& src, int radius) {
    const int rows = src.rows, cols = src.cols, area = (2 * radius + 1) * (2 * radius + 1);
    cv::Mat_<int16_t> mean(rows, cols);
    runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
        std::vector<int32_t> columns(cols);  // sums over the window's rows
        for (int y = first; y < end; ++y) {
            // Starting afresh in every row keeps bands independent of each other, at a price that
            // grows with the radius.
            std::fill(columns.begin(), columns.end(), 0);
            for (int i = y - radius; i <= y + radius; ++i) {
                const int16_t* row = src[std::min(std::max(i, 0), rows - 1)];
                for (int x = 0; x < cols; ++x) columns[x] += row[x];
            }
            for (int x = 0; x < cols; ++x) {
                int32_t sum = 0;
                for (int i = x - radius; i <= x + radius; ++i) sum += columns[std::min(std::max(i, 0), cols - 1)];
                // Division truncates toward zero: at radius 1 a sum of -17 gives -1, not -2.
                mean(y, x) = static_cast<int16_t>(sum / area);
            }
        }
    });
    return mean;
}
