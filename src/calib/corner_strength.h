// How strong a corner each pixel is: the products of its surroundings' gradients, summed over a window.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

struct GrayView {
    const uint8_t* data;
    int stride, height, width;
    const uint8_t* row(int y) const { return data + static_cast<ptrdiff_t>(y) * stride; }
};

// How the strength of a corner is measured.
enum CornerMeasure { CORNER_HARRIS = 0, CORNER_MIN_EIGENVALUE = 1 };

// Gives the strengths of successive rows. A row needs the gradients of a few rows around it, which stay in the
// first-level cache.
class ResponseRows {
public:
    // k: the Harris constant.
    ResponseRows(const GrayView& view, int blockSize, int kind, double k);
    void next(int32_t* response);

private:
    const int16_t* gradients(int y);
    void slide(const int16_t* in, const int16_t* out);
    int32_t harrisTail(int32_t a, int32_t b, int32_t c) const;
    void harris3(const int32_t* a, const int32_t* b, const int32_t* c, int32_t* response) const;
    void anyWindow(const int32_t* a, const int32_t* b, const int32_t* c, int32_t* response) const;

    const GrayView view_;
    const int radius_;
    const bool mirror_, eigenvalue_;
    const double k_, scale_;
    int y_ = 0, pitch_;
    std::vector<int16_t> gradients_;
    std::vector<int> held_;      // which row each slot of the ring holds
    std::vector<int32_t> sums_;  // column sums of dx*dx, dx*dy, dy*dy, each with a margin of the radius
    std::vector<int16_t> line_;
};
