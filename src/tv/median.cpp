// The median, row stripes of it on the library's own threads.
#include "tv/median.h"

#include "platform/median.h"
#include "tv/error.h"
#include "tv/parallel.h"
#include "tv/planes.h"

namespace tv {

namespace {

void medianPlane(const Mat& src, Mat& dst, int ksize) {
    const Mat* source = &src;
    Mat copy;
    // Stripes read rows around their own, which another stripe may already have overwritten, so
    // filtering in place needs a copy to read from.
    if (src.data == dst.data) {
        src.copyTo(copy);
        source = &copy;
    }
    inStripes(
        src.rows, src.cols,
        [&](int first, int end) {
            imgMedianRows(source->data, source->step, dst.data, dst.step, src.cols, src.rows, ksize, first, end);
        },
        16384);
}

}  // namespace

void medianBlur(const Mat& src, Mat& dst, int ksize) {
    require(ksize % 2 == 1 && ksize > 0, 376, "(ksize % 2 == 1) && (ksize > 0)");
    // Comes before the depth check, so a window of one copies matrices of any depth.
    if (ksize == 1) return src.copyTo(dst);
    require(src.depth() == kU8, 384, "src0.depth() == 0");
    // This header also keeps shared pixels alive if create gives dst new memory.
    const Mat source = src;  // dst may be src
    dst.create(source.rows, source.cols, source.type());
    // Sizes 3 and 5 end here, when dst has already been made.
    if (ksize < 7) fail(397, kNotImplemented, "    Fast median filter (3x3/5x5) is not implemented");
    if (source.channels() == 1) return medianPlane(source, dst, ksize);
    std::vector<Mat> planes;
    split(source, planes, source.channels());
    for (Mat& plane : planes) medianPlane(plane, plane, ksize);
    merge(planes, dst);
}

}  // namespace tv
