// Wins back parts of the subject that only a hint image shows, such as a body below a head.
#pragma once

#include "platform/task_pool.h"
#include "portrait/mask_image.h"

// premask: gray, of any size, brighter on the subject. netMask is what the network answered. mask and out (which may be
// one) are inverted, 255 is the background, and have one size; out only ever gains subject. Does nothing when the mask
// has subject near the lower edge of the upright picture.
uint32_t pmaskRefineByProfile(MHandle memory, ParallelEngine* pool, uint32_t orientation, const ImageDesc* netMask,
                              const ImageDesc* mask, const ImageDesc* premask, ImageDesc* out);
