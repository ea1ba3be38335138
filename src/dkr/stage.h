// Runs the stages of a pipeline: each has its lines in the log and its step of the timer.
//
//     Stages stage("Tenebra_Run_Main -||");
//     stage("deghost_hardmask", [&] { deghost_hardmask(hdr); });
//     if (const int status = stage("preprocess", [&] { return preprocess(...); })) return status;
#pragma once
#include <type_traits>

#include "common/check.h"
#include "common/log.h"

// What the log says of a denoise that has failed: the run goes on without it.
constexpr const char* keeps_noise = "a frame keeps its noise";

class Stages {
public:
    explicit Stages(const char* name) : timer_(name) {}

    // The status of a stage that has one, else 0.
    template <class Body> int operator()(const char* name, Body&& body) {
        log_at(2, "%s begin", name);
        int status = ok;
        if constexpr (std::is_void_v<decltype(body())>) {
            body();
            log_at(2, "%s end", name);
        } else {
            status = body();
            log_at(2, "%s end and return %d", name, status);
        }
        if (status != ok) log_at(3, "%s fail and return %d", name, status);
        step(name);
        return status;
    }
    void step(const char* name) { perf_timer_step(&timer_, "%s", name); }

private:
    PerfTimer timer_;
};
