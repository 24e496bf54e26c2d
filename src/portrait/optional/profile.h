// Grows the subject where a hint image allows it.
#pragma once

#include "platform/task_pool.h"
#include "portrait/mask_image.h"

// premask: gray, of any size. Where it is no brighter than most of the background beside the subject, the subject's
// lower part grows. netMask is what the network answered. mask and out (which may be one) are inverted, 255 is the
// background, and have one size. Does nothing when the subject reaches the lower edge of the upright picture.
uint32_t pmaskRefineByProfile(MHandle memory, ParallelEngine* pool, uint32_t orientationCode, const ImageDesc* netMask,
                              const ImageDesc* mask, const ImageDesc* premask, ImageDesc* out);
