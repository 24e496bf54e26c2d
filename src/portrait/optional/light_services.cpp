// What the light holds ready for effects that draw in colours, scale or convert.
#include "platform/status.h"
#include "portrait/optional/lighting/light_param.h"

// Lends effects a BGR24 canvas, a scaler and a colour converter, each made at the first request
// and then reused. The canvas is a separate image unless the output is BGR24 itself, and setOutput
// frees it, so a descriptor handed out here must not be used past the next setOutput.
uint32_t ShelumaParam::getOutputBgr24(ImageDesc* out) {
    if (output_.format == PIXFMT_BGR24) return getOutput(out);
    if (!outputBgr24_.plane[0]) {
        outputBgr24_ = {PIXFMT_BGR24, source_.width, source_.height, {}, {}};
        const uint32_t status = shelumaAllocImage(memory, &outputBgr24_);
        if (status != QVX_OK) return status;
    }
    *out = outputBgr24_;
    return QVX_OK;
}

McvResize* ShelumaParam::getResizer() {
    // A failed creation leaves the pointer null, so the next call tries again. The deleter was set
    // up with the pool when the object was constructed.
    if (!resizer_) resizer_.reset(mcvResizeCreate(pool));
    return resizer_.get();
}

McvColorCvt* ShelumaParam::getColorConverter() {
    if (!converter_) converter_.reset(mcvColorCvtCreate(memory));
    return converter_.get();
}

uint32_t ShelumaParam::addListener(const void*, const void*) { return QVX_OK; }
uint32_t ShelumaParam::removeListener(const void*) { return QVX_OK; }
