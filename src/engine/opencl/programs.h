// Where the program of a kernel comes from: a binary that was registered for this very GPU, else our source.
//
// A kernel has an entry point, "encrypted_kernel_name_0", "..._1" and so on, for each of its launch records. All compute
// the same from the same arguments. A binary holds them all, a source the one that was asked for.
//
//     const TarnClBinaryRegistrar relu("relu_buffer_half_arm64_mali_valhall_r44p0", bytes, size, {{4, 1, 1, 1, 1}});
#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

// Every program that we build from source is built with these.
constexpr const char* cl_fast_math = "-cl-mad-enable -cl-fast-relaxed-math -cl-unsafe-math-optimizations";

// How many elements a work item covers along W, H, D, C and N.
using TarnClLaunchRecord = std::array<int32_t, 5>;

struct TarnClBinary {
    const unsigned char* bytes;                // stay where they are
    size_t size;
    std::vector<TarnClLaunchRecord> launch_records;
};

// A key is the kernel's name, "_buffer" or "_image", "_half" or nothing, and the GPU's variant. The first binary of a
// key stays. Register while no net is being made: the registry has no lock.
void tarn_cl_binary_register(const std::string& key, const void* binary, size_t size,
                             const std::vector<TarnClLaunchRecord>& launch_records);
std::shared_ptr<const TarnClBinary> tarn_cl_binary_find(const std::string& key);       // null: none

struct TarnClBinaryRegistrar {
    TarnClBinaryRegistrar(const char* key, const void* binary, size_t size,
                          const std::vector<TarnClLaunchRecord>& launch_records) {
        tarn_cl_binary_register(key, binary, size, launch_records);
    }
};

struct TarnClSource {
    std::string text;                          // OpenCL C 1.2, for buffers, in either precision
    TarnClLaunchRecord launch_record;
};

// By the kernel's bare name; false: there is no such kernel, or none of that variant. A null source only asks for that.
// As with the registry of operators, the engine only declares this, and the operators define it.
extern "C" bool tarn_cl_source(const char* name, uint32_t variant, TarnClSource* source);
