// The domain transform on 8-bit images.
#include "core/domain_transform.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "platform/large_memory.h"
#include "platform/numeric.h"
#include "platform/status.h"

namespace {

constexpr float kSqrt3 = 1.7320508f;

constexpr int kTableEnd = 201;
constexpr std::array<uint32_t, kTableEnd> makeReciprocals() {
    std::array<uint32_t, kTableEnd> table = {};
    table[0] = 32768;
    for (uint32_t n = 1; n < kTableEnd; ++n) table[n] = 32768 / n;
    return table;
}
constexpr std::array<uint32_t, kTableEnd> kReciprocal = makeReciprocals();  // Q15

uint8_t meanOf(DtfMean rule, uint32_t sum, uint32_t count) {
    // As floats: the quotient is below 256, so that truncating it is exact.
    if (rule == DtfMean::Truncated && count > 100) return static_cast<uint8_t>(float(sum + count / 2) / float(count));
    return static_cast<uint8_t>((kReciprocal[count] * sum + (rule == DtfMean::Rounded ? 16384 : 0)) >> 15);
}

// A row of one level comes out as it is where its guide is flat, too, and windows are large: in the plain parts of
// masks and maps.
bool isFlat(DtfPass pass, const uint8_t* row, int length) {
    return pass.mean == DtfMean::Truncated && std::min(pass.radius, length) > 100 &&
           std::memcmp(row, row + 1, size_t(length) - 1) == 0;
}

// Filters lines of one length. Each pixel has a coordinate, and a table says which pixel comes first at or behind any
// coordinate: with it a window is two look-ups, whatever its size.
class LineFilter {
public:
    LineFilter(int length, int32_t radius)
        : length_(length), radius_(radius), at_(length), firstBehind_((size_t(length) + 1) * (radius + 1) + kFill),
          sum_(length + 1) {}

    // Pixels beyond a step larger than the radius are out of reach: how much larger it is makes no difference.
    void measure(const uint8_t* guide, int32_t k) {
        const int32_t farthest = radius_ + 1;
        int32_t* __restrict steps = at_.data();  // until the coordinates take their place
        for (int i = 1; i < length_; ++i) steps[i] = std::min(1 + k * std::abs(guide[i] - guide[i - 1]), farthest);
        int32_t* behind = firstBehind_.data();
        int32_t at = radius_;
        std::fill_n(behind, at + 1, 0);
        at_[0] = at;
        for (int i = 1; i < length_; ++i) {
            if (i + kFill <= length_ && std::memcmp(guide + i - 1, guide + i, kFill) == 0) {
                for (int j = 0; j < kFill; ++j) {
                    behind[at + 1 + j] = i + j;
                    at_[i + j] = at + 1 + j;
                }
                at += kFill;
                i += kFill - 1;
                continue;
            }
            const int32_t step = at_[i];
            // A whole block, because that is fast: what is too much is overwritten by the next pixel.
            std::fill_n(behind + at + 1, kFill, i);
            if (step > kFill) std::fill_n(behind + at + 1 + kFill, step - kFill, i);
            at_[i] = at += step;
        }
        std::fill_n(behind + at + 1, radius_, length_);
    }

    template <DtfMean kRule>
    void filter(const uint8_t* in, uint8_t* out) {
        sum_[0] = 0;
        for (int i = 0; i < length_; ++i) sum_[i + 1] = sum_[i] + in[i];
        for (int i = 0; i < length_;) {
            const int next = std::min(i + kFill, length_);
            if (staysAsItIs<kRule>(i, next - 1)) {
                std::memcpy(out + i, in + i, size_t(next - i));
                i = next;
            }
            for (; i < next; ++i) {
                const int32_t first = firstBehind_[at_[i] - radius_], end = firstBehind_[at_[i] + radius_];
                out[i] = meanOf(kRule, sum_[end] - sum_[first], end - first);
            }
        }
    }
    void filter(DtfMean rule, const uint8_t* in, uint8_t* out) {
        switch (rule) {
            case DtfMean::Rounded: return filter<DtfMean::Rounded>(in, out);
            case DtfMean::Truncated: return filter<DtfMean::Truncated>(in, out);
            case DtfMean::TruncatedWide: return filter<DtfMean::TruncatedWide>(in, out);
        }
    }

private:
    // Whether the pixels from i to last see nothing but black, or nothing but white without any step. Masks are mostly
    // that. White needs windows of more than 100 pixels: the means of smaller ones are truncated.
    template <DtfMean kRule>
    bool staysAsItIs(int i, int last) const {
        const int32_t first = firstBehind_[at_[i] - radius_], end = firstBehind_[at_[last] + radius_];
        const uint32_t sum = sum_[end] - sum_[first], count = uint32_t(end - first);
        if (sum == 0) return true;
        return kRule == DtfMean::Truncated && sum == 255 * count && radius_ > 100 && count > 100 &&
               at_[end - 1] - at_[first] == end - 1 - first;
    }

    static constexpr int32_t kFill = 32;
    int length_;
    int32_t radius_;
    Buffer<int32_t> at_, firstBehind_;
    Buffer<uint32_t> sum_;
};

constexpr int kBlock = 16;  // lines that are turned together, so that no write touches a cache line for one byte

// Filters all rows of `in`, measured on `guide`, and writes them to the columns of `out`.
void filterRows(ParallelEngine* pool, const cv::Mat& in, const cv::Mat& guide, int32_t k, DtfPass pass, cv::Mat* out) {
    runBands(pool, freeBands(pool, in.rows, kBlock), in.rows, kBlock, [&](int, int first, int end) {
        LineFilter line(in.cols, pass.radius);
        cv::Mat filtered(kBlock, in.cols, CV_8UC1);
        for (int y0 = first; y0 < end; y0 += kBlock) {
            const int lines = std::min(kBlock, end - y0);
            for (int l = 0; l < lines; ++l) {
                const uint8_t *row = in.ptr(y0 + l), *steps = guide.ptr(y0 + l);
                if (isFlat(pass, row, in.cols) && isFlat(pass, steps, in.cols)) {
                    std::memcpy(filtered.ptr(l), row, size_t(in.cols));
                    continue;
                }
                line.measure(steps, k);
                line.filter(pass.mean, row, filtered.ptr(l));
            }
            cv::transpose(filtered.rowRange(0, lines), out->colRange(y0, y0 + lines));
        }
    });
}

}  // namespace

float dtfExactRadius(uint32_t iteration, uint32_t iterations, float sigmaS) {
    const float sigma = sigmaS * kSqrt3 * std::exp2(static_cast<float>(iterations - iteration)) /
                        std::sqrt(std::pow(4.0f, static_cast<float>(iterations)) - 1.0f);
    return kSqrt3 * sigma;
}

int32_t dtfRadius(uint32_t iteration, uint32_t iterations, float sigmaS) {
    return saturateToInt<int32_t>(dtfExactRadius(iteration, iterations, sigmaS) + 0.5f);
}

void dtfRunPasses(ParallelEngine* pool, cv::Mat* image, int32_t k, const DtfPass* passes, int32_t count) {
    if (count < 1 || image->empty()) return;
    const cv::Mat& guide = *image;
    const cv::Size turnedSize(image->rows, image->cols);
    cv::Mat turnedGuide = newImage(turnedSize, CV_8UC1), turned = newImage(turnedSize, CV_8UC1), result = *image;
    cv::transpose(guide, turnedGuide);
    for (int32_t i = 0; i < count; ++i) {
        filterRows(pool, result, guide, k, passes[i], &turned);
        if (i == 0) result = newImage(image->size(), CV_8UC1);
        filterRows(pool, turned, turnedGuide, k, passes[i], &result);
    }
    result.copyTo(*image);
}

uint32_t dtfFilter(ParallelEngine* pool, cv::Mat* image, uint32_t iterations, float sigmaS, float sigmaR) {
    const float ratio = sigmaS / sigmaR;
    const int32_t k = saturateToInt<int32_t>(ratio);
    if (!(ratio == static_cast<float>(k))) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        std::vector<DtfPass> passes;
        for (uint32_t i = 1; i <= iterations; ++i) {
            const int32_t radius = dtfRadius(i, iterations, sigmaS);
            passes.push_back({radius, pool && radius < 50 ? DtfMean::Rounded : DtfMean::Truncated});
        }
        dtfRunPasses(pool, image, k, passes.data(), static_cast<int32_t>(passes.size()));
        return QVX_OK;
    });
}
