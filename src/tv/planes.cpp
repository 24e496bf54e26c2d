// Splitting and interleaving channels.
#include "tv/planes.h"

#include <algorithm>

#include "tv/parallel.h"

namespace tv {

void split(const Mat& src, std::vector<Mat>& planes, int maxPlanes) {
    const int channels = src.channels(), count = std::min(channels, maxPlanes);
    planes.resize(size_t(count));
    if (channels == 1) {
        planes[0] = src;
        return;
    }
    // All planes get their memory before the stripes start, since the threads then write into them
    // at the same time.
    for (Mat& plane : planes) plane.create(src.rows, src.cols, makeType(kU8, 1));
    inStripes(src.rows, src.cols, [&](int first, int end) {
        const int cols = src.cols, step = channels;  // no reference: a written byte might change what it refers to
        for (int y = first; y < end; ++y)
            for (int k = 0; k < count; ++k) {
                // Starts at channel k of the first pixel and moves on by whole pixels: with three
                // channels and k = 1, x = 2 reads byte 7 of the row.
                const uint8_t* in = src.row(y) + k;
                uint8_t* __restrict out = planes[size_t(k)].row(y);
                for (int x = 0; x < cols; ++x) out[x] = in[x * step];
            }
    });
}

void merge(const std::vector<Mat>& planes, Mat& dst) {
    // The number of planes is also the distance between pixels in dst, so a dst with another
    // channel count would be filled wrongly. Each pass over k fills one channel and leaves the
    // bytes between for the others.
    const int channels = int(planes.size());
    inStripes(dst.rows, dst.cols, [&](int first, int end) {
        const int cols = dst.cols, step = channels;
        for (int y = first; y < end; ++y)
            for (int k = 0; k < channels; ++k) {
                const uint8_t* __restrict in = planes[size_t(k)].row(y);
                uint8_t* out = dst.row(y) + k;
                for (int x = 0; x < cols; ++x) out[x * step] = in[x];
            }
    });
}

}  // namespace tv
