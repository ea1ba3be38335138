// Runs networks through a neural runtime. One that begins with our mark (runtime/network.h) goes to our own, on the
// processor; any other to the runtime that the phone brings for its neural unit.
//
//     NPU_handle* network = mcMorlinetMTK_NPUCreateFromArray(1, &model);      // null: no runtime, or not its network
//     int status = mcMorlinetMTK_NPURun(network, 1, &run);                    // 0 or −1
//     mcMorlinetMTK_NPURelease(1, network);
//
// Handles are independent of one another; each serves one thread at a time. A network comes as it is, or in a
// container that begins with "NorNPU". The properties vendor.camera.norvale.apu.* set the unit's speed; .bypass fills
// outputs with a pattern, to look for faults: "A" instead of the run, "C" after it.
#pragma once
#include <cstdint>

#include "platform/neuron_runtime.h"
#include "platform/vendor_library.h"

struct NpuModelArray {
    int32_t size;                // bytes
    const void* data;            // copied
};

enum NpuDataType : uint32_t {    // any other: one byte for each element
    npu_16_bit = 50,
    npu_float_from_8_bit = 116,
};

struct NpuTensorDesc {
    uint32_t type;
    uint32_t dimensions[3];
    void* buffer;
};

constexpr int npu_tensors = 6;   // at most, in and out

struct NpuRunParam {
    int32_t inputNum, outputNum;
    NpuTensorDesc inputs[npu_tensors], outputs[npu_tensors];
};

struct NPU_handle {
    NPU_handle() = default;
    NPU_handle(const NPU_handle&) = delete;
    ~NPU_handle();

    char bypass = 0;             // 'A', 'C' or neither, as the property was at creation
    uint8_t* DlaData = nullptr;  // the model as it came
    VendorLibrary library;       // not open with our own runtime
    void* vpuRuntime = nullptr;

    // Turns an 8-bit output of the type npu_float_from_8_bit into floats: scale × (value − zero_point).
    struct { uint32_t enabled; int32_t zero_point; float scale; } dequantisation[npu_tensors] = {};

    struct {
        decltype(&NeuronRuntime_create) create;
        decltype(&NeuronRuntime_loadNetworkFromBuffer) loadNetworkFromBuffer;
        decltype(&NeuronRuntime_setQoSOption) setQoSOption;
        decltype(&NeuronRuntime_getInputSize) getInputSize;
        decltype(&NeuronRuntime_setInput) setInput;
        decltype(&NeuronRuntime_getOutputSize) getOutputSize;
        decltype(&NeuronRuntime_setOutput) setOutput;
        decltype(&NeuronRuntime_inference) inference;
        decltype(&NeuronRuntime_release) release;
        decltype(&NeuronRuntime_getVersion) getVersion;
    } call = {};
};

// From a file when there is a path, else from the bytes. 1: the file can't be opened; −1: anything else.
// A neighbour has the same model: in our own runtime both share one network, and run side by side.
int NPU_Init(NPU_handle** handle, const char* path, const void* model, int32_t size,
             const NPU_handle* neighbour = nullptr);
int NPU_Run(NPU_handle* handle, const NpuRunParam* run);
int NPU_UnInit(NPU_handle* handle);
void NPU_Rest(const NPU_handle& handle);        // our own runtime holds less memory until the next run
int NPU_CloseRuntime(VendorLibrary& library);   // 0

inline NPU_handle* mcMorlinetMTK_NPUCreateFromArray(int, const NpuModelArray* model,
                                                    const NPU_handle* neighbour = nullptr) {
    NPU_handle* handle;
    NPU_Init(&handle, nullptr, model->data, model->size, neighbour);
    return handle;
}
inline int mcMorlinetMTK_NPURun(NPU_handle* handle, int, const NpuRunParam* run) { return NPU_Run(handle, run); }
inline int mcMorlinetMTK_NPURelease(int, NPU_handle* handle) { return NPU_UnInit(handle); }
