// The one device, context and queue that all OpenCL nets of a process share, with the programs built for them.
//
// The first reference sets it up and the last one takes it down. In between its fields are read without a lock.
//
//     TarnClRuntime& runtime = tarn_cl_runtime();
//     if (tarn_cl_runtime_init(&runtime)) { ...; tarn_cl_runtime_release(&runtime); }
#pragma once
#include <map>

#include "engine/opencl/entry_points.h"
#include "engine/opencl/gpu_kind.h"
#include "engine/opencl/programs.h"

struct TarnClProgramEntry {
    cl_program program = nullptr;
    std::string entry_point;                   // of the kernel that was asked for
    TarnClLaunchRecord launch_record = {};
};

struct TarnClRuntime {
    cl_platform_id platform = nullptr;
    cl_device_id device = nullptr;
    cl_context context = nullptr;
    cl_command_queue queue = nullptr;          // in order, without profiling
    ClGpuKind gpu;
    std::string variant;                       // "_arm64" and the family: the end of a binary's key
    std::string extensions, driver_version;
    std::map<std::pair<std::string, uint32_t>, TarnClProgramEntry> programs;       // by name and variant
    // What the driver has made of our sources. It outlives the last release: the next net needn't wait for it again.
    std::map<std::string, std::vector<unsigned char>> compiled;
};

TarnClRuntime& tarn_cl_runtime();

// 1: done. A set-up that fails answers 0, leaves nothing behind and takes no reference.
int tarn_cl_runtime_init(TarnClRuntime* runtime);
int tarn_cl_runtime_release(TarnClRuntime* runtime);

// The name ends in "_buffer" or "_image", then "_half" or nothing; a variant that the kernel lacks means the first. The
// options are for a build from source. Programs are kept until the last release, and what the driver has compiled of
// them for the life of the process. Null: there is none, or it doesn't build.
const TarnClProgramEntry* tarn_cl_program_get(TarnClRuntime* runtime, const std::string& name, uint32_t variant,
                                              const std::string& options);

int tarn_cl_runtime_set_text(const char* text);        // 0, or 2 for none and for more than 1024 characters

// The steps of the set-up; 1: done.
int tarn_cl_runtime_pick_platform(TarnClRuntime* runtime, uint32_t index);
int tarn_cl_runtime_pick_device(TarnClRuntime* runtime, uint32_t index);       // a GPU, if there is any
int tarn_cl_runtime_query_device(TarnClRuntime* runtime);
int tarn_cl_runtime_create_context(TarnClRuntime* runtime);
int tarn_cl_runtime_create_queue(TarnClRuntime* runtime);
void tarn_cl_runtime_gpu_suffix(TarnClRuntime* runtime);
