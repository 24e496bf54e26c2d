// The GPU that all networks of the process share.
#include "nn/opencl/environment.h"

#include <sched.h>
#include <unistd.h>

#include <cstring>
#include <vector>

#include "nn/blob_reader.h"

namespace {

constexpr char kMathOptions[] = "-cl-fast-relaxed-math -cl-mad-enable -cl-denorms-are-zero ";

// Of Qualcomm's extensions: this context's work goes first, at full speed.
constexpr cl_context_properties kPerfHint = 0x40C2, kPerfHintHigh = 0x40C3;
constexpr cl_context_properties kPriorityHint = 0x40C9, kPriorityHintHigh = 0x40CA;

std::mutex sharedMutex;
std::weak_ptr<McnnClEnv>& shared() {
    static std::weak_ptr<McnnClEnv>* env = new std::weak_ptr<McnnClEnv>;  // also there while the process ends
    return *env;
}

std::string deviceText(cl_device_id device, cl_device_info what) {
    size_t size = 0;
    if (clApi()->GetDeviceInfo(device, what, 0, nullptr, &size) != CL_SUCCESS || !size) return "";
    std::string text(size, 0);
    clApi()->GetDeviceInfo(device, what, size, &text[0], nullptr);
    return text.c_str();
}

// Phones have their fast processors at the numbers from 4 on. The driver's threads, which feed the GPU, stay on them
// with the thread that makes the first network.
void mcBindBigCores() {
    const long count = sysconf(_SC_NPROCESSORS_CONF);
    if (count < 5) return;
    cpu_set_t set;
    CPU_ZERO(&set);
    for (long i = 4; i < count && i < CPU_SETSIZE; ++i) CPU_SET(size_t(i), &set);
    sched_setaffinity(0, sizeof set, &set);
}

cl_int findGpu(cl_device_id* device) {
    cl_uint count = 0;
    const cl_int status = clApi()->GetPlatformIDs(0, nullptr, &count);
    if (status != CL_SUCCESS) return status;
    std::vector<cl_platform_id> platforms(count);
    if (count) clApi()->GetPlatformIDs(count, platforms.data(), nullptr);
    for (const cl_platform_id platform : platforms)
        if (clApi()->GetDeviceIDs(platform, CL_DEVICE_TYPE_GPU, 1, device, nullptr) == CL_SUCCESS) return CL_SUCCESS;
    return CL_DEVICE_NOT_FOUND;
}

cl_int mcOclEnvCreate(McnnClEnv* env) {
    cl_int status = findGpu(&env->device);
    if (status != CL_SUCCESS) return status;
    cl_device_type type = 0;  // tests let processors pass for GPUs
    clApi()->GetDeviceInfo(env->device, CL_DEVICE_TYPE, sizeof type, &type, nullptr);
    if (type & CL_DEVICE_TYPE_GPU) mcBindBigCores();

    const std::string extensions = deviceText(env->device, CL_DEVICE_EXTENSIONS);
    std::vector<cl_context_properties> hints;
    if (extensions.find("cl_qcom_perf_hint") != std::string::npos) hints = {kPerfHint, kPerfHintHigh};
    if (extensions.find("cl_qcom_priority_hint") != std::string::npos)
        hints.insert(hints.end(), {kPriorityHint, kPriorityHintHigh});
    hints.push_back(0);
    env->context = ClContext(
        clApi()->CreateContext(hints.size() > 1 ? hints.data() : nullptr, 1, &env->device, nullptr, nullptr, &status));
    if (!env->context) return status ? status : CL_INVALID_CONTEXT;
    env->queue = ClQueue(clApi()->CreateCommandQueue(env->context.get(), env->device, 0, &status));
    return env->queue ? CL_SUCCESS : status ? status : CL_INVALID_COMMAND_QUEUE;
}

}  // namespace

McnnClEnv::~McnnClEnv() {
    if (queue) clApi()->Finish(queue.get());
}

uint32_t acquireClEnv(std::shared_ptr<McnnClEnv>* env) {
    if (McnnClEnv::stopped || !clApi()) return uint32_t(CL_DEVICE_NOT_FOUND);
    const std::lock_guard<std::mutex> lock(sharedMutex);
    *env = shared().lock();
    if (*env) return CL_SUCCESS;
    const auto made = std::make_shared<McnnClEnv>();
    const cl_int status = mcOclEnvCreate(made.get());
    if (status != CL_SUCCESS) return uint32_t(status);
    shared() = *env = made;
    return CL_SUCCESS;
}

bool clEnvExists() {
    const std::lock_guard<std::mutex> lock(sharedMutex);
    return !shared().expired();
}

uint32_t McnnClEnv::program(const char* source, const std::string& options, cl_program* out) {
    const std::lock_guard<std::mutex> lock(mutex_);
    ClProgram& program = programs_[source + (' ' + options)];
    const uint32_t status = program ? uint32_t(CL_SUCCESS) : buildProgram(source, options, &program);
    *out = program.get();
    return status;
}

uint32_t McnnClEnv::buildProgram(const char* source, const std::string& options, ClProgram* out) {
    if (stopped) return uint32_t(CL_COMPILER_NOT_AVAILABLE);
    const char *common = nullptr, *text = nullptr;
    for (int i = 0; i < kClSourceCount; ++i) {
        if (!std::strcmp(kClSources[i].name, "common")) common = kClSources[i].text;
        if (!std::strcmp(kClSources[i].name, source)) text = kClSources[i].text;
    }
    if (!common || !text) return uint32_t(CL_INVALID_PROGRAM);
    const char* texts[] = {common, text};
    const std::string allOptions = kMathOptions + options;
    cl_int status = CL_SUCCESS;
    ClProgram program(clApi()->CreateProgramWithSource(context.get(), 2, texts, nullptr, &status));
    if (!program) return uint32_t(status ? status : CL_INVALID_PROGRAM);
    status = clApi()->BuildProgram(program.get(), 1, &device, allOptions.c_str(), nullptr, nullptr);
    if (status != CL_SUCCESS) {
        char log[1000] = "";
        clApi()->GetProgramBuildInfo(program.get(), device, CL_PROGRAM_BUILD_LOG, sizeof log - 1, log, nullptr);
        mcnnLog("%s %s: %d %s\n", source, options.c_str(), status, log);
        return uint32_t(status);
    }
    *out = std::move(program);
    return CL_SUCCESS;
}
