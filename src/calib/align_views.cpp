// Warps views by the self-calibration's homographies.
#include "calib/align_views.h"

#include <algorithm>

#include "calib/perspective_warp.h"
#include "platform/large_memory.h"
#include "platform/status.h"

namespace {

// The warp reads beyond the frame: there the view goes on as its mirror image.
cv::Mat withMargin(const cv::Mat& in, int32_t margin) {
    // The enlarged buffer is freshly allocated, so later writes to the output can't disturb the
    // source, even where both are the same image.
    cv::Mat out = newImage({in.cols + 2 * margin, in.rows + 2 * margin}, in.type());
    cv::copyMakeBorder(in, out, margin, margin, margin, margin, cv::BORDER_REFLECT_101);
    // The returned window starts at the old corner pixel but shares ownership of the whole buffer.
    // Reads up to margin pixels outside it therefore stay inside the allocation.
    return out(cv::Rect({margin, margin}, in.size()));
}

ImageDesc describe(const cv::Mat& luma, const cv::Mat& chroma) {
    ImageDesc view = {};
    imgDescGrayFromMat(&view, &luma);
    if (!chroma.empty())
        imgDescNV21FromPlanes(&view, luma.data, int32_t(luma.step[0]), chroma.data, int32_t(chroma.step[0]), luma.rows,
                              luma.cols);
    return view;
}

}  // namespace

uint32_t caliAlignView(ParallelEngine* pool, const double H[9], const cv::Mat& luma, const cv::Mat& chroma,
                       cv::Mat lumaOut, cv::Mat chromaOut) {
    return guarded([&]() -> uint32_t {
        // Wraps H without copying. The cast only satisfies the constructor, which takes no pointer
        // to const.
        const cv::Mat homography(3, 3, CV_64F, const_cast<double*>(H));
        ImgRect bounds;
        caliWarpBounds(&homography, luma.cols, luma.rows, &bounds);
        const int32_t margin = caliWarpMargin(luma.cols, luma.rows, &bounds);
        // Checked before the copies are allocated, as each side grows by twice the margin: a 640 x
        // 480 view gets at most 640 pixels on every side.
        if (margin > std::max(luma.cols, luma.rows)) return QVX_NOT_READY;
        const cv::Mat wideLuma = withMargin(luma, margin);
        // One chroma pair spans two luma pixels, so a luma margin of 16 needs 8 pairs.
        const cv::Mat wideChroma = chroma.empty() ? chroma : withMargin(chroma, margin / 2);
        const ImageDesc src = describe(wideLuma, wideChroma);
        ImageDesc dst = describe(lumaOut, chromaOut);
        const WarpMargins margins = {margin, margin, margin, margin};
        return caliWarpPerspective(pool, &src, &dst, &homography, WARP_BILINEAR, &margins);
    });
}
