// A network built for the GPU, and what its layers ask of it while it is built. Every layer puts its work into the
// network's list of steps once; a run repeats the list.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "nn/model.h"
#include "nn/nn_cl.h"
#include "nn/opencl/environment.h"

// An image array of RGBA floats that holds one tensor after the other.
struct McnnClPondEntry {
    ClMemory image;
};

// A device kernel: a function in kernels/<source>.cl, and how its work is cut.
struct ClKernel {
    const char* name;
    const char* source;
    int columns, rows, channels;  // that a work item computes
    size_t local[3];              // work items of a group; the device may get fewer. 0: its own choice
};

// What a kernel can be given. A tensor stands for its image.
struct ClArg {
    ClArg(const McnnTensorSlot& slot) : size(sizeof(cl_mem)) { value.memory = slot.pstPondEntry->image.get(); }
    ClArg(cl_mem memory) : size(sizeof(cl_mem)) { value.memory = memory; }
    ClArg(int32_t number) : size(sizeof(cl_int)) { value.integer = number; }
    ClArg(const cl_int8& numbers) : size(sizeof(cl_int8)) { value.integers = numbers; }
    ClArg(float number) : size(sizeof(cl_float)) { value.real = number; }

    size_t size;
    union {
        cl_mem memory;
        cl_int integer;
        cl_int8 integers;
        cl_float real;
    } value;
};

struct ClStep {
    ClKernelObject kernel;  // with its arguments
    size_t global[3], local[3];
    std::function<uint32_t()> host;  // in place of a kernel
};

struct McnnClNet : McnnModel {
    ~McnnClNet();

    std::shared_ptr<McnnClEnv> env;
    std::vector<McnnClPondEntry> pstPond;
    std::vector<ClMemory> weights;
    std::vector<ClStep> steps;
    bool hasRun = false;             // drivers may compile a kernel when it first runs; they then get one at a time
    std::vector<size_t> localSizes;  // from the description: three for each launch, in place of the kernel's own
    size_t nextLocalSize = 0;
};

// All of these throw BadBlob with OpenCL's status, or with what is given.

// Adds a launch over a tensor's width, height and channels. The kernel gets these three as its last argument, an
// int4 named size. Options are -D..., for kernels that are made in several forms.
void addLaunch(McnnClNet& net, const ClKernel& kernel, const McnnTensorSlot& range, const std::vector<ClArg>& args,
               const std::string& options = "");

// Adds work that the processor does, between the launches before and after it.
void addHostStep(McnnClNet& net, std::function<uint32_t()> step);

// Read-only copies on the GPU that live as long as the network: a buffer, of zeros for null, and an image of RGBA
// floats. Each of its rows holds so many blocks of floats, and every block begins with a texel.
cl_mem mcCreateBufferWithData_cl(McnnClNet& net, const float* data, size_t count);
cl_mem mcCreateImage_cl(McnnClNet& net, int32_t height, int32_t blocks, int32_t blockFloats, const float* data);

// For host steps. Both wait until the work is done and answer OpenCL's status. Rows and planes lie rowFloats and
// planeFloats apart.
uint32_t mcWriteInpImg_cl(const McnnClNet& net, const float* data, int32_t rowFloats, int32_t planeFloats,
                          const McnnTensorSlot& slot);
uint32_t mcReadImg_cl(const McnnClNet& net, const McnnTensorSlot& slot, float* data, int32_t rowFloats,
                      int32_t planeFloats);

// A map that a layer needs while it runs; see McnnLayerUnit::scratch.
McnnTensorSlot scratchMap(int32_t channels, int32_t height, int32_t width);

// Checks every layer's output and gives every tensor an image. Throws BadBlob.
void mcCreateFeaturMapPond_cl(McnnClNet& net);

constexpr uint32_t kClStatus = 0x1100000;  // the back end's statuses: this and a status of the CPU's
