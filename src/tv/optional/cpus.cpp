/*
 * Reads the kernel's list of possible processors once, on the first call, and counts it piece by
 * piece between commas; an unreadable file leaves an empty list, which counts as one.
 */
#include "tv/optional/cpus.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace tv {

int countCpus(const char* list) {
    int cpus = 0;
    for (const char* piece = list; piece; piece = std::strchr(piece, ',')) {
        // strchr stops on the comma itself, which must be skipped or the next search would find it
        // again. "0-3,6" adds 4, then 1.
        if (*piece == ',') ++piece;
        const size_t length = std::strcspn(piece, ",");
        int first = 0, last = 0;
        if (!std::memchr(piece, '-', length))
            ++cpus;
        else if (std::sscanf(piece, "%d-%d", &first, &last) == 2)
            cpus += last - first + 1;
        else
            ++cpus;
    }
    return std::max(cpus, 1);
}

int getNumberOfCPUs() {
    static const int cpus = [] {
        char line[2000] = "";
        if (std::FILE* file = std::fopen("/sys/devices/system/cpu/possible", "r")) {
            if (!std::fgets(line, sizeof line, file)) line[0] = 0;
            std::fclose(file);
        }
        return countCpus(line);
    }();
    return cpus;
}

}  // namespace tv
