// Background by colour: what differs from the subject around it, in a mask that isn't sure.
#pragma once

#include "platform/task_pool.h"
#include "portrait/mask_image.h"

// Masks are inverted here: 255 is the background. dst holds a copy of src; uncertain pixels whose colour in the guide
// (BGR24) is not that of the subject around them are raised.
uint32_t pmaskGuidedCombine(MHandle memory, ParallelEngine* pool, const ImageDesc* guide, const ImageDesc* src,
                            ImageDesc* dst);
