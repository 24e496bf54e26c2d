// What an effect of the portrait light works on.
#pragma once

#include "portrait/lighting/light_image.h"

// The three images stay the caller's.
class ShelumaParam {
public:
    ShelumaParam(MHandle memory, ParallelEngine* pool, McvResize* resizer)
        : memory(memory), pool(pool), resizer(resizer) {}
    ShelumaParam(const ShelumaParam&) = delete;
    ~ShelumaParam() { dropOutputBgr24(); }

    uint32_t setSource(const ImageDesc* image);
    uint32_t setMask(const ImageDesc* image);
    uint32_t setOutput(const ImageDesc* image);
    uint32_t getSource(ImageDesc* out) const;
    uint32_t getMask(ImageDesc* out) const;
    uint32_t getOutput(ImageDesc* out) const;
    // 5 without a source.
    uint32_t getSourceSize(int32_t* width, int32_t* height) const;
    // A BGR24 picture of the source's size for effects that draw in colours: the output itself when it is one. Its
    // memory stands until the next output, and is not touched here.
    uint32_t getOutputBgr24(ImageDesc* out);

    const MHandle memory;
    ParallelEngine* const pool;
    McvResize* const resizer;

private:
    void dropOutputBgr24();
    ImageDesc source_ = {}, mask_ = {}, output_ = {};
    ImageDesc outputBgr24_ = {};
    bool ownsOutputBgr24_ = false;
};
