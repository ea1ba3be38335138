/*
 * Sets up OpenCL for the first reference, takes it down with the last, and in between builds the
 * programs that kernels ask for. A request looks among the programs already built, then for a
 * registered binary, then for source, whose compiled form stays in memory for later set-ups. The
 * set-up steps depend on their order, as each reads what earlier ones stored in the runtime. One
 * mutex guards the reference count, the programs and the text; the steps themselves take no lock.
 */
#include "engine/opencl/runtime.h"

#include <cstring>
#include <mutex>

#include "engine/net_block.h"

namespace {
constexpr size_t longest_text = 1024;

// Not recursive: the helpers below run with it held and mustn't call a function that locks it.
std::mutex runtime_mutex;
uint32_t references = 0;
// One byte more than the longest text, for the closing zero.
char runtime_text[longest_text + 1];

// False: the driver doesn't tell.
template <class Query, class Object> bool query_text(Query query, Object object, cl_uint name, std::string& text) {
    // Asks twice, first for the size and then for the characters. On failure the caller's text
    // stays as it was.
    size_t size = 0;
    if (query(object, name, 0, nullptr, &size)) return false;
    std::string read(size, '\0');
    if (size && query(object, name, size, read.data(), nullptr)) return false;
    // The reported size counts the closing zero; going through c_str() drops it.
    text = read.c_str();
    return true;
}

// May stop halfway and leave handles in the runtime; tarn_cl_runtime_init then calls take_down to
// release them.
bool set_up(TarnClRuntime* runtime) try {
    if (!tarn_cl_library_load() || !tarn_cl_runtime_pick_platform(runtime, 0)) return false;
    if (!tarn_cl_runtime_pick_device(runtime, 0) || !tarn_cl_runtime_query_device(runtime)) return false;
    if (!tarn_cl_runtime_create_context(runtime) || !tarn_cl_runtime_create_queue(runtime)) return false;
    tarn_cl_runtime_gpu_suffix(runtime);
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

// Also serves a set-up that stopped halfway, so it releases only the handles that were made. The
// library goes last, since the releases before it still call into the driver.
void take_down(TarnClRuntime* runtime) {
    for (const auto& [name, entry] : runtime->programs) tarn_clReleaseProgram(entry.program);
    if (runtime->queue) {
        tarn_clFinish(runtime->queue);
        tarn_clReleaseCommandQueue(runtime->queue);
    }
    if (runtime->context) tarn_clReleaseContext(runtime->context);
    tarn_cl_library_unload();
    // A fresh object resets every field except the GPU's vendor and image mode and the compiled
    // binaries, which must be moved out before the assignment overwrites them.
    TarnClRuntime at_rest;
    at_rest.gpu = {runtime->gpu.vendor, runtime->gpu.image_mode};
    at_rest.compiled = std::move(runtime->compiled);
    *runtime = std::move(at_rest);
}

// Takes the program over. Null: it doesn't build.
cl_program built(TarnClRuntime* runtime, cl_program program, const char* options) {
    // Lets callers pass on the result of a failed creation unchecked.
    if (!program) return nullptr;
    if (tarn_clBuildProgram(program, 1, &runtime->device, options, nullptr, nullptr) == CL_SUCCESS) return program;
    tarn_clReleaseProgram(program);
    return nullptr;
}

// A program made from a binary must still go through the build step before kernels can be made
// from it; it takes no options here.
cl_program load(TarnClRuntime* runtime, const unsigned char* bytes, size_t size) {
    return built(runtime, tarn_clCreateProgramWithBinary(runtime->context, 1, &runtime->device, &size, &bytes, nullptr,
                                                         nullptr), nullptr);
}

std::string entry_point(uint32_t variant) { return "encrypted_kernel_name_" + std::to_string(variant); }

TarnClProgramEntry from_binary(TarnClRuntime* runtime, const std::string& name, uint32_t variant) {
    // For example "relu_buffer_half" and "_arm64_mali_valhall_r44p0" make the key
    // "relu_buffer_half_arm64_mali_valhall_r44p0".
    const auto binary = tarn_cl_binary_find(name + runtime->variant);
    if (!binary || !binary->bytes || binary->launch_records.empty()) return {};
    // With a single launch record, a request for variant 3 gets record 0 and
    // "encrypted_kernel_name_0".
    if (variant >= binary->launch_records.size()) variant = 0;
    return {load(runtime, binary->bytes, binary->size), entry_point(variant), binary->launch_records[variant]};
}

// At once: when the last net closes, the process may be ending, and the driver with it. Not every driver gives it.
void keep_binary(TarnClRuntime* runtime, const std::string& key, cl_program program) try {
    size_t size = 0;
    if (tarn_clGetProgramInfo(program, CL_PROGRAM_BINARY_SIZES, sizeof size, &size, nullptr) || !size) return;
    std::vector<unsigned char> binary(size);
    unsigned char* bytes = binary.data();
    // The query fills an array with one pointer per device. There is one device here, so the
    // address of a single pointer will do.
    if (!tarn_clGetProgramInfo(program, CL_PROGRAM_BINARIES, sizeof bytes, &bytes, nullptr))
        runtime->compiled[key] = std::move(binary);
} catch (const std::bad_alloc&) {
    // then it is compiled again
}

cl_program compile(TarnClRuntime* runtime, const char* text, const std::string& options, const std::string& key) {
    if (const auto known = runtime->compiled.find(key); known != runtime->compiled.end()) {
        // The driver may refuse a binary that it made earlier. That one is then dropped, and the
        // source is compiled and kept anew.
        if (const cl_program program = load(runtime, known->second.data(), known->second.size())) return program;
        runtime->compiled.erase(known);
    }
    cl_program program = tarn_clCreateProgramWithSource(runtime->context, 1, &text, nullptr, nullptr);
    program = built(runtime, program, options.c_str());
    if (program) keep_binary(runtime, key, program);
    return program;
}

TarnClProgramEntry from_source(TarnClRuntime* runtime, const std::string& name, uint32_t variant,
                               const std::string& options) {
    // Sources go by the bare name: "relu_buffer_half" becomes "relu". An "_image" name ends here
    // with an empty entry, as sources are for buffers only.
    constexpr std::string_view half = "_half", buffer = "_buffer";
    std::string_view bare = name;
    if (bare.ends_with(half)) bare.remove_suffix(half.size());
    if (!bare.ends_with(buffer)) return {};
    bare.remove_suffix(buffer.size());
    TarnClSource source;
    const auto find = [&] { return tarn_cl_source(std::string(bare).c_str(), variant, &source); };
    // The lambda holds variant by reference, so setting it to 0 makes the second call ask for the
    // first variant, and the entry point below follows.
    if (!find() && (variant = 0, !find())) return {};
    const std::string entry = entry_point(variant);
    // Whatever changes the compiled result is in the key: precision through the full name, entry
    // point, options, GPU and driver. Variants that fell back to 0 share one binary.
    const std::string key = name + ' ' + entry + options + runtime->variant + runtime->driver_version;
    return {compile(runtime, source.text.c_str(), options, key), entry, source.launch_record};
}
}

TarnClRuntime& tarn_cl_runtime() {
    static TarnClRuntime& runtime = *new TarnClRuntime;        // for good: a static object may close its net after ours
    return runtime;
}

int tarn_cl_runtime_init(TarnClRuntime* runtime) {
    const std::lock_guard lock(runtime_mutex);
    // A failed set-up leaves the count at 0, so the next call tries again from the start.
    if (references == 0 && !set_up(runtime)) {
        take_down(runtime);
        return 0;
    }
    ++references;
    return 1;
}

int tarn_cl_runtime_release(TarnClRuntime* runtime) {
    const std::lock_guard lock(runtime_mutex);
    // A release without a reference changes nothing and still answers 1.
    if (references > 0 && --references == 0) take_down(runtime);
    return 1;
}

// The pointer stays valid while other programs are added, because a map doesn't move its entries;
// the last release ends it. Failures aren't stored, so asking again tries again.
const TarnClProgramEntry* tarn_cl_program_get(TarnClRuntime* runtime, const std::string& name, uint32_t variant,
                                              const std::string& options) {
    const std::lock_guard lock(runtime_mutex);
    // The options aren't part of the place: the first program of a name and variant serves later
    // calls whatever options they bring.
    const std::pair place(name, variant);
    if (const auto found = runtime->programs.find(place); found != runtime->programs.end()) return &found->second;
    TarnClProgramEntry entry = from_binary(runtime, name, variant);
    if (!entry.program) entry = from_source(runtime, name, variant, options);
    return entry.program ? &(runtime->programs[place] = std::move(entry)) : nullptr;
}

int tarn_cl_runtime_set_text(const char* text) {
    // Reads at most 1025 characters, enough to tell that a text is too long: 1024 pass, 1025
    // don't. The copy below therefore fits.
    if (!text || strnlen(text, longest_text + 1) > longest_text) return tarn_bad_argument;
    const std::lock_guard lock(runtime_mutex);
    std::strcpy(runtime_text, text);
    return tarn_ok;
}

int tarn_cl_runtime_pick_platform(TarnClRuntime* runtime, uint32_t index) {
    cl_uint count = 0;
    if (tarn_clGetPlatformIDs(0, nullptr, &count) || count <= index) return 0;
    std::vector<cl_platform_id> platforms(count);
    if (tarn_clGetPlatformIDs(count, platforms.data(), nullptr)) return 0;
    runtime->platform = platforms[index];
    return 1;
}

int tarn_cl_runtime_pick_device(TarnClRuntime* runtime, uint32_t index) {
    cl_device_type type = CL_DEVICE_TYPE_GPU;
    cl_uint count = 0;
    const cl_int error = tarn_clGetDeviceIDs(runtime->platform, type, 0, nullptr, &count);
    if (error && error != CL_DEVICE_NOT_FOUND) return 0;
    // Having no GPU is reported as an error of its own, which leads to a second try with devices
    // of every type. The type is kept for the query that fetches the list.
    if (error || count == 0) {
        type = CL_DEVICE_TYPE_ALL;
        if (tarn_clGetDeviceIDs(runtime->platform, type, 0, nullptr, &count)) return 0;
    }
    if (count <= index) return 0;
    std::vector<cl_device_id> devices(count);
    if (tarn_clGetDeviceIDs(runtime->platform, type, count, devices.data(), nullptr)) return 0;
    runtime->device = devices[index];
    return 1;
}

// Only the vendor and the platform's name are required. The other texts may be missing and then
// stay empty.
int tarn_cl_runtime_query_device(TarnClRuntime* runtime) {
    const auto ask_device = [&](cl_device_info name, std::string& text) {
        return query_text(tarn_clGetDeviceInfo, runtime->device, name, text);
    };
    ClDeviceTexts texts;
    ask_device(CL_DEVICE_EXTENSIONS, runtime->extensions);
    ask_device(CL_DRIVER_VERSION, texts.driver);
    if (!ask_device(CL_DEVICE_VENDOR, texts.vendor)) return 0;
    ask_device(CL_DEVICE_NAME, texts.name);
    ask_device(CL_DEVICE_VERSION, texts.version);
    // Without its name, a host's platform would pass for a GPU of the processor's maker.
    if (!query_text(tarn_clGetPlatformInfo, runtime->platform, CL_PLATFORM_NAME, texts.platform)) return 0;
    runtime->driver_version = texts.driver;
    runtime->gpu = tarn_cl_gpu_kind(texts);
    // A device whose vendor isn't recognised ends the set-up.
    return runtime->gpu.vendor != ClVendor::none;
}

int tarn_cl_runtime_create_context(TarnClRuntime* runtime) {
    constexpr cl_context_properties performance_hint = 0x40c2, high_performance = 0x40c3;
    constexpr cl_context_properties priority_hint = 0x40c9, low_priority = 0x40cc;
    // Pairs of name and value, closed by a zero. Only Qualcomm's driver gets them, since a driver
    // rejects context properties that it doesn't know.
    const cl_context_properties hints[] = {performance_hint, high_performance, priority_hint, low_priority, 0};
    cl_int error = CL_INVALID_VALUE;
    runtime->context = tarn_clCreateContext(runtime->gpu.vendor == ClVendor::qualcomm ? hints : nullptr, 1,
                                            &runtime->device, nullptr, nullptr, &error);
    return error == CL_SUCCESS;
}

// Of low priority where that can be had: the display needs the GPU too.
int tarn_cl_runtime_create_queue(TarnClRuntime* runtime) {
    constexpr cl_queue_properties priority = 0x1096, low = 4;
    const cl_queue_properties hints[] = {priority, low, 0};
    cl_int error = CL_INVALID_VALUE;
    // The hint may be passed only where the driver lists the extension. Imagination's GPUs get the
    // plain queue even then.
    if (runtime->gpu.vendor != ClVendor::imagination && mentions(runtime->extensions, {"cl_khr_priority_hints"}))
        runtime->queue = tarn_clCreateCommandQueueWithProperties(runtime->context, runtime->device, hints, &error);
    else runtime->queue = tarn_clCreateCommandQueue(runtime->context, runtime->device, 0, &error);
    return error == CL_SUCCESS;
}

// Needs the family that tarn_cl_runtime_query_device found; from_binary appends the result to a
// kernel's name.
void tarn_cl_runtime_gpu_suffix(TarnClRuntime* runtime) { runtime->variant = "_arm64" + runtime->gpu.family; }
