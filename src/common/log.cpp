/*
 * Formats log lines into fixed buffers on the stack, cutting what doesn't fit, and writes them out
 * under one mutex. Timer steps go the same way through pmx::printf, while a fatal line skips the
 * mutex and ends the process.
 */
#include "common/log.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include <opencv2/core.hpp>

#include "platform/log.h"

int32_t g_loglevel = 0;
uint8_t g_perf_enabled = 0;
uint8_t g_dump_enabled = 0;
std::mutex g_log_mutex;

void set_log_level(int level) {
    g_loglevel = level;
    g_perf_enabled = g_dump_enabled = level > 1;
}

void end_process(const char* tag, const char* text) {
    __android_log_print(log_priority_error, tag, "%s", text);
    // Flushed by hand, since abort needn't write out what is still buffered.
    std::fflush(stdout);
    std::fflush(stderr);
    std::fputs(text, stderr);
    std::fflush(stderr);
    errno = ENOTRECOVERABLE;
    std::abort();
}

void pmx::printf(uint32_t flags, const char* format, ...) {
    char text[16384];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    if (flags & 1) end_process(log_tag, text);   // without the mutex: whoever holds it may be the one that fails
    const std::lock_guard lock(g_log_mutex);
    std::printf("\033[0;35m%s\033[m\n", text);
    __android_log_print(log_priority_info, log_tag, "%s", text);
}

void log_info(const char* format, ...) {
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    const std::lock_guard lock(g_log_mutex);
    __android_log_print(log_priority_info, log_tag, "%s", text);
}

// The flag is read once: a timer made while timing is off stays silent even if the level rises
// later.
PerfTimer::PerfTimer(const char* name) : ms_per_tick(1000 / cv::getTickFrequency()) {
    if (!g_perf_enabled) return;
    last_tick = cv::getTickCount();
    enabled = g_perf_enabled;
    std::snprintf(module_name, sizeof module_name, "%s", name);
}

void perf_timer_step(PerfTimer* timer, const char* format, ...) {
    if (!timer->enabled) return;
    // Read before the line is formatted, so the time spent printing counts towards the next step.
    const int64_t now = cv::getTickCount();
    timer->step_ticks = now - timer->last_tick;
    timer->total_ticks += timer->step_ticks;
    timer->last_tick = now;
    ++timer->step;
    const int used = std::snprintf(timer->line, sizeof timer->line,
        "%40s  step:%2d  total_perf:%11.6f  module_perf:%11.6f  module_name:", timer->module_name, timer->step,
        double(timer->total_ticks) * timer->ms_per_tick, double(timer->step_ticks) * timer->ms_per_tick);
    // snprintf returns the length it wanted, not the length it wrote, so the start is held inside
    // the buffer.
    const int start = std::min(used, int(sizeof timer->line) - 1);
    va_list arguments;
    va_start(arguments, format);
    const int label = std::vsnprintf(timer->line + start, sizeof timer->line - size_t(start), format, arguments);
    va_end(arguments);
    // A label that was cut also reports its full length: start 112 and label 200 would give 312,
    // so the end is put at 254.
    timer->line[std::min(start + label, 254)] = 0;
    pmx::printf(0, "%s", timer->line);
}
