// The functions of OpenCL that this library uses. They are looked for while the program runs, so that it loads and
// works where no OpenCL is installed.
#pragma once

#define CL_TARGET_OPENCL_VERSION 120
#include <CL/cl.h>

#define QVX_CL_FUNCTIONS(f)                                                                                        \
    f(GetPlatformIDs) f(GetDeviceIDs) f(GetDeviceInfo) f(CreateContext) f(ReleaseContext) f(CreateCommandQueue)    \
        f(ReleaseCommandQueue) f(Finish) f(CreateBuffer) f(CreateImage) f(ReleaseMemObject) f(EnqueueReadImage)    \
            f(EnqueueWriteImage) f(EnqueueNDRangeKernel) f(CreateProgramWithSource) f(BuildProgram)                \
                f(GetProgramBuildInfo) f(ReleaseProgram) f(CreateKernel) f(SetKernelArg) f(GetKernelWorkGroupInfo) \
                    f(ReleaseKernel)

struct ClApi {
#define QVX_CL_MEMBER(name) decltype(&cl##name) name;
    QVX_CL_FUNCTIONS(QVX_CL_MEMBER)
#undef QVX_CL_MEMBER
};

// Null where OpenCL isn't installed.
const ClApi* clApi();

// For tests: answer this table from now on, or null as if nothing were installed.
void replaceClApi(const ClApi* api);

// Owns an object of OpenCL.
template <class Handle, auto Release>
class ClOwner {
public:
    ClOwner() = default;
    explicit ClOwner(Handle handle) : handle_(handle) {}
    ClOwner(ClOwner&& other) noexcept : handle_(other.handle_) { other.handle_ = nullptr; }
    ClOwner& operator=(ClOwner&& other) noexcept {
        const Handle mine = handle_;
        handle_ = other.handle_;
        other.handle_ = mine;
        return *this;
    }
    ~ClOwner() {
        if (handle_) (clApi()->*Release)(handle_);
    }
    Handle get() const { return handle_; }
    explicit operator bool() const { return handle_ != nullptr; }

private:
    Handle handle_ = nullptr;
};
using ClContext = ClOwner<cl_context, &ClApi::ReleaseContext>;
using ClQueue = ClOwner<cl_command_queue, &ClApi::ReleaseCommandQueue>;
using ClMemory = ClOwner<cl_mem, &ClApi::ReleaseMemObject>;
using ClProgram = ClOwner<cl_program, &ClApi::ReleaseProgram>;
using ClKernelObject = ClOwner<cl_kernel, &ClApi::ReleaseKernel>;
