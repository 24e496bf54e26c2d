// Runs the portrait's network with hints: boxes, a mask and landmarks, for networks and refinements that look at them.
#pragma once

#include "nets/optional/other_nets.h"
#include "portrait/mask_pipeline.h"

// runPersonNet. At most 10 faces. premask: a gray hint of any size, or null.
uint32_t pmaskRunNet(PortraitMaskContext* context, const ImageDesc* input, const PortraitNetParam* param,
                     uint32_t orientationCode, const PortraitFaceInfo* faces, const ImageDesc* premask);
// runUpright. The boxes of the regions are turned in place. rawCopy may be null; it gets the answer as the network gave
// it.
uint32_t pmaskRotateAndRunNet(MHandle memory, NetRunner* runner, ImageDesc* netInput, uint32_t orientationCode,
                              const ImageDesc* premask, RegionList* regions, ImageDesc* netOutput, ImageDesc* rawCopy);
