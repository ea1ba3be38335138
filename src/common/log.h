// The night pipeline's log and its stage timer.
//
//     log_at(2, "%s begin", stage);                       // costs one comparison below level 2
//     PerfTimer timer("preprocess");
//     ...
//     perf_timer_step(&timer, "select_frames");           // prints the time since the step before
#pragma once
#include <cstdint>
#include <mutex>

constexpr const char* log_tag = "KD";

// Levels: 0 none, 1 runs and settings, 2 also stages and values, 3 also failed stages, 4 also images.
// Tenebra_Init writes these before any worker starts.
extern int32_t g_loglevel;
extern uint8_t g_perf_enabled;
extern uint8_t g_dump_enabled;
extern std::mutex g_log_mutex;

// The log level, and the two flags that follow from it.
void set_log_level(int level);

namespace pmx {
// Prints to standard output and to the log. Bit 0 of the flags: to standard error, then the process ends.
void printf(uint32_t flags, const char* format, ...) __attribute__((format(printf, 2, 3)));
}

// Writes a last line to the log and to standard error, and aborts.
[[noreturn]] void end_process(const char* tag, const char* text);

void log_info(const char* format, ...) __attribute__((format(printf, 1, 2)));

// A macro, so that the arguments of a line that isn't printed aren't worked out either.
#define log_at(level, ...) \
    do { \
        if (g_loglevel >= (level)) [[unlikely]] \
            log_info(__VA_ARGS__); \
    } while (false)

struct PerfTimer {
    explicit PerfTimer(const char* name);

    double ms_per_tick;
    int64_t total_ticks = 0;
    int64_t last_tick = 0;
    int64_t step_ticks = 0;
    int32_t step = 0;
    int32_t enabled = 0;
    char module_name[120] = "";
    char line[256] = "";
};

void perf_timer_step(PerfTimer* timer, const char* format, ...) __attribute__((format(printf, 2, 3)));
