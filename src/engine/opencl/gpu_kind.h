// Which GPU a device is, from the texts that its driver reports.
//
//     const ClGpuKind kind = tarn_cl_gpu_kind({.vendor = "ARM", .name = "Mali-G78", .version = "... v1.r44p0 ..."});
//     // kind.vendor == ClVendor::arm, kind.family == "_mali_valhall_r44p0"
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

enum class ClVendor : uint32_t {
    none, intel, nvidia, amd, qualcomm, arm, imagination, vivante, samsung, qualcomm_laptop, huawei
};

struct ClDeviceTexts {
    std::string platform = {}, vendor = {}, name = {}, version = {}, driver = {};
};

struct ClGpuKind {
    ClVendor vendor = ClVendor::none;
    bool image_mode = false;                   // tensors lie in images, not in buffers
    std::string family = {};                   // with the driver's revision where that matters; empty: unknown
};

// The vendor is none when we don't know it.
ClGpuKind tarn_cl_gpu_kind(const ClDeviceTexts& texts);

// Of a Mali's driver, such as "_r44p0"; empty: not one that we know.
std::string mali_revision(std::string_view version);

// PoCL and Oclgrind, which name the processor's maker or themselves as the vendor. On a phone: never.
bool is_host_platform(std::string_view platform);

// Whether any of the parts occurs in the text.
bool mentions(std::string_view text, std::initializer_list<std::string_view> parts);
