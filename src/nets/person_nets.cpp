// Loaders of the two networks that find a person.
#include <cstring>

#include "nets/carried_nets.h"
#include "nets/net_runner.h"

namespace {

DeviceNetInput inputNamed(const char* name, uint32_t format) {
    // Fields that the caller doesn't set stay zero, which leaves the mean unsubtracted. The name
    // has to fit szImgName, since strcpy doesn't check.
    DeviceNetInput input = {};
    std::strcpy(input.szImgName, name);
    input.enPixelFormat = format;
    return input;
}

}  // namespace

uint32_t loadVideoPersonNet(NetRunner* runner) {
    if (!runner) return QVX_BAD_ARGUMENT;
    constexpr float mean[] = {128, 128, 128};
    DeviceNetInput picture = inputNamed("data", PIXEL_BGR);
    picture.iIsSubMean = 1;
    picture.pfMean = mean;
    runner->width = runner->height = 160;
    std::strcpy(runner->inputName[0], "data");
    std::strcpy(runner->inputName[1], "premask");
    std::strcpy(runner->outputName, "3out");
    runner->net = createCpuNet(videoPersonNet(), {picture, inputNamed("premask", PIXEL_GRAY)});
    // The runner's sizes and names are set even when no net was made, so the status is what
    // counts.
    return runner->net.cpu ? QVX_OK : QVX_NOT_READY;
}

uint32_t loadPhotoPersonNet(NetRunner* runner) {
    if (!runner) return QVX_BAD_ARGUMENT;
    runner->width = runner->height = 320;
    runner->mean = 0.f;
    // With a mean of 0, scaledPlanes turns byte 255 into 1.
    runner->scale = 255.f;
    std::strcpy(runner->inputName[0], "input_1");
    std::strcpy(runner->outputName, "conv2d_1/BiasAdd");
    // Made on the first call and shared by the runners that load this network later. As the object
    // is on the heap, no destructor runs when the program ends.
    static GpuNet& net = *new GpuNet{photoPersonNet, {inputNamed("input_1", PIXEL_R_G_B)}};
    runner->net.gpu = &net;
    return QVX_OK;
}
