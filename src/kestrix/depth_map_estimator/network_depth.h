// Depth from a network that tells a person from the background, for frames whose faces are all small: the person has
// one depth, the background another, and the ground comes nearer towards the border that the feet point to.
#pragma once

#include <cstdint>

struct KxDepthContext;

// Chooses the way of the job that is about to start: its faces are those that the network will be asked about, the one
// in focus first, or none when the views are to be matched. On the frame thread, once the job has its colour image and
// before it runs.
void kxPrepareJobFaces(KxDepthContext* ctx);

// Fills the map of blocks: 200 and 100. False when the job has no faces, when the network fails or overlooks somebody
// whose face is named, or when none of those is in focus.
bool kxFindPerson(const KxDepthContext& ctx, uint8_t* blocks, int32_t gridWidth, int32_t gridHeight);

// How far the face that was the first in the frame of the newest map has gone since, in job pixels. False when that map
// was matched, or when the face isn't named in the frame any more.
bool kxFaceHasGone(const KxDepthContext& ctx, float* dx, float* dy);

// Slopes the background of a map of job size, from the first face on in the direction of its body.
void kxSlopeGround(const KxDepthContext& ctx, uint8_t* map);
