/*
 * Reads and writes the system's online file of each processor. Forcing first records all states in
 * the pool's ForcedCpus, then switches on those that were off. Restoring writes the recorded
 * states back, and does nothing unless forcing found a processor to switch on. Both stop at the
 * first file that fails.
 */
#include "platform/optional/forced_cpus.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <string>

const char* parallelEngineCpuFolder = "/sys/devices/system/cpu";

namespace {

constexpr long kMostCpus = sizeof(ForcedCpus::wereOnline);

long cpuCount() { return std::clamp(sysconf(_SC_NPROCESSORS_CONF), 1L, kMostCpus); }

std::string onlineFile(long cpu) {
    return std::string(parallelEngineCpuFolder) + "/cpu" + std::to_string(cpu) + "/online";
}

bool writeOnline(long cpu, bool online) {
    std::FILE* file = std::fopen(onlineFile(cpu).c_str(), "wt");
    if (!file) return false;
    const bool written = std::fputc(online ? '1' : '0', file) != EOF;
    // The character is buffered, so a refusal by the system may show only when fclose writes it
    // out.
    return std::fclose(file) == 0 && written;
}

}  // namespace

void parallelEngineForceCpusOnline(ParallelEngine* pool) {
    ForcedCpus& cpus = parallelEngineForcedCpus(pool);
    // Gathered here first, so that an unreadable file leaves the pool's record and the processors
    // as they were.
    bool online[kMostCpus] = {};
    for (long i = 0; i < cpuCount(); ++i) {
        std::FILE* file = std::fopen(onlineFile(i).c_str(), "rt");
        if (!file) return;
        const int state = std::fgetc(file);
        std::fclose(file);
        if (state == EOF) return;
        online[i] = state != '0';
    }
    std::copy(std::begin(online), std::end(online), cpus.wereOnline);
    for (long i = 0; i < cpuCount(); ++i) {
        if (online[i]) continue;
        // Set before the write, so that even a failed one can be followed by a restore.
        cpus.forced = true;
        if (!writeOnline(i, true)) return;
    }
}

void parallelEngineRestoreCpus(ParallelEngine* pool) {
    ForcedCpus& cpus = parallelEngineForcedCpus(pool);
    if (!cpus.forced) return;
    cpus.forced = false;
    for (long i = 0; i < cpuCount(); ++i)
        if (!writeOnline(i, cpus.wereOnline[i])) return;
}
