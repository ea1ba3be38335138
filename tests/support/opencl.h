// OpenCL in tests. Our libOpenCL.so stands before the machine's: it counts objects, fails calls and wears disguises.
//
//     TEST(Net, LeavesNothing) {
//         NEEDS_OPENCL();
//         test_opencl::fail_call(7);
//         ...
//         EXPECT_EQ(test_opencl::objects(), 0);
//     }
#pragma once
#include <cstdint>
#include <string>
#include <vector>

// Debian can't install a device for arm64 beside the host's. Elsewhere a missing one fails the test that wants it.
#ifdef __aarch64__
constexpr bool opencl_expected = false;
#else
constexpr bool opencl_expected = true;
#endif
#define NEEDS_OPENCL() \
    if (!opencl_expected) GTEST_SKIP() << "no OpenCL device in the emulator"

#pragma GCC visibility push(default)
namespace test_opencl {
int objects();                 // contexts, queues, programs, kernels, memory, mappings and events that are still held

// The n-th call from now on fails, and so many in all; 0: none. Returns how many calls there were since the last time.
// A release that fails has still been done; a mapping whose end fails lasts until the next try, or until its memory
// goes. Meanwhile, copies to and from that memory come to nothing.
int fail_call(int n, int in_a_row = 1);

// While it lives, a mapping whose end fails has ended all the same.
struct EndsAllMappings {
    EndsAllMappings();
    ~EndsAllMappings();
};

// While it lives, the device reports these texts in place of its own.
struct Disguise {
    struct Texts {
        std::string vendor, name = "", version = "", driver = "", extensions = "";
    };
    explicit Disguise(const Texts& texts);
    ~Disguise();
};

// While it lives, no kernel takes more work items in a group.
struct GroupLimit {
    explicit GroupLimit(size_t items);
    ~GroupLimit();
};

// What the latest context and queue were asked for with, without the closing zero.
std::vector<int64_t> context_properties();
std::vector<int64_t> queue_properties();

bool under_oclgrind();
}
#pragma GCC visibility pop
