// Right-angle turns of planes, and the exchange of the two chroma bytes.
#include "platform/rotate.h"

#include <hwy/highway.h>

#include <algorithm>
#include <cstring>

namespace {

namespace hn = hwy::HWY_NAMESPACE;

// Three bytes without padding. As 16 isn't a multiple of 3, transpose moves these one by one
// instead of in vectors.
struct Rgb {
    uint8_t channel[3];
};

// A vector holds a whole number of them.
template <class T>
constexpr bool kWhole = 16 % sizeof(T) == 0;

// Turns a square tile of one vector by as many rows: each round deals out the elements of two rows by turns.
template <class T>
void transposeTile(const uint8_t* src, ptrdiff_t srcPitch, uint8_t* dst, ptrdiff_t dstPitch) {
    const hn::Full128<T> d;
    constexpr int kSide = 16 / sizeof(T);
    hn::Vec<decltype(d)> rows[kSide], dealt[kSide];
    for (int i = 0; i < kSide; ++i) rows[i] = hn::LoadU(d, reinterpret_cast<const T*>(src + i * srcPitch));
    // Bytes take four rounds, pairs three. Each round interleaves row i with row i + kSide / 2:
    // for bytes the first gives r0[0], r8[0], r0[1], r8[1] and so on, and after the last, vector x
    // holds element x of every row in order.
    for (int round = 1; round < kSide; round *= 2) {
        for (int i = 0; i < kSide / 2; ++i) {
            dealt[2 * i] = hn::InterleaveLower(d, rows[i], rows[i + kSide / 2]);
            dealt[2 * i + 1] = hn::InterleaveUpper(d, rows[i], rows[i + kSide / 2]);
        }
        std::copy_n(dealt, kSide, rows);
    }
    for (int i = 0; i < kSide; ++i) hn::StoreU(rows[i], d, reinterpret_cast<T*>(dst + i * dstPitch));
}

// Column x of the source becomes row x of the destination. Works down the source tile by tile, so that the
// destination rows are written from end to end. Pitches may be negative.
template <class T>
void transpose(const uint8_t* src, ptrdiff_t srcPitch, int columns, int rows, uint8_t* dst, ptrdiff_t dstPitch) {
    // Elements that don't fill a vector still go in blocks of 16 x 16, so that few source rows are
    // in use at a time.
    constexpr int kSide = kWhole<T> ? 16 / sizeof(T) : 16;
    for (int x0 = 0; x0 < columns; x0 += kSide) {
        const int x1 = std::min(columns, x0 + kSide);
        for (int y0 = 0; y0 < rows; y0 += kSide) {
            const int y1 = std::min(rows, y0 + kSide);
            if constexpr (kWhole<T>) {
                // A whole vector would reach beyond the edge of a cut tile, so what remains at the
                // right and bottom goes element by element.
                if (x1 - x0 == kSide && y1 - y0 == kSide) {
                    transposeTile<T>(src + y0 * srcPitch + x0 * sizeof(T), srcPitch,
                                     dst + x0 * dstPitch + y0 * sizeof(T), dstPitch);
                    continue;
                }
            }
            for (int x = x0; x < x1; ++x)
                for (int y = y0; y < y1; ++y)
                    std::memcpy(dst + x * dstPitch + y * sizeof(T), src + y * srcPitch + x * sizeof(T), sizeof(T));
        }
    }
}

// Elements move whole, so the bytes within a pair or pixel keep their order. dst mustn't overlap
// src.
template <class T>
void reverseRow(const uint8_t* src, ptrdiff_t width, uint8_t* __restrict dst) {
    constexpr ptrdiff_t kBytes = sizeof(T);
    for (ptrdiff_t x = 0; x < width; ++x) {
        T element;
        std::memcpy(&element, src + (width - 1 - x) * kBytes, kBytes);
        std::memcpy(dst + x * kBytes, &element, kBytes);
    }
}

void swapPairs(uint8_t* row, int width) {
    for (int x = 0; x < width; ++x) {
        uint16_t pair;
        std::memcpy(&pair, row + 2 * x, 2);
        // Exchanges the two bytes whatever the processor's byte order: 10, 20 becomes 20, 10.
        pair = uint16_t(pair >> 8 | pair << 8);
        std::memcpy(row + 2 * x, &pair, 2);
    }
}

// width and height are the source's, in elements; pitches are in bytes. After a quarter turn the
// destination needs width rows of height elements.
template <class T>
uint32_t turn(ParallelEngine* pool, int angle, const uint8_t* src, ptrdiff_t srcPitch, int width, int height,
              uint8_t* dst, ptrdiff_t dstPitch) {
    if (angle != 90 && angle != 180 && angle != 270) return QVX_UNSUPPORTED;
    if (width < 1 || height < 1) return QVX_OK;
    if (angle == 180) {
        // Source rows first .. end - 1 land in rows height - end .. height - 1 - first, so
        // separate bands write separate rows: of 10 rows, 0 .. 3 go to 9 .. 6.
        runBands(pool, freeBands(pool, height), height, 1, [&](int, int first, int end) {
            // Upwards, so that the source is read and the destination written in one run each.
            for (int y = end; y-- > first;) reverseRow<T>(src + y * srcPitch, width, dst + (height - 1 - y) * dstPitch);
        });
        return QVX_OK;
    }
    // A quarter turn is a transposition with one side upside down.
    if (angle == 90) {
        // Starting at the bottom row with a negative pitch makes destination row x the source's
        // column x read upwards, which is a clockwise turn.
        src += (height - 1) * srcPitch;
        srcPitch = -srcPitch;
    } else {
        // Here the source's column 0 becomes the last destination row, which is a counterclockwise
        // turn.
        dst += (width - 1) * dstPitch;
        dstPitch = -dstPitch;
    }
    // Bands are made of source columns, which become destination rows, so separate bands again
    // write separate rows. Stepping by first * dstPitch holds for the negative pitch as well.
    runBands(pool, freeBands(pool, width, 16), width, 16, [&](int, int first, int end) {
        transpose<T>(src + first * sizeof(T), srcPitch, end - first, height, dst + first * dstPitch, dstPitch);
    });
    return QVX_OK;
}

}  // namespace

uint32_t imgRotatePlaneBands(ParallelEngine* pool, int32_t threads, int32_t angle, const uint8_t* src, int32_t srcPitch,
                             int32_t srcWidth, int32_t srcHeight, uint8_t* dst, int32_t dstPitch, int32_t dstWidth,
                             int32_t dstHeight) {
    return turn<uint8_t>(threads > 1 ? pool : nullptr, angle, src, srcPitch, srcWidth, srcHeight, dst, dstPitch);
}

// srcWidth counts pairs, so it is half the bytes of a row.
uint32_t imgRotatePairsBands(ParallelEngine* pool, int32_t threads, int32_t angle, const uint8_t* src, int32_t srcPitch,
                             int32_t srcWidth, int32_t srcHeight, uint8_t* dst, int32_t dstPitch, int32_t dstWidth,
                             int32_t dstHeight) {
    return turn<uint16_t>(threads > 1 ? pool : nullptr, angle, src, srcPitch, srcWidth, srcHeight, dst, dstPitch);
}

uint32_t imgRotateBands(ParallelEngine* pool, int32_t threads, int32_t angle, const uint8_t* src, int32_t srcPitch,
                        int32_t srcWidth, int32_t srcHeight, uint8_t* dst, int32_t dstPitch, int32_t dstWidth,
                        int32_t dstHeight) {
    // Of the three rotations only this one takes angle 0, as a copy on the calling thread. It goes
    // row by row because the pitches may differ, and a width below 1 copies nothing.
    if (angle == 0) {
        for (int32_t y = 0; y < srcHeight && srcWidth > 0; ++y)
            std::memcpy(dst + int64_t(y) * dstPitch, src + int64_t(y) * srcPitch, size_t(srcWidth) * 3);
        return QVX_OK;
    }
    return turn<Rgb>(threads > 1 ? pool : nullptr, angle, src, srcPitch, srcWidth, srcHeight, dst, dstPitch);
}

// Works in place. cols must count pairs, since 2 * cols bytes of each row are rewritten.
uint32_t imgSwapChromaBands(ParallelEngine* pool, int32_t threads, cv::Mat* plane) {
    if (threads < 2) pool = nullptr;
    runBands(pool, freeBands(pool, plane->rows), plane->rows, 1, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) swapPairs(plane->ptr(y), plane->cols);
    });
    return QVX_OK;
}
