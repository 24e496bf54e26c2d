// Scaling by fixed factors: 2:1 and 4:1 block means and 2x enlargement.
//
// Samples are read and written as pairs in one 16-bit load or store. Means don't care which half is which;
// the enlargement relies on a little-endian processor.
#include <algorithm>
#include <cstring>

#include "platform/image_ops.h"

namespace {

inline uint32_t pairAt(const uint8_t* p) {
    uint16_t v;
    std::memcpy(&v, p, sizeof v);
    return v;
}

void halveRow(const uint8_t* a, const uint8_t* b, int width, uint8_t* out) {
    for (int x = 0; x < width; ++x) {
        const uint32_t p = pairAt(a + 2 * x), q = pairAt(b + 2 * x);
        out[x] = uint8_t(((p & 255) + (p >> 8) + (q & 255) + (q >> 8) + 2) >> 2);
    }
}

// step: elements from one block to the next.
void meanOfPairsRow(const uint8_t* a, const uint8_t* b, int step, int width, uint8_t* out) {
    for (int x = 0; x < width; ++x, a += 2 * step, b += 2 * step)
        for (int c = 0; c < 2; ++c) out[2 * x + c] = uint8_t((a[c] + a[c + 2] + b[c] + b[c + 2] + 2) >> 2);
}

void quarterRow(const uint8_t* src, size_t pitch, int width, uint8_t* out) {
    for (int x = 0; x < width; ++x) {
        int sum = 0;
        for (int y = 0; y < 4; ++y)
            for (int i = 0; i < 4; ++i) sum += src[y * pitch + 4 * x + i];
        out[x] = uint8_t((sum + 7 + (sum >> 4 & 1)) >> 4);  // ties to even
    }
}

// The two destination rows between source rows a and b. Sums of 16 parts, 3 : 1 in each direction.
void doubleRows(const uint8_t* a, const uint8_t* b, int width, uint8_t* upper, uint8_t* lower) {
    auto edge = [](int near, int far) { return uint8_t((3 * near + far + 2) >> 2); };
    upper[0] = edge(a[0], b[0]);
    lower[0] = edge(b[0], a[0]);
    for (int x = 0; x < width - 1; ++x) {
        // Across first: 3 : 1 and 1 : 3 between this column and the next, then the same down.
        const int acrossA = a[x] + a[x + 1], acrossB = b[x] + b[x + 1];
        const int a0 = acrossA + 2 * a[x], a1 = acrossA + 2 * a[x + 1];
        const int b0 = acrossB + 2 * b[x], b1 = acrossB + 2 * b[x + 1];
        const int down0 = a0 + b0 + 8, down1 = a1 + b1 + 8;
        const uint16_t pairs[] = {uint16_t((down0 + 2 * a0) >> 4 | (down1 + 2 * a1) >> 4 << 8),
                                  uint16_t((down0 + 2 * b0) >> 4 | (down1 + 2 * b1) >> 4 << 8)};
        std::memcpy(upper + 1 + 2 * x, &pairs[0], 2);
        std::memcpy(lower + 1 + 2 * x, &pairs[1], 2);
    }
    upper[2 * width - 1] = edge(a[width - 1], b[width - 1]);
    lower[2 * width - 1] = edge(b[width - 1], a[width - 1]);
}

template <class Row>
void rowsOf(ParallelEngine* pool, int threads, int rows, Row&& row) {
    if (threads < 2) pool = nullptr;
    runBands(pool, freeBands(pool, rows), rows, 1, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) row(y);
    });
}

}  // namespace

void imgDownscaleQuarterBands(ParallelEngine* pool, int32_t threads, const cv::Mat* src, cv::Mat* dst) {
    rowsOf(pool, threads, dst->rows, [&](int y) { quarterRow(src->ptr(4 * y), src->step[0], dst->cols, dst->ptr(y)); });
}

void imgDownscaleQuarterAltBands(ParallelEngine* pool, int32_t threads, const cv::Mat* src, cv::Mat* dst) {
    rowsOf(pool, threads, dst->rows,
           [&](int y) { meanOfPairsRow(src->ptr(4 * y + 1) + 2, src->ptr(4 * y + 2) + 2, 4, dst->cols, dst->ptr(y)); });
}

void imgDownscaleHalfBands(ParallelEngine* pool, int32_t threads, const cv::Mat* src, cv::Mat* dst) {
    rowsOf(pool, threads, dst->rows,
           [&](int y) { meanOfPairsRow(src->ptr(2 * y), src->ptr(2 * y + 1), 2, dst->cols, dst->ptr(y)); });
}

void imgDownscaleNV21Bands(ParallelEngine* pool, int32_t threads, const uint8_t* src, int32_t srcWidth,
                           int32_t srcHeight, int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                           int32_t dstPitch) {
    rowsOf(pool, threads, dstHeight, [&](int y) {
        const uint8_t* row = src + int64_t(2 * y) * srcPitch;
        halveRow(row, row + srcPitch, dstWidth, dst + int64_t(y) * dstPitch);
    });
}

void imgByteFilterBands(ParallelEngine* pool, int32_t threads, const uint8_t* src, int32_t srcWidth, int32_t srcHeight,
                        int32_t srcPitch, uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch) {
    if (srcWidth < 1 || srcHeight < 1) return;
    rowsOf(pool, threads, srcHeight + 1, [&](int y) {
        // Above the first source row and below the last there is one destination row: both results go there.
        const uint8_t* a = src + int64_t(std::max(y - 1, 0)) * srcPitch;
        const uint8_t* b = src + int64_t(std::min(y, srcHeight - 1)) * srcPitch;
        uint8_t* upper = dst + int64_t(std::max(2 * y - 1, 0)) * dstPitch;
        uint8_t* lower = dst + int64_t(std::min(2 * y, 2 * srcHeight - 1)) * dstPitch;
        doubleRows(a, b, srcWidth, upper, lower);
        if (dstWidth > 2 * srcWidth)
            for (uint8_t* row : {upper, lower}) row[dstWidth - 1] = row[dstWidth - 2];
    });
    if (dstHeight > 2 * srcHeight) {
        uint8_t* last = dst + int64_t(dstHeight - 1) * dstPitch;
        std::memcpy(last, last - dstPitch, size_t(dstWidth));
    }
}
