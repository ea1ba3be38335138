// Times one thing against another in the same run: the ratio holds on any machine, the milliseconds only here.
//
//     int main() {
//         compare("merge, 1024 x 768", [&] { merge(frames, out); }, "copying the frames", [&] { copy(frames, out); });
//     }
#pragma once
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <limits>
#include <string>

// Freed memory stays with the process. Otherwise a row would tell first of all whether the heap had just given some
// back, and its pages had to be made anew.
inline const bool keeps_memory = mallopt(M_MMAP_THRESHOLD, 32 << 20) && mallopt(M_TRIM_THRESHOLD, 2047 << 20);

// The fastest of several turns, in milliseconds.
template <class Work> double fastest(Work&& work, int turns) {
    double best = std::numeric_limits<double>::max();
    for (int i = 0; i < turns; ++i) {
        const auto start = std::chrono::steady_clock::now();
        work();
        const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
        best = std::min(best, taken.count());
    }
    return best;
}

// Prints both times, and how often the second fits into the first.
template <class Work, class Other>
double compare(const char* name, Work&& work, const char* other_name, Other&& other, int turns = 5) {
    const double time = fastest(work, turns), other_time = fastest(other, turns);
    std::printf("%-44s %9.2f ms = %7.2f x %s (%.2f ms)\n", name, time, time / other_time, other_name, other_time);
    return time / other_time;
}

// The most memory that the process has held since the last call, in megabytes.
inline double peak_memory() {
    double kilobytes = 0;
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;)
        if (word == "VmHWM:") status >> kilobytes;
    malloc_trim(0);                                       // what has been freed doesn't count
    std::ofstream("/proc/self/clear_refs") << 5;
    return kilobytes / 1024;
}
