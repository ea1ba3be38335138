// OpenCL's functions, found at run time: the library never links them.
//
// Each has a wrapper with its own arguments and result. Where OpenCL isn't loaded, or lacks that function, the wrapper
// calls nothing and answers CL_INVALID_VALUE or null; an error code that it was to fill in stays as it is.
//
//     cl_int error = CL_INVALID_VALUE;
//     cl_mem buffer = tarn_clCreateBuffer(context, CL_MEM_READ_WRITE, bytes, nullptr, &error);
#pragma once
#define CL_TARGET_OPENCL_VERSION 300
#define CL_USE_DEPRECATED_OPENCL_1_1_APIS
#define CL_USE_DEPRECATED_OPENCL_1_2_APIS
#include <CL/cl.h>

#include <type_traits>

// The extensions, as far as we call them. Declared for their types alone.
namespace cl_extension {
using Recording = struct OpaqueRecording*;
cl_program clCreateProgramWithILKHR(cl_context, const void* il, size_t length, cl_int* error);
cl_int clQueryImageInfoQCOM(cl_device_id, cl_mem_flags, const cl_image_format*, const cl_image_desc*, cl_uint name,
                            size_t size, void* value, size_t* size_returned);
cl_int clGetDeviceImageInfoQCOM(cl_device_id, size_t width, size_t height, const cl_image_format*, cl_uint name,
                                size_t size, void* value, size_t* size_returned);
cl_mem clCreateBufferFromImageQCOM(cl_mem image, cl_mem_flags, cl_int* error);
Recording clNewRecordingQCOM(cl_command_queue, cl_int* error);
cl_int clEndRecordingQCOM(Recording);
cl_int clReleaseRecordingQCOM(Recording);
cl_int clEnqueueRecordingQCOM(cl_command_queue, Recording, size_t argument_count, const void* arguments,
                              size_t offset_count, const void* offsets, size_t global_count, const void* global_sizes,
                              size_t local_count, const void* local_sizes, cl_uint event_count, const cl_event* events,
                              cl_event* event);
cl_mem clImportMemoryARM(cl_context, cl_mem_flags, const intptr_t* properties, void* memory, size_t size,
                         cl_int* error);
cl_int clIcdGetPlatformIDsKHR(cl_uint capacity, cl_platform_id* platforms, cl_uint* count);
}

// All entry points in the order of their slots. The wrappers of the second kind do more than pass a call on.
#define TARN_CL_ENTRY_POINTS(plain, special) \
    plain(clGetPlatformIDs) plain(clGetPlatformInfo) plain(clGetDeviceIDs) plain(clGetDeviceInfo) \
    plain(clReleaseDevice) plain(clCreateContext) plain(clReleaseContext) \
    plain(clCreateCommandQueue) plain(clCreateCommandQueueWithProperties) plain(clReleaseCommandQueue) \
    plain(clCreateProgramWithSource) plain(clCreateProgramWithBinary) special(clCreateProgramWithIL) \
    plain(clCreateProgramWithILKHR) plain(clBuildProgram) plain(clReleaseProgram) plain(clGetProgramInfo) \
    plain(clGetProgramBuildInfo) plain(clCreateKernel) plain(clSetKernelArg) plain(clEnqueueNDRangeKernel) \
    plain(clReleaseKernel) plain(clCreateBuffer) plain(clCreateSubBuffer) plain(clCreateBufferWithProperties) \
    plain(clCreateImage) plain(clCreateImageWithProperties) plain(clReleaseMemObject) \
    plain(clEnqueueMapBuffer) plain(clEnqueueMapImage) plain(clEnqueueUnmapMemObject) \
    plain(clEnqueueWriteBuffer) plain(clEnqueueReadBuffer) plain(clEnqueueWriteBufferRect) \
    plain(clEnqueueReadBufferRect) plain(clEnqueueWriteImage) plain(clEnqueueReadImage) plain(clEnqueueCopyBuffer) \
    plain(clEnqueueCopyBufferRect) plain(clEnqueueCopyImage) plain(clGetImageInfo) \
    plain(clSVMAlloc) plain(clSVMFree) plain(clEnqueueSVMFree) plain(clEnqueueSVMMap) plain(clEnqueueSVMUnmap) \
    plain(clSetKernelArgSVMPointer) plain(clWaitForEvents) plain(clReleaseEvent) plain(clGetEventProfilingInfo) \
    plain(clGetKernelWorkGroupInfo) plain(clFlush) plain(clFinish) \
    special(clQueryImageInfoQCOM) plain(clGetDeviceImageInfoQCOM) plain(clCreateBufferFromImageQCOM) \
    plain(clNewRecordingQCOM) plain(clEndRecordingQCOM) plain(clReleaseRecordingQCOM) plain(clEnqueueRecordingQCOM) \
    plain(clImportMemoryARM) plain(clIcdGetPlatformIDsKHR) plain(clGetExtensionFunctionAddress) \
    special(clGetExtensionFunctionAddressForPlatform)

#define TARN_CL_SLOT(name) name,
enum class ClSlot { TARN_CL_ENTRY_POINTS(TARN_CL_SLOT, TARN_CL_SLOT) count };
#undef TARN_CL_SLOT
static_assert(int(ClSlot::count) == 64);

// The runtime calls these, under its mutex. Both answer 1; a load that fails answers 0 and leaves nothing.
int tarn_cl_library_load();
int tarn_cl_library_unload();
void* tarn_cl_entry_point(ClSlot slot);        // null: isn't there

template <class Function> struct ClWrapper;
template <class Result, class... Arguments> struct ClWrapper<Result(Arguments...)> {
    ClSlot slot;
    bool exists() const { return tarn_cl_entry_point(slot) != nullptr; }
    Result operator()(Arguments... arguments) const {
        if (void* const function = tarn_cl_entry_point(slot))
            return reinterpret_cast<Result (*)(Arguments...)>(function)(arguments...);
        if constexpr (std::is_same_v<Result, cl_int>) return CL_INVALID_VALUE;
        else return Result();
    }
};
template <class Result, class... Arguments>
ClWrapper<Result(Arguments...)> cl_wrapper_for(Result (*)(Arguments...));

namespace cl_extension {
#define TARN_CL_WRAPPER(name) inline constexpr decltype(cl_wrapper_for(name)) tarn_##name = {ClSlot::name};
#define TARN_CL_BARE_WRAPPER(name) inline constexpr decltype(cl_wrapper_for(name)) bare_##name = {ClSlot::name};
inline namespace wrappers {
TARN_CL_ENTRY_POINTS(TARN_CL_WRAPPER, TARN_CL_BARE_WRAPPER)
}
#undef TARN_CL_WRAPPER
#undef TARN_CL_BARE_WRAPPER
}
using namespace cl_extension::wrappers;

// Falls back on clCreateProgramWithILKHR.
cl_program tarn_clCreateProgramWithIL(cl_context context, const void* il, size_t length, cl_int* error);
// Falls back on clGetDeviceImageInfoQCOM.
cl_int tarn_clQueryImageInfoQCOM(cl_device_id device, cl_mem_flags flags, const cl_image_format* format,
                                 const cl_image_desc* description, cl_uint name, size_t size, void* value,
                                 size_t* size_returned);
// Asking for "clImportMemoryARM" makes its wrapper work, where the library doesn't export it.
void* tarn_clGetExtensionFunctionAddressForPlatform(cl_platform_id platform, const char* name);
