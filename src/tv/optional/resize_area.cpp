// Nearest samples, block means and area means.
#include "tv/optional/resize_area.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <type_traits>
#include <vector>

#include "platform/numeric.h"
#include "tv/error.h"
#include "tv/parallel.h"

namespace tv {

namespace {

// Pixels lie 4 bytes past an even address: too odd for doubles to be used in place.
template <class T>
T load(const uint8_t* row, int64_t i) {
    T value;
    std::memcpy(&value, row + i * int64_t(sizeof(T)), sizeof value);
    return value;
}
template <class T>
void store(uint8_t* row, int64_t i, T value) {
    std::memcpy(row + i * int64_t(sizeof(T)), &value, sizeof value);
}

template <class T, class Value>
T rounded(Value value) {
    // Floating-point results are stored unrounded and uncut; only integer types are rounded and
    // held to their range.
    if constexpr (std::is_floating_point_v<T>)
        return T(value);
    else
        return saturateToInt<T>(std::round(value));
}

// Integer samples are added up in 64 bits, so the sum is exact however large the block, and only
// the final scaling by share rounds.
template <class T, class Sum, class Real>
void blockMeans(const Mat& src, Mat& dst, int blockWidth, int blockHeight) {
    const int channels = src.channels();
    const Real share = 1.0f / (float(blockWidth) * float(blockHeight));
    // These blocks are divided exactly, in double. The two ways differ for negative halves: a sum
    // of -10 gives floor(-2.5 + 0.5) = -2 here, but -3 through rounded.
    const bool four = std::is_integral_v<T> && blockWidth == 2 && blockHeight == 2 && channels != 2;
    inStripes(dst.rows, dst.cols, [&](int first, int end) {
        for (int y = first; y < end; ++y)
            for (int x = 0; x < dst.cols; ++x)
                for (int c = 0; c < channels; ++c) {
                    Sum sum = 0;
                    for (int j = 0; j < blockHeight; ++j) {
                        const uint8_t* in = src.row(y * blockHeight + j);
                        for (int i = 0; i < blockWidth; ++i)
                            sum += load<T>(in, (int64_t(x) * blockWidth + i) * channels + c);
                    }
                    // A mean of four rounds halves up, others away from zero.
                    store(dst.row(y), x * channels + c,
                          four ? T(std::floor(double(sum) / 4 + 0.5)) : rounded<T>(Real(sum) * share));
                }
    });
}

// What the source samples count for in one output sample.
struct AreaShare {
    int first;
    std::vector<float> weights;
};

// With size 5, two outputs and scale 2.5, output 0 covers 0 to 2.5 and gets samples 0, 1, 2 with
// weights 0.4, 0.4, 0.2. Output 1 covers 2.5 to 5 and gets samples 2, 3, 4 with 0.2, 0.4, 0.4.
std::vector<AreaShare> areaShares(int size, int outputs, double offset, double scale) {
    std::vector<AreaShare> shares(static_cast<size_t>(outputs));
    for (int i = 0; i < outputs; ++i) {
        // At the far edge cell shrinks to what the source still has, so that the weights keep
        // adding up to about 1 and the last output does not darken.
        const double begin = i * scale + offset, end = begin + scale, cell = std::min(scale, size - begin);
        const int last = std::min(int(std::max(end, 0.0)), size - 1);
        const int whole = std::min(int(std::ceil(std::max(begin, 0.0))), last);
        AreaShare& share = shares[size_t(i)];
        share.first = whole;
        // A partly covered sample in front counts by its covered part. Slivers up to 0.001, which
        // rounding in begin can produce, are left out.
        if (whole - begin > 0.001) {
            share.first = whole - 1;
            share.weights.push_back(float((whole - begin) / cell));
        }
        for (int j = whole; j < last; ++j) share.weights.push_back(float(1 / cell));
        // last is held to size - 1, so end - last can reach 1 or more; the minimum keeps this
        // sample from counting for more than its own width or the cell.
        if (end - last > 0.001) share.weights.push_back(float(std::min({end - last, 1.0, cell}) / cell));
    }
    return shares;
}

// The weight of a pixel is the product of its column and row weights, so the two lists, computed
// once and only read by the stripes, serve the whole image.
template <class T, class Real>
void areaMeans(const Mat& src, Mat& dst, Point2d offset, double scaleX, double scaleY) {
    const int channels = src.channels();
    const std::vector<AreaShare> across = areaShares(src.cols, dst.cols, offset.x, scaleX);
    const std::vector<AreaShare> down = areaShares(src.rows, dst.rows, offset.y, scaleY);
    inStripes(dst.rows, dst.cols, [&](int first, int end) {
        // Each stripe has its own sums, so threads never write to the same row buffer; it is
        // cleared again for each output row.
        std::vector<Real> sums(size_t(dst.cols) * channels);
        for (int y = first; y < end; ++y) {
            std::fill(sums.begin(), sums.end(), Real(0));
            const AreaShare& rows = down[size_t(y)];
            for (size_t j = 0; j < rows.weights.size(); ++j) {
                const uint8_t* in = src.row(rows.first + int(j));
                for (int x = 0; x < dst.cols; ++x)
                    for (int c = 0; c < channels; ++c) {
                        const AreaShare& share = across[size_t(x)];
                        Real sum = 0;
                        for (size_t i = 0; i < share.weights.size(); ++i)
                            sum += load<T>(in, (share.first + int(i)) * channels + c) * Real(share.weights[i]);
                        sums[size_t(x) * channels + c] += sum * Real(rows.weights[j]);
                    }
            }
            // Rounding waits until all source rows are in, so its error enters only once per
            // output.
            for (size_t i = 0; i < sums.size(); ++i) store(dst.row(y), int64_t(i), rounded<T>(sums[i]));
        }
    });
}

}  // namespace

void resizeNearest(const Mat& src, Mat& dst, Point2d offset, double scaleX, double scaleY) {
    const auto nearest = [](int i, double scale, double begin, int size) {
        // Takes the sample nearest to the output pixel's centre, halves going to the later one: at
        // scale 2 output 0 lies at 0.5 and takes sample 1, output 1 lies at 2.5 and takes 3. Both
        // ends are held inside the source.
        return std::min(int(std::max(begin + (i + 0.5) * scale - 0.5, 0.0) + 0.5), size - 1);
    };
    // Pixels are moved whole as bytes, so this works for every depth and channel count.
    const size_t size = size_t(src.elementSize());
    inStripes(dst.rows, dst.cols, [&](int first, int end) {
        for (int y = first; y < end; ++y) {
            const uint8_t* in = src.row(nearest(y, scaleY, offset.y, src.rows));
            for (int x = 0; x < dst.cols; ++x)
                std::memcpy(dst.row(y) + size * x, in + size * nearest(x, scaleX, offset.x, src.cols), size);
        }
    });
}

void resizeBlocks(const Mat& src, Mat& dst, int blockWidth, int blockHeight) {
    // A depth without a case here leaves the switch and fails in the require below.
    switch (src.depth()) {
        case kU8: return blockMeans<uint8_t, int64_t, float>(src, dst, blockWidth, blockHeight);
        case kU16: return blockMeans<uint16_t, int64_t, float>(src, dst, blockWidth, blockHeight);
        case kS16: return blockMeans<int16_t, int64_t, float>(src, dst, blockWidth, blockHeight);
        case kF32: return blockMeans<float, float, float>(src, dst, blockWidth, blockHeight);
        case kF64: return blockMeans<double, double, double>(src, dst, blockWidth, blockHeight);
    }
    require(false, 413, "func != 0");
}

void resizeArea(const Mat& src, Mat& dst, Point2d offset, double scaleX, double scaleY) {
    require(src.channels() <= 4, 644, "func != 0 && cn <= 4");
    switch (src.depth()) {
        case kU8: return areaMeans<uint8_t, float>(src, dst, offset, scaleX, scaleY);
        case kU16: return areaMeans<uint16_t, float>(src, dst, offset, scaleX, scaleY);
        case kS16: return areaMeans<int16_t, float>(src, dst, offset, scaleX, scaleY);
        case kF32: return areaMeans<float, float>(src, dst, offset, scaleX, scaleY);
        case kF64: return areaMeans<double, double>(src, dst, offset, scaleX, scaleY);
    }
    require(false, 644, "func != 0 && cn <= 4");
}

}  // namespace tv
