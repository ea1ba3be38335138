// Tiles on all cores. Each worker takes the next one that nobody has begun, and has memory of its own, taken up front.
//
//     std::vector<Scratch> scratch = scratch_for_workers([&] { return Scratch(memory, size); });
//     each_tile(count, scratch, [&](int tile, Scratch& mine) { ... });
#pragma once
#include <atomic>
#include <vector>

#include "common/parallel.h"

template <class Make> auto scratch_for_workers(Make&& make) {
    std::vector<decltype(make())> scratch;
    for (int i = 0; i < std::max(cv::getNumThreads(), 1); ++i) scratch.push_back(make());
    return scratch;
}

template <class Scratch, class Body> void each_tile(int count, std::vector<Scratch>& scratch, Body&& body) {
    const bool backwards = shuffled_rows_seed != 0;   // tests: a tile that leans on its neighbour fails
    std::atomic<int> next = 0;
    parallel_rows(int(scratch.size()), [&](int worker) {
        for (int t; (t = next++) < count;) body(backwards ? count - 1 - t : t, scratch[size_t(worker)]);
    });
}
