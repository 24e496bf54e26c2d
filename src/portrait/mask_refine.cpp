// The coarse and the fine stage of the mask.
#include "portrait/mask_refine.h"

#include <vector>

#include "core/domain_transform.h"
#include "portrait/mask_filters.h"
#include "portrait/mask_resize.h"
#include "portrait/stage.h"
#include "portrait/tone_tables.h"
#include "tv/guided_filter.h"
#include "tv/median.h"

namespace {

constexpr uint32_t kGray16 = 0xC02;  // 16 bits a pixel; the public header has no name for it

// Smooths the image in place, but lets no pixel fall.
void growBackground(MHandle memory, ParallelEngine* pool, ImageDesc& image, int32_t rx, int32_t ry) {
    // The filter works in place, so the old levels are kept here for the comparison. Where 255 is
    // background, a lone 255 stays and its neighbours rise: background can spread but not shrink.
    ScratchMask before(memory, image.width, image.height);
    check(pmaskCopyImage(&image, &before.desc));
    check(boxFilterTwice(memory, pool, &image, rx, ry));
    check(largerOfMasks(pool, &before.desc, &image, &image));
}

}  // namespace

// A view of plane 0, not a copy: what is written to it lands in the image. Formats not listed give
// an empty Mat.
tv::Mat matOf(const ImageDesc& image) {
    int type;
    switch (image.format) {
        case PIXFMT_BGR24: type = tv::makeType(tv::kU8, 3); break;
        case PIXFMT_BGRA32: type = tv::makeType(tv::kU8, 4); break;
        case PIXFMT_I444:
        case PIXFMT_GRAY:
        case PIXFMT_NV12:
        case PIXFMT_NV21: type = tv::makeType(tv::kU8, 1); break;
        case kGray16: type = tv::makeType(tv::kU16, 1); break;
        default: return {};
    }
    return tv::Mat(image.height, image.width, type, image.plane[0], image.pitch[0]);
}

uint32_t pmaskRefineCoarse(MHandle memory, ParallelEngine* pool, const ImageDesc* guide, const ImageDesc* workMask,
                           ImageDesc* out) {
    return steps([&] {
        constexpr int32_t kScale = 4;
        // Rounded up to a multiple of kScale, 9 to 12 for example, so that it stays whole when the
        // filter works on an image reduced by 4.
        const int32_t radius = (shareOf(*guide, 0.005) + kScale - 1) / kScale * kScale;
        tv::Mat result = matOf(*out);
        tv::createFastGuidedFilter(matOf(*guide), radius, kScale, kEps)->filter(matOf(*workMask), result, -1);
        // Background in either of the two is background, softly.
        check(combineMasks(pool, out, workMask, out, [](uint8_t f, uint8_t m, uint8_t) {
            // Multiplies the person's shares and rounds up. 0 and 0 give 0, a 255 in either gives
            // 255, and 128 with 128 gives 255 - ((255 + 127 * 127) >> 8) = 191.
            return uint8_t(255 - ((255 + (255 - f) * (255 - m)) >> 8));
        }));
        pmaskMedian(out, 7);
        // The two sigmas must have a whole ratio, here 2, or pmaskDomainTransform refuses them.
        check(pmaskDomainTransform(pool, out, 1, 100.0f, 50.0f));
        growBackground(memory, pool, *out, 3, 1);
        check(pmaskBoxFilter(memory, pool, out, out, 1));
    });
}

void smoothMask(MHandle memory, ParallelEngine* pool, ImageDesc& mask, int32_t reach, const uint8_t curve[256]) {
    // Both are odd and at least 1: reach 6 gives 7 and 3, reach 0 gives 1 and 1. They are the
    // radii of two successive square windows, not of two directions.
    const int32_t rx = reach | 1, ry = reach >> 1 | 1;
    check(boxFilterTwice(memory, pool, &mask, rx, ry));
    check(pmaskApplyLutParallel(pool, &mask, curve, pmaskSCurveTable));
    growBackground(memory, pool, mask, rx, ry);
}

uint32_t finishMask(MHandle memory, ParallelEngine* pool, ImageDesc* mask, ImageDesc* out) {
    return steps([&] {
        // This changes the caller's mask. The share is measured on the full-size out, then halved,
        // as the working size is half by default.
        smoothMask(memory, pool, *mask, shareOf(*out, 0.003) / 2, pmaskSCurveTable);
        // Up to here 255 is the background; the inversion makes it the person.
        check(resizeInverted(pool, mask, out));
    });
}

void pmaskMedian(ImageDesc* mask, int32_t size) {
    tv::Mat m = matOf(*mask);
    tv::medianBlur(m, m, size);
}

uint32_t pmaskDomainTransform(ParallelEngine* pool, ImageDesc* image, uint32_t iterations, float sigmaS, float sigmaR) {
    const float ratio = sigmaS / sigmaR;
    // Written as a negation so that NaN, as from 0 / 0, is refused as well. The range is tested
    // before the cast, which is undefined for values that don't fit.
    if (!(ratio >= 0 && ratio <= 255) || ratio != float(int32_t(ratio))) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        std::vector<DtfPass> passes;
        for (uint32_t i = 1; i <= iterations; ++i)
            passes.push_back({dtfRadius(i, iterations, sigmaS), DtfMean::Truncated});
        cv::Mat m = lumaOf(*image);
        dtfRunPasses(pool, &m, int32_t(ratio), passes.data(), int32_t(passes.size()));
        return QVX_OK;
    });
}
