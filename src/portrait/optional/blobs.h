// Lines, windows and connected regions of masks. Planes have a byte a pixel.
#pragma once

#include "portrait/mask_image.h"

// Draws a line with round ends. QVX_BAD_ARGUMENT for a thickness of 0.
uint32_t pmaskDrawLine(uint8_t* plane, int32_t width, int32_t height, int32_t pitch, int32_t channels, int32_t x0,
                       int32_t y0, int32_t x1, int32_t y1, const uint8_t* colour, uint8_t thickness);

// The smallest or largest value of each (2 * radius + 1) squared window, which is cut at the borders. dst has the pitch
// of src and may be it.
uint32_t pmaskMorphology(MHandle memory, const uint8_t* src, int32_t width, int32_t height, int32_t pitch,
                         int32_t channels, uint8_t* dst, int32_t radius, int dilate);

// How sure a mask is: 1 where it is gray, up to 255 where it is black or white, and less within k / 2 pixels of gray.
uint32_t pmaskConfidenceMap(MHandle memory, const uint8_t* src, int32_t width, int32_t height, int32_t pitch, int32_t k,
                            uint8_t* dst);

// In a mask of 0 and 255: turns white regions of up to maxRegionArea pixels black, then black ones of up to maxHoleArea
// white. Areas below 1 leave theirs alone.
uint32_t pmaskRemoveSmallRegions(MHandle memory, uint8_t* plane, int32_t width, int32_t height, int32_t pitch,
                                 int32_t maxHoleArea, int32_t maxRegionArea, uint8_t connectivity);

struct PortraitBlobList {
    int32_t count;
    int32_t area[254];  // of blob 1 and so on
    FaceRect box[254];  // right and bottom inclusive
};
// Gives every white blob of at least minArea pixels its number in labels, and smaller ones 0. 253 blobs count; the rest
// share number 254.
uint32_t pmaskLabelBlobs(MHandle memory, const uint8_t* src, int32_t width, int32_t height, int32_t pitch,
                         uint8_t* labels, int32_t labelPitch, int32_t minArea, PortraitBlobList* out);

// Clears the blobs that cover 1 % of the mask but no more than a third of the largest. twoLevel: src has only 0 and
// 255; otherwise 128 is where white begins.
uint32_t pmaskKeepMainBlobs(MHandle memory, const uint8_t* src, int32_t width, int32_t height, int32_t pitch,
                            int twoLevel, uint8_t* dst, int32_t dstPitch);
