// More services for masks and their pictures, beside those of mask_image.h.
#pragma once

#include "portrait/mask_image.h"

// Two planes that don't share memory.
uint32_t pmaskTransposePlane(const uint8_t* src, int32_t srcPitch, int32_t bytesPerPixel, uint8_t* dst,
                             int32_t dstPitch, int32_t srcWidth, int32_t srcHeight);
// mode: 0 upside down, 1 mirrored, -1 both.
uint32_t pmaskFlipPlane(MHandle memory, const uint8_t* src, int32_t srcPitch, uint8_t* dst, int32_t dstPitch,
                        int32_t width, int32_t height, int32_t bytesPerPixel, int32_t mode);

// The box around everything that isn't white; zeros when there is nothing, or only one column.
void pmaskGetMaskBounds(const ImageDesc* gray, FaceRect* out);

// Black below the threshold, else white.
void pmaskBinarize(ImageDesc* image, int32_t threshold);
void pmaskBinarizePlane(uint8_t* data, uint32_t width, int32_t height, int32_t pitch, int32_t threshold);

// reduceToBgr on the calling thread.
uint32_t pmaskConvertResize(MHandle memory, const ImageDesc* src, ImageDesc* dst);

// Lets the tv library take its memory from this manager; null: the heap. Each call is undone by one of
// pmaskDetachTvMemory. Throws tv::ErrorCode while another one is attached, and contexts of the mask attach the heap.
void pmaskAttachTvMemory(MHandle memory);
void pmaskDetachTvMemory();
