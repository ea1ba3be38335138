// What all stages of the library stand on: its text lines, its memory, its tasks.
//
//     QM_ASSERT(rows > border);                              // ends the process, with a line in the log
//     cv::Mat plane = qm::matrix(rows, cols, CV_16SC1);      // throws Fault(no_memory); not cleared
//     each_in_turn(0, rows, [&](int y) { ... });
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>

#include <opencv2/core.hpp>

#include "common/parallel.h"

namespace qm {
// To standard output and to the log. Bit 0 of the flags: to standard error, then the process ends.
void printf(uint32_t flags, const char* format, ...) __attribute__((format(printf, 2, 3)));
[[noreturn]] void error(int code, const char* message, const char* function = "", const char* file = "", int line = -1);

// Blocks are aligned to 32 bytes.
void* fastMalloc(size_t size);
void fastFree(void* block);

// A matrix whose pixels come from fastMalloc.
cv::Mat matrix(int rows, int cols, int type);
}

// Where the blocks come from; both null: the heap. One call at a time, whatever thread it comes from. Set while no
// block is held.
using AllocateHook = void* (*)(void* user, size_t size);
using ReleaseHook = int (*)(void* user, void* block);
void qm_set_alloc_hooks(AllocateHook allocate, ReleaseHook release, void* user);

#define QM_ASSERT(...) \
    do { \
        if (!(__VA_ARGS__)) [[unlikely]] \
            qm::error(cv::Error::StsAssert, "QM_Assert failed: " #__VA_ARGS__); \
    } while (false)

// How many tasks a loop is spread over.
int brivex_tasks();

// Calls body(i) for first … end − 1. Each task takes the next i when it is free, so those done are always the first
// ones; past the deadline no further one is begun. Returns the end of those done.
template <class Body> int each_in_turn(int first, int end, Body&& body, int64_t deadline = INT64_MAX) {
    std::atomic<int> next = first;
    std::atomic<bool> late = false;
    parallel_rows(std::min(brivex_tasks(), end - first), [&](int) {
        while (!late) {
            const int i = next++;
            if (i >= end) return;
            body(i);
            if (cv::getTickCount() > deadline) late = true;
        }
    });
    return std::min(next.load(), std::max(first, end));
}

// Ends a step of a run, or a stage of a step, and prints the time since the start. The record counts them.
template <class Record> void finish_step(Record& record, bool stage, const char* label) {
    record.tick_total += cv::getTickCount() - record.tick_last;
    const double ms = double(record.tick_total) * 1000 / cv::getTickFrequency();
    if (record.verbose & 2)
        qm::printf(0, stage ? "│ ├─%d %9.3f %s\n" : "├─%d %9.3f %s\n", int(record.stageidx), ms, label);
    record.tick_last = cv::getTickCount();
    ++record.stageidx;
}
