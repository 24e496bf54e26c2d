// The tv library's matrix: a small header, copied by value, over pixels that its copies share.
#pragma once

#include <atomic>
#include <climits>
#include <cstdint>

namespace tv {

struct Size {
    int32_t width, height;
};
struct Rect {
    int32_t x, y, width, height;
};
// The end is exclusive.
struct Range {
    int32_t start, end;
    static Range all() { return {INT_MIN, INT_MAX}; }
};

// A type is a depth plus 8 * (channels - 1), up to 16 channels.
enum Depth : int { kU8, kS8, kU16, kS16, kS32, kF32, kF64, kUserDepth };
constexpr int makeType(int depth, int channels) { return depth | (channels - 1) << 3; }
constexpr int depthOf(int type) { return type & 7; }
constexpr int channelsOf(int type) { return (type >> 3 & 15) + 1; }
constexpr int elementSizeOf(int type) { return channelsOf(type) << (0xFA50 >> 2 * depthOf(type) & 3); }

struct Mat {
    static constexpr uint32_t kTypeBits = 0x7F, kGaps = 0x4000, kPartOfAnother = 0x8000;

    std::atomic<int32_t>* block = nullptr;  // counts its headers, then come the pixels; null over a caller's memory
    uint32_t flags = 0;                     // the type, kGaps between rows, kPartOfAnother matrix
    int32_t rows = 0, cols = 0;
    int32_t step = 0;  // bytes from row to row
    uint8_t* data = nullptr;

    Mat() = default;
    Mat(int rows, int cols, int type);
    // Over memory that stays the caller's. A negative step means no gaps.
    Mat(int rows, int cols, int type, void* data, int step);
    Mat(const Mat& whole, const Range& rowRange, const Range& colRange);
    Mat(const Mat& whole, const Rect& region);
    Mat(const Mat& other);
    Mat& operator=(const Mat& other);
    ~Mat();

    // Makes the matrix have this size and type. Keeps what it holds where that fits: also a matrix of swapped sides,
    // as it is, when transposed ones are allowed. A matrix over a caller's memory can't change its size.
    Mat& create(int rows, int cols, int type, bool allowTransposed = false);
    void copyTo(Mat& to) const;
    // The transposed matrix. That of a single row or column without gaps is only a header over the same pixels, which
    // doesn't keep them alive.
    Mat t() const;

    int type() const { return int(flags & kTypeBits); }
    int depth() const { return depthOf(type()); }
    int channels() const { return channelsOf(type()); }
    int elementSize() const { return elementSizeOf(type()); }
    Size size() const { return {cols, rows}; }
    bool empty() const { return !data; }
    bool contiguous() const { return !(flags & kGaps); }
    template <class T = uint8_t>
    T* row(int y) const {
        return reinterpret_cast<T*>(data + int64_t(y) * step);
    }

private:
    void allocate(int newRows, int newCols, int type);
    void release();
    void share(const Mat& whole);
};

}  // namespace tv
