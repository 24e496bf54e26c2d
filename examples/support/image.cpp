// Images with memory of their own, and their conversion from and to OpenCV pictures.
#include <cstring>
#include <opencv2/imgproc.hpp>
#include <stdexcept>

#include "support/scene.h"

namespace scene {
namespace {

// This many bytes lie before the first plane and after each plane. They and the padding at the row
// ends hold kGuardByte, which guardsIntact() looks for.
constexpr size_t kGuard = 64;
constexpr uint8_t kGuardByte = 0xA5;

}  // namespace

Image::Image(uint32_t format, int width, int height, int padding, uint8_t fill) : desc{} {
    const bool chroma = format == PIXFMT_NV21 || format == PIXFMT_NV12;
    const int pixelBytes = format == PIXFMT_BGR24 || format == PIXFMT_RGB24 ? 3 : 1;
    // One byte per pixel is also what an unknown format would get above, so anything that isn't
    // grey is refused here.
    if (!chroma && pixelBytes == 1 && format != PIXFMT_GRAY) throw std::invalid_argument("scene::Image: format");
    desc.format = format;
    desc.width = width;
    desc.height = height;
    size_t offset = kGuard;
    // For NV21 at 4 x 4 with a padding of 2, the luma starts at 64 with a pitch of 6 and takes 24
    // bytes, the chroma starts at 152 and takes 12, and the whole is 228 bytes.
    auto add = [&](size_t rowBytes, size_t rows) {
        planes_.push_back({offset, rowBytes, rowBytes + padding, rows});
        offset += rows * (rowBytes + padding) + kGuard;
    };
    add(size_t(width) * pixelBytes, height);
    if (chroma) add(width, height / 2);
    // The pointers in desc are taken after this, when the memory has its final size; resizing it
    // later would leave them dangling.
    memory_.assign(offset, kGuardByte);
    for (size_t p = 0; p < planes_.size(); ++p) {
        const Plane& plane = planes_[p];
        desc.plane[p] = memory_.data() + plane.offset;
        desc.pitch[p] = static_cast<int32_t>(plane.pitch);
        for (size_t y = 0; y < plane.rows; ++y) std::memset(desc.plane[p] + y * plane.pitch, fill, plane.rowBytes);
    }
}

bool Image::guardsIntact() const {
    size_t at = 0;
    // Checks from the current position up to end. The caller then skips the row's pixels, so one
    // pass sees every guard and padding byte, provided that the planes are in order of their
    // offsets.
    auto untouched = [&](size_t end) {
        for (; at < end; ++at)
            if (memory_[at] != kGuardByte) return false;
        return true;
    };
    for (const Plane& plane : planes_)
        for (size_t y = 0; y < plane.rows; ++y) {
            if (!untouched(plane.offset + y * plane.pitch)) return false;
            at += plane.rowBytes;
        }
    return untouched(memory_.size());
}

Image fromBgr(const cv::Mat& bgr, uint32_t format, int padding) {
    Image image(format, bgr.cols, bgr.rows, padding);
    ImageDesc& d = image.desc;
    // A header over the image's own plane. The conversions write straight into it because size and
    // type already fit; otherwise OpenCV would allocate other memory and the image would stay
    // unchanged.
    cv::Mat first(d.height, d.width, format == PIXFMT_BGR24 || format == PIXFMT_RGB24 ? CV_8UC3 : CV_8UC1, d.plane[0],
                  d.pitch[0]);
    if (format == PIXFMT_BGR24) {
        bgr.copyTo(first);
        return image;
    }
    if (format == PIXFMT_RGB24) {
        cv::cvtColor(bgr, first, cv::COLOR_BGR2RGB);
        return image;
    }
    // Full-range luma and chroma, as cameras deliver them in JPEG captures.
    cv::Mat yuv;
    cv::cvtColor(bgr, yuv, cv::COLOR_BGR2YCrCb);
    cv::extractChannel(yuv, first, 0);
    if (format == PIXFMT_GRAY || d.width < 2 || d.height < 2) return image;
    // With even sides each chroma pixel is the mean of exactly 2 x 2 pixels: 5 x 5 is cut to 4 x 4
    // and becomes 2 x 2.
    const cv::Mat even = yuv(cv::Rect(0, 0, d.width & ~1, d.height & ~1));
    cv::Mat small;
    cv::resize(even, small, {d.width / 2, d.height / 2}, 0, 0, cv::INTER_AREA);
    cv::Mat pairs(d.height / 2, d.width / 2, CV_8UC2, d.plane[1], d.pitch[1]);
    // Pairs of source and target channel. The source is Y, Cr, Cb: NV21 takes Cr first and then
    // Cb, NV12 the reverse.
    const int order[] = {format == PIXFMT_NV21 ? 1 : 2, 0, format == PIXFMT_NV21 ? 2 : 1, 1};
    cv::mixChannels(&small, 1, &pairs, 1, order, 2);
    return image;
}

cv::Mat toBgr(const ImageDesc& d) {
    const bool rgb = d.format == PIXFMT_BGR24 || d.format == PIXFMT_RGB24;
    const cv::Mat first(d.height, d.width, rgb ? CV_8UC3 : CV_8UC1, d.plane[0], d.pitch[0]);
    cv::Mat bgr;
    // The header only borrows the memory behind d, so the pixels are cloned to outlive it.
    if (d.format == PIXFMT_BGR24) return first.clone();
    if (d.format == PIXFMT_RGB24) {
        cv::cvtColor(first, bgr, cv::COLOR_RGB2BGR);
        return bgr;
    }
    if (d.format == PIXFMT_GRAY) {
        cv::cvtColor(first, bgr, cv::COLOR_GRAY2BGR);
        return bgr;
    }
    const cv::Mat pairs(d.height / 2, d.width / 2, CV_8UC2, d.plane[1], d.pitch[1]);
    cv::Mat full, yuv(d.height, d.width, CV_8UC3);
    cv::resize(pairs, full, {d.width, d.height}, 0, 0, cv::INTER_LINEAR);
    const cv::Mat from[] = {first, full};
    // Channels count through both sources: 0 is luma, 1 and 2 are the chroma bytes. The target
    // order is Y, Cr, Cb, so NV12 has its two swapped.
    const int order[] = {0, 0, 1, d.format == PIXFMT_NV21 ? 1 : 2, 2, d.format == PIXFMT_NV21 ? 2 : 1};
    cv::mixChannels(from, 2, &yuv, 1, order, 3);
    cv::cvtColor(yuv, bgr, cv::COLOR_YCrCb2BGR);
    return bgr;
}

}  // namespace scene
