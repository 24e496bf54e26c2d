// Peak memory of a piece of work, read from the kernel's books of this process.
#pragma once

#include <fstream>
#include <string>

// In MB. "VmHWM" is the peak since resetPeakMemory, "VmRSS" what the process holds now.
inline double processMemory(const std::string& field) {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.rfind(field + ":", 0) == 0) return std::stod(line.substr(field.size() + 1)) / 1024;
    return 0;
}

inline void resetPeakMemory() { std::ofstream("/proc/self/clear_refs") << 5; }
