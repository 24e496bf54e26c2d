// What the network ids stand for, and what a run of each type looks like.
#pragma once

#include <cstdint>

struct NetSize {
    int32_t id, side, outChannels;
    uint32_t type;
};

// Ids without a network of their own have size 0 and type 20.
NetSize netSizeOf(int32_t netId);

constexpr int32_t kLastNetId = 2000;
constexpr uint32_t kTwoNetsType = 1, kLastRunnerType = 19, kNoRunnerType = 20;

// What an input of the network gets. Masks are bytes; "planes" are one plane of floats a colour.
enum class RunnerInput : uint8_t {
    None,
    Picture,
    Label,         // the last run's label mask
    Regions,       // the region mask
    Prior,         // the caller's mask
    ScaledPlanes,  // (byte - mean) / scale
    UnitPlanes,    // 0 to 1
    SignedPlanes,  // -1 to 1
    LabelFloats,
    RegionFloats  // 0 to 1
};

// How the label mask follows from the output planes F0 and F1.
enum class LabelRule : uint8_t {
    Keep,
    Background127,  // 127 where F0 <= F1
    Larger1         // 1 where F0 > F1
};

struct RunnerType {
    bool supported, needsRegions;
    RunnerInput inputs[3];
    LabelRule label;
};

const RunnerType& runnerType(uint32_t type);
