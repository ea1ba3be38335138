// What the kernels keep in registers, as compilers for a GPU see it. The devices of these tests are processors, which
// have a cache where a phone's GPU has none: it would wait for every array that lies in memory.
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <set>

#include "common/parallel.h"
#include "engine/opencl/gpu_kind.h"
#include "engine/opencl/programs.h"
#include "ops/opencl_kernels.h"

namespace {
// The target has 256 registers for the four work items that share a lane: 64 for each, as a Mali has. It comes without
// the language's functions. Of those that only compute, any will do.
constexpr const char* target = R"(
#pragma OPENCL EXTENSION cl_khr_fp16 : enable
#define kernel __kernel __attribute__((amdgpu_waves_per_eu(4, 4)))
#define ALONG(axis, name) ((axis) == 0 ? name##_x() : (axis) == 1 ? name##_y() : name##_z())
#define get_local_id(axis) ALONG(axis, __builtin_amdgcn_workitem_id)
#define get_local_size(axis) ALONG(axis, __builtin_amdgcn_workgroup_size)
#define get_global_size(axis) ALONG(axis, __builtin_amdgcn_grid_size)
#define get_global_id(axis) (ALONG(axis, __builtin_amdgcn_workgroup_id) * get_local_size(axis) + get_local_id(axis))
#define barrier(fence) __builtin_amdgcn_s_barrier()

#define OVERLOADED static inline __attribute__((overloadable, always_inline))
#define FOUR(type) \
    typedef struct __attribute__((packed)) { type##4 all; } Four_##type; \
    OVERLOADED type##4 vload4(size_t i, const global type* from) { return ((const global Four_##type*)from)[i].all; } \
    OVERLOADED void vstore4(type##4 all, size_t i, global type* to) { ((global Four_##type*)to)[i].all = all; }
FOUR(float) FOUR(half) FOUR(uint) FOUR(ushort) FOUR(uchar)
#define vload_half(i, from) ((float)(from)[i])
#define vload_half4(i, from) __builtin_convertvector(vload4(i, from), float4)
#define vstore_half(value, i, to) ((to)[i] = (half)(value))
#define vstore_half4(values, i, to) vstore4(__builtin_convertvector(values, half4), i, to)
#define convert_float4(x) __builtin_convertvector(x, float4)
#define convert_int4(x) __builtin_convertvector(x, int4)
#define convert_int4_sat convert_int4
#define convert_ushort4_sat(x) __builtin_convertvector(x, ushort4)
#define convert_uchar4_sat(x) __builtin_convertvector(x, uchar4)

#define mad(a, b, c) ((a) * (b) + (c))
#define select(a, b, condition) ((condition) ? (b) : (a))
#define min(a, b) ((a) < (b) ? (a) : (b))
#define max(a, b) ((a) > (b) ? (a) : (b))
#define fmin min
#define fmax max
#define clamp(x, from, to) min(max(x, from), to)
#define mix(x, y, a) ((x) + ((y) - (x)) * (a))
#define pow(x, y) ((x) * (y))
#define fabs(x) ((x) * (x))
#define erf fabs
#define exp fabs
#define floor fabs
#define log fabs
#define log1p fabs
#define rint fabs
#define round fabs
#define rsqrt fabs
#define sqrt fabs
#define tanh fabs
#define trunc fabs
)";

// An array, or a value that a loop has no register for. What merely waits for a loop's end may do so in memory.
bool keeps_in_memory(std::FILE* assembly) {
    bool in_loop = false, found = false;
    for (char line[1000]; std::fgets(line, sizeof line, assembly);) {
        if (mentions(line, {".LBB", "%bb."}) && *line != '\t') in_loop = false;
        if (mentions(line, {"Loop"}) && mentions(line, {"Depth="})) in_loop = true;
        const bool spills = mentions(line, {"Folded Spill", "Folded Reload"});
        if (mentions(line, {"\tbuffer_load", "\tbuffer_store"}) && (in_loop || !spills)) found = true;
    }
    return found;
}
}

// Phones carry older compilers than this one: some of them may find fewer registers.
TEST(OpenClKernels, FitAPhonesRegisters) {
#if defined(__aarch64__) || defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sources are the same in every build";
#endif
    std::string folder = testing::TempDir() + "registers_XXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    const std::vector<std::string> names = ops::cl_kernel_names();
    std::vector<int> in_memory(names.size()), failed(names.size());
    parallel_rows(int(names.size()), [&](int row) {
        const size_t i = size_t(row);
        const std::string file = folder + '/' + names[i] + ".cl";
        TarnClSource source;
        tarn_cl_source(names[i].c_str(), 0, &source);          // the variant that nets ask for
        std::ofstream(file) << target << source.text;
        const std::string command = "clang-19 -x cl -cl-std=CL1.2 -target amdgcn-amd-amdhsa -mcpu=gfx900 -nogpulib "
                                    "-O2 -DUSE_HALF_IO -S -o - " + file;
        std::FILE* const assembly = popen(command.c_str(), "r");
        in_memory[i] = keeps_in_memory(assembly);
        failed[i] = pclose(assembly);
    });
    std::filesystem::remove_all(folder);

    std::set<std::string> large;
    for (size_t i = 0; i < names.size(); ++i) {
        EXPECT_EQ(failed[i], 0) << names[i];
        if (in_memory[i]) large.insert(names[i]);
    }
    // These sum so much at once that a few values have to wait.
    EXPECT_EQ(large, (std::set<std::string>{
        "conv_k4x4_s2x2_d1x1", "deconv_k16x16_s8x8_d1x1", "deconv_k3x3_s2x2_d1x1", "group_conv_k4x4_s2x2_d1x1",
        "group_conv_k5x5_s1x1_d1x1", "group_conv_k5x5_s2x2_d1x1", "group_deconv_k16x16_s8x8_d1x1",
        "winograd3d_4x4_3x3_step3", "winograd_4x4_3x3_step3"}));
}
