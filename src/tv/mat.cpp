// Making, sharing and copying matrices.
#include "tv/mat.h"

#include <cstring>
#include <new>
#include <utility>

#include "tv/error.h"
#include "tv/memory.h"

namespace tv {

// Overwrites block without letting go of it, so the header must hold none. A size without pixels
// still sets type, rows and cols, but leaves data null.
void Mat::allocate(int newRows, int newCols, int type) {
    flags = type & kTypeBits;
    rows = newRows;
    cols = newCols;
    const int64_t rowBytes = int64_t(elementSize()) * cols, bytes = rowBytes * rows;
    step = int32_t(rowBytes);
    if (rows < 1 || cols < 1) return;
    // Above that, positions no longer fit: ask for what nobody has.
    const bool fits = rowBytes <= INT_MAX && bytes <= INT_MAX - 7;
    // Four bytes for the counter, and the pixels rounded up to a multiple of four: 10 bytes of
    // pixels ask for 16.
    void* memory = fastMalloc(fits ? (size_t(bytes) + 7) & ~size_t(3) : SIZE_MAX / 2);
    block = new (memory) std::atomic<int32_t>(1);
    data = static_cast<uint8_t*>(memory) + sizeof *block;
}

void Mat::release() {
    // The counter stands at the start of the memory, so freeing it frees the pixels too. The
    // ordering lets the last holder see what other threads did before they let go.
    if (block && block->fetch_sub(1, std::memory_order_acq_rel) == 1) fastFree(block);
    block = nullptr;
    flags = 0;
    rows = cols = step = 0;
    data = nullptr;
}

void Mat::share(const Mat& whole) {
    block = whole.block;
    if (block) block->fetch_add(1, std::memory_order_relaxed);
}

Mat::Mat(int rows, int cols, int type) { allocate(rows, cols, type); }

Mat::Mat(int rows, int cols, int type, void* data, int step)
    : flags(type & kTypeBits), rows(rows), cols(cols), data(static_cast<uint8_t*>(data)) {
    const int least = elementSize() * cols;
    // The step of a single row is never used to reach another, so the given one is ignored and the
    // row counts as free of gaps.
    this->step = step < 0 || rows == 1 ? least : step;
    if (this->step != least) flags |= kGaps;
}

Mat::Mat(const Mat& whole, const Rect& region) {
    // An empty region gives an empty matrix, wherever it lies; the bounds are not checked then.
    if (region.width < 1 || region.height < 1) return;
    require(region.x >= 0 && region.y >= 0 && int64_t(region.x) + region.width <= whole.cols &&
                int64_t(region.y) + region.height <= whole.rows,
            50, "roi.inSize(m.cols, m.rows)");
    flags = whole.flags;
    rows = region.height;
    cols = region.width;
    step = whole.step;
    data = whole.data + int64_t(region.y) * step + int64_t(region.x) * elementSize();
    // A single row has no gaps even if the whole matrix does. A region of full width keeps the
    // whole's flag.
    if (rows == 1)
        flags &= ~kGaps;
    else if (cols < whole.cols)
        flags |= kGaps;
    if (cols < whole.cols || rows < whole.rows) flags |= kPartOfAnother;
    share(whole);
}

Mat::Mat(const Mat& other)
    : flags(other.flags), rows(other.rows), cols(other.cols), step(other.step), data(other.data) {
    share(other);
}

Mat& Mat::operator=(const Mat& other) {
    if (this == &other) return *this;
    // The copy takes its share of the new pixels first. After the swap it holds the old block,
    // which its destructor releases on return.
    Mat copy(other);
    std::swap(block, copy.block);
    flags = copy.flags;
    rows = copy.rows;
    cols = copy.cols;
    step = copy.step;
    data = copy.data;
    return *this;
}

Mat::~Mat() { release(); }

Mat& Mat::create(int newRows, int newCols, int newType, bool allowTransposed) {
    newType &= kTypeBits;
    const bool fits = data && ((rows == newRows && cols == newCols) ||
                               (allowTransposed && contiguous() && rows == newCols && cols == newRows));
    if (fits && type() == newType) return *this;
    // Elements of equal size can be relabelled in place, such as four channels of kU8 as one of
    // kF32. Other headers over these pixels keep their own type.
    if (fits && block && elementSize() == elementSizeOf(newType)) {
        flags = (flags & ~kTypeBits) | uint32_t(newType);
        return *this;
    }
    if (data && !block)
        fail(82, kBadInvokeLogic, "    Try to re-create fixed Mat: %dx%d => %dx%d", rows, cols, newRows, newCols);
    release();
    allocate(newRows, newCols, newType);
    return *this;
}

void Mat::copyTo(Mat& to) const {
    if (&to == this) return;
    to.create(rows, cols, type());
    // After create both may still share the same pixels, which then need no copying.
    if (empty() || to.data == data) return;
    const size_t rowBytes = size_t(cols) * elementSize();
    if (contiguous() && to.contiguous())
        std::memcpy(to.data, data, rowBytes * rows);
    else
        for (int y = 0; y < rows; ++y) std::memcpy(to.row(y), row(y), rowBytes);
}

}  // namespace tv
