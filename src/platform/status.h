// Turns what a call throws into the status that its caller gets.
#pragma once

#include <cstdint>
#include <new>
#include <opencv2/core.hpp>

#include "quorvex_velantra.h"

// Call inside a catch block.
inline uint32_t statusOfException() {
    try {
        throw;
    } catch (const std::bad_alloc&) {
        return QVX_NO_MEMORY;
    } catch (const cv::Exception& e) {
        return e.code == cv::Error::StsNoMem ? QVX_NO_MEMORY : QVX_FAILED;
    } catch (...) {
        return QVX_FAILED;
    }
}

// Runs work() and returns its status; nothing it throws gets past here.
template <class Work>
uint32_t guarded(Work&& work) noexcept {
    try {
        return work();
    } catch (...) {
        return statusOfException();
    }
}
