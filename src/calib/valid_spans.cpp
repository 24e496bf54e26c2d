// Finds where the rows and columns of a mask begin and end.
#include "calib/valid_spans.h"

#include <cstring>

namespace {

// The end is exclusive: the row 0 0 7 0 5 0 gives {2, 5}. A row without a non-zero byte, or of
// width 0, gives {-1, -1}.
ValidSpan spanOf(const uint8_t* row, int32_t width) {
    int32_t first = 0, end = width;
    while (first < width && !row[first]) ++first;
    // Must come before the scan from the right, which has no bound of its own and relies on a
    // non-zero byte to stop it.
    if (first == width) return {-1, -1};
    while (!row[end - 1]) --end;
    return {static_cast<int16_t>(first), static_cast<int16_t>(end)};
}

}  // namespace

void caliRowValidSpan(ParallelEngine* pool, int32_t bands, const uint8_t* plane, int32_t width, int32_t height,
                      int32_t pitch, ValidSpan* rowSpans) {
    runBands(pool, bands, height, 1, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) rowSpans[y] = spanOf(plane + int64_t(y) * pitch, width);
    });
}

void caliRowValidSpanFill(ParallelEngine* pool, int32_t bands, const uint8_t* plane, int32_t width, int32_t height,
                          int32_t pitch, ValidSpan* rowSpans, uint8_t* filled) {
    runBands(pool, bands, height, 1, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) {
            const ValidSpan span = rowSpans[y] = spanOf(plane + int64_t(y) * pitch, width);
            // Zeros inside the span are covered too, so holes in the mask close; bytes outside it
            // stay untouched.
            if (span.first >= 0) std::memset(filled + int64_t(y) * pitch + span.first, 255, span.end - span.first);
        }
    });
}

void caliColValidSpan(ParallelEngine* pool, int32_t bands, const uint8_t* plane, int32_t width, int32_t height,
                      int32_t pitch, ValidSpan* colSpans) {
    // Bands divide the columns, so no two write the same entry, yet each still reads the plane row
    // by row.
    runBands(pool, bands, width, 1, [&](int, int left, int right) {
        for (int x = left; x < right; ++x) colSpans[x] = {-1, -1};
        for (int y = 0; y < height; ++y) {
            const uint8_t* row = plane + int64_t(y) * pitch;
            const int16_t at = static_cast<int16_t>(y);
            for (int x = left; x < right; ++x) {
                const ValidSpan was = colSpans[x];
                // Set once, at the first non-zero row, while the end moves on with every later
                // one: rows 3 and 7 give {3, 8}.
                colSpans[x].first = row[x] && was.first < 0 ? at : was.first;
                colSpans[x].end = row[x] ? static_cast<int16_t>(at + 1) : was.end;
            }
        }
    });
}
