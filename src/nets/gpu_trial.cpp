#include "nets/gpu_trial.h"

#include <pthread.h>
#include <signal.h>

#include <cstdlib>
#include <future>
#include <map>
#include <mutex>

#include "nn/opencl/net_cl.h"

namespace {

using Trials = std::map<NetLayers, std::shared_future<GpuTrial>>;

std::mutex trialsMutex;
Trials& trials() {
    static Trials* all = new Trials;  // also there while the process ends
    return *all;
}

bool isRunning(const std::shared_future<GpuTrial>& trial) {
    return trial.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
}

GpuTrial run(const std::function<bool()>& passes) {
    sigset_t signals;  // are the app's
    sigfillset(&signals);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    try {
        // The compiler makes objects for the whole process with its first program. A process that ends destroys the
        // newest first, so from here on the trial ends before they go.
        mcStartCompiler_cl();
        static const int registered = std::atexit(stopGpuTrials);
        (void)registered;
        if (passes()) return GpuTrial::Passed;
    } catch (const std::exception&) {
    }
    return NoCompiling::alive ? GpuTrial::None : GpuTrial::Failed;
}

}  // namespace

GpuTrial gpuTrialOf(NetLayers layers) {
    const std::lock_guard<std::mutex> lock(trialsMutex);
    for (const auto& trial : trials())
        if (isRunning(trial.second)) return GpuTrial::Running;
    const auto trial = trials().find(layers);
    return trial == trials().end() ? GpuTrial::None : trial->second.get();
}

void startGpuTrial(NetLayers layers, const std::function<bool()>& passes) {
    const std::lock_guard<std::mutex> lock(trialsMutex);
    if (NoCompiling::alive) return;
    const auto trial = trials().find(layers);
    if (trial != trials().end() && (isRunning(trial->second) || trial->second.get() != GpuTrial::None)) return;
    trials()[layers] = std::async(std::launch::async, run, passes);
}

void failGpuTrial(NetLayers layers) {
    std::promise<GpuTrial> result;
    result.set_value(GpuTrial::Failed);
    const std::lock_guard<std::mutex> lock(trialsMutex);
    trials()[layers] = result.get_future().share();
}

void finishGpuTrials() {
    Trials running;
    {
        const std::lock_guard<std::mutex> lock(trialsMutex);
        running = trials();
    }
    for (const auto& trial : running) trial.second.wait();
}

void stopGpuTrials() {
    std::unique_lock<std::mutex> lock(trialsMutex);
    const NoCompiling stop;  // none starts any more
    lock.unlock();
    finishGpuTrials();
}

void forgetGpuTrials() {
    stopGpuTrials();
    const std::lock_guard<std::mutex> lock(trialsMutex);
    trials().clear();
}
