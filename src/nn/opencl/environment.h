// The GPU that all networks of the process share: its context, its queue, and the programs built for it.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "nn/opencl/api.h"

struct McnnClEnv {
    ~McnnClEnv();

    // Set by a process that ends: whatever builds or runs then fails at its next kernel.
    static inline std::atomic<bool> stopped{false};

    cl_device_id device = nullptr;
    ClContext context;
    ClQueue queue;  // in order

    // Builds the text of kernels/<source>.cl with these options, or finds it built. Answers OpenCL's status.
    uint32_t program(const char* source, const std::string& options, cl_program* out);

private:
    uint32_t buildProgram(const char* source, const std::string& options, ClProgram* out);

    std::mutex mutex_;
    std::map<std::string, ClProgram> programs_;
};

// The shared environment, made for the first network and released with the last one. Answers OpenCL's status:
// CL_DEVICE_NOT_FOUND without OpenCL and without a GPU. A processor that speaks OpenCL doesn't count.
uint32_t acquireClEnv(std::shared_ptr<McnnClEnv>* env);

// For tests: whether there is one at the moment.
bool clEnvExists();

// The kernels, as the library carries them.
struct ClSource {
    const char* name;
    const char* text;
};
extern const ClSource kClSources[];
extern const int kClSourceCount;
