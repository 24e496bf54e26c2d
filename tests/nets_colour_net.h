// A network in the place of the carried one: it takes one colour for the subject.
#pragma once

#include <cstring>

#include "nets/net_runner.h"

// The subject's score: blue, green and red (0 to 1) times these, plus the last.
struct ColourRule {
    float blue, green, red, constant;
};

// Loads a network of one convolution into a runner of photographs.
inline uint32_t loadConvolution(NetRunner* runner, const std::vector<float>& weights, int kernel) {
    NetWriter net(NetForm::Cpu, weights);
    net.output("out", net.convolve(net.input("in", 3, 320), kernel, 2));
    DeviceNetInput input = {};
    std::strcpy(input.szImgName, "in");
    input.enPixelFormat = PIXEL_R_G_B;
    std::strcpy(runner->inputName[0], "in");
    std::strcpy(runner->outputName, "out");
    runner->scale = 255;
    runner->net = createCpuNet(net.finish(), {input});
    return QVX_OK;
}

// The network with that rule.
template <const ColourRule& rule>
uint32_t loadColourNet(NetRunner* runner) {
    return loadConvolution(runner, {0, 0, 0, rule.blue, rule.green, rule.red, 0, rule.constant}, 1);
}

inline uint32_t loadNoNet(NetRunner*) { return QVX_OK; }
inline uint32_t refuseToLoad(NetRunner*) { return QVX_NOT_READY; }
