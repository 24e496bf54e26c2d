// A network in the place of the carried one: it takes one colour for the subject.
#pragma once

#include <cstring>

#include "nets/net_runner.h"

// The subject's score: blue, green and red (0 to 1) times these, plus the last.
struct ColourRule {
    float blue, green, red, constant;
};

// Loads the network with that rule into a runner of photographs.
template <const ColourRule& rule>
uint32_t loadColourNet(NetRunner* runner) {
    NetWriter net(NetForm::Cpu, {0, 0, 0, rule.blue, rule.green, rule.red, 0, rule.constant});
    net.output("out", net.convolve(net.input("in", 3, 320), 1, 2));
    DeviceNetInput input = {};
    std::strcpy(input.szImgName, "in");
    input.enPixelFormat = PIXEL_R_G_B;
    std::strcpy(runner->inputName[0], "in");
    std::strcpy(runner->outputName, "out");
    runner->scale = 255;
    runner->net = createCpuNet(net.finish(), {input});
    return QVX_OK;
}

inline uint32_t loadNoNet(NetRunner*) { return QVX_OK; }
inline uint32_t refuseToLoad(NetRunner*) { return QVX_NOT_READY; }
