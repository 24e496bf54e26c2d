// Stages of many steps that end at the first one that fails.
//
// How errors travel through the portrait road: every function answers a status. Within a stage, check(...) around a
// call ends the stage when that fails; the functions of tv throw tv::ErrorCode, and OpenCV and the allocator their own
// exceptions. steps() turns all of them into a status again, so nothing is thrown beyond a stage.
#pragma once

#include "platform/status.h"
#include "tv/error.h"

struct StepFailed {
    uint32_t status;
};

inline void check(uint32_t status) {
    if (status != QVX_OK) throw StepFailed{status};
}

// Returns the status of the step that failed, or 0.
template <class Stage>
uint32_t steps(Stage&& stage) {
    return guarded([&]() -> uint32_t {
        try {
            stage();
            return QVX_OK;
        } catch (const StepFailed& failed) {
            return failed.status;
        } catch (tv::ErrorCode code) {
            return code == tv::kInsufficientMemory ? QVX_NO_MEMORY : QVX_BAD_ARGUMENT;
        }
    });
}
