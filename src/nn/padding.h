// Aligned blocks, and copies of feature maps with a border around them.
#pragma once

#include <cstddef>
#include <cstdint>

struct McnnPadParam {
    int32_t iPadTop = 0;
    int32_t iPadBottom = 0;
    int32_t iPadLeft = 0;
    int32_t iPadRight = 0;
    uint32_t enPadType = 0;  // 0: the border holds fPadValue, 1: it repeats the nearest value, 2: mirrors (GPU only)
    int32_t enPadTerm = 0;   // 1: the layer pads its input
    float fPadValue = 0;

    bool any() const { return iPadTop || iPadBottom || iPadLeft || iPadRight; }
};

// A block for feature maps and the like, or null. Releasing null does nothing.
void* mcFastMalloc_Align16Byte(size_t bytes);
void mcFastFree_Align16Byte(void* block);

// Owns such a block. False when there was no memory for it.
template <class T>
class Scratch {
public:
    Scratch() = default;
    explicit Scratch(size_t count)
        : data_(count <= PTRDIFF_MAX / sizeof(T) ? static_cast<T*>(mcFastMalloc_Align16Byte(count * sizeof(T)))
                                                 : nullptr) {}
    Scratch(Scratch&& other) noexcept : data_(other.data_) { other.data_ = nullptr; }
    Scratch& operator=(Scratch&& other) noexcept {
        T* mine = data_;
        data_ = other.data_;
        other.data_ = mine;
        return *this;
    }
    ~Scratch() { mcFastFree_Align16Byte(data_); }
    explicit operator bool() const { return data_ != nullptr; }
    T* data() const { return data_; }
    T& operator[](size_t i) const { return data_[i]; }

private:
    T* data_ = nullptr;
};

// A plane with an endless border around it.
struct BorderedPlane {
    const float* data;
    int32_t height, width;
    bool repeat;  // the border repeats the nearest value; else it holds value
    float value;

    // Copies `rows` rows of `columns` values, without gaps: from row y on, stepY apart, and from column x on.
    void copyRows(int64_t y, int64_t stepY, int64_t x, int64_t rows, int64_t columns, float* to) const;
};

// Copies planes of H rows of W floats into planes that are larger by the pads. Returns 0 without
// writing when every pad is 0; 290 for a null pointer, 292 for a pad that is negative or of unknown type.
uint32_t mcPadFeatureMap(const float* src, int32_t channels, int32_t H, int32_t W, int32_t srcPlaneStride,
                         const McnnPadParam* pad, int32_t dstPlaneStride, float* dst);
