// Rows and columns of a matrix, and the transposed one.
#include <cstring>

#include "tv/error.h"
#include "tv/mat.h"

namespace tv {

namespace {

// T only sets how many bytes move; memcpy makes no demand on alignment. Working through 16 source
// rows at a time keeps the rows being read few enough to stay in the cache, while each output row
// gets up to 16 neighbouring elements.
template <class T>
void transposeElements(const Mat& from, const Mat& to) {
    constexpr int kTile = 16;
    for (int y0 = 0; y0 < from.rows; y0 += kTile)
        for (int x = 0; x < from.cols; ++x)
            for (int y = y0; y < from.rows && y < y0 + kTile; ++y)
                std::memcpy(to.data + int64_t(x) * to.step + y * sizeof(T),
                            from.data + int64_t(y) * from.step + x * sizeof(T), sizeof(T));
}

}  // namespace

Mat::Mat(const Mat& whole, const Range& rowRange, const Range& colRange)
    : flags(whole.flags), rows(whole.rows), cols(whole.cols), step(whole.step), data(whole.data) {
    // A range counts as everything if it spans 0 to size or INT_MIN to INT_MAX; it then skips the
    // bounds check and leaves position and flags alone.
    const auto isAll = [](const Range& r, int size) {
        return (r.start == 0 && r.end == size) || (r.start == INT_MIN && r.end == INT_MAX);
    };
    if (!isAll(rowRange, rows)) {
        require(0 <= rowRange.start && rowRange.start <= rowRange.end && rowRange.end <= whole.rows, 18,
                "0 <= _rowRange.start && _rowRange.start <= _rowRange.end && _rowRange.end <= m.rows");
        rows = rowRange.end - rowRange.start;
        data += int64_t(rowRange.start) * step;
        flags |= kPartOfAnother;
    }
    if (!isAll(colRange, cols)) {
        require(0 <= colRange.start && colRange.start <= colRange.end && colRange.end <= whole.cols, 26,
                "0 <= _colRange.start && _colRange.start <= _colRange.end && _colRange.end <= m.cols");
        cols = colRange.end - colRange.start;
        data += int64_t(colRange.start) * elementSize();
        flags |= kPartOfAnother;
        // rows has already been cut here, so a single row taken from a taller matrix is not
        // marked: with no next row, there is no gap to step over.
        if (rows >= 2 && cols < whole.cols) flags |= kGaps;
    }
    // An empty range such as 3 to 3 passes the checks and ends here as a released matrix.
    if (rows < 1 || cols < 1)
        release();
    else
        share(whole);
}

Mat Mat::t() const {
    const int size = elementSize();
    // A row or column without gaps has its elements in the same order once turned, so only the
    // shape and the step change.
    if (contiguous() && (rows == 1 || cols == 1)) return Mat(cols, rows, type(), data, size * rows);
    // The size is that of a whole pixel, so four 8-bit channels move together as one uint32_t,
    // while pixels of 1 or 3 bytes fail here.
    if (size != 2 && size != 4 && size != 8) fail(240, kNotSupported, "    ");
    Mat turned(cols, rows, type());
    (size == 2   ? transposeElements<uint16_t>
     : size == 4 ? transposeElements<uint32_t>
                 : transposeElements<uint64_t>)(*this, turned);
    return turned;
}

}  // namespace tv
