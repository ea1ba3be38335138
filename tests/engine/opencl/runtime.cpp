/*
 * Checks how the OpenCL runtime recognises a GPU, what it asks of the driver and how long it
 * lives. Device texts go through tarn_cl_gpu_kind, which gives vendor, image mode and family. Then
 * a runtime is opened under each disguise, and the end of the program key, the build options and
 * the properties of context and queue are compared. The last two tests load and unload the
 * library, and check that calls outside that time fail and that the runtime can start again after
 * its last release.
 */
#include <gtest/gtest.h>

#include "engine/opencl/kernel.h"
#include "engine/opencl/opencl.h"
#include "support/opencl.h"
#include "support/property.h"

using test_opencl::Disguise;

TEST(OpenClRuntime, KnowsGpusByTheirTexts) {
    struct Row {
        ClDeviceTexts texts;
        int vendor;
        bool images;
        const char* family;
    };
    // A family may stand for several GPUs: 642L goes under 640 and 530 under 509, and a version
    // without a GPU number still gets one. The vendor text decides before the name, so the unknown
    // vendor gets 0 in spite of a known name. The platform text comes before both, as the row with
    // GenuineIntel shows.
    const Row rows[] = {
        {{"", "Intel(R) Corporation", "Intel(R) UHD Graphics 630"}, 1, true, "_uhd_630"},
        {{"", "Intel(R) Corporation", "Intel(R) HD Graphics 630"}, 1, true, "_hd_630"},
        {{"", "NVIDIA Corporation", "GeForce RTX 3080"}, 2, true, "_geforce_rtx3080"},
        {{"", "NVIDIA Corporation", "Quadro V100"}, 2, true, ""},
        {{"", "Advanced Micro Devices, Inc.", "gfx1040"}, 3, false, "_xclipse_920"},
        {{"", "QUALCOMM", "", "OpenCL 3.0 Adreno(TM) C500"}, 4, true, "_qc_adreno_730"},
        {{"", "QUALCOMM", "", "OpenCL 2.0 Adreno(TM) 642L"}, 4, true, "_qc_adreno_640"},
        {{"", "QUALCOMM", "", "OpenCL 2.0 Adreno(TM) 506"}, 4, true, "_qc_adreno_506"},
        {{"", "QUALCOMM", "", "OpenCL 2.0 Adreno(TM) 530"}, 4, true, "_qc_adreno_509"},
        {{"", "QUALCOMM", "", "OpenCL 3.0"}, 4, true, "_qc_adreno_730"},
        {{"", "ARM", "Mali-G715", "OpenCL 3.0 v1.r38p0-01eac0"}, 5, false, "_mali_turse_r38p1"},
        {{"", "ARM", "Mali-G78", "OpenCL 3.0 v1.r44p0-01eac0"}, 5, false, "_mali_valhall_r44p0"},
        {{"", "ARM", "Mali-G710", "v1.r26p0"}, 5, false, "_mali_valhall_r26p0"},
        {{"", "ARM", "Mali-G71", "v1.r7p0"}, 5, false, "_mali_bifrost_r7p0"},
        {{"", "Arm Limited", "Mali-T880", "v1.r99p0"}, 5, false, "_mali_midgard"},
        {{"", "ARM", "Mali-X1"}, 5, false, "_mali_valhall"},
        {{"", "Imagination Technologies", "PowerVR BXM-8-256", "", "1.15@6133109"}, 6, true,
         "_powervr_rogue_bxm8256_115"},
        {{"", "Imagination Technologies", "PowerVR", "", "1.11"}, 6, true, "_111"},
        {{"", "Vivante Corporation", "Vivante OpenCL Device GC7000XSVX"}, 7, false, "_vivante_gc7000xsvx"},
        {{"", "Samsung Electronics", "Samsung Xclipse 940"}, 8, false, "_xclipse_940"},
        {{"", "Qualcomm", "Qualcomm(R) Adreno(TM) 8cx Gen 3"}, 9, true, "_adreno_8cx_gen3"},
        {{"", "HUAWEI", "Maleoon 910"}, 10, false, "_maleoon_910"},
        {{"Portable Computing Language", "GenuineIntel", "Intel(R) HD Graphics 630"}, 7, false, ""},
        {{"", "Somebody", "Mali-G78"}, 0, false, ""},
    };
    for (const Row& row : rows) {
        const ClGpuKind kind = tarn_cl_gpu_kind(row.texts);
        EXPECT_EQ(std::tuple(int(kind.vendor), kind.image_mode, kind.family),
                  std::tuple(row.vendor, row.images, row.family))
            << row.texts.name << row.texts.version;
    }
    // Set only after the table, whose rows expect what the texts alone give. The chip name steps
    // in where the version has no number, and the device name is added in lower case up to its
    // dash: KM5906-a becomes _km5906.
    const Property chip("ro.soc.model", "SM6225"), phone("ro.product.device", "KM5906-a");
    EXPECT_EQ(tarn_cl_gpu_kind({"", "QUALCOMM"}).family, "_qc_adreno_640");
    EXPECT_EQ(tarn_cl_gpu_kind({"", "ARM", "Mali-G57", "v1.r26p0"}).family, "_mali_valhall_r26p0_km5906");
}

TEST(OpenClRuntime, GivesEachVendorItsHintsAndOptions) {
    NEEDS_OPENCL();
    struct Row {
        Disguise::Texts texts;
        const char *key_end, *options;
        bool context_hints, queue_hints;
    };
    const char* const both = "cl_khr_fp16 cl_khr_priority_hints";
    const char* const of_arm = "cl_khr_fp16 cl_khr_priority_hints cl_arm_non_uniform_work_group_size";
    // Listing cl_khr_priority_hints isn't enough for hints: the last row has it and expects none.
    // Nor does cl_khr_fp16 alone decide between USE_HALF and USE_HALF_IO, as the fourth row has it
    // and still gets the latter.
    const Row rows[] = {
        {{"ARM", "Mali-G78", "v1.r44p0", "", of_arm}, "_buffer_half_arm64_mali_valhall_r44p0",
         " -cl-arm-non-uniform-work-group-size -DMAD=mad -DUSE_HALF", false, true},
        {{"HUAWEI"}, "_buffer_half_arm64", " -DMAD=mad -DUSE_HALF_IO", false, false},
        {{"QUALCOMM", "", "Adreno(TM) 650", "", both}, "_image_half_arm64_qc_adreno_640",
         " -DWORK_GROUP_SIZE_HINT_ENABLE -DMAD=mad -DUSE_HALF", true, true},
        {{"Samsung", "Xclipse 530", "", "", both}, "_buffer_half_arm64_xclipse_530",
         " -DMAD=fma -DUSE_HALF_IO", false, true},
        {{"Imagination", "", "", "1.13", both}, "_image_half_arm64_113", " -DMAD=mad -DUSE_HALF", false, false},
    };
    const std::vector<int64_t> none, for_context = {0x40c2, 0x40c3, 0x40c9, 0x40cc}, for_queue = {0x1096, 4};
    for (const Row& row : rows) {
        SCOPED_TRACE(row.texts.vendor);
        const Disguise disguise(row.texts);
        const ClReference runtime;
        ASSERT_TRUE(runtime);
        TarnClKernel kernel;
        tarn_cl_kernel_ctor(&kernel, true);
        // The key's end comes in two parts, the kernel's suffix and the runtime's variant, and
        // only the two joined are compared.
        EXPECT_EQ(kernel.suffix + tarn_cl_runtime().variant, row.key_end);
        EXPECT_EQ(kernel.options,
                  std::string("-cl-mad-enable -cl-fast-relaxed-math -cl-unsafe-math-optimizations") + row.options);
        EXPECT_EQ(test_opencl::context_properties(), row.context_hints ? for_context : none);
        EXPECT_EQ(test_opencl::queue_properties(), row.queue_hints ? for_queue : none);
    }
}

TEST(OpenClRuntime, FindsSomeFunctionsByALongerWay) {
    // Only its address matters: a call that gets through hands this pointer back, which tells it
    // from one that returned null.
    char given;
    const auto import = [&] { return tarn_clImportMemoryARM(nullptr, 0, nullptr, &given, 1, nullptr); };
    ASSERT_EQ(tarn_cl_library_load(), 1);
    EXPECT_EQ(static_cast<void*>(tarn_clCreateProgramWithIL(nullptr, &given, 1, nullptr)), &given);
    EXPECT_EQ(tarn_clGetExtensionFunctionAddressForPlatform(nullptr, "clSomethingElse"), nullptr);
    EXPECT_EQ(import(), nullptr);
    // This lookup also makes the function callable: the import before it gives null, the one after
    // it goes through. Unloading has to forget it again.
    EXPECT_NE(tarn_clGetExtensionFunctionAddressForPlatform(nullptr, "clImportMemoryARM"), nullptr);
    EXPECT_EQ(static_cast<void*>(import()), &given);
    tarn_cl_library_unload();
    EXPECT_EQ(import(), nullptr);
}

TEST(OpenClRuntime, LivesFromTheFirstReferenceToTheLast) {
    if (!opencl_expected) {
        for (int i = 0; i < 2; ++i) EXPECT_EQ(tarn_cl_ext_init(), tarn_no_opencl);
        return;
    }
    ASSERT_EQ(tarn_cl_init(), 0);
    const cl_context context = tarn_cl_get_context();
    EXPECT_TRUE(ClReference());
    EXPECT_EQ(tarn_cl_get_context(), context);
    EXPECT_EQ(tarn_cl_finish(), 0);
    tarn_cl_release();
    EXPECT_EQ(test_opencl::objects(), 0);
    EXPECT_EQ(tarn_clFinish(nullptr), CL_INVALID_VALUE);       // the library has gone too
    // The context is gone by now and only its old value is passed, so the wrapper has to return
    // before any driver sees it.
    EXPECT_EQ(tarn_clCreateBuffer(context, 0, 1, nullptr, nullptr), nullptr);
    // The count must stop at 0, or the references taken below would not start the runtime.
    tarn_cl_release();                                         // one too many
    {
        const Disguise stranger({"Somebody"});
        for (int i = 0; i < 2; ++i) EXPECT_EQ(tarn_cl_ext_init(), tarn_no_opencl);
    }
    const ClReference again;
    EXPECT_TRUE(again && tarn_cl_get_queue());
}
