// Reads a network's two blobs without ever leaving them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "nn/nn.h"
#include "nn/tensor.h"
#include "platform/memory.h"

// Writes a line to the platform's log.
void mcnnLog(const char* format, ...)
#if defined(__GNUC__)
    __attribute__((format(printf, 1, 2)))
#endif
    ;

// Thrown when a blob ends early or holds what cannot be; building ends with its status.
struct BadBlob {
    uint32_t status;
};

// Logs why, and throws.
[[noreturn]] void refuse(uint32_t status, const char* format, ...)
#if defined(__GNUC__)
    __attribute__((format(printf, 2, 3)))
#endif
    ;

// The layer description: words of float32. Whole numbers are stored as floats and cut towards zero.
class DescriptionReader {
public:
    DescriptionReader(const float* words, int64_t count, int64_t at, bool forGpu)
        : words_(words), count_(count), at_(at), forGpu_(forGpu) {}

    int64_t position() const { return at_; }
    bool isForGpu() const { return forGpu_; }  // a few codes have other meanings there
    float real();
    int32_t integer();
    uint32_t code();

    // Five words: id, dimensions, channels, height, width. Every size is at least 1, and the tensor
    // takes less than 2 GB.
    McnnTensorSlot tensor();
    // A count, then that many tensors; at least `least`.
    std::vector<McnnTensorSlot> tensors(int32_t least);

private:
    const float* words_;
    int64_t count_, at_;
    bool forGpu_;
};

// The weight blob: the entries of the layers that have weights, back to back.
class WeightReader {
public:
    // What it hands out is kept in store.
    WeightReader(const void* blob, size_t bytes, std::vector<Buffer<float>>& store)
        : at_(static_cast<const uint8_t*>(blob)), left_(bytes), store_(store) {}

    const float* floats(int64_t count);

    // A count, then that many floats.
    McnnVector vector();
    // The same where the description says how many there are. logMismatch(count) says what is wrong.
    template <class Log>
    McnnVector vector(int32_t expected, const Log& logMismatch) {
        const int32_t length = count();
        if (length != expected) {
            logMismatch(length);
            throw BadBlob{MCNN_BAD_WEIGHTS};
        }
        return {length, floats(length)};
    }
    // A flag, a count and the weights, row by row. The matrix stays empty when the flag tells of
    // half-precision or quantised weights, which are not read.
    template <class Log>
    McnnMatrix matrix(int64_t rows, int64_t columns, const Log& logMismatch) {
        if (!matrixFollows()) return {};
        const int32_t length = count();
        if (double(rows) * double(columns) != length) {
            logMismatch(length);
            throw BadBlob{MCNN_BAD_WEIGHTS};
        }
        return {int32_t(rows), int32_t(columns), floats(length)};
    }

private:
    uint32_t word();
    int32_t count() { return static_cast<int32_t>(word()); }
    bool matrixFollows();

    const uint8_t* at_;
    size_t left_;
    std::vector<Buffer<float>>& store_;
};
