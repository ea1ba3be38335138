/*
 * Builds and tears down the OpenCL objects that the denoise stages share. Ocl_Init borrows
 * platform, device, context and queue from the engine, finds the program for the GPU, compiles it,
 * and makes the kernels, the images and the noise. Helpers leave by a Fault or a failed require,
 * which guarded turns into the status. What has been made is kept in param and its state along the
 * way, so Ocl_Release can clear up after a failure too; it leaves the engine's four objects alone.
 */
#include "ai/ocl/state.h"

#include <utility>

#include "common/check.h"
#include "engine/engine.h"
#include "engine/opencl/gpu_kind.h"
#include "engine/opencl/opencl.h"
#include "engine/opencl/programs.h"

namespace {
constexpr int failed = -1;

// In the order of OclKernel. Those for signed samples have "neg_" between the two parts.
constexpr struct { const char *stage, *shape; } kernel_names[ocl_kernel_count] = {
    {"Proc0Kernel_", "w2h2d1c1n1"},     {"Proc1Kernel_", "w1h1d1c1n1"},
    {"Proc2Kernel_", "w1h1d1c1n1"},     {"Proc3Kernel_", "w2h2d1c1n1"},
    {"Proc0QuadKernel_", "w2h2d1c1n1"}, {"Proc1QuadKernel_", "w2h2d1c1n1"},
    {"Proc2QuadKernel_", "w1h1d1c1n1"}, {"Proc3QuadKernel_", "w2h2d1c1n1"},
};

void require_call(const char* call, cl_int status) { require(ocl_logged(call, status) == CL_SUCCESS, status); }

// For the functions whose last argument takes the error.
template <class Function, class... Arguments> auto create(const char* call, Function function, Arguments... arguments) {
    // Starts as an error, so that a function which leaves it untouched doesn't pass for a success.
    cl_int status = CL_INVALID_VALUE;
    const auto object = function(arguments..., &status);
    require_call(call, status);
    return object;
}

template <class Query, class Object> std::string text_of(const char* call, Query query, Object object, cl_uint name) {
    // The array is zeroed and one byte longer than the driver may fill, so the text ends even at
    // full length. A longer text makes the query fail, and Ocl_Init with it.
    constexpr size_t longest = 1024;
    char text[longest + 1] = {};
    require_call(call, query(object, name, longest, text, nullptr));
    return text;
}

std::string identify(const OclState& state) {
    const auto ask = [&](const char* call, cl_device_info name) {
        return text_of(call, tarn_clGetDeviceInfo, state.device, name);
    };
    const std::string name = ask("clGetDeviceInfo CL_DEVICE_NAME", CL_DEVICE_NAME);
    const std::string version = ask("clGetDeviceInfo CL_DEVICE_VERSION", CL_DEVICE_VERSION);
    const std::string vendor = ask("clGetDeviceInfo CL_DEVICE_VENDOR", CL_DEVICE_VENDOR);
    // The answer is dropped, but a device that can't give it fails here.
    ask("clGetDeviceInfo CL_DRIVER_VERSION", CL_DRIVER_VERSION);
    // A host's device names the processor's maker as its vendor.
    if (is_host_platform(text_of("clGetPlatformInfo", tarn_clGetPlatformInfo, state.platform, CL_PLATFORM_NAME)))
        return ocl_other_key;
    return ocl_device_key(vendor, name, version);
}

void build_kernels(OclState& state, const std::string& key, bool signed_samples) {
    auto found = Ocl_ProgramBinaries.find(key);
    // Models and drivers come out that nobody knew.
    if (found == Ocl_ProgramBinaries.end() && tarn_cl_uses_buffers()) found = Ocl_ProgramBinaries.find(ocl_other_key);
    if (found == Ocl_ProgramBinaries.end()) {
        ocl_log("cannot find binary: %s\n", key.c_str());
        throw Fault(failed);
    }
    // With null for the lengths, OpenCL reads this one string up to its terminating zero.
    const char* source = found->second;
    // The log has one line for this step, whichever form the program has.
    state.program =
        create("clCreateProgramWithBinary", tarn_clCreateProgramWithSource, state.context, 1u, &source, nullptr);
    // Without a callback the build is done when the call returns, so the kernels can be made at
    // once.
    const cl_int built = tarn_clBuildProgram(state.program, 1, &state.device, cl_fast_math, nullptr, nullptr);
    require_call("clBuildProgram", built);
    // The two arrays advance together: kernel_names[5] fills kernels[proc1_quad], for signed
    // samples from "Proc1QuadKernel_neg_w2h2d1c1n1". A name that the program lacks fails Ocl_Init,
    // even if that kernel isn't launched.
    for (cl_kernel* next = state.kernels; const auto& [stage, shape] : kernel_names) {
        const std::string name = std::string(stage) + (signed_samples ? "neg_" : "") + shape;
        *next++ = create("clCreateKernel", tarn_clCreateKernel, state.program, name.c_str());
    }
}

// Flag and content belong together: OpenCL refuses CL_MEM_COPY_HOST_PTR without a pointer, and a
// pointer without a flag that uses it. The cast serves the signature; copying just reads.
cl_mem create_buffer(const OclState& state, cl_mem_flags host, size_t bytes, const void* content = nullptr) {
    return create("clCreateBuffer", tarn_clCreateBuffer, state.context, CL_MEM_READ_WRITE | host, bytes,
                  const_cast<void*>(content));
}

uint16_t* create_shared_image(const OclState& state, size_t bytes) {
    // No fine-grained flag is set, so the host must map the image before it touches it. clSVMAlloc
    // reports a failure by null alone, without a status, hence the −1.
    void* const image = tarn_clSVMAlloc(state.context, CL_MEM_READ_WRITE, bytes, 0);
    if (!image) ocl_log("OpenCL Error: func clSVMAlloc failed! size = %llu.\n", static_cast<unsigned long long>(bytes));
    require(image, failed);
    return static_cast<uint16_t*>(image);
}
}

int Ocl_Init(OclParam& param, TarnNet* net, const float* noise) {
    return guarded([&] {
        // Stored in param before the steps that can fail, so that Ocl_Release finds whatever they
        // made.
        param.state =
            new OclState{tarn_cl_get_platform(), tarn_cl_get_device(), tarn_cl_get_context(), tarn_cl_get_queue()};
        OclState& state = *param.state;
        if (!state.platform || !state.device || !state.context || !state.queue) {
            ocl_log("Error: nornn return platform = %p, device = %p, context = %p, queue = %p.\n",
                    static_cast<void*>(state.platform), static_cast<void*>(state.device),
                    static_cast<void*>(state.context), static_cast<void*>(state.queue));
            return failed;
        }
        build_kernels(state, identify(state), param.signed_samples);

        if (param.svm) {
            param.input_image = create_shared_image(state, image_bytes(param));
            param.output_image = create_shared_image(state, image_bytes(param));
        } else {
            state.input_buffer = create_buffer(state, CL_MEM_ALLOC_HOST_PTR, image_bytes(param));
            state.output_buffer = create_buffer(state, CL_MEM_ALLOC_HOST_PTR, image_bytes(param));
        }
        // The noise must hold tile_cells floats; they are read during this call.
        state.noise = create_buffer(state, CL_MEM_COPY_HOST_PTR, tile_cells * sizeof(float), noise);
        const bool has_tensors = Tarn_Net_GetInputTensor(net, 0, &param.net_input) == tarn_ok &&
                                 Tarn_Net_GetOutputTensor(net, 0, &param.net_output) == tarn_ok;
        return has_tensors ? CL_SUCCESS : failed;
    });
}

int Ocl_Release(OclParam& param) {
    if (!param.state) return CL_SUCCESS;
    const OclState& state = *param.state;
    // Has to come first: clSVMFree doesn't wait for enqueued kernels, which could still be using
    // the images.
    int last_error = state.queue ? Ocl_Finish(param) : CL_SUCCESS;
    // Passes over what was not made, and goes on after a failure, so that one error doesn't leak
    // the rest.
    const auto release = [&](const char* call, auto function, auto object) {
        if (const int status = object ? ocl_logged(call, function(object)) : CL_SUCCESS) last_error = status;
    };
    for (uint16_t* const image : {param.input_image, param.output_image})
        if (image) tarn_clSVMFree(state.context, image);
    for (const cl_mem buffer : {state.input_buffer, state.output_buffer, state.noise})
        release("clReleaseMemObject", tarn_clReleaseMemObject, buffer);
    for (const cl_kernel kernel : state.kernels) release("clReleaseKernel", tarn_clReleaseKernel, kernel);
    release("clReleaseProgram", tarn_clReleaseProgram, state.program);

    // With the state cleared, a second release finds nothing to do. The tensors are the net's, and
    // are just forgotten.
    delete std::exchange(param.state, nullptr);
    param.input_image = param.output_image = nullptr;
    param.net_input = param.net_output = nullptr;
    return last_error;
}

int Ocl_Finish(const OclParam& param) { return ocl_logged("clFinish", tarn_clFinish(param.state->queue)); }
