/*
 * Runs the person net with hints: face boxes and, if there is one, an earlier mask. pmaskRunNet
 * scales both from the input to the net's square, while pmaskRotateAndRunNet expects images of the
 * net's size. Both then pass through setHints, which turns the hints upright and gives them to the
 * runner before the net runs. A failed check leaves the whole sequence, and steps returns its
 * status.
 */
#include "portrait/optional/net_hints.h"

#include <algorithm>

#include "platform/numeric.h"
#include "portrait/mask_resize.h"
#include "portrait/stage.h"

namespace {

// The box as it lies in the turned picture, whose side is `size`.
FaceRect turned(const FaceRect& r, uint32_t orientationCode, int32_t size) {
    // A box of 10, 20, 30, 60 in a side of 100 becomes 20, 10, 60, 30 for code 2; 20, 70, 60, 90
    // for code 3; and 10, 40, 30, 80 for code 4. Subtracting from the size swaps which edge is
    // smaller, so min and max put the edges back in order.
    const auto [l, t, right, b] = r;
    switch (orientationCode) {
        case 2: return {std::min(t, b), std::min(l, right), std::max(t, b), std::max(l, right)};
        case 3:
            return {std::min(t, b), std::min(size - l, size - right), std::max(t, b), std::max(size - l, size - right)};
        default:
            return {std::min(l, right), std::min(size - b, size - t), std::max(l, right), std::max(size - b, size - t)};
    }
}

// Tells the runner what belongs to the upright picture.
void setHints(NetRunner* runner, uint32_t orientationCode, const ImageDesc* premask, RegionList* regions) {
    // A list without rectangles is fine as long as its count isn't above 0.
    if (orientationCode > 4 || !regions || (regions->count > 0 && !regions->rects)) check(QVX_BAD_ARGUMENT);
    // Codes 0 and 1 need no turning, which leaves code 4 for the default case of turned. The
    // rectangles are overwritten, so a caller must fill the list again before using it for another
    // run.
    for (int32_t i = 0; orientationCode >= 2 && i < regions->count; ++i)
        regions->rects[i] = turned(regions->rects[i], orientationCode, runner->height);
    check(netRunnerSetRegions(runner, regions));
    if (!premask) return;
    // Width and height aren't swapped for a quarter turn, which suits a mask with equal sides.
    ScratchMask upright(nullptr, premask->width, premask->height);
    check(pmaskRotateImageDesc(nullptr, premask, &upright.desc, orientationCode, 0));
    check(netRunnerPrepareWorkImage(runner, upright.desc.plane[0], upright.desc.pitch[0]));
}

}  // namespace

uint32_t pmaskRunNet(PortraitMaskContext* context, const ImageDesc* input, const PortraitNetParam* param,
                     uint32_t orientationCode, const PortraitFaceInfo* faces, const ImageDesc* premask) {
    if (!context || !context->runner || !input || !param || !param->loader || !faces ||
        (faces->faceCount >= 1 && !faces->faces))
        return QVX_BAD_ARGUMENT;
    return steps([&] {
        const MHandle memory = context->memory;
        const int32_t side = context->runner->width;
        // A negative face count is treated as none.
        Buffer<FaceRect> boxes(size_t(std::max(faces->faceCount, 0)), memory);
        // The input is stretched to a square, so each axis has its own scale. With 1280 by 720 and
        // a side of 256, the point 640, 360 lands on 128, 128.
        const float across = float(side) / float(input->width), down = float(side) / float(input->height);
        for (size_t i = 0; i < boxes.size(); ++i) {
            // Far outside the picture is all the same, and turning the boxes can't overflow.
            const auto scaled = [side](int32_t v, float scale) {
                return std::clamp(saturateToInt<int32_t>(float(v) * scale), -8 * side, 8 * side);
            };
            const FaceRect& face = faces->faces[i];
            boxes[i] = {scaled(face.left, across), scaled(face.top, down), scaled(face.right, across),
                        scaled(face.bottom, down)};
        }
        // The list points at the scaled copies, so turning them leaves the caller's faces as they
        // were.
        RegionList regions = {int32_t(boxes.size()), boxes.data()};
        ScratchMask hint(memory, side, side);
        // Still in the input's orientation; setHints turns it together with the boxes.
        if (premask) check(pmaskResizeImage(memory, context->pool.get(), premask, &hint.desc));
        setHints(context->runner, orientationCode, premask ? &hint.desc : nullptr, &regions);
        check(runPersonNet(*context, *input, orientationCode));

        if (faces->points && faces->pointCount > 0) {
            Buffer<int32_t> points(size_t(faces->pointCount) * 2, memory);
            // Points go to the work picture's size, not to the net's square as the boxes do. x and
            // y alternate, hence i % 2. Coming after the run, this is skipped when the net fails.
            const float scale[2] = {float(context->workWidth) / float(input->width),
                                    float(context->workHeight) / float(input->height)};
            for (size_t i = 0; i < points.size(); ++i)
                points[i] = saturateToInt<int32_t>(float(faces->points[i]) * scale[i % 2]);
            context->points = std::move(points);
        }
        if (!premask) return;
        // The context gets its own copy at the premask's original size, not the version scaled for
        // the net.
        check(pmaskAllocImageLike(memory, premask, &context->premask));
        check(pmaskCopyImage(premask, &context->premask));
    });
}

uint32_t pmaskRotateAndRunNet(MHandle memory, NetRunner* runner, ImageDesc* netInput, uint32_t orientationCode,
                              const ImageDesc* premask, RegionList* regions, ImageDesc* netOutput, ImageDesc* rawCopy) {
    // Nothing is scaled on this path, so sizes must match exactly. The premask and the raw copy
    // may be null, but if given they must fit as well.
    const auto fits = [runner](const ImageDesc* image) {
        return image && image->plane[0] && image->width == runner->width && image->height == runner->height;
    };
    if (!runner || !fits(netInput) || !fits(netOutput) || (premask && !fits(premask)) || (rawCopy && !fits(rawCopy)))
        return QVX_BAD_ARGUMENT;
    return steps([&] {
        setHints(runner, orientationCode, premask, regions);
        check(runUpright(runner, *netInput, orientationCode, *netOutput));
        // Turns netOutput by the same code that setHints applies to the premask.
        if (rawCopy) check(pmaskRotateImageDesc(memory, netOutput, rawCopy, orientationCode, 0));
    });
}
