/*
 * Builds tiny kernels whose output tells which program ran, with which variant and over how many
 * work items. tarn_cl_source supplies their texts; BoundKernel creates one, binds its two
 * arguments, runs it and returns the largest number written. A test opens a ClReference before it
 * makes a BoundKernel, so that the kernel is released first and the runtime after it. Where a test
 * puts another binary under a kernel's key, the number shows whether that binary or the source was
 * used.
 */
#include "engine/opencl/kernel.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/opencl/memory.h"
#include "support/opencl.h"

// The operators aren't linked here. These kernels write a number, plus that of their variant, and their place.
bool tarn_cl_source(const char* name, uint32_t variant, TarnClSource* source) {
    const std::map<std::string, std::string> numbers = {{"hundreds", "100"}, {"thousands", "1000"}, {"broken", "?"}};
    const TarnClLaunchRecord records[] = {{1, 1, 1, 1, 1}, {4, 1, 1, 4, 1}};
    if (!numbers.contains(name) || variant >= std::size(records)) return false;
    // The variant goes into the entry point's name and into the factor, so variant 1 of hundreds
    // writes 100 * (1 + 1) + place.
    const std::string own = std::to_string(variant);
    *source = {"kernel void encrypted_kernel_name_" + own + "(global int* out, local int* spare) {\n"
               "    const int place = get_global_id(1) * get_global_size(0) + get_global_id(0);\n"
               "    out[place] = " + numbers.at(name) + " * (1 + " + own + ") + place;\n}\n", records[variant]};
    return true;
}

namespace {
struct BoundKernel : TarnClKernelHandle {
    explicit BoundKernel(const char* name, uint32_t wanted_variant = 0) : TarnClKernelHandle{} {
        // Set ahead of the create call, which can learn the variant only from this field.
        variant = wanted_variant;
        tarn_cl_kernel_create(this, name, TarnDataType::f32);
        void* const memory = tarn_cl_mem_handle(out.get());
        tarn_cl_kernel_set_arg(this, sizeof memory, &memory);
        // A size with a null pointer asks for local memory: 4 bytes for the int behind spare.
        tarn_cl_kernel_set_arg(this, 4, nullptr);
    }
    ~BoundKernel() { tarn_cl_kernel_release(this); }

    // What the last work item of 16 × 6 elements writes.
    int last_value() {
        std::array<int, 96> values = {};
        EXPECT_TRUE(out->clear());
        EXPECT_EQ(tarn_cl_kernel_set_work_size(this, 16, 6, 0, 1, 0), 0);
        EXPECT_EQ(tarn_cl_kernel_run(this), 0);
        out->read(values.data(), {4, 96}, {96, 96, 96});
        return *std::ranges::max_element(values);
    }

    const std::unique_ptr<GpuMemory> out{tarn_cl_mem_create_buffer(TarnDataType::i32, 96, 1, 1, {1, 1, 1})};
};
}

TEST(OpenClKernel, RunsTheEntryPointOfItsVariant) {
    NEEDS_OPENCL();
    const ClReference runtime;
    // Places run from 0 to 95, so the largest value is 100 + 95. The record of variant 1 divides
    // the 96 elements by 4, which leaves 24 work items and 200 + 23. Variant 5 has no source, so
    // variant 0 takes its place.
    EXPECT_EQ(BoundKernel("hundreds").last_value(), 195);
    EXPECT_EQ(BoundKernel("hundreds", 1).last_value(), 223);
    EXPECT_EQ(BoundKernel("hundreds", 5).last_value(), 195);
    for (const char* const name : {"broken", "unknown"}) {
        BoundKernel none(name);
        EXPECT_EQ(none.kernel, nullptr);
        EXPECT_EQ(tarn_cl_kernel_set_work_size(&none, 1, 1, 1, 1, 1), -1);
        EXPECT_EQ(tarn_cl_kernel_run(&none), 0);
    }
}

TEST(OpenClKernel, IsBuiltWithoutOptionsThatTheDriverLacks) {
    NEEDS_OPENCL();
    for (const char* const extensions : {"", "cl_arm_non_uniform_work_group_size"})
        for (const char* const vendor : {"ARM", "HUAWEI"}) {
            // The runtime has to start under the disguise, whose texts decide the options. A
            // refused build would leave no kernel, and last_value would fail.
            const test_opencl::Disguise disguise({vendor, "", "", "", extensions});
            const ClReference runtime;
            EXPECT_EQ(BoundKernel("hundreds").last_value(), 195) << vendor << ' ' << extensions;
        }
}

TEST(OpenClKernel, SizesFollowTheShapeAndTheVendor) {
    TarnClRuntime runtime;
    const TarnClLaunchRecord four_by_four = {4, 1, 1, 4, 1};
    TarnClKernel kernel;
    kernel.runtime = &runtime;
    kernel.launch_record = &four_by_four;
    const auto local = [&](TarnClWorkDims shape, ClRange wanted, bool tuned = false) {
        // The global size comes first, as the local one is fitted to it. One kernel serves all the
        // calls, so choose_local has to drop an earlier choice: the 2 that doesn't divide 5 comes
        // right after {5, 3, 2}.
        tarn_cl_kernel_compute_global(&kernel, shape);
        tarn_cl_kernel_choose_local(&kernel, wanted, tuned);
        return kernel.local.value_or(ClRange{});
    };
    EXPECT_EQ(local({17, 3, 1, 8, 1}, {8, 8, 8}), (ClRange{5, 3, 2}));
    EXPECT_EQ(local({17, 3, 1, 8, 1}, {2, 1, 1}), ClRange{});          // 2 doesn't divide 5
    EXPECT_EQ(local({400, 2, 4, 16, 4}, {}), ClRange{});
    runtime.gpu = {ClVendor::qualcomm, true, "_qc_adreno_640"};
    EXPECT_EQ(local({400, 2, 4, 16, 4}, {}), (ClRange{4, 2, 4}));
    EXPECT_EQ(local({400, 2, 4, 16, 4}, {}, true), ClRange{});
    runtime.gpu.family = "_qc_adreno_509";
    EXPECT_EQ(local({400, 2, 4, 16, 4}, {}), ClRange{});

    EXPECT_EQ(tarn_cl_channel_tail_mask(8, TarnDataType::f32), (std::array{~0u, ~0u, ~0u, ~0u}));
    // Halves sit two to a word: channels 0 and 1 fill the first, channel 2 the low half of the
    // second, and the rest is masked out.
    EXPECT_EQ(tarn_cl_channel_tail_mask(3, TarnDataType::f16), (std::array{~0u, 0xffffu, 0u, 0u}));
    NEEDS_OPENCL();
    const ClReference reference;
    BoundKernel any("hundreds");
    // The five pairs agree with the largest power of two that isn't above n / 4 rounded up: 5
    // gives 2, and 100 gives 25 and so 16.
    for (const auto& [n, size] : {std::pair{4u, 1u}, {5, 2}, {13, 4}, {100, 16}, {1000, 128}})
        EXPECT_EQ(tarn_cl_set_local_size_1d(n, &any), size);
}

TEST(OpenClKernel, ABinaryUnderTheFullKeyRunsInPlaceOfTheSource) {
    NEEDS_OPENCL();
    const test_opencl::Disguise disguise({"Vivante", "Vivante GC7000L"});      // keys stay for good: a GPU of its own
    const ClReference runtime;
    const BoundKernel other("thousands");
    const cl_program program = tarn_cl_runtime().programs.at({"thousands_buffer", 0}).program;
    size_t size = 0;
    ASSERT_EQ(tarn_clGetProgramInfo(program, CL_PROGRAM_BINARY_SIZES, sizeof size, &size, nullptr), 0);
    // Static because the registrars are handed a pointer to these bytes, and their keys outlast
    // the test.
    static std::vector<unsigned char> binary(size);
    unsigned char* bytes = binary.data();
    ASSERT_EQ(tarn_clGetProgramInfo(program, CL_PROGRAM_BINARIES, sizeof bytes, &bytes, nullptr), 0);

    const TarnClBinaryRegistrar without_the_family("hundreds_buffer_arm64_x", bytes, size, {{1, 1, 1, 1, 1}});
    const TarnClBinaryRegistrar first("hundreds_buffer_arm64_vivante_gc7000l", bytes, size, {{2, 1, 1, 1, 1}});
    const TarnClBinaryRegistrar second("hundreds_buffer_arm64_vivante_gc7000l", bytes, size, {{4, 1, 1, 1, 1}});
    // 1047 is 1000 + 47: the thousands program over 96 / 2 items, by the record of the first
    // registration. The second would give 1023, the key without the family 1095 and the source
    // 195.
    EXPECT_EQ(BoundKernel("hundreds").last_value(), 1047);
}

TEST(OpenClKernel, WhatTheDriverHasCompiledOutlivesTheRuntime) {
    NEEDS_OPENCL();
    const auto last_value = [](const char* name) {
        const ClReference runtime;
        return BoundKernel(name).last_value();
    };
    auto& compiled = tarn_cl_runtime().compiled;
    compiled.clear();
    EXPECT_EQ(last_value("hundreds"), 195);
    EXPECT_EQ(last_value("thousands"), 1095);
    const auto binary_of = [&](const char* name) -> std::vector<unsigned char>& {
        return std::ranges::find_if(compiled, [&](auto& each) { return each.first.starts_with(name); })->second;
    };
    // Both programs name their entry point after variant 0, so one binary can take the other's
    // place.
    binary_of("hundreds") = binary_of("thousands");
    EXPECT_EQ(last_value("hundreds"), 1095);                   // so it is what runs
    binary_of("hundreds") = {1, 2, 3};
    EXPECT_EQ(last_value("hundreds"), 195);                    // from the source
}

TEST(OpenClKernel, TuningLeavesTheResultAsItIs) {
    NEEDS_OPENCL();
    {
        const ClReference runtime;
        for (const int argument : {-1, 1}) {
            BoundKernel kernel("hundreds");
            EXPECT_EQ(kernel.last_value(), 195);
            uint64_t microseconds = UINT64_MAX;
            EXPECT_TRUE(tarn_cl_kernel_enqueue_profiled(kernel.kernel, &microseconds));
            tarn_cl_kernel_tune_ex(&kernel, argument);
            EXPECT_TRUE(kernel.tuned);
            EXPECT_TRUE(argument < 0 || kernel.local_x);               // there the driver's choice doesn't compete
            EXPECT_EQ(kernel.last_value(), 195);
            // A local_x of 0 leaves the choice to the driver, and then no local size may be set.
            EXPECT_EQ(kernel.kernel->local.has_value(), kernel.local_x != 0);
        }
    }
    EXPECT_EQ(test_opencl::objects(), 0);
}
