// The mask of the person in a photograph: a network sees the photograph at a small size, and its answer is refined
// until its edges are those of the photograph.
//
//     PortraitMaskContext* context = nullptr;
//     PortraitNetParam net = {kPhotoPersonNet, loadPhotoPersonNet};
//     pmaskCreate(nullptr, &context);
//     pmaskCreateNet(context, &net, nullptr);
//     pmaskRunNet(context, photo, &net, orientationCode, &faces, nullptr);
//     pmaskSetGuideImage(context, photo);
//     pmaskRefine(context, photo, 2, 0, mask);  // reports what went wrong before, too
//     pmaskDestroy(&context);
//
// In masks that go in or out 255 is the person. All functions answer the QVX_ codes.
#pragma once

#include <memory>

#include "nets/net_runner.h"
#include "platform/task_pool.h"
#include "portrait/mask_image.h"

struct PortraitMaskContext {
    MHandle memory = nullptr;
    TaskPool pool;
    NetRunner* runner = nullptr;
    uint64_t netRan = 0;

    ImageDesc guide = {};     // the photograph in BGR24, at the working size
    ImageDesc netMask = {};   // what the network answered
    ImageDesc workMask = {};  // the same at the working size, shaped; here 255 is the background
    ImageDesc premask = {};   // a copy of the hint of an earlier run
    Buffer<int32_t> points;   // x, y of the landmarks at the working size

    // The photograph that the network saw.
    uint32_t inputFormat = 0, orientationCode = 0;
    int32_t inputWidth = 0, inputHeight = 0;

    uint32_t scaleShift = 1;  // the working size is the input's divided by 2^this, in multiples of 4
    int32_t workWidth = 0, workHeight = 0;
};

struct PortraitNetParam {
    uint32_t netId;
    NetLoader loader;
};

struct PortraitFaceInfo {
    int32_t faceCount;
    FaceRect* faces;  // in input pixels
    int32_t* points;  // landmarks as x, y in input pixels, or null
    int32_t pointCount;
};

uint32_t pmaskCreate(MHandle memory, PortraitMaskContext** out);
void pmaskDestroy(PortraitMaskContext** context);

// runner may be null. A context has one network.
uint32_t pmaskCreateNet(PortraitMaskContext* context, const PortraitNetParam* param, NetRunner** runner);

// input: NV21 or BGR24. orientationCode: of the first face, as pmaskRotateImage takes it; above 4 answers 2. At most 10
// faces. premask: a gray hint of any size, or null.
uint32_t pmaskRunNet(PortraitMaskContext* context, const ImageDesc* input, const PortraitNetParam* param,
                     uint32_t orientationCode, const PortraitFaceInfo* faces, const ImageDesc* premask);
// One run on images of the network's size. The boxes of the regions are turned in place. rawCopy may be null; it gets
// the answer before that is turned back.
uint32_t pmaskRotateAndRunNet(MHandle memory, NetRunner* runner, ImageDesc* netInput, uint32_t orientationCode,
                              const ImageDesc* premask, RegionList* regions, ImageDesc* netOutput, ImageDesc* rawCopy);

// Once the network has run.
uint32_t pmaskSetGuideImage(PortraitMaskContext* context, const ImageDesc* input);

// Writes the mask of the input that the network saw into a gray image of its size. mode 0: the network's answer as it
// is; 1: refined at full size; 2: refined at the working size, which is what photographs get; 3: by the bilateral
// solver; 4 to 7: by colour and large pieces. flags, for those: 1 grows the subject by the hint (modes 5 to 7), 2 uses
// the landmarks. After a failure outMask holds anything.
uint32_t pmaskRefine(PortraitMaskContext* context, const ImageDesc* input, uint32_t mode, uint32_t flags,
                     ImageDesc* outMask);

struct PortraitMaskDeleter {
    void operator()(PortraitMaskContext* context) const { pmaskDestroy(&context); }
};
using PortraitMask = std::unique_ptr<PortraitMaskContext, PortraitMaskDeleter>;

// All of it for one photograph, with the network that the library carries. The context is made here when it is missing.
// Keep it for the next photograph: that finds the network loaded and warm memory.
uint32_t findPerson(PortraitMask& context, const ImageDesc& photo, uint32_t orientationCode,
                    const PortraitFaceInfo& faces, ImageDesc* mask);
