// Colour conversion of whole photographs on the pool.
#include "platform/color_bands.h"

#include "platform/mcv/converters.h"
#include "platform/yuv_pixel.h"

namespace {

uint32_t convertBands(const mcv::Converter& converter, ParallelEngine* pool, int threads, const ImageDesc* src,
                      ImageDesc* dst) {
    const uint32_t status = converter.check(src, dst);
    if (status != MCV_OK) return status;
    if (src->width != dst->width || src->height != dst->height) return uint32_t(MCV_REFUSED);
    if (threads < 2) pool = nullptr;
    runBands(pool, freeBands(pool, dst->height), dst->height, 2,
             [&](int, int first, int end) { converter.rows(*src, *dst, first, end); });
    return MCV_OK;
}

// A photograph's chroma size is rounded down, and every pixel of the result counts: an odd last row or column
// takes part, where the plain converters leave it out or write chroma that the format has no room for.
mcv::Converter forPhotos(mcv::Converter converter) {
    converter.extent = mcv::RoundedDown;
    return converter;
}

}  // namespace

uint32_t imgCvtBGR24ToYUYVBands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst) {
    return convertBands(mcvCvtBGR24ToYUYV, pool, threads, src, dst);
}

uint32_t imgCvtBGR24ToNV21Bands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst) {
    return convertBands(forPhotos(mcvCvtBGR24ToNV21), pool, threads, src, dst);
}

uint32_t imgCvtRGB24ToNV21Bands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst) {
    return convertBands(forPhotos(mcvCvtRGB24ToNV21), pool, threads, src, dst);
}

uint32_t imgCvtNV21ToBGR24Bands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst) {
    return convertBands(forPhotos(mcvCvtNV21ToBGR24), pool, threads, src, dst);
}

uint32_t imgCvtNV21ToRGB24Bands(ParallelEngine* pool, int32_t threads, const ImageDesc* src, ImageDesc* dst) {
    return convertBands(forPhotos(mcvCvtNV21ToRGB24), pool, threads, src, dst);
}

void imgNV21ToBGR24Q14Bands(ParallelEngine* pool, int32_t threads, const uint8_t* y, int32_t yPitch, const uint8_t* vu,
                            int32_t vuPitch, int32_t width, int32_t height, uint8_t* dst, int32_t dstPitch) {
    if (threads < 2) pool = nullptr;
    runBands(pool, freeBands(pool, height), height, 1, [&](int, int first, int end) {
        for (int row = first; row < end; ++row) {
            const uint8_t *luma = y + int64_t(row) * yPitch, *chroma = vu + int64_t(row) * vuPitch;
            uint8_t* out = dst + int64_t(row) * dstPitch;
            for (int x = 0; x < width; ++x) yuvToBgr(luma[x], chroma[2 * x + 1], chroma[2 * x], out + 3 * x);
        }
    });
}
