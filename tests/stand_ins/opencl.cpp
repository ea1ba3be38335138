// The tests' libOpenCL.so (support/opencl.h): the entry points that the library calls, passed on to the real ones.
#define CL_TARGET_OPENCL_VERSION 300
#define CL_USE_DEPRECATED_OPENCL_1_2_APIS
#pragma GCC visibility push(default)
#include <CL/cl.h>
#pragma GCC visibility pop
#include <dlfcn.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "support/opencl.h"

namespace {
// The one code that the made-up failures answer with. The unmapping below also compares against it
// to tell that a mapping stayed open.
constexpr cl_int failure = CL_OUT_OF_RESOURCES;

// held counts what was made and not yet released, mappings and events among them. calls numbers
// the calls that pass through fails(), and the other two bound the ones that fail: from
// failing_call up to, but not including, after_failing. All start at zero, a range that holds no
// call. They are atomic, so calls from several threads don't lose counts.
std::atomic<int> held, calls, failing_call, after_failing;
std::atomic<cl_mem> left_mapped;               // by an unmapping that was made to fail
// Decides what an unmapping that is made to fail does underneath: true still ends the mapping,
// false leaves the memory mapped.
bool ends_all_mappings = false;
// While this is empty, the queries about the device answer with the host's own texts.
std::optional<test_opencl::Disguise::Texts> disguise;
// Limits of a phone's GPU, which the host's devices don't have.
const bool has_phone_limits = std::getenv("PHONE_LIMITS") != nullptr;
// Without the phone's limits both values switch their checks off: no size exceeds SIZE_MAX, and
// any offset divides by 1.
const size_t usual_group_limit = has_phone_limits ? 64 : SIZE_MAX, sub_buffer_alignment = has_phone_limits ? 128 : 1;
size_t group_limit = usual_group_limit;
// Copies of the property lists that the latest context and queue were asked for with, since the
// lists themselves never reach the real functions.
std::vector<int64_t> latest_context, latest_queue;

// Looks the name up in the handle of the real library, so it finds that library's function and not
// the one of the same name defined here. The library is opened once, and a failed opening is
// remembered too: every name then gives null, which pass() turns into a failure.
void* real_symbol(const char* name) {
    static void* const library = dlopen("libOpenCL.so.1", RTLD_NOW);
    return library ? dlsym(library, name) : nullptr;
}
// The type comes from the header's declaration of the same name, so a call through the pointer is
// checked like a direct one.
#define REAL(name) reinterpret_cast<decltype(&name)>(real_symbol(#name))

// Counts the call, then tells whether it has to fail. The number is raised first, so the first
// call after a reset is number 1. Ask only once for each entry point that is called, or the
// numbers that a test picks will shift.
bool fails() {
    const int call = ++calls;
    return call >= failing_call && call < after_failing;
}

// fails() stands first, so the call is counted even if the real function is missing. A call that
// fails never reaches the real library.
template <class Function, class... Arguments> cl_int pass(Function function, Arguments... arguments) {
    return fails() || !function ? failure : function(arguments...);
}

// For the functions whose last argument takes the error.
template <class Function, class... Arguments> auto make(Function function, cl_int* error, Arguments... arguments) {
    // Set in advance for the case where the real function is skipped. Otherwise that function gets
    // the same pointer and writes its own result over this.
    if (error) *error = failure;
    const auto object = fails() ? nullptr : function(arguments..., error);
    // Only what was really made counts, so a creation that fails leaves held as it was.
    if (object) ++held;
    return object;
}

// The release is done before the failure is decided. A caller that is told of a failure has still
// given the object up, so held stays true to the real library and the caller must not release
// again.
template <class Function, class... Arguments> cl_int let_go(Function function, Arguments... arguments) {
    const cl_int error = function(arguments...);
    if (!error) --held;
    return fails() ? failure : error;
}

// An event is an object that the caller has to release, but it exists only if the caller asked for
// one and the command was accepted.
cl_int with_event(const cl_event* event, cl_int error) {
    if (event && !error) ++held;
    return error;
}

// Follows the way of OpenCL's queries: without a value only the size is told, and the size
// includes the closing zero. For "abc" it is 4, so room for 3 bytes is refused, as 3 <= 3.
cl_int answer(const std::string& text, size_t size, void* value, size_t* size_returned) {
    if (fails() || (value && size <= text.size())) return failure;
    if (value) std::memcpy(value, text.c_str(), text.size() + 1);
    if (size_returned) *size_returned = text.size() + 1;
    return CL_SUCCESS;
}

// Looks for the name anywhere in the disguise's text of extensions. Without a disguise nothing is
// listed.
bool lists(const char* extension) { return disguise && disguise->extensions.find(extension) != std::string::npos; }

// Copies a property list up to its closing zero, which is left out: {a, b, 0} gives {a, b}. A null
// list gives an empty vector.
template <class Property> std::vector<int64_t> listed(const Property* properties) {
    std::vector<int64_t> all;
    while (properties && *properties) all.push_back(int64_t(*properties++));
    return all;
}
}

namespace test_opencl {
int objects() { return held; }
// Makes the calls from number n on fail, in_a_row of them, and starts the numbering anew. With n =
// 3 and in_a_row = 2 the range ends before 5, so calls 3 and 4 fail. With n = 0 the range is empty
// and nothing fails. The result is the number of calls counted since the last reset, which tells
// how far n can go for the same work.
int fail_call(int n, int in_a_row) {
    failing_call = n, after_failing = n ? n + in_a_row : 0;
    return calls.exchange(0);
}
// The flag holds for as long as the object lives, and so do the disguise and the group limit
// below.
EndsAllMappings::EndsAllMappings() { ends_all_mappings = true; }
EndsAllMappings::~EndsAllMappings() { ends_all_mappings = false; }
Disguise::Disguise(const Texts& texts) { disguise = texts; }
// Each of these destructors goes back to the usual state and not to the one before, so two objects
// of one type must not overlap.
Disguise::~Disguise() { disguise.reset(); }
GroupLimit::GroupLimit(size_t items) { group_limit = items; }
GroupLimit::~GroupLimit() { group_limit = usual_group_limit; }
std::vector<int64_t> context_properties() { return latest_context; }
std::vector<int64_t> queue_properties() { return latest_queue; }
// Judged by the environment variable alone: its presence counts, whatever it holds.
bool under_oclgrind() { return std::getenv("OCLGRIND_LOG") != nullptr; }
}

// Platforms and devices.
cl_int clGetPlatformIDs(cl_uint capacity, cl_platform_id* platforms, cl_uint* count) {
    return pass(REAL(clGetPlatformIDs), capacity, platforms, count);
}
cl_int clGetPlatformInfo(cl_platform_id platform, cl_platform_info name, size_t size, void* value, size_t* returned) {
    // Only the name is made up; other questions about the platform get the real answer. Either way
    // the call is counted once, by answer() or by pass().
    if (disguise && name == CL_PLATFORM_NAME) return answer("A phone", size, value, returned);
    return pass(REAL(clGetPlatformInfo), platform, name, size, value, returned);
}
cl_int clGetDeviceIDs(cl_platform_id platform, cl_device_type type, cl_uint capacity, cl_device_id* devices,
                      cl_uint* count) {
    return pass(REAL(clGetDeviceIDs), platform, type, capacity, devices, count);
}
cl_int clGetDeviceInfo(cl_device_id device, cl_device_info name, size_t size, void* value, size_t* returned) {
    // Without a disguise the switch runs on 0, which is none of the names below, so every query
    // takes the default way to the real device.
    switch (disguise ? name : 0) {
    case CL_DEVICE_VENDOR: return answer(disguise->vendor, size, value, returned);
    case CL_DEVICE_NAME: return answer(disguise->name, size, value, returned);
    case CL_DEVICE_VERSION: return answer(disguise->version, size, value, returned);
    case CL_DRIVER_VERSION: return answer(disguise->driver, size, value, returned);
    case CL_DEVICE_EXTENSIONS: return answer(disguise->extensions, size, value, returned);
    default: return pass(REAL(clGetDeviceInfo), device, name, size, value, returned);
    }
}

// Contexts and queues. The vendors' hints are noted and dropped.
cl_context clCreateContext(const cl_context_properties* properties, cl_uint count, const cl_device_id* devices,
                           void (*notify)(const char*, const void*, size_t, void*), void* user, cl_int* error) {
    // Noted before the creation is tried, so the list is there even if that fails. The real
    // function gets null in its place.
    latest_context = listed(properties);
    return make(REAL(clCreateContext), error, nullptr, count, devices, notify, user);
}
cl_int clReleaseContext(cl_context context) { return let_go(REAL(clReleaseContext), context); }
cl_command_queue clCreateCommandQueue(cl_context context, cl_device_id device, cl_command_queue_properties properties,
                                      cl_int* error) {
    // Emptied, so that queue_properties() doesn't show the list of an earlier queue.
    latest_queue = {};
    return make(REAL(clCreateCommandQueue), error, context, device, properties);
}
cl_command_queue clCreateCommandQueueWithProperties(cl_context context, cl_device_id device,
                                                    const cl_queue_properties* properties, cl_int* error) {
    latest_queue = listed(properties);
    // The real queue is made the older way with no properties at all, so it works in order and
    // doesn't profile, whatever the list asked for.
    return make(REAL(clCreateCommandQueue), error, context, device, cl_command_queue_properties{0});
}
cl_int clReleaseCommandQueue(cl_command_queue queue) { return let_go(REAL(clReleaseCommandQueue), queue); }
cl_int clFlush(cl_command_queue queue) { return pass(REAL(clFlush), queue); }
cl_int clFinish(cl_command_queue queue) {
    const cl_int error = REAL(clFinish)(queue);        // even so: what is queued may use memory that is about to go
    return fails() ? failure : error;
}

// Programs and kernels.
cl_program clCreateProgramWithSource(cl_context context, cl_uint count, const char** texts, const size_t* lengths,
                                     cl_int* error) {
    return make(REAL(clCreateProgramWithSource), error, context, count, texts, lengths);
}
cl_program clCreateProgramWithBinary(cl_context context, cl_uint count, const cl_device_id* devices,
                                     const size_t* sizes, const unsigned char** binaries, cl_int* statuses,
                                     cl_int* error) {
    return make(REAL(clCreateProgramWithBinary), error, context, count, devices, sizes, binaries, statuses);
}
cl_int clBuildProgram(cl_program program, cl_uint count, const cl_device_id* devices, const char* options,
                      void (*notify)(cl_program, void*), void* user) {
    constexpr std::string_view of_arm = "-cl-arm-non-uniform-work-group-size";
    std::string known = options ? options : "";
    if (const size_t place = known.find(of_arm); place != known.npos) {
        // This refusal comes before pass(), so it isn't counted as a call.
        if (!lists("cl_arm_non_uniform_work_group_size")) return CL_INVALID_BUILD_OPTIONS;
        known.erase(place, of_arm.size());
    }
    return pass(REAL(clBuildProgram), program, count, devices, known.c_str(), notify, user);
}
cl_int clGetProgramInfo(cl_program program, cl_program_info name, size_t size, void* value, size_t* returned) {
    return pass(REAL(clGetProgramInfo), program, name, size, value, returned);
}
cl_int clGetProgramBuildInfo(cl_program program, cl_device_id device, cl_program_build_info name, size_t size,
                             void* value, size_t* returned) {
    return pass(REAL(clGetProgramBuildInfo), program, device, name, size, value, returned);
}
cl_int clReleaseProgram(cl_program program) { return let_go(REAL(clReleaseProgram), program); }
cl_kernel clCreateKernel(cl_program program, const char* name, cl_int* error) {
    return make(REAL(clCreateKernel), error, program, name);
}
cl_int clSetKernelArg(cl_kernel kernel, cl_uint index, size_t size, const void* value) {
    return pass(REAL(clSetKernelArg), kernel, index, size, value);
}
cl_int clGetKernelWorkGroupInfo(cl_kernel kernel, cl_device_id device, cl_kernel_work_group_info name, size_t size,
                                void* value, size_t* returned) {
    const cl_int error = pass(REAL(clGetKernelWorkGroupInfo), kernel, device, name, size, value, returned);
    if (!error && name == CL_KERNEL_WORK_GROUP_SIZE) {
        // The limit is written over the real answer, so a query of this name needs a value that
        // points to a size_t. With a limit of 64 a real 4096 becomes 64, while a real 32 stays.
        size_t& items = *static_cast<size_t*>(value);
        items = std::min(items, group_limit);
    }
    return error;
}
cl_int clEnqueueNDRangeKernel(cl_command_queue queue, cl_kernel kernel, cl_uint axes, const size_t* offset,
                              const size_t* global, const size_t* local, cl_uint count, const cl_event* after,
                              cl_event* event) {
    // Holds the caller to the limit that the query above tells of: 8 * 4 * 4 = 128 items are too
    // many for 64. All three sizes are read whatever axes says, so local must have three entries.
    // A null local leaves the choice to the real library and isn't checked.
    if (local && local[0] * local[1] * local[2] > group_limit) return CL_INVALID_WORK_GROUP_SIZE;
    return with_event(
        event, pass(REAL(clEnqueueNDRangeKernel), queue, kernel, axes, offset, global, local, count, after, event));
}
cl_int clReleaseKernel(cl_kernel kernel) { return let_go(REAL(clReleaseKernel), kernel); }

// Events.
cl_int clWaitForEvents(cl_uint count, const cl_event* events) { return pass(REAL(clWaitForEvents), count, events); }
cl_int clGetEventProfilingInfo(cl_event event, cl_profiling_info name, size_t size, void* value, size_t* returned) {
    return pass(REAL(clGetEventProfilingInfo), event, name, size, value, returned);
}
cl_int clReleaseEvent(cl_event event) { return let_go(REAL(clReleaseEvent), event); }

// Buffers and images.
cl_mem clCreateBuffer(cl_context context, cl_mem_flags flags, size_t size, void* host, cl_int* error) {
    return make(REAL(clCreateBuffer), error, context, flags, size, host);
}
cl_mem clCreateSubBuffer(cl_mem parent, cl_mem_flags flags, cl_buffer_create_type type, const void* region,
                         cl_int* error) {
    // With an alignment of 128, an origin of 256 passes and one of 192 is refused, as 64 bytes
    // remain. The host's library might accept it, so the refusal is made here, outside the count
    // of calls.
    if (static_cast<const cl_buffer_region*>(region)->origin % sub_buffer_alignment) {
        if (error) *error = CL_MISALIGNED_SUB_BUFFER_OFFSET;
        return nullptr;
    }
    return make(REAL(clCreateSubBuffer), error, parent, flags, type, region);
}
// PoCL makes no image of a buffer: one that asks for that gets memory of its own.
cl_mem clCreateImage(cl_context context, cl_mem_flags flags, const cl_image_format* format,
                     const cl_image_desc* description, void* host, cl_int* error) {
    // Changed in a copy, as the caller's description is const. The pitch goes together with the
    // buffer: it described the rows of that memory, and OpenCL wants 0 where there is no host
    // pointer.
    cl_image_desc alone = *description;
    alone.buffer = nullptr;
    alone.image_row_pitch = 0;
    return make(REAL(clCreateImage), error, context, flags, format, &alone, host);
}
cl_int clReleaseMemObject(cl_mem memory) {
    // The mapping whose ending failed was counted as an object of its own. It ends with its
    // memory, so held goes down once here and once more in let_go().
    if (memory == left_mapped) left_mapped = nullptr, --held;
    return let_go(REAL(clReleaseMemObject), memory);
}
cl_int clEnqueueWriteBuffer(cl_command_queue queue, cl_mem buffer, cl_bool wait, size_t offset, size_t size,
                            const void* from, cl_uint count, const cl_event* after, cl_event* event) {
    // The real library still has this memory mapped, and OpenCL leaves commands on such memory
    // undefined. So the call is counted and may fail, but no bytes move.
    if (buffer && buffer == left_mapped) return fails() ? failure : CL_SUCCESS;
    return with_event(event,
                      pass(REAL(clEnqueueWriteBuffer), queue, buffer, wait, offset, size, from, count, after, event));
}
cl_int clEnqueueReadBuffer(cl_command_queue queue, cl_mem buffer, cl_bool wait, size_t offset, size_t size, void* to,
                           cl_uint count, const cl_event* after, cl_event* event) {
    // As for writing: the destination keeps what it held.
    if (buffer && buffer == left_mapped) return fails() ? failure : CL_SUCCESS;
    return with_event(event,
                      pass(REAL(clEnqueueReadBuffer), queue, buffer, wait, offset, size, to, count, after, event));
}
void* clEnqueueMapBuffer(cl_command_queue queue, cl_mem buffer, cl_bool wait, cl_map_flags flags, size_t offset,
                         size_t size, cl_uint count, const cl_event* after, cl_event* event, cl_int* error) {
    // A mapping counts as an object until it is unmapped, so a forgotten unmapping shows in
    // objects().
    return make(REAL(clEnqueueMapBuffer), error, queue, buffer, wait, flags, offset, size, count, after, event);
}
void* clEnqueueMapImage(cl_command_queue queue, cl_mem image, cl_bool wait, cl_map_flags flags, const size_t* origin,
                        const size_t* region, size_t* row_pitch, size_t* slice_pitch, cl_uint count,
                        const cl_event* after, cl_event* event, cl_int* error) {
    return make(REAL(clEnqueueMapImage), error, queue, image, wait, flags, origin, region, row_pitch, slice_pitch,
                count, after, event);
}
cl_int clEnqueueUnmapMemObject(cl_command_queue queue, cl_mem memory, void* mapped, cl_uint count,
                               const cl_event* after, cl_event* event) {
    // Asked once and kept, because both the choice of what to do and the answer depend on it.
    const bool fails_now = fails();
    // A failing call normally leaves the memory mapped. With ends_all_mappings the real unmapping
    // is done all the same, and only the answer says that it failed.
    const cl_int error = fails_now && !ends_all_mappings
                             ? failure
                             : REAL(clEnqueueUnmapMemObject)(queue, memory, mapped, count, after, event);
    // A failure notes the memory. When a second try on the same memory succeeds, error is 0 and
    // the note is cleared. Success on other memory leaves the note alone.
    if (error == failure || memory == left_mapped) left_mapped = error ? memory : nullptr;
    // Follows what really happened to the mapping, not what the caller is told.
    if (!error) --held;
    return fails_now ? failure : with_event(event, error);
}

// Shared virtual memory.
void* clSVMAlloc(cl_context context, cl_svm_mem_flags flags, size_t size, cl_uint alignment) {
    // This function has no argument for an error, so it can't go through make(); null is the only
    // sign of failure.
    void* const memory = fails() ? nullptr : REAL(clSVMAlloc)(context, flags, size, alignment);
    if (memory) ++held;
    return memory;
}
void clSVMFree(cl_context context, void* memory) {
    // Returns nothing, so it can't be made to fail and isn't counted as a call. Freeing null is
    // allowed and must not lower held.
    REAL(clSVMFree)(context, memory);
    if (memory) --held;
}
cl_int clEnqueueSVMFree(cl_command_queue queue, cl_uint pointers, void** memory,
                        void (*free)(cl_command_queue, cl_uint, void**, void*), void* user, cl_uint count,
                        const cl_event* after, cl_event* event) {
    const cl_int error = pass(REAL(clEnqueueSVMFree), queue, pointers, memory, free, user, count, after, event);
    // The memory counts as gone once the command is accepted, though the queue may free it later.
    // Each pointer was one allocation, so three pointers lower held by 3.
    if (!error) held -= int(pointers);
    return with_event(event, error);
}
cl_int clEnqueueSVMMap(cl_command_queue queue, cl_bool wait, cl_map_flags flags, void* memory, size_t size,
                       cl_uint count, const cl_event* after, cl_event* event) {
    return with_event(event, pass(REAL(clEnqueueSVMMap), queue, wait, flags, memory, size, count, after, event));
}
cl_int clEnqueueSVMUnmap(cl_command_queue queue, void* memory, cl_uint count, const cl_event* after, cl_event* event) {
    return with_event(event, pass(REAL(clEnqueueSVMUnmap), queue, memory, count, after, event));
}
cl_int clSetKernelArgSVMPointer(cl_kernel kernel, cl_uint index, const void* pointer) {
    return pass(REAL(clSetKernelArgSVMPointer), kernel, index, pointer);
}

// The longer ways to two functions that aren't exported under their own names. Neither makes anything: they answer with
// what they were given.
#pragma GCC visibility push(default)
extern "C" cl_program clCreateProgramWithILKHR(cl_context, const void* il, size_t, cl_int*) {
    return static_cast<cl_program>(const_cast<void*>(il));
}
void* clGetExtensionFunctionAddressForPlatform(cl_platform_id, const char* name) {
    // The lambda captures nothing, so the plus sign can turn it into a plain function pointer,
    // which the cast then needs. For other names the answer is null, OpenCL's way of saying that
    // there is no such function.
    constexpr auto import = [](cl_context, cl_mem_flags, const intptr_t*, void* memory, size_t, cl_int*) {
        return static_cast<cl_mem>(memory);
    };
    return std::string_view(name) == "clImportMemoryARM" ? reinterpret_cast<void*>(+import) : nullptr;
}

// What only Qualcomm's drivers have. This is the older of their two queries.
extern "C" cl_int clGetDeviceImageInfoQCOM(cl_device_id, size_t width, size_t height, const cl_image_format* format,
                                           cl_uint name, size_t, void* value, size_t*) {
    const cl_channel_type type = format->image_channel_data_type;
    // Reckons with four channels a pixel and no padding. At a width of 100, half floats give 100 *
    // 4 * 2 = 800 bytes a row, and a height of 50 makes a slice of 40000.
    const size_t row_bytes = width * 4 * (type == CL_UNSIGNED_INT8 ? 1 : type == CL_HALF_FLOAT ? 2 : 4);
    // fails() is asked first, so a query by an unknown name is counted too.
    if (fails() || (name != CL_IMAGE_ROW_PITCH && name != CL_IMAGE_SLICE_PITCH)) return failure;
    *static_cast<size_t*>(value) = name == CL_IMAGE_ROW_PITCH ? row_bytes : row_bytes * height;
    return CL_SUCCESS;
}
// A buffer of the image's size, but not of its memory.
extern "C" cl_mem clCreateBufferFromImageQCOM(cl_mem image, cl_mem_flags flags, cl_int* error) {
    cl_context context = nullptr;
    size_t size = 0;
    // The two questions go straight to the real library, so only the creation below counts as a
    // call and can be made to fail.
    REAL(clGetMemObjectInfo)(image, CL_MEM_CONTEXT, sizeof context, &context, nullptr);
    REAL(clGetMemObjectInfo)(image, CL_MEM_SIZE, sizeof size, &size, nullptr);
    return make(REAL(clCreateBuffer), error, context, flags, size, nullptr);
}
#pragma GCC visibility pop
