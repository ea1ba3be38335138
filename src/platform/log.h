// The phone's log. On a host its lines go to standard error.
#pragma once

enum LogPriority { log_priority_info = 4, log_priority_error = 6 };

extern "C" int __android_log_print(int priority, const char* tag, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// A line of information under a library's own tag. A macro, so that the compiler holds the values against the format.
#define log_as(tag, ...) __android_log_print(log_priority_info, tag, __VA_ARGS__)
