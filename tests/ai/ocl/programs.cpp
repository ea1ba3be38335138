#include "ai/ocl/programs.h"

#include <gtest/gtest.h>

TEST(OclPrograms, DevicesHaveTheirKeys) {
    const char* const unsupported = "Unsupported device = ";
    const struct {
        const char *vendor, *name, *version, *key;
        bool has_program;
        std::string logged = "";
    } devices[] = {
        {"ARM", "Mali-G77 MC9", "OpenCL 3.0 v1.r44p1-01eac0", "arm64_mali_g77_r44p1", true},
        {"ARM", "Mali-G77", "v1.r44p0", "arm64_mali_g77_r44p0", false},
        {"ARM", "Mali-G715-Immortalis MC11", "v1.r38p0", "arm64_mali_turse_r38p1", true},
        {"ARM", "Mali-TTUX_B", "v1.r44p1", "arm64_mali_turse_r44p1", false},
        {"ARM", "Mali-G710", "v1.r32p1", "arm64_mali_g77_r32p1", true},
        {"ARM", "Mali-G720", "v1.r38p1", "arm64_mali_g77_r38p1", true},
        {"ARM", "Mali-G57", "v1.r26p0", "arm64_mali_g77_r26p0", true},
        {"ARM", "Mali-G71", "v1.r19p0", "arm64_mali_g76_r19p0", true},
        {"ARM", "Mali-G72", "v1.r26p0", "arm64_mali_g76_r26p0", true},
        {"ARM", "Mali-G76", "v1.r32p1", "arm64_mali_g76_r32p1", true},
        {"ARM", "Mali-G52", "v1.r38p1", "arm64_mali_g76_r38p1", true},
        {"ARM", "Mali-G31", "v1.r26p0", "arm64_mali_g31_r26p0", false},
        {"ARM", "Mali-G615", "v1.r40p0", "arm64_mali_g77", false, "Unsupported device_version = v1.r40p0."},
        {"ARM", "Mali-T880", "v1.r26p0", "arm64_r26p0", false, "Unsupported device = Mali-T880."},
        {"QUALCOMM", "", "OpenCL 2.0 Adreno(TM) 680", "arm64_adreno_640", true},
        {"Qualcomm", "", "Adreno(TM) 750", "arm64_adreno_730", true},
        {"QUALCOMM", "", "Adreno(TM) C500", "arm64_adreno_730", true},
        {"QUALCOMM", "Adreno(TM) 640", "Adreno(TM) 506", "arm64", false, "Unsupported device = Adreno(TM) 506."},
        {"Advanced Micro Devices, Inc.", "gfx1040", "", "arm64_xclipse_920_3213", false},
        {"AMD", "gfx900", "", "arm64_amd_3213", false, unsupported},
        {"Samsung Electronics", "Xclipse 940", "", "arm64_xclipse_940", true},
        {"Samsung", "Xclipse 920", "", "arm64_xclipse_920", true},
        {"SAMSUNG", "Xclipse 530", "", "arm64_xclipse_530", true},
        {"Samsung", "Xclipse 950", "", "arm64_amd", false, unsupported},
        {"Imagination Technologies", "PowerVR B-Series BXM-8-256", "", "arm64_pvr_bxm8256", true},
        {"IMAGINATION", "PowerVR GE8320", "", "arm64_pvr_bxm8256", true, "Info: unsupported device = PowerVR"},
        {"Intel(R) Corporation", "Intel(R) HD Graphics 4600", "", "arm64_intel_4600", false},
        {"INTEL", "Intel(R) UHD Graphics 630", "", "arm64_intel_630", false},
        {"GenuineIntel", "pthread", "", "arm64", false, unsupported},
        {"NVIDIA", "Mali-G77", "v1.r44p1", "", false, "Unknown vendor name = NVIDIA."},
    };
    for (const auto& device : devices) {
        SCOPED_TRACE(std::string(device.vendor) + ", " + device.name + ", " + device.version);
        testing::internal::CaptureStderr();
        const std::string found = ocl_device_key(device.vendor, device.name, device.version);
        const std::string log = testing::internal::GetCapturedStderr();
        EXPECT_EQ(found, device.key);
        EXPECT_EQ(Ocl_ProgramBinaries.contains(found), device.has_program);
        EXPECT_TRUE(device.logged.empty() ? log.empty() : log.find(device.logged) != log.npos) << log;
    }
}
