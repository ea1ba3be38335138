// Sweeps make many whole runs; the phone's processor is emulated, where a single one takes half a minute.
//
//     TEST(Process, EveryCameraModeGivesAPicture) {
//         SWEEP();
#pragma once
#include <gtest/gtest.h>

#ifdef __aarch64__
#define SWEEP() GTEST_SKIP() << "too slow in the emulator"
#else
#define SWEEP() static_assert(true)
#endif
