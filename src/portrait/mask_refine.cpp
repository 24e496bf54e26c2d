// The coarse and the fine stage of the mask.
#include "portrait/mask_refine.h"

#include <algorithm>
#include <vector>

#include "core/domain_transform.h"
#include "portrait/mask_filters.h"
#include "portrait/mask_resize.h"
#include "portrait/stage.h"
#include "portrait/tone_tables.h"
#include "tv/guided_filter.h"
#include "tv/median.h"

namespace {

constexpr double kEps = 65.025;  // what counts as flat in the photograph: 0.001 of the full range squared

int32_t shareOf(const ImageDesc& image, double share) {
    return int32_t(share * std::min(image.width, image.height) + 0.5);
}

// Smooths the image in place, but lets no pixel fall.
void growBackground(MHandle memory, ParallelEngine* pool, ImageDesc& image, int32_t rx, int32_t ry) {
    ScratchMask before(memory, image.width, image.height);
    check(pmaskCopyImage(&image, &before.desc));
    check(boxFilterTwice(memory, pool, &image, rx, ry));
    check(largerOfMasks(pool, &before.desc, &image, &image));
}

uint32_t refineFine(MHandle memory, ParallelEngine* pool, const ImageDesc* input, const ImageDesc* guide,
                    const ImageDesc* mask, uint32_t scaleShift, uint32_t mode, ImageDesc* out, int flag,
                    bool inverted) {
    return steps([&] {
        const int32_t k = shareOf(*input, 0.003) / (flag ? 2 : 1), rx = k | 1, ry = k >> 1 | 1;
        ScratchMask small(memory, flag ? mask->width : 1, flag ? mask->height : 1);
        ImageDesc& work = flag ? small.desc : *out;
        if (flag) {
            check(pmaskCopyImage(mask, &work));
        } else {
            const ColourGuide colours(memory, *input);
            const int32_t s = int32_t(scaleShift), radius = (s + (1 << s) - 1) / s * s;
            tv::Mat full = matOf(*out);
            tv::createEnlargingFilter(matOf(colours.desc), matOf(*guide), radius, s, kEps)
                ->filter(matOf(*mask), full, -1);
        }
        if (mode >= 5) {
            ScratchMask before(memory, work.width, work.height);
            check(pmaskCopyImage(&work, &before.desc));
            check(pmaskApplyLutParallel(pool, &work, pmaskSCurveTable, pmaskSCurveTable));
            check(largerOfMasks(pool, &before.desc, &work, &work));
            if (!flag) {
                pmaskMedian(&work, std::max(shareOf(*input, 0.015) | 1, 7));
                check(largerOfMasks(pool, &before.desc, &work, &work));
            }
        }
        check(boxFilterTwice(memory, pool, &work, rx, ry));
        check(pmaskApplyLutParallel(pool, &work, mode >= 5 ? pmaskBrightenTable : pmaskSCurveTable, pmaskSCurveTable));
        growBackground(memory, pool, work, rx, ry);
        if (flag)
            check(inverted ? resizeInverted(pool, &work, out) : pmaskResizeImage(memory, pool, &work, out));
        else if (inverted)
            pmaskInvert(out);
    });
}

}  // namespace

tv::Mat matOf(const ImageDesc& image) {
    int type;
    switch (image.format) {
        case PIXFMT_BGR24: type = tv::makeType(tv::kU8, 3); break;
        case PIXFMT_BGRA32: type = tv::makeType(tv::kU8, 4); break;
        case PIXFMT_I444:
        case PIXFMT_GRAY:
        case PIXFMT_NV12:
        case PIXFMT_NV21: type = tv::makeType(tv::kU8, 1); break;
        case 0xC02: type = tv::makeType(tv::kU16, 1); break;
        default: return {};
    }
    return tv::Mat(image.height, image.width, type, image.plane[0], image.pitch[0]);
}

uint32_t pmaskRefineCoarse(MHandle memory, ParallelEngine* pool, const ImageDesc* guide, const ImageDesc* workMask,
                           ImageDesc* out) {
    return steps([&] {
        constexpr int32_t kScale = 4;
        const int32_t radius = (shareOf(*guide, 0.005) + kScale - 1) / kScale * kScale;
        tv::Mat result = matOf(*out);
        tv::createFastGuidedFilter(matOf(*guide), radius, kScale, kEps)->filter(matOf(*workMask), result, -1);
        // Background in either of the two is background, softly.
        check(combineMasks(pool, out, workMask, out, [](uint8_t f, uint8_t m, uint8_t) {
            return uint8_t(255 - ((255 + (255 - f) * (255 - m)) >> 8));
        }));
        pmaskMedian(out, 7);
        check(pmaskDomainTransform(pool, out, 1, 100.0f, 50.0f));
        growBackground(memory, pool, *out, 3, 1);
        check(pmaskBoxFilter(memory, pool, out, out, 1));
    });
}

uint32_t pmaskRefineFine(MHandle memory, ParallelEngine* pool, const ImageDesc* input, const ImageDesc* guide,
                         const ImageDesc* mask, uint32_t scaleShift, uint32_t mode, ImageDesc* out, int flag) {
    return refineFine(memory, pool, input, guide, mask, scaleShift, mode, out, flag, false);
}

uint32_t refineFineInverted(MHandle memory, ParallelEngine* pool, const ImageDesc* input, const ImageDesc* guide,
                            const ImageDesc* mask, uint32_t scaleShift, uint32_t mode, ImageDesc* out, int flag) {
    return refineFine(memory, pool, input, guide, mask, scaleShift, mode, out, flag, true);
}

void pmaskMedian(ImageDesc* mask, int32_t size) {
    tv::Mat m = matOf(*mask);
    tv::medianBlur(m, m, size);
}

ColourGuide::ColourGuide(MHandle memory, const ImageDesc& photo) : desc(photo) {
    if (photo.format == PIXFMT_BGR24) return;
    pixels_ = Buffer<uint8_t>(size_t(photo.width) * size_t(photo.height) * 3, memory);
    desc = {PIXFMT_BGR24, photo.width, photo.height, {pixels_.data()}, {3 * photo.width}};
    check(pmaskYuvToBgr(&photo, &desc));
}

uint32_t pmaskDomainTransform(ParallelEngine* pool, ImageDesc* image, uint32_t iterations, float sigmaS, float sigmaR) {
    const float ratio = sigmaS / sigmaR;
    if (!(ratio >= 0 && ratio <= 255) || ratio != float(int32_t(ratio))) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        std::vector<DtfPass> passes;
        for (uint32_t i = 1; i <= iterations; ++i)
            passes.push_back({dtfRadius(i, iterations, sigmaS), DtfMean::Truncated});
        cv::Mat m(image->height, image->width, CV_8UC1, image->plane[0], size_t(image->pitch[0]));
        dtfRunPasses(pool, &m, int32_t(ratio), passes.data(), int32_t(passes.size()));
        return QVX_OK;
    });
}
