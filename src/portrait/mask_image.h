// Images of the mask pipeline: making, copying and turning them, and a few things done to gray ones in place.
//
// They are plain descriptors whose planes lie in one block of the given memory (null: the heap), so that plane[0] is
// what gets freed. Statuses are the QVX_ codes.
#pragma once

#include "platform/image_desc.h"
#include "platform/status.h"

// Gives a descriptor of known format and size its planes in one uncleared block: rows padded to 4 bytes, odd chroma
// sizes rounded up. QVX_UNSUPPORTED for a code that is no format.
uint32_t allocPlanes(MHandle memory, ImageDesc* image);

// All bytes 0; but an image that has this format and size already stays as it is.
uint32_t pmaskAllocImage(MHandle memory, int32_t width, int32_t height, uint32_t format, ImageDesc* out);
uint32_t pmaskAllocImageLike(MHandle memory, const ImageDesc* like, ImageDesc* out);
void pmaskFreeImage(MHandle memory, ImageDesc* image);

// Both have planes, one size and one format.
uint32_t pmaskCopyImage(const ImageDesc* src, ImageDesc* dst);
uint32_t pmaskCopyPlane(const uint8_t* src, uint32_t elementsPerRow, int32_t rows, int32_t srcPitch,
                        int32_t bytesPerElement, uint8_t* dst, int32_t dstPitch);

// Brings a picture upright by its orientation code: 2 transposes, 3 turns counter-clockwise, 4 flips upside down, all
// others copy. So 2 and 4 also mirror it, which is all the same to a network that looks for people. inverse undoes it.
// src and dst may be the same memory.
uint32_t pmaskRotateImage(MHandle memory, const uint8_t* src, int32_t width, int32_t height, int32_t srcPitch,
                          int32_t bytesPerPixel, uint8_t* dst, int32_t dstPitch, uint32_t orientationCode, int inverse);
// Gray and BGR24. The size of dst is the caller's business.
uint32_t pmaskRotateImageDesc(MHandle memory, const ImageDesc* src, ImageDesc* dst, uint32_t orientationCode,
                              int inverse);

void pmaskInvert(ImageDesc* image);
// Looks up count levels; out may be in.
void applyTable(const uint8_t table[256], const uint8_t* in, int32_t count, uint8_t* out);

// A gray image for the time of a stage, not cleared. Throws std::bad_alloc.
class ScratchMask {
public:
    ScratchMask(MHandle memory, int32_t width, int32_t height) : pixels_(size_t(width) * size_t(height), memory) {
        imgDescGrayFromPlane(&desc, pixels_.data(), width, height, width);
    }
    ImageDesc desc = {};

private:
    Buffer<uint8_t> pixels_;
};
