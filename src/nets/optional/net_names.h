// Further names for what net_runner.h and subject_detector.h do.
#pragma once

#include "nets/optional/other_nets.h"
#include "nets/optional/runner_types.h"
#include "nets/subject_detector.h"

// References bound to the functions themselves: a call through one of these names, or its address,
// reaches the same function with no wrapper between.
inline constexpr auto& mcLoadClSegNet = loadPhotoPersonNet;
inline constexpr auto& mcLoadCpuSegNet = loadVideoPersonNet;
inline NetLoader mcGetClSegNetLoader() { return loadPhotoPersonNet; }
inline NetLoader mcGetCpuSegNetLoader() { return loadVideoPersonNet; }
// The two unnamed numbers have no effect on the run.
inline uint32_t netRunnerRunVideo(NetRunner* runner, const uint8_t* image, int32_t, float* out, int32_t) {
    return netRunnerRunForScores(runner, image, out);
}
// Of id 1 to 2000.
inline uint32_t netRunnerGetNetSize(int32_t netId, int32_t* width, int32_t* height, int32_t* outChannels) {
    // A refused id leaves the outputs unwritten. One inside the range but not in the table, such
    // as 21, still gives QVX_OK with all three values 0, so callers have to look at the sizes too.
    if (netId < 1 || netId > kLastNetId) return QVX_BAD_ARGUMENT;
    *width = *height = netSizeOf(netId).side;
    *outChannels = netSizeOf(netId).outChannels;
    return QVX_OK;
}
inline uint32_t netRunnerGetInputSize(int32_t netId, int32_t* width, int32_t* height) {
    int32_t outChannels;
    return netRunnerGetNetSize(netId, width, height, &outChannels);
}
// There is no range check here; an id without a network gives type 20.
inline uint32_t netRunnerIdToType(uint32_t netId) { return netSizeOf(int32_t(netId)).type; }

using SuperNetCLRecord = SubjectNet;
inline constexpr auto& mcSuperNetCLCreate = createSubjectNet;
inline constexpr auto& mcSuperNetCLDestroy = destroySubjectNet;
inline constexpr auto& mcSuperNetCLPrepareInput = fillSubjectNetInput;
inline constexpr auto& mcSuperNetCLForward = runSubjectNet;
inline constexpr auto& mcSuperNetCLDecode = readSubjectHead;
inline constexpr auto& superNetDetectorSetFlag = superNetDetectorSetTurn;
