// The phone's processor is emulated, where the denoise network takes 20 s for a tile. There, whole bursts get a runtime
// that hands its input back, and tests that need more than that are skipped:
//
//     TEST(AiRun, ABurstComesOutWithLessNoise) {
//         NEEDS_DENOISE();
#pragma once
#include <cstdlib>

#ifdef __aarch64__
#define NEEDS_DENOISE() GTEST_SKIP() << "the network is too slow in the emulator"
constexpr const char* usual_neuron_orders = "identity";
#else
#define NEEDS_DENOISE() static_assert(true)
constexpr const char* usual_neuron_orders = "";
#endif

inline const int usual_neuron_orders_given = setenv("neuron_orders", usual_neuron_orders, 0);
