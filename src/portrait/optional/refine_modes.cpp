// All modes of the refinement, the landmark preparation and the solver stage.
#include "portrait/optional/refine_modes.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/flood_fill.h"
#include "portrait/mask_refine.h"
#include "portrait/mask_resize.h"
#include "portrait/optional/bilateral_mask.h"
#include "portrait/optional/blobs.h"
#include "portrait/optional/colour_test.h"
#include "portrait/optional/mask_arithmetic.h"
#include "portrait/optional/mask_tools.h"
#include "portrait/optional/profile.h"
#include "portrait/stage.h"
#include "portrait/tone_tables.h"
#include "tv/guided_filter.h"
#include "tv/parallel.h"

namespace {

// Together the points are a closed outline; the first eight and the last eight are its two ends.
constexpr int kLandmarks = 37;

void clear(ImageDesc& mask) { std::memset(mask.plane[0], 0, size_t(mask.pitch[0]) * size_t(mask.height)); }

// Points are stored as x, y pairs, so point i sits at 2 * i and 2 * i + 1. Throws through check,
// so it has to run within steps().
void drawLine(ImageDesc& mask, const int32_t* points, int from, int to, int32_t thickness) {
    constexpr uint8_t white = 255;
    check(pmaskDrawLine(mask.plane[0], mask.width, mask.height, mask.pitch[0], 1, points[2 * from],
                        points[2 * from + 1], points[2 * to], points[2 * to + 1], &white, uint8_t(thickness)));
}

// White outside the outline.
void fillOutside(ImageDesc& mask, const int32_t* points) {
    clear(mask);
    // The modulo joins point 36 to point 0. Without that last line the outline stays open and the
    // fill runs out through the gap.
    for (int i = 0; i < kLandmarks; ++i) drawLine(mask, points, i, (i + 1) % kLandmarks, 2);
    // The fill starts at the mean of points 0, 18 and 36, which has to lie inside the outline. The
    // outline and its inside are then white, and inverting makes them 0, the level of the subject.
    const auto middle = [&](int axis) { return (points[axis] + points[2 * 18 + axis] + points[2 * 36 + axis]) / 3; };
    check(imgFloodFill(mask.plane[0], mask.width, mask.height, mask.pitch[0], middle(0), middle(1), 255, nullptr, 4));
    pmaskInvert(&mask);
}

// White along the two ends of the outline.
void drawEnds(MHandle memory, ParallelEngine* pool, ImageDesc& mask, const int32_t* points) {
    clear(mask);
    // The larger of the distances in x and y between points 0 and 29 sets the thickness, so it
    // follows the size of the face: 200 gives t = 10, with lines of 20 and outermost ones of 10.
    const int32_t wide = std::max(std::abs(points[0] - points[2 * 29]), std::abs(points[1] - points[2 * 29 + 1]));
    const int32_t t = std::max(int32_t(0.05 * wide + 0.5), 1);
    // Walks both ends at once: points 0 to 7 forwards and 36 to 29 backwards.
    for (int i = 0; i < 7; ++i) {
        const int32_t thickness = i == 0 || i == 6 ? t : 2 * t;
        drawLine(mask, points, i, i + 1, thickness);
        drawLine(mask, points, 36 - i, 35 - i, thickness);
    }
    // prepareByLandmarks only asks whether a pixel is nonzero, so this blur widens the lines
    // rather than softening their effect.
    const int32_t radius = std::max(2 * t, int32_t(0.02 * std::min(mask.width, mask.height)));
    check(pmaskBoxFilter(memory, pool, &mask, &mask, radius));
}

// A photograph in BGR24 at its full size. Throws what it can't do.
struct ColourGuide {
    // For BGR24, desc refers to the photograph's own pixels, which must outlive this object.
    // Otherwise it points into the packed copy in pixels and is valid as long as the object is.
    ColourGuide(MHandle memory, const ImageDesc& photo) : desc(photo) {
        if (photo.format == PIXFMT_BGR24) return;
        pixels = Buffer<uint8_t>(size_t(photo.width) * size_t(photo.height) * 3, memory);
        desc = {PIXFMT_BGR24, photo.width, photo.height, {pixels.data()}, {3 * photo.width}};
        check(pmaskYuvToBgr(&photo, &desc));
    }
    ImageDesc desc;
    Buffer<uint8_t> pixels;
};

}  // namespace

uint32_t pmaskRefine(PortraitMaskContext* context, const ImageDesc* input, uint32_t mode, uint32_t flags,
                     ImageDesc* outMask) {
    if (!context || !input || !outMask) return QVX_BAD_ARGUMENT;
    if (!context->netRan) return QVX_NOT_READY;
    if (input->width != context->inputWidth || input->height != context->inputHeight ||
        input->format != context->inputFormat || outMask->width != input->width || outMask->height != input->height)
        return QVX_BAD_ARGUMENT;
    // Only mode 0 does without the guide, as it just enlarges the network's answer.
    if (mode != 0 && !context->guide.plane[0]) return QVX_NOT_READY;
    // It may still be that of the photograph before.
    if (mode != 0 && (context->guide.width != context->workWidth || context->guide.height != context->workHeight))
        return QVX_BAD_ARGUMENT;
    const bool byProfile = flags & 1;
    // The profile stage needs the hint image, and modes below 5 refuse its flag rather than ignore
    // it.
    if (mode > 7 || (byProfile && (mode < 5 || !context->premask.plane[0]))) return QVX_BAD_ARGUMENT;
    if (mode == 2) return refineMask(*context, outMask);
    return steps([&] {
        const MHandle memory = context->memory;
        ParallelEngine* pool = context->pool.get();
        const tv::PoolForLoops loops(pool);
        // Leaves the stage before the inversion at the end, so the network's answer keeps its own
        // sense.
        if (mode == 0) return check(pmaskResizeImage(memory, pool, &context->netMask, outMask));
        ScratchMask mask(memory, context->workWidth, context->workHeight);
        ImageDesc& work = mask.desc;
        if (mode == 3) {
            // The solver writes outMask at full size itself and uses work only as scratch, so
            // pmaskRefineFine is skipped.
            check(refineBySolver(*context, *input, &work, outMask));
        } else {
            check(mode >= 4 ? prepareByLandmarks(*context, flags & 2, &work)
                            : pmaskRefineCoarse(memory, pool, &context->guide, &context->workMask, &work));
            // Even modes stay at the working size until the end.
            check(pmaskRefineFine(memory, pool, input, &context->guide, &work, context->scaleShift, mode, outMask,
                                  mode % 2 == 0));
        }
        // Has to come before the inversion: the profile stage takes 255 as the background. It
        // works in place on outMask.
        if (byProfile)
            check(pmaskRefineByProfile(memory, pool, context->orientationCode, &context->netMask, outMask,
                                       &context->premask, outMask));
        pmaskInvert(outMask);
    });
}

uint32_t pmaskRefineFine(MHandle memory, ParallelEngine* pool, const ImageDesc* input, const ImageDesc* guide,
                         const ImageDesc* mask, uint32_t scaleShift, uint32_t mode, ImageDesc* out, int flag) {
    return steps([&] {
        // With flag set, all smoothing happens in this copy and the enlargement comes last.
        // Otherwise work is out itself, already at full size, and a single pixel is enough here.
        ScratchMask small(memory, flag ? mask->width : 1, flag ? mask->height : 1);
        ImageDesc& work = flag ? small.desc : *out;
        if (flag) {
            check(pmaskCopyImage(mask, &work));
        } else {
            const ColourGuide colours(memory, *input);
            // Rounds 2^s up to a multiple of s, the step of the filter: s = 2 gives 4, s = 3 gives
            // 9. The division demands a scaleShift of at least 1 on this path.
            const int32_t s = int32_t(scaleShift), radius = (s + (1 << s) - 1) / s * s;
            tv::Mat full = matOf(*out);
            tv::createEnlargingFilter(matOf(colours.desc), matOf(*guide), radius, s, kEps)
                ->filter(matOf(*mask), full, -1);
        }
        // Taking the larger level lets the curve raise the mask, towards background, but not lower
        // it.
        if (mode >= 5) {
            ScratchMask before(memory, work.width, work.height);
            check(pmaskCopyImage(&work, &before.desc));
            check(pmaskApplyLutParallel(pool, &work, pmaskSCurveTable, pmaskSCurveTable));
            check(largerOfMasks(pool, &before.desc, &work, &work));
            if (!flag) {
                // The | 1 makes the size odd. Afterwards the median may not pull a pixel below its
                // level before the curve: 150 before, 180 after the curve and 90 after the median
                // gives 150.
                pmaskMedian(&work, std::max(shareOf(*input, 0.015) | 1, 7));
                check(largerOfMasks(pool, &before.desc, &work, &work));
            }
        }
        // At the working size half the amount is used, as the enlargement follows.
        smoothMask(memory, pool, work, shareOf(*input, 0.003) / (flag ? 2 : 1),
                   mode >= 5 ? pmaskBrightenTable : pmaskSCurveTable);
        if (flag) check(pmaskResizeImage(memory, pool, &work, out));
    });
}

void pmaskGuidedFilter(const ImageDesc* guide, const ImageDesc* src, ImageDesc* dst, int32_t radius, int32_t scale,
                       double eps) {
    const tv::Mat g = matOf(*guide);
    tv::Mat result = matOf(*dst);
    // The radius is rounded up to a multiple of scale: 3 with scale 4 becomes 4. For scales above
    // 1 eps is brought to squared levels, so 0.001 becomes about 65.
    const auto filter =
        scale == 1 ? tv::createGuidedFilter(g, radius, eps)
                   : tv::createFastGuidedFilter(g, (radius + scale - 1) / scale * scale, scale, eps * 255 * 255);
    filter->filter(matOf(*src), result, -1);
}

uint32_t prepareByLandmarks(const PortraitMaskContext& context, bool useLandmarks, ImageDesc* result) {
    const bool hasPoints = useLandmarks && !context.points.empty();
    // Having no points is fine and simply skips the landmark steps, but a list of fewer than 74
    // numbers, 37 pairs, is refused, since the drawing reads all of them.
    if (hasPoints && context.points.size() < 2 * kLandmarks) return QVX_BAD_ARGUMENT;
    return steps([&] {
        const MHandle memory = context.memory;
        ParallelEngine* pool = context.pool.get();
        const int32_t* points = context.points.data();
        const int32_t width = result->width, height = result->height, minSide = std::min(width, height);
        const auto share = [&](double part) { return int32_t(part * minSide + 0.5); };
        ScratchMask a(memory, width, height), b(memory, width, height), c(memory, width, height);
        ImageDesc &A = a.desc, &B = b.desc, &C = c.desc, &R = *result;

        // Away with what has another colour than the subject, and with small pieces.
        check(pmaskBoxFilter(memory, pool, &context.workMask, &A, 2));
        check(pmaskCopyImage(&A, &B));
        check(pmaskGuidedCombine(memory, pool, &context.guide, &B, &A));
        // The blobs to keep are those of the subject, so it is made white for this call and turned
        // back afterwards.
        pmaskInvert(&A);
        check(pmaskKeepMainBlobs(memory, A.plane[0], width, height, A.pitch[0], 0, A.plane[0], A.pitch[0]));
        pmaskInvert(&A);
        if (hasPoints) {
            // The inside of the outline is 0 in B, so the minimum makes it subject whatever the
            // colours said. Outside, 255 leaves A as it was.
            fillOutside(B, points);
            check(pmaskMinImages(pool, &A, &B, &A, 0));
        }

        // Smooth along the edges of the guide, then broadly.
        pmaskGuidedFilter(&context.guide, &A, &R, share(0.015), 2, 0.001);
        // C keeps this sharper state to the end; the steps below smooth and lift R, and are
        // corrected against C.
        check(pmaskCopyImage(&R, &C));
        check(pmaskBlurXY(memory, pool, &R, 1, 1, 0));
        check(pmaskDomainTransform(pool, &R, 1, 100.0f, 50.0f));
        check(pmaskBlurXY(memory, pool, &R, 1, 1, 0));
        check(pmaskApplyLutParallel(pool, &R, pmaskBrightenTable, nullptr));
        pmaskMedian(&R, std::max(share(0.07) | 1, 7));

        // Where that raised the mask by a clear margin, and around there, the sharper one counts.
        clear(A);
        check(pmaskSubtractPositive(pool, &R, &C, &A));
        // The first blur and threshold drop thin or weak differences. The second pair, with twice
        // the radius and a threshold of 1, widens what is left. A shorter side of 480 gives radii
        // of 4 and 8.
        const int32_t radius = int32_t(0.01 * minSide);
        check(pmaskBoxFilter(memory, pool, &A, &B, radius));
        check(pmaskThreshold(pool, &B, 102));
        check(pmaskBoxFilter(memory, pool, &B, &B, 2 * radius));
        check(pmaskThreshold(pool, &B, 1));
        check(pmaskMinWhere(pool, &C, &B, &R));
        check(pmaskMinImages(pool, &R, &C, &R, 1));
        if (hasPoints) {
            // A no longer needs the difference and is reused. Along both ends of the outline the
            // sharp mask replaces the smoothed one, whichever is larger.
            drawEnds(memory, pool, A, points);
            check(
                combineMasks(pool, &C, &A, &R, [](uint8_t sharp, uint8_t end, uint8_t r) { return end ? sharp : r; }));
        }

        pmaskMedian(&R, std::max(share(0.01) | 1, 7));
        check(pmaskApplyLutParallel(pool, &R, pmaskKneeTable, nullptr));
        check(pmaskMinImages(pool, &R, &C, &R, 1));
        // The median and the curve leave levels in between; this makes the mask 0 and 255 again,
        // as the header promises.
        pmaskBinarize(&R, 128);
    });
}

uint32_t refineBySolver(const PortraitMaskContext& context, const ImageDesc& input, ImageDesc* scratch,
                        ImageDesc* outMask) {
    return steps([&] {
        const MHandle memory = context.memory;
        ParallelEngine* pool = context.pool.get();
        const ImageDesc &guide = context.guide, &mask = context.workMask;
        const int32_t width = guide.width, height = guide.height;
        // One value, 7 for a longer side of 640, steers both the confidence map and the sigmoid
        // after the solver.
        const int32_t gain = int32_t(0.012 * std::max(width, height));
        ImageDesc& R = *scratch;

        ScratchMask confidence(memory, width, height);
        // The confidence map is made from this copy, while the solver reads workMask itself and
        // then overwrites R with its result.
        check(pmaskCopyImage(&mask, &R));
        check(pmaskConfidenceMap(memory, R.plane[0], width, height, R.pitch[0], gain, confidence.desc.plane[0]));
        const PortraitSolveParam param;
        pmaskBilateralSolve(pool, guide.plane[0], width, height, guide.pitch[0], mask.plane[0], mask.pitch[0],
                            confidence.desc.plane[0], confidence.desc.pitch[0], &param, R.plane[0], R.pitch[0]);
        pmaskSigmoid(memory, pool, gain, &R);
        // A shorter side of 480 yields 1 here, so the lower bound of 7 applies.
        pmaskMedian(&R, std::max(int32_t(0.003 * std::min(width, height)) | 1, 7));
        check(pmaskApplyLut(&R, pmaskSCurveTable));

        check(pmaskResizeImage(memory, pool, &R, outMask));
        // The solver saw only the small guide, so the enlarged mask is fitted once more to the
        // edges of the photograph itself, which must be in BGR24 for that.
        const ColourGuide colours(memory, input);
        // Runs in place. With scale 4 the radius of 3 becomes 4 and eps about 6.5 squared levels.
        pmaskGuidedFilter(&colours.desc, outMask, outMask, 3, 4, 0.0001);
        check(pmaskBoxFilter(memory, pool, outMask, outMask, 3));
        check(pmaskApplyLut(outMask, pmaskSCurveTable));
    });
}
