/*
 * Converts between image formats chosen at run time, with the work spread over a task pool that
 * the object owns. A call looks up the pair of formats in a fixed table, lets the converter found
 * there check the images once, and then has it convert bands of rows. Creating the object also
 * forces CPUs online, which destroying it takes back.
 */
#include "platform/mcv/optional/color_cvt.h"

#include <iterator>
#include <new>

#include "platform/mcv/optional/converters.h"
#include "platform/optional/forced_cpus.h"

struct McvColorCvt {
    ParallelEngine* pool;
};

namespace {

// Callers may know the slots by number: new ones go to the end.
constexpr mcv::Converter kSlots[] = {
    mcvCvtNV21ToRGBA32, mcvCvtNV21ToRGB24,  mcvCvtNV21ToBGR24,  mcvCvtNV21ToI420,   mcvCvtNV21ToBGRA32,
    mcvCvtNV12ToI420,   mcvCvtNV12ToRGBA32, mcvCvtNV12ToBGRA32, mcvCvtNV12ToBGR24,  mcvCvtI420ToRGBA32,
    mcvCvtI420ToRGB24,  mcvCvtI420ToNV21,   mcvCvtI420ToYUYV,   mcvCvtI420ToBGRA32, mcvCvtI420ToBGR24,
    mcvCvtRGBA32ToNV21, mcvCvtRGBA32ToNV12, mcvCvtRGBA32ToI420, mcvCvtBGRA32ToNV21, mcvCvtBGRA32ToNV12,
    mcvCvtBGRA32ToI420, mcvCvtRGB24ToI420,  mcvCvtBGR24ToI420,  mcvCvtBGR24ToNV21,  mcvCvtBGR24ToNV12,
    mcvCvtI422HToI420,  mcvCvtI422HToNV21,  mcvCvtI422HToNV12,  mcvCvtI422HToYUYV,  mcvCvtI422HToNV16,
    mcvCvtI422VToI420,  mcvCvtI422VToNV21,  mcvCvtI422VToNV12,  mcvCvtI422VToYUYV,  mcvCvtI422VToNV16,
    mcvCvtI444ToI420,   mcvCvtI444ToNV21,   mcvCvtI444ToNV12,   mcvCvtI444ToYUYV,   mcvCvtI444ToNV16,
    mcvCvtBGRA32ToNV16, mcvCvtNV16ToBGRA32, mcvCvtRGBA32ToNV16, mcvCvtNV16ToRGBA32, mcvCvtYUYVToBGR24,
    mcvCvtBGR24ToYUYV,
};
static_assert(std::size(kSlots) == 46);

}  // namespace

McvColorCvt* mcvColorCvtCreate(MHandle memory) {
    TaskPool pool(parallelEngineCreate(nullptr, 4));
    void* block = pool ? MMemAlloc(memory, sizeof(McvColorCvt)) : nullptr;
    // The pool comes first, and the object takes it over only at release(), after nothing can fail
    // any more.
    if (!block) return nullptr;
    parallelEngineForceCpusOnline(pool.get());
    return new (block) McvColorCvt{pool.release()};
}

uint32_t mcvColorCvtProcess(McvColorCvt* cvt, const ImageDesc* src, ImageDesc* dst, const uint8_t* alpha) {
    if (!cvt || !src || !dst) return uint32_t(MCV_NULL);
    // The lookup reads both formats without a null check, so the test above must come first.
    const int32_t slot = mcvColorCvtSlot(src, dst);
    if (slot < 0) return uint32_t(MCV_REFUSED);
    const mcv::Converter& converter = kSlots[slot];
    // The slot already matches both formats, so only the sizes can still be refused.
    const uint32_t status = converter.check(src, dst);
    if (status != MCV_OK) return status;
    // rows() needs an even first row, hence the 2. An absent alpha means opaque, 255.
    runBands(cvt->pool, freeBands(cvt->pool, dst->height), dst->height, 2,
             [&](int, int first, int end) { converter.rows(*src, *dst, first, end, alpha ? *alpha : 255); });
    return MCV_OK;
}

uint32_t mcvColorCvtDestroy(MHandle memory, McvColorCvt* cvt) {
    if (!cvt) return uint32_t(MCV_NULL);
    // Needs the pool, so it comes before the pool is destroyed.
    parallelEngineRestoreCpus(cvt->pool);
    const int32_t status = parallelEngineDestroy(cvt->pool);
    // The object is freed even when the pool reports a failure, so it must not be used after
    // MCV_POOL either.
    MMemFree(memory, cvt);
    return uint32_t(status == 0 ? MCV_OK : MCV_POOL);
}

int32_t mcvColorCvtSlot(const ImageDesc* src, const ImageDesc* dst) {
    // The first match wins, so a second converter for the same pair of formats would never be
    // reached.
    for (size_t i = 0; i < std::size(kSlots); ++i)
        if (kSlots[i].source == src->format && kSlots[i].destination == dst->format) return int32_t(i);
    return -1;
}
