/*
 * Separates a subject from its background in two passes, and holds the image scaling that the
 * first one needs. The picture is reduced to the first network's size, and the scores become a map
 * of 255 for subject, 0 for background and 127 for undecided. Enlarged again, that map goes into
 * the second network with the full picture, and its decided pixels then overwrite the second
 * answer. A step that fails ends the run with its status.
 */
#include "nets/optional/two_nets.h"

#include <algorithm>

#include "nets/run_images.h"
#include "platform/mcv/optional/filters_3x3.h"
#include "platform/mcv/optional/resize_stepped.h"
#include "platform/mcv/resize_centered.h"
#include "platform/status.h"

uint32_t runTwoNets(NetRunner& runner, const uint8_t* picture, float* out) {
    const int32_t s = runner.firstWidth, t = runner.firstHeight, w = runner.width, h = runner.height;
    if (s < 2 || t < 2) return QVX_BAD_ARGUMENT;
    const size_t small = size_t(s) * t, size = size_t(w) * h;
    std::vector<uint8_t> reduced(3 * small), trimap(small), sure(small), possible(small), scratch(small);
    uint32_t status = uint32_t(netRunnerPrepareBgrInput(runner.memory, picture, w, h, reduced.data(), s, t));
    if (status != QVX_OK) return status;

    Planes background(2 * small);
    RunImages first(s, t);
    first.input(runner.inputName[0], toPlanes<3>(reduced.data(), small, toUnit));
    status = first.run(&runner.net, runner.outputName, 2, background.data(), runner.threadCount);
    if (status != QVX_OK) return status;

    // Only plane 0 is looked at. A score of 0.10 makes a pixel both sure and possible, 0.5 only
    // possible, and 0.97 neither.
    for (size_t i = 0; i < small; ++i) {
        sure[i] = double(background[i]) < 0.15 ? 255 : 0;
        possible[i] = double(background[i]) < 0.95 ? 255 : 0;
    }
    // The possible area grows by a pixel and the sure one shrinks by two. That widens the
    // undecided band along the subject's edge, which the second network settles.
    mcvMax3x3(possible.data(), possible.data(), scratch.data(), s, t);
    for (int i = 0; i < 2; ++i) mcvMin3x3(sure.data(), sure.data(), scratch.data(), s, t);
    for (size_t i = 0; i < small; ++i) trimap[i] = sure[i] == 255 ? 255 : possible[i] < 255 ? 0 : 127;

    std::vector<uint8_t> full(size), line(size_t(12) * w);
    status = uint32_t(mcvResizeGray(line.data(), 12 * w, trimap.data(), s, t, s, full.data(), w, h, w));
    if (status != QVX_OK) return status;
    RunImages second(w, h);
    second.input(runner.inputName[1], toPlanes<3>(picture, size, toUnit));
    second.input(runner.inputName[2], toPlanes<1>(full.data(), size, toUnit));
    status = second.run(&runner.secondNet, runner.secondOutputName, 1, out, runner.threadCount);
    // After a failed run the loop does nothing. Enlarging may have made values between the three,
    // and whatever isn't exactly 0 or 255 keeps the second network's score.
    for (size_t i = 0; i < size && status == QVX_OK; ++i)
        if (full[i] == 255 || full[i] == 0) out[i] = full[i] ? 1.f : 0.f;
    return status;
}

int32_t netRunnerPrepareBgrInput(MHandle memory, const uint8_t* src, int32_t srcWidth, int32_t srcHeight, uint8_t* dst,
                                 int32_t dstWidth, int32_t dstHeight) {
    // Both images are taken to have packed rows of 3 bytes a pixel. One with padded rows has to go
    // to netRunnerCopyBgrImage with its own pitch.
    const ImageDesc from = {PIXFMT_BGR24, srcWidth, srcHeight, {const_cast<uint8_t*>(src)}, {3 * srcWidth}};
    ImageDesc to = {PIXFMT_BGR24, dstWidth, dstHeight, {dst}, {3 * dstWidth}};
    return int32_t(netRunnerCopyBgrImage(memory, &from, &to, nullptr));
}

uint32_t netRunnerCopyBgrImage(MHandle memory, const ImageDesc* src, ImageDesc* dst, const FaceRect* crop) {
    if (src->format != PIXFMT_BGR24 || dst->format != PIXFMT_BGR24) return QVX_BAD_ARGUMENT;
    // Equal sizes need no resampling, so the rows are copied, with the pitch of either image. A
    // crop goes through the resize even when it covers the whole picture.
    if (!crop && src->width == dst->width && src->height == dst->height) {
        for (int32_t y = 0; y < src->height; ++y)
            std::copy_n(src->plane[0] + size_t(y) * src->pitch[0], size_t(3) * src->width,
                        dst->plane[0] + size_t(y) * dst->pitch[0]);
        return QVX_OK;
    }
    const FaceRect all = {0, 0, src->width, src->height}, part = crop ? *crop : all;
    // Right and bottom are exclusive here, unlike those of the region mask. A crop from -10 to 50
    // becomes 0 to 50; one wholly outside leaves nothing and is refused.
    const int32_t left = std::max(part.left, 0), right = std::min(part.right, src->width);
    const int32_t top = std::max(part.top, 0), bottom = std::min(part.bottom, src->height);
    if (left >= right || top >= bottom || dst->width < 1) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        const int32_t lineBytes = 16 * dst->width;
        const Buffer<uint8_t> line(size_t(lineBytes), memory);
        // The source starts at the crop's first pixel: top 2, left 10 and a pitch of 960 give an
        // offset of 2 * 960 + 3 * 10 = 1950 bytes.
        return uint32_t(mcvResizeBGR24(
            line.data(), lineBytes, src->plane[0] + size_t(top) * src->pitch[0] + size_t(3) * left, right - left,
            bottom - top, src->pitch[0], dst->plane[0], dst->width, dst->height, dst->pitch[0]));
    });
}
