// Choosing how to resize, and bilinear resizing.
#include "tv/resize.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "platform/numeric.h"
#include "tv/error.h"
#include "tv/optional/resize_area.h"
#include "tv/parallel.h"

namespace tv {

namespace {

// Weights become whole numbers out of 2048, so 0.25 is 512. From 10 to 20 that gives 10 + (5120 >>
// 11) = 12, and from 20 to 10 it gives 20 - 3 = 17, as the shift rounds down. The result stays
// between its samples, so it fits a byte without being cut.
void linearRow(const uint8_t* a, const uint8_t* b, const std::vector<LinearTap>& taps, int channels, double weight,
               uint8_t* out) {
    const auto q11 = [](double w) { return int(w * 2048 + 0.5); };
    const int down = q11(weight);
    for (const LinearTap& tap : taps)
        for (int c = 0, across = q11(tap.weight); c < channels; ++c) {
            const int i = tap.first * channels + c, j = tap.second * channels + c;
            const int upper = a[i] + ((a[j] - a[i]) * across >> 11), lower = b[i] + ((b[j] - b[i]) * across >> 11);
            *out++ = uint8_t(upper + ((lower - upper) * down >> 11));
        }
}

void linearRow(const float* a, const float* b, const std::vector<LinearTap>& taps, int channels, double weight,
               float* out) {
    for (const LinearTap& tap : taps)
        for (int c = 0; c < channels; ++c) {
            const int i = tap.first * channels + c, j = tap.second * channels + c;
            const double upper = tap.weight * (a[j] - a[i]) + a[i], lower = tap.weight * (b[j] - b[i]) + b[i];
            *out++ = float(std::clamp(upper + (lower - upper) * weight, -double(FLT_MAX), double(FLT_MAX)));
        }
}

template <class T>
void resizeLinear(const Mat& src, Mat& dst, Point2d offset, double scaleX, double scaleY) {
    // The taps of all columns and rows are worked out once, before the stripes, which only read
    // them.
    const std::vector<LinearTap> across = linearTaps(src.cols, dst.cols, scaleX, offset.x);
    const std::vector<LinearTap> down = linearTaps(src.rows, dst.rows, scaleY, offset.y);
    inStripes(dst.rows, dst.cols, [&](int first, int end) {
        for (int y = first; y < end; ++y) {
            const LinearTap& tap = down[size_t(y)];
            linearRow(src.row<T>(tap.first), src.row<T>(tap.second), across, src.channels(), tap.weight, dst.row<T>(y));
        }
    });
}

// The whole number that a scale is; 0 when it is none.
int wholeScale(double scale) {
    // 2.0 gives 2; 2.5 is compared with 3, misses by 0.5 and gives 0, as does anything below 0.5.
    // The range is tested before the cast, which could otherwise overflow.
    const double nearest = std::floor(scale + 0.5);
    return nearest >= 1 && nearest <= INT_MAX && std::fabs(scale - nearest) < DBL_EPSILON ? int(nearest) : 0;
}

}  // namespace

std::vector<LinearTap> linearTaps(int size, int outputs, double scale, double offset) {
    std::vector<LinearTap> taps(static_cast<size_t>(outputs));
    for (int i = 0; i < outputs; ++i) {
        // Lines up pixel centres. Enlarging 4 samples to 8 at scale 0.5, output 0 falls on -0.25
        // and is held at 0, and output 1 on 0.25, a quarter of the way from sample 0 to 1.
        const double at = std::clamp(offset + (i + 0.5) * scale - 0.5, 0.0, double(size - 1));
        // first stops at size - 2 so that a second sample exists; the last position then has
        // weight 1 instead of 0. With a single sample both indices are 0.
        const int first = std::max(std::min(int(at), size - 2), 0);
        taps[size_t(i)] = {first, std::min(first + 1, size - 1), at - first};
    }
    return taps;
}

void resizeImpl(const Mat& src, Mat& dst, Point2d offset, Size size, int interpolation, double scaleX, double scaleY) {
    require(src.rows > 0 && src.cols > 0 && size.width > 0 && size.height > 0, 661,
            "ssize.area() > 0 && dsize.area() > 0");
    require(offset.x >= 0 && offset.x < src.cols && offset.y >= 0 && offset.y < src.rows, 662,
            "ssize.cast<double>().contains(soffset)");
    dst.create(size.height, size.width, src.type());
    const int left = int(std::lround(offset.x)), top = int(std::lround(offset.y));
    // Blocks can only be used if they start on a pixel border, so an offset with a fraction turns
    // both block sizes to 0.
    const bool wholeOffset = std::fabs(left - offset.x) < DBL_EPSILON && std::fabs(top - offset.y) < DBL_EPSILON;
    const int blockX = wholeOffset ? wholeScale(scaleX) : 0, blockY = wholeOffset ? wholeScale(scaleY) : 0;
    // At scale 1 from a whole offset every output is one source pixel, so a copy does for any
    // interpolation.
    if (blockX == 1 && blockY == 1) return Mat(src, Rect{left, top, size.width, size.height}).copyTo(dst);

    // The blocks of an odd size that is rounded up would reach beyond the source.
    const bool whole = blockX > 0 && blockY > 0 && left + int64_t(blockX) * size.width <= src.cols &&
                       top + int64_t(blockY) * size.height <= src.rows;
    // INTER_AREA that enlarges along either axis does not count as reducing and ends in the
    // bilinear code below.
    const bool reduces = interpolation == INTER_AREA && scaleX >= 1 && scaleY >= 1;
    if (interpolation == INTER_NEAREST) return resizeNearest(src, dst, offset, scaleX, scaleY);
    if (interpolation != INTER_LINEAR && interpolation != INTER_AREA)
        fail(720, kBadArgument, "    Unknown interpolation method");
    // Halving bilinearly samples midway between two pixels on each axis, which weighs four pixels
    // equally, so the block mean serves INTER_LINEAR too.
    if (whole && (reduces || (interpolation == INTER_LINEAR && blockX == 2 && blockY == 2)))
        return resizeBlocks(Mat(src, Rect{left, top, blockX * size.width, blockY * size.height}), dst, blockX, blockY);
    if (reduces) return resizeArea(src, dst, offset, scaleX, scaleY);
    // Only the bilinear code is limited to these two depths; the branches above have taken their
    // cases by now.
    require(src.depth() == kU8 || src.depth() == kF32, 184, "func != 0");
    (src.depth() == kU8 ? resizeLinear<uint8_t> : resizeLinear<float>)(src, dst, offset, scaleX, scaleY);
}

void resize(const Mat& src, Mat& dst, Size size, int interpolation) {
    require(src.rows > 0 && src.cols > 0 && size.width > 0 && size.height > 0, 730,
            "ssize.area() > 0 && dsize.area() > 0");
    resizeImpl(src, dst, {0, 0}, size, interpolation, double(src.cols) / size.width, double(src.rows) / size.height);
}

void resize(const Mat& src, Mat& dst, int interpolation, double fx, double fy) {
    require(src.rows > 0 && src.cols > 0 && fx > 0 && fy > 0, 742, "ssize.area() > 0 && fx > 0 && fy > 0");
    // Sizes round halves up while the scale stays 1 / fx: 5 columns at fx 0.5 give 3 outputs at
    // scale 2. Three blocks would need 6 columns, so resizeImpl does not use blocks, and
    // areaShares shortens the last cell to 1.
    const Size size = {saturateToInt<int>(src.cols * fx + 0.5), saturateToInt<int>(src.rows * fy + 0.5)};
    require(size.width > 0 && size.height > 0, 745, "dsize.area() > 0");
    resizeImpl(src, dst, {0, 0}, size, interpolation, 1 / fx, 1 / fy);
}

}  // namespace tv
