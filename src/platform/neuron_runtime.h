// What the library calls of the phone's neural runtime, libneuron_runtime.so, which it loads at run time. The functions
// that are linked under these names are our own (ai/runtime).
//
//     void* runtime;
//     NeuronRuntime_create(&options, &runtime);                       // every call answers 0 when it's done
//     NeuronRuntime_loadNetworkFromBuffer(runtime, network, size);    // compiled for this phone's neural unit
//     NeuronRuntime_setInput(runtime, 0, input, bytes, neuron_plain_memory);
//     NeuronRuntime_setOutput(runtime, 0, output, bytes, neuron_plain_memory);
//     NeuronRuntime_inference(runtime);
//     NeuronRuntime_release(runtime);
#pragma once
#include <cstddef>
#include <cstdint>

constexpr uint32_t neuron_unit = 4;   // as a device

struct NeuronEnvironment {
    uint32_t device;
    uint32_t reserved[15];
};

struct NeuronQoS {
    int32_t preference;            // 0 … 2
    int32_t priority;
    uint8_t boost;                 // 0 … 100
    int32_t power_off_ms;          // after the last run; −1: as the runtime likes
    uint32_t reserved[12];
};

constexpr int32_t neuron_plain_memory = -1;   // otherwise the handle of a shared buffer

extern "C" {
int NeuronRuntime_create(const NeuronEnvironment* environment, void** runtime);
int NeuronRuntime_loadNetworkFromBuffer(void* runtime, const void* network, size_t size);
int NeuronRuntime_setQoSOption(void* runtime, const NeuronQoS* options);
int NeuronRuntime_getInputSize(void* runtime, uint64_t index, size_t* bytes);
int NeuronRuntime_setInput(void* runtime, uint64_t index, const void* buffer, size_t bytes, int32_t attribute);
int NeuronRuntime_getOutputSize(void* runtime, uint64_t index, size_t* bytes);
int NeuronRuntime_setOutput(void* runtime, uint64_t index, void* buffer, size_t bytes, int32_t attribute);
int NeuronRuntime_inference(void* runtime);
void NeuronRuntime_release(void* runtime);
int NeuronRuntime_getVersion(uint32_t version[4]);

// Of our own runtime alone. In place of loading: takes the network of another instance, which may run at the same time.
// They share its threads, and what those work in.
void NeuronRuntime_shareNetwork(void* runtime, void* other);
void NeuronRuntime_rest(void* runtime);       // holds less memory until the next run, of whichever instance
}
