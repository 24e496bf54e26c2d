// Further names for what net_runner.h and subject_detector.h do.
#pragma once

#include "nets/net_runner.h"
#include "nets/subject_detector.h"

inline constexpr auto& mcLoadClSegNet = loadPhotoPersonNet;
inline constexpr auto& mcLoadCpuSegNet = loadVideoPersonNet;
inline NetLoader mcGetClSegNetLoader() { return loadPhotoPersonNet; }
inline NetLoader mcGetCpuSegNetLoader() { return loadVideoPersonNet; }
inline uint32_t netRunnerRunVideo(NetRunner* runner, const uint8_t* image, int32_t, float* out, int32_t) {
    return netRunnerRunForScores(runner, image, out);
}

using SuperNetCLRecord = SubjectNet;
inline constexpr auto& mcSuperNetCLCreate = createSubjectNet;
inline constexpr auto& mcSuperNetCLDestroy = destroySubjectNet;
inline constexpr auto& mcSuperNetCLPrepareInput = fillSubjectNetInput;
inline constexpr auto& mcSuperNetCLForward = runSubjectNet;
inline constexpr auto& mcSuperNetCLDecode = readSubjectHead;
inline constexpr auto& superNetDetectorSetFlag = superNetDetectorSetTurn;
