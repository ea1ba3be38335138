/*
 * Formats a message into a fixed buffer and writes it to standard error, on a host only.
 */
#include "platform/log.h"

#ifndef NORVALE_ON_PHONE
#include <cstdarg>
#include <cstdio>
#include <string>

int __android_log_print(int priority, const char* tag, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char text[16384 + 1];
    // A longer message is cut to 16384 characters, but the length returned is that of the whole.
    const int length = std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    // One write for each line: lines of several threads don't mix.
    const std::string line = std::string(priority >= log_priority_error ? "E/" : "I/") + tag + ": " + text + '\n';
    std::fwrite(line.data(), 1, line.size(), stderr);
    return length;
}
#endif
