#include "nets/optional/runner_types.h"

namespace {

// The columns are id, side of the input, output planes and type. The search goes by id, so gaps
// such as 21 and 22 do no harm.
constexpr NetSize kNets[] = {
    {1, 400, 2, 3},     {2, 192, 2, 5},     {3, 112, 2, 12},    {4, 192, 2, 14},    {5, 288, 2, 14},
    {6, 400, 2, 3},     {7, 192, 2, 6},     {8, 192, 2, 12},    {9, 192, 2, 12},    {10, 112, 2, 8},
    {11, 288, 2, 12},   {12, 320, 2, 15},   {13, 400, 2, 15},   {14, 320, 2, 15},   {15, 400, 2, 14},
    {16, 288, 2, 8},    {17, 288, 2, 12},   {18, 448, 2, 1},    {19, 192, 2, 3},    {20, 112, 2, 14},
    {23, 256, 2, 12},   {24, 288, 2, 15},   {25, 256, 2, 16},   {26, 160, 2, 12},   {27, 64, 2, 14},
    {28, 256, 2, 18},   {29, 128, 2, 18},   {30, 192, 2, 18},   {31, 448, 2, 14},   {32, 48, 2, 14},
    {33, 64, 2, 14},    {34, 400, 2, 14},   {35, 320, 2, 15},   {36, 192, 2, 14},   {950, 256, 3, 14},
    {1000, 288, 2, 0},  {1001, 192, 2, 2},  {1002, 192, 2, 11}, {1003, 112, 2, 11}, {1004, 288, 2, 7},
    {1005, 288, 2, 4},  {1006, 400, 2, 0},  {1007, 320, 2, 19}, {1008, 320, 2, 19}, {1009, 400, 2, 19},
    {1010, 600, 2, 19}, {1011, 384, 2, 19}, {1012, 160, 2, 11}, {1013, 448, 2, 0},  {1014, 64, 2, 0},
    {1015, 112, 2, 7},  {1016, 192, 2, 0},  {1017, 112, 2, 0},  {1018, 192, 2, 7},  {2000, 256, 3, 0},
};

using In = RunnerInput;
using Rule = LabelRule;
constexpr RunnerType kUnsupported = {false, false, {}, Rule::Keep};
// The type is the index, so an entry must keep its place; kUnsupported holds the places of types
// without a recipe. Slots that the braces leave out are None. Type 1 lists no inputs because
// runOtherNet hands it on before it looks here.
constexpr RunnerType kTypes[] = {
    /* 0 */ {true, false, {In::Picture}, Rule::Keep},
    /* 1: two networks */ {true, false, {}, Rule::Keep},
    /* 2 */ {true, true, {In::Picture, In::Label, In::Regions}, Rule::Background127},
    /* 3 */ {true, true, {In::Picture, In::Regions, In::Prior}, Rule::Keep},
    /* 4 */ {true, true, {In::Picture, In::Regions, In::Prior}, Rule::Background127},
    /* 5 */ {true, true, {In::Picture, In::Label, In::Regions}, Rule::Background127},
    /* 6 */ {true, false, {In::Picture, In::Label, In::Prior}, Rule::Background127},
    /* 7 */ {true, true, {In::Picture, In::Regions}, Rule::Keep},
    /* 8 */ {true, true, {In::Picture, In::Regions}, Rule::Keep},
    kUnsupported,
    kUnsupported,
    /* 11 */ {true, false, {In::Picture, In::Label}, Rule::Background127},
    /* 12 */ {true, false, {In::Picture, In::Label}, Rule::Background127},
    kUnsupported,
    /* 14 */ {true, false, {In::Picture}, Rule::Keep},
    /* 15 */ {true, false, {In::ScaledPlanes}, Rule::Keep},
    /* 16 */ {true, false, {In::ScaledPlanes, In::LabelFloats}, Rule::Larger1},
    kUnsupported,
    /* 18 */ {true, false, {In::SignedPlanes, In::LabelFloats, In::RegionFloats}, Rule::Larger1},
    /* 19 */ {true, false, {In::UnitPlanes}, Rule::Keep},
};

}  // namespace

NetSize netSizeOf(int32_t netId) {
    for (const NetSize& net : kNets)
        if (net.id == netId) return net;
    // The type given here lies past the end of kTypes, so runnerType answers it with kUnsupported.
    return {netId, 0, 0, kNoRunnerType};
}

// Both results are constants that outlive the call, so the reference stays valid.
const RunnerType& runnerType(uint32_t type) { return type <= kLastRunnerType ? kTypes[type] : kUnsupported; }
