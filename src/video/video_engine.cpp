// Life and settings of the video engine.
#include "video/video_engine.h"

#include <algorithm>

#include "platform/image_desc.h"
#include "platform/status.h"

namespace {

constexpr uint32_t kStripeWorkers = 3, kJobWorkers = 1;

}  // namespace

VideoEngine::~VideoEngine() {
    if (jobId >= 0) parallelEngineWaitTask(jobPool.get(), uint32_t(jobId));
}

uint32_t bkvdEngineCreate(std::unique_ptr<VideoEngine>* out) {
    if (!out) return QVX_BAD_ARGUMENT;
    return guarded([&]() -> uint32_t {
        auto engine = std::make_unique<VideoEngine>();
        engine->jobPool.reset(parallelEngineCreate(nullptr, kJobWorkers));
        engine->stripePool.reset(parallelEngineCreate(nullptr, kStripeWorkers));
        if (!engine->jobPool || !engine->stripePool) return QVX_NO_MEMORY;
        *out = std::move(engine);
        return QVX_OK;
    });
}

uint32_t bkvdSetImageDegree(VideoEngine* engine, int32_t degree) {
    if (!engine) return QVX_BAD_ARGUMENT;
    engine->imageDegree = degree;
    return QVX_OK;
}

uint32_t bkvdSetFaces(VideoEngine* engine, const KxFaceList* list) {
    if (!engine || !list) return QVX_BAD_ARGUMENT;
    constexpr int kLost = 15;  // frames
    engine->framesWithoutFaces = list->faceCount > 0 ? 0 : std::min(engine->framesWithoutFaces + 1, kLost);
    if (engine->framesWithoutFaces > 0 && engine->framesWithoutFaces < kLost) return QVX_OK;
    engine->faceCount = std::min(list->faceCount, 16);
    if (engine->faceCount > 0) {
        std::copy_n(list->faces, engine->faceCount, engine->faces);
        std::copy_n(list->faceValues, engine->faceCount, engine->faceValues);
    }
    return QVX_OK;
}

uint32_t bkvdGetDefaultParam(VideoFrameParams* params) {
    if (!params) return QVX_BAD_ARGUMENT;
    *params = {-1, -1, 100, 0, 1};
    return QVX_OK;
}

uint32_t bkvdRequestRestart(VideoEngine* engine) {
    if (!engine) return QVX_BAD_ARGUMENT;
    engine->restartRequested = true;
    return QVX_OK;
}

VideoImage bkvdAllocImage(int32_t width, int32_t height, uint32_t format) {
    VideoImage image;
    image.desc = {format, width, height, {}, {}};
    const FormatGeometry* geometry = formatGeometry(format);
    if (!geometry) return image;
    size_t start[3] = {}, size = 0;
    for (int p = 0; p < geometry->planes; ++p) {
        const PlaneGeometry& plane = geometry->plane[p];
        image.desc.pitch[p] = (width >> plane.shiftX) * plane.bytes;
        start[p] = size;
        size += size_t(image.desc.pitch[p]) * (height >> plane.shiftY);
    }
    image.pixels = Buffer<uint8_t>(size);
    for (int p = 0; p < geometry->planes; ++p) image.desc.plane[p] = image.pixels.data() + start[p];
    return image;
}

bool bkvdCanCopy(const ImageDesc& dst, const ImageDesc& src) {
    return formatGeometry(src.format) && src.width > 0 && src.height > 0 && dst.format == src.format &&
           dst.width == src.width && dst.height == src.height && hasPlanes(dst) && hasPlanes(src);
}

void bkvdCopyImage(ParallelEngine* pool, const ImageDesc* dst, const ImageDesc* src) {
    const FormatGeometry* geometry = formatGeometry(src->format);
    if (!geometry) return;
    // A band is a part of every plane.
    const int bands = freeBands(pool, src->height, 64);
    runBands(pool, bands, bands, 1, [&](int, int first, int end) {
        for (int p = 0; p < geometry->planes; ++p) {
            if (!dst->plane[p] || !src->plane[p] || dst->plane[p] == src->plane[p]) continue;
            const PlaneGeometry& g = geometry->plane[p];
            const int rows = src->height >> g.shiftY;
            const size_t bytes = size_t(src->width >> g.shiftX) * g.bytes;
            for (int y = rows * first / bands; y < rows * end / bands; ++y)
                MMemCpy(dst->plane[p] + int64_t(y) * dst->pitch[p], src->plane[p] + int64_t(y) * src->pitch[p], bytes);
        }
    });
}
