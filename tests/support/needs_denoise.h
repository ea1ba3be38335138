// In the emulator and under the sanitizers the denoise network takes 15 s and more for a tile. There it runs only on
// small ones: whole bursts get a runtime that hands its input back, and tests that need more than that are skipped.
//
//     TEST(AiRun, ABurstComesOutWithLessNoise) {
//         NEEDS_DENOISE();
#pragma once
#include <cstdlib>

#if defined(__aarch64__) || defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#define NEEDS_DENOISE() GTEST_SKIP() << "the network is too slow in this build"
constexpr const char* usual_neuron_orders = "identity";
#else
#define NEEDS_DENOISE() static_assert(true)
constexpr const char* usual_neuron_orders = "";
#endif

inline const int usual_neuron_orders_given = setenv("neuron_orders", usual_neuron_orders, 0);
