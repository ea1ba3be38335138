// The program of the denoise's OpenCL stages for each GPU that we know.
//
//     const std::string gpu = ocl_device_key("ARM", "Mali-G78", "OpenCL 3.0 v1.r44p1");   // "arm64_mali_g77_r44p1"
//     const bool known = Ocl_ProgramBinaries.contains(gpu);
#pragma once
#include <map>
#include <string>

// All keys have the same program, stages.cl, as source: the driver compiles it.
using OclBinaryMap = std::map<std::string, const char*>;
extern const OclBinaryMap Ocl_ProgramBinaries;
constexpr const char* ocl_other_key = "other";   // any GPU whose tensors lie in buffers, and a host's device

// From the texts that the driver reports of a device; logs what it doesn't know. The key need not have a program; it is
// empty for an unknown vendor.
std::string ocl_device_key(const std::string& vendor, const std::string& name, const std::string& version);
