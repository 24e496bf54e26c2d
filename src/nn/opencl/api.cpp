// Finds OpenCL on the machine.
#include "nn/opencl/api.h"

#include <dlfcn.h>

#include <atomic>

// Debian's name, the common one, and where phones keep theirs when an app can't see it by name.
static const char* const kLibraries[] = {
    "libOpenCL.so.1",
    "libOpenCL.so",
#if defined(__LP64__)
    "/vendor/lib64/libOpenCL.so",
    "/system/vendor/lib64/libOpenCL.so",
#else
    "/vendor/lib/libOpenCL.so",
    "/system/vendor/lib/libOpenCL.so",
#endif
};

static const ClApi* load() {
    static ClApi api;
    for (const char* name : kLibraries) {
        void* library = dlopen(name, RTLD_NOW | RTLD_LOCAL);  // stays open: drivers don't like to be unloaded
        if (!library) continue;
        bool complete = true;
#define QVX_CL_FIND(name)                                                        \
    api.name = reinterpret_cast<decltype(api.name)>(dlsym(library, "cl" #name)); \
    complete &= api.name != nullptr;
        QVX_CL_FUNCTIONS(QVX_CL_FIND)
#undef QVX_CL_FIND
        if (complete) return &api;
    }
    return nullptr;
}

static std::atomic<const ClApi*>& current() {
    static std::atomic<const ClApi*> api{load()};
    return api;
}

const ClApi* clApi() { return current(); }

void replaceClApi(const ClApi* api) { current() = api; }
