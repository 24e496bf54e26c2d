// What an effect of the portrait light works on.
#pragma once

#include <memory>

#include "platform/mcv/optional/color_cvt.h"
#include "platform/mcv/optional/resize_object.h"
#include "portrait/optional/lighting/light_image.h"

// The three images stay the caller's.
class ShelumaParam {
public:
    ShelumaParam(MHandle memory, ParallelEngine* pool) : memory(memory), pool(pool) {}
    ShelumaParam(const ShelumaParam&) = delete;
    ~ShelumaParam() { shelumaFreeImage(memory, &outputBgr24_); }

    uint32_t setSource(const ImageDesc* image);
    uint32_t setMask(const ImageDesc* image);
    uint32_t setOutput(const ImageDesc* image);
    uint32_t getSource(ImageDesc* out) const;
    uint32_t getMask(ImageDesc* out) const;
    uint32_t getOutput(ImageDesc* out) const;
    // QVX_NOT_READY without a source.
    uint32_t getSourceSize(int32_t* width, int32_t* height) const;

    // For effects that need more than the backdrop does; see optional/light_services.cpp.
    //
    // A BGR24 picture of the source's size to draw in: the output itself when it is one. Its memory stands until the
    // next output, and is not touched here.
    uint32_t getOutputBgr24(ImageDesc* out);
    // Made when they are first asked for, since all processor cores stay on while they exist. Null without memory.
    McvResize* getResizer();
    McvColorCvt* getColorConverter();
    // Nobody is ever told: an effect sees one source and one mask, and is made anew for others.
    uint32_t addListener(const void* listener, const void* callbacks);
    uint32_t removeListener(const void* listener);

    const MHandle memory;
    ParallelEngine* const pool;

private:
    struct ServiceDeleter {
        MHandle memory;
        ParallelEngine* pool;
        void operator()(McvResize* resizer) const { mcvResizeDestroy(pool, resizer); }
        void operator()(McvColorCvt* converter) const { mcvColorCvtDestroy(memory, converter); }
    };
    ImageDesc source_ = {}, mask_ = {}, output_ = {};
    ImageDesc outputBgr24_ = {};  // ours; without planes until it's asked for
    std::unique_ptr<McvResize, ServiceDeleter> resizer_{nullptr, {memory, pool}};
    std::unique_ptr<McvColorCvt, ServiceDeleter> converter_{nullptr, {memory, pool}};
};
