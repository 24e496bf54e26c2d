// The platform's log. On Android it is the system log; elsewhere errors go to standard error and the rest nowhere.
#pragma once

enum LogPriority { LOG_PRIORITY_INFO = 4, LOG_PRIORITY_ERROR = 6 };

void platformLog(int priority, const char* tag, const char* format, ...)
#if defined(__GNUC__)
    __attribute__((format(printf, 3, 4)))
#endif
    ;
