// Brings images to the form that the matcher works on, blocks of three bytes, and its map back to pixels.
// Rows of plain pointers have no padding. Without memory nothing is written.
#pragma once

#include <cstdint>

#include "platform/image_desc.h"
#include "platform/memory.h"

// Shrinks by a whole factor b; what is left over at the right and at the bottom doesn't count. Factors above 2 sample
// a few pixels of each block.
void DownScale_Area(MHandle memory, const uint8_t* pSrcImg, uint8_t* pDstImg, int32_t srcWidth, int32_t srcHeight,
                    int32_t b, int32_t channels);

// Shrinks a colour, gray or semi-planar image to one of three bytes a pixel. dst has its size (the source's divided by
// b) and its first plane; format and pitch are set here. Other formats write nothing.
void kxConvertWorkImage(MHandle memory, const ImageDesc* src, ImageDesc* dst, int32_t b);

// A semi-planar image whose V, U pairs follow its luma at once.
void kxNvToBgr24(const uint8_t* nv, uint8_t* bgr, int32_t width, int32_t height);

// Gives each pixel the value of its block; what is left over at the right and at the bottom, that of the last one.
void kxEnlargeBlocks(const uint8_t* blocks, int32_t gridWidth, int32_t gridHeight, int32_t blockWidth,
                     int32_t blockHeight, uint8_t* map, int32_t width, int32_t height);
