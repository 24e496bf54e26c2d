// The mask of the person in a photograph: a network sees the photograph at a small size, and its answer is refined
// until its edges are those of the photograph.
//
//     PortraitMask context;  // keep it for the next photograph
//     uint32_t status = findPerson(context, photo, orientationCode, faces, &mask);
//
// Or step by step, where the network gets hints or the mask other refinements (see optional/):
//
//     PortraitMaskContext* context = nullptr;
//     PortraitNetParam net = {kPhotoPersonNet, loadPhotoPersonNet};
//     pmaskCreate(nullptr, &context);
//     pmaskCreateNet(context, &net, nullptr);
//     runPersonNet(*context, photo, orientationCode);
//     pmaskSetGuideImage(context, &photo);
//     refineMask(*context, &mask);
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
    bool netRan = false;

    ImageDesc guide = {};     // the photograph in BGR24, at the working size
    ImageDesc netMask = {};   // what the network answered
    ImageDesc workMask = {};  // the same at the working size, shaped; here 255 is the background

    // The photograph that the network saw.
    uint32_t inputFormat = 0, orientationCode = 0;
    int32_t inputWidth = 0, inputHeight = 0;

    uint32_t scaleShift = 1;  // the working size is the input's divided by 2^this, in multiples of 4
    int32_t workWidth = 0, workHeight = 0;

    // Left by optional/net_hints.h.
    ImageDesc premask = {};
    Buffer<int32_t> points;  // x, y of the landmarks at the working size
};

struct PortraitNetParam {
    uint32_t netId;
    NetLoader loader;
};

struct PortraitFaceInfo {
    int32_t faceCount;
    FaceRect* faces;            // in input pixels
    int32_t* points = nullptr;  // landmarks as x, y in input pixels, or null
    int32_t pointCount = 0;
};

uint32_t pmaskCreate(MHandle memory, PortraitMaskContext** out);
void pmaskDestroy(PortraitMaskContext** context);

// runner may be null. A context has one network.
uint32_t pmaskCreateNet(PortraitMaskContext* context, const PortraitNetParam* param, NetRunner** runner);

// Shows the network a photograph, NV21 or BGR24, and keeps the answer. orientationCode: of the first face, as
// pmaskRotateImage takes it; at most 4.
uint32_t runPersonNet(PortraitMaskContext& context, const ImageDesc& photo, uint32_t orientationCode);
// One run on a picture of the network's size, which is turned upright in place, and the mask back.
uint32_t runUpright(NetRunner* runner, ImageDesc& picture, uint32_t orientationCode, ImageDesc& mask);

// Once the network has run.
uint32_t pmaskSetGuideImage(PortraitMaskContext* context, const ImageDesc* input);

// Writes the mask of the photograph that the network saw into a gray image of its size, once there is a guide. After a
// failure that holds anything.
uint32_t refineMask(PortraitMaskContext& context, ImageDesc* mask);

struct PortraitMaskDeleter {
    void operator()(PortraitMaskContext* context) const { pmaskDestroy(&context); }
};
using PortraitMask = std::unique_ptr<PortraitMaskContext, PortraitMaskDeleter>;

// All of it for one photograph, with the network that the library carries. The context is made here when it is missing.
// Keep it for the next photograph: that finds the network loaded and warm memory. At most 10 faces.
uint32_t findPerson(PortraitMask& context, const ImageDesc& photo, uint32_t orientationCode,
                    const PortraitFaceInfo& faces, ImageDesc* mask);
