// The images that an effect gets.
#include "portrait/optional/lighting/light_param.h"

#include "platform/status.h"

// Keeps copies of the descriptors, not of the pixels, and hands out copies in turn, so the
// caller's planes must stay valid while effects run.
uint32_t ShelumaParam::setSource(const ImageDesc* image) { return source_ = *image, QVX_OK; }
uint32_t ShelumaParam::setMask(const ImageDesc* image) { return mask_ = *image, QVX_OK; }
uint32_t ShelumaParam::setOutput(const ImageDesc* image) {
    // The canvas has the size of the source it was made for, and setSource doesn't free it. An
    // output must therefore be set after a new source, as Sheluma_Process does.
    shelumaFreeImage(memory, &outputBgr24_);
    output_ = *image;
    return QVX_OK;
}
uint32_t ShelumaParam::getSource(ImageDesc* out) const { return *out = source_, QVX_OK; }
uint32_t ShelumaParam::getMask(ImageDesc* out) const { return *out = mask_, QVX_OK; }
uint32_t ShelumaParam::getOutput(ImageDesc* out) const { return *out = output_, QVX_OK; }

uint32_t ShelumaParam::getSourceSize(int32_t* width, int32_t* height) const {
    // A source counts as set once it has a first plane; otherwise width and height stay unwritten.
    if (!source_.plane[0]) return QVX_NOT_READY;
    *width = source_.width;
    *height = source_.height;
    return QVX_OK;
}
