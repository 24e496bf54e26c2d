// Applies the self-calibration's homographies to both views before matching.
#include "calib/align_views.h"

#include <algorithm>

#include "calib/corner_detector.h"
#include "calib/perspective_warp.h"
#include "platform/large_memory.h"
#include "platform/status.h"

namespace {

struct Plane {
    const uint8_t* data;
    int32_t pitch;  // bytes
};

// One view and its homography. The warp reads beyond the frame: there the view goes on as its mirror image.
class View {
public:
    View(int32_t width, int32_t height, const double* homography)
        : width_(width), height_(height), homography_(3, 3, CV_64F, const_cast<double*>(homography)) {
        ImgRect bounds;
        caliWarpBounds(&homography_, width, height, &bounds);
        margin_ = caliWarpMargin(width, height, &bounds);
    }
    int32_t margin() const { return margin_; }

    // chroma.data is null for a gray view.
    uint32_t warp(ParallelEngine* pool, Plane luma, Plane chroma, uint8_t* lumaOut, int32_t lumaOutPitch,
                  uint8_t* chromaOut, int32_t chromaOutPitch) const {
        ImageDesc src = {}, dst = {};
        const cv::Mat y = padded(luma, CV_8UC1, width_, height_, margin_);
        imgDescGrayFromMat(&src, &y);
        imgDescGrayFromPlane(&dst, lumaOut, lumaOutPitch, height_, width_);
        cv::Mat vu;
        if (chroma.data) {
            vu = padded(chroma, CV_8UC2, width_ / 2, height_ / 2, margin_ / 2);
            imgDescNV21FromPlanes(&src, y.data, int32_t(y.step[0]), vu.data, int32_t(vu.step[0]), height_, width_);
            imgDescNV21FromPlanes(&dst, lumaOut, lumaOutPitch, chromaOut, chromaOutPitch, height_, width_);
        }
        const WarpMargins margins = {margin_, margin_, margin_, margin_};
        return caliWarpPerspective(pool, &src, &dst, &homography_, WARP_BILINEAR, &margins);
    }

private:
    static cv::Mat padded(Plane plane, int type, int32_t width, int32_t height, int32_t margin) {
        const cv::Mat in(height, width, type, const_cast<uint8_t*>(plane.data), plane.pitch);
        cv::Mat out = newImage({width + 2 * margin, height + 2 * margin}, type);
        cv::copyMakeBorder(in, out, margin, margin, margin, margin, cv::BORDER_REFLECT_101);
        return out(cv::Rect(margin, margin, width, height));
    }

    int32_t width_, height_, margin_;
    cv::Mat homography_;
};

uint32_t alignViews(const AlignViewsArgs& args, int32_t width2, int32_t height2, int32_t bOutPitch) {
    return guarded([&]() -> uint32_t {
        const View first(args.width, args.height, args.M1), second(width2, height2, args.M2);
        if (std::max(first.margin(), second.margin()) > std::max(args.width, args.height)) return QVX_NOT_READY;

        const int32_t aOutPitch = args.aOutPitch ? args.aOutPitch : args.width;
        if (!bOutPitch) bOutPitch = width2;
        const bool color = args.firstViewNV21;
        const Plane a = {args.aY, color ? args.width : aOutPitch}, b = {args.b, color ? width2 : bOutPitch};
        const Plane chroma = {color ? args.aVU : nullptr, args.width / 2 * 2};
        uint32_t status = second.warp(args.pool, b, {}, args.bOut, bOutPitch, nullptr, 0);
        if (status == QVX_OK)
            status = first.warp(args.pool, a, chroma, args.aYOut, aOutPitch, args.aVUOut,
                                args.aVUOutPitch ? args.aVUOutPitch : chroma.pitch);
        if (status == QVX_OK && args.c)
            status = first.warp(args.pool, {args.c, args.width}, {}, args.cOut, aOutPitch, nullptr, 0);
        return status;
    });
}

}  // namespace

uint32_t caliAlignSecondViewA(const AlignViewsArgs& args) {
    if (args.ownSecondSize) return alignViews(args, args.width2, args.height2, args.bOutPitch);
    return alignViews(args, args.width, args.height, args.aOutPitch);
}

uint32_t caliAlignSecondViewB(const AlignViewsArgs& args) {
    return alignViews(args, args.width, args.height, args.aOutPitch);
}
