#include "nets/gpu_trial.h"

#include <unistd.h>
#include <unwind.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <mutex>
#include <thread>
#include <utility>

#include "nets/device_net.h"
#include "nn/nn_cl.h"
#include "nn/opencl/environment.h"
#include "platform/signals_blocked.h"

namespace {

constexpr int kTrialAtRun = 4;  // more than one portrait takes

std::timed_mutex gpu;  // held by whoever uses it, and for good by a process that ends

// Whether exit() has called us.
bool inExit() {
    bool found = false;
    const auto look = [](_Unwind_Context* frame, void* result) {
        void* const call = reinterpret_cast<void*>(_Unwind_GetIP(frame) - 1);
        *static_cast<bool*>(result) |= _Unwind_FindEnclosingFunction(call) == reinterpret_cast<void*>(&std::exit);
        return _URC_NO_REASON;
    };
    _Unwind_Backtrace(look, &found);
    return found;
}

// A process that ends destroys what the driver's compiler works with, the newest first, and the compiler makes more as
// it goes: no exit handler comes early enough. But exit() begins with the objects of its own thread. So the main
// thread and those that take photographs have one that waits until the driver is done with its kernel. The main thread
// gets it when it loads the library or takes a photograph; in a process where it does neither, the GPU is left alone.
struct Leaving {
    Leaving() {
        pid_t none = 0;
        if (gettid() == getpid()) watched.compare_exchange_strong(none, getpid());
    }
    ~Leaving() {
        const bool threadEnds = gettid() != getpid() && !inExit();
        if (threadEnds || !isWatched()) return;
        McnnClEnv::stopped = true;
        (void)gpu.try_lock_for(std::chrono::seconds(5));  // a driver may hang
    }
    bool isWatched() const { return watched == getpid(); }  // a forked child has none of the other threads
    static inline std::atomic<pid_t> watched{0};            // the process whose main thread has one
};
thread_local Leaving leaving;
[[maybe_unused]] const Leaving* const ofTheLoadingThread = &leaving;

using Images = std::vector<std::vector<char>>;

size_t valuesOf(const McnnNetImage& image) { return size_t(image.iImgChnl) * image.iImgHgt * image.iImgWth; }

// Results of one run, which go nowhere else.
struct Results {
    explicit Results(McnnRunRecord* run) {
        for (int i = 0; i < run->iOutImgNum; ++i) {
            images.emplace_back(valuesOf(run->outputs[i]), NAN);
            run->outputs[i].pvImgData = images.back().data();
        }
    }
    bool agreeWith(const Results& expected) const {
        for (size_t i = 0; i < images.size(); ++i) {
            float largest = 0;
            for (const float value : expected.images[i]) largest = std::max(largest, std::fabs(value));
            for (size_t k = 0; k < images[i].size(); ++k)
                if (!(std::fabs(images[i][k] - expected.images[i][k]) <= 1e-3f * largest)) return false;
        }
        return true;
    }
    std::vector<std::vector<float>> images;
};

// The shortest of so many runs by this clock, in seconds; infinite when one fails.
template <class Run>
double secondsOf(int runs, clockid_t clock, const Run& run) {
    const auto now = [&] {
        timespec time = {};
        gpuTrialClock(clock, &time);
        return double(time.tv_sec) + 1e-9 * double(time.tv_nsec);
    };
    double least = INFINITY;
    for (int i = 0; i < runs; ++i) {
        const double start = now();
        if (run() != MCNN_OK) return INFINITY;
        least = std::min(least, now() - start);
    }
    return least;
}

bool passes(GpuNet& net, McnnRunRecord run) {
    std::shared_ptr<McnnClEnv> env;
    if (acquireClEnv(&env) != CL_SUCCESS) return false;  // before weights are unpacked for nothing
    net.network = createGpuNet(net.layers(NetForm::Gpu), net.inputs);
    if (!net.network) return false;
    const Results found(&run);
    // On a busy processor most runs wait for their thread.
    const double onGpu = secondsOf(10, CLOCK_MONOTONIC, [&] { return mcForwardNets_cl(net.network, 1, &run); });
    const Results expected(&run);
    // Other work must not count against the processor.
    DeviceNet cpu = createCpuNet(net.layers(NetForm::Cpu), net.inputs);
    const double onCpu = secondsOf(3, CLOCK_THREAD_CPUTIME_ID, [&] { return forwardDeviceNet(&cpu, run, 1); });
    destroyDeviceNet(&cpu);
    return onGpu < onCpu && found.agreeWith(expected);
}

void tryOut(GpuNet& net, McnnRunRecord run, Images& images) {
    for (size_t i = 0; i < images.size(); ++i) run.inputs[i].pvImgData = images[i].data();

    std::this_thread::sleep_for(std::chrono::seconds(1));  // let this photograph have the processor
    const std::lock_guard<std::timed_mutex> lock(gpu);
    bool passed = false;
    try {
        passed = passes(net, run);
    } catch (const std::exception&) {
    }
    if (!passed) mcDestroyNets_cl(1, std::exchange(net.network, nullptr));
    net.trial = passed ? GpuTrial::Passed : GpuTrial::Failed;
}

void startTrial(GpuNet& net, const McnnRunRecord& run) try {
    Images images;
    for (int i = 0; i < run.iInpImgNum; ++i) {
        const char* data = static_cast<const char*>(run.inputs[i].pvImgData);
        images.emplace_back(data, data + valuesOf(run.inputs[i]) * (run.inputs[i].enDataType == MCNN_FLOAT ? 4 : 1));
    }
    net.trial = GpuTrial::Running;
    const SignalsBlocked inTheThread;
    std::thread([&net, run, images = std::move(images)]() mutable { tryOut(net, run, images); }).detach();
} catch (const std::exception&) {  // no thread or no memory for it
    net.trial = GpuTrial::Failed;
}

}  // namespace

int (*gpuTrialClock)(clockid_t, timespec*) = clock_gettime;

bool forwardGpuNet(GpuNet& net, const McnnRunRecord& run) {
    if (!leaving.isWatched()) return false;
    if (net.trial == GpuTrial::None && ++net.runs == kTrialAtRun) startTrial(net, run);
    if (net.trial != GpuTrial::Passed) return false;
    const std::unique_lock<std::timed_mutex> lock(gpu, std::try_to_lock);
    if (!lock) return false;
    McnnRunRecord onGpu = run;
    if (mcForwardNets_cl(net.network, 1, &onGpu) == MCNN_OK) return true;
    mcDestroyNets_cl(1, std::exchange(net.network, nullptr));
    net.trial = GpuTrial::Failed;
    return false;
}
