// The one door to the networks that tell a person from the background: name a network by its id, run it on colour
// images, get the mask.
//
//     NetRunner* runner = nullptr;
//     uint32_t status = netRunnerCreate(nullptr, kPhotoPersonNet, loadPhotoPersonNet, &runner);
//     status = netRunnerRun(runner, bgr, 3 * 320, mask, 320);
//     netRunnerDestroy(&runner);
//
// Images and masks have the runner's size and no gaps between rows, whatever pitch is given. A runner serves one thread
// at a time; a failed run leaves it usable. Statuses are the QVX_ codes or a back end's own.
#pragma once

#include <cstdint>

#include "nets/device_net.h"
#include "platform/image_desc.h"

// The networks that the library carries. Both answer two planes of scores, of which plane 1 is the person.
constexpr int32_t kPhotoPersonNet = 35;    // 320 x 320, bytes in B, G, R order
constexpr int32_t kVideoPersonNet = 1012;  // 160 x 160, bytes in R, G, B order

struct NetRunner {
    MHandle memory = nullptr;
    int32_t netId = 0;
    int32_t threadCount = 1;  // of the CPU: a run takes 5 ms, more threads wait for each other at every layer
    int32_t width = 0, height = 0, outChannels = 0;
    Buffer<uint8_t> labelMask;  // where the last run found the person: an input of the video network, with no say in it

    // Set by the loader, which may also change the input size.
    DeviceNet net;
    char inputName[3][20] = {};
    char outputName[20] = {};
    float mean = 0.f, scale = 0.f;  // of networks that take (byte - mean) / scale

    // Of networks that the library doesn't carry, see optional/other_nets.h: masks of the input size, and the first
    // one's input size, the second network and its output where there are two.
    static constexpr int kRegions = 10;
    int32_t regionCount = 0;
    FaceRect regions[kRegions] = {};  // in network input pixels, right and bottom inclusive
    Buffer<uint8_t> priorMask;        // the caller's
    Buffer<uint8_t> regionMask;       // 255 inside the regions
    int32_t firstWidth = 0, firstHeight = 0;
    DeviceNet secondNet;
    char secondOutputName[20] = {};
};

using NetLoader = uint32_t (*)(NetRunner*);

// Builds the network with its loader. *out must be null, and stays so on failure.
uint32_t netRunnerCreate(MHandle memory, int32_t netId, NetLoader loader, NetRunner** out);
void netRunnerDestroy(NetRunner** runner);

// How likely each pixel is a person, from 0 for the least to 255 for the most likely one of this image.
int32_t netRunnerRun(NetRunner* runner, const uint8_t* image, int32_t imagePitch, uint8_t* out, int32_t outPitch);
// The network's own output: outChannels planes of floats.
uint32_t netRunnerRunForScores(NetRunner* runner, const uint8_t* image, float* out);

// Loaders of the carried networks. That of photographs, which the GPU may take, is built when it first runs.
uint32_t loadPhotoPersonNet(NetRunner* runner);
uint32_t loadVideoPersonNet(NetRunner* runner);
