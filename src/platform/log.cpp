// Log lines, "tag text", one call a line.
#include "platform/log.h"

#include <cstdarg>
#include <cstdio>

#if defined(__ANDROID__)
#include <android/log.h>
#endif

void platformLog(int priority, const char* tag, const char* format, ...) {
    va_list args;
    va_start(args, format);
#if defined(__ANDROID__)
    __android_log_vprint(priority, tag, format, args);
#else
    if (priority >= LOG_PRIORITY_ERROR) {
        char line[512];
        std::vsnprintf(line, sizeof line, format, args);
        std::fprintf(stderr, "%s %s\n", tag, line);
    }
#endif
    va_end(args);
}
