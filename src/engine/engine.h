// Runs neural networks.
//
// A model is two blobs: a graph, which is copied into memory of the caller's and becomes the net, and its weights, which
// stay where they are. Their sizes stand in the graph's first 160 bytes.
//
//     TarnNet* net;
//     int status = Tarn_Net_Create(&net, graph, graph_size, weights, weights_size, workspace, workspace_size, nullptr);
//     Tarn_Net_SetInputData(net, 0, image);
//     Tarn_Net_SetOutputData(net, 0, mask);
//     status = Tarn_Net_Forward(net, nullptr);
//     Tarn_Net_Release(net);
//
// The graph's memory is aligned to 8 bytes, the workspace to 16, and the weights to 128 if a GPU is to read them.
//
// A net is used by one thread at a time. A failed creation leaves nothing behind, and a null net.
#pragma once
#include "engine/net_block.h"

// Set-up of a net. Options are bits 0 … 255.
struct TarnNetConfig {
    uint32_t size;
    uint32_t mode;
    uint32_t option;
    int32_t device_type;       // Vulkan: −1 any
    uint8_t reserved[8];
    uint32_t flag;
    uint32_t reserved2;
    uint8_t options[32];
};
static_assert(sizeof(TarnNetConfig) == 64 && offsetof(TarnNetConfig, options) == 32);
TarnNetConfig* Tarn_Config_Init(TarnNetConfig* config, uint32_t size);     // null: size is below 64
int Tarn_Config_SetMode(TarnNetConfig* config, uint32_t mode);
int Tarn_Config_SetOption(TarnNetConfig* config, uint32_t option);
int Tarn_Config_ClearOption(TarnNetConfig* config, uint32_t option);
int Tarn_Config_EnableFlag(TarnNetConfig* config);
int Tarn_Config_DisableFlag(TarnNetConfig* config);

struct TarnRunConfig {
    uint32_t size, option1, option2, device_type;
};
TarnRunConfig* Tarn_RunConfig_Init(TarnRunConfig* config, uint32_t size);  // null: size is below 16
int Tarn_RunConfig_SetOption1(TarnRunConfig* config, uint32_t value);
int Tarn_RunConfig_SetOption2(TarnRunConfig* config, uint32_t value);
int Tarn_RunConfig_SetDeviceType(TarnRunConfig* config, uint32_t value);

uint32_t Tarn_Net_GetHeaderSize();
enum NetInfo : uint32_t { info_block_size = 1, info_weights_size = 2, info_workspace_size = 3, info_backend = 4 };
uint64_t Tarn_Net_GetInfo(const void* header, uint32_t key);
int Tarn_Net_CheckCompatible(const void* header, const void* weights, uint32_t version[4]);
void Tarn_GetVersion(uint32_t version[4]);
int Tarn_Backend_GetVersion(uint32_t backend, uint32_t version[4]);
int Tarn_SetPathString(const char* path);

int Tarn_Net_Create(TarnNet** net, void* block, uint32_t block_size, const void* weights, uint32_t weights_size,
                    void* workspace, uint32_t workspace_size, TarnNetConfig* config);
// The engine takes the workspace from the heap.
int Tarn_Net_CreateEx(TarnNet** net, void* block, uint32_t block_size, const void* weights, uint32_t weights_size,
                      TarnNetConfig* config);
int Tarn_Net_Forward(TarnNet* net, const void* options);
int Tarn_Net_Release(TarnNet* net);

// A caller's buffers: types and layouts are TarnDataType and TarnLayout, dimensions N, C, H, W (, D), and alignments
// round rows, planes and items up, in elements. Of several camera images in one buffer, each begins two luma planes
// after the one before on the CPU, and right behind its chroma on the GPUs.
int Tarn_Net_SetInputData(TarnNet* net, uint32_t i, void* data);
int Tarn_Net_GetInputTensor(TarnNet* net, uint32_t i, TarnTensor** tensor);
int Tarn_Net_SetInputShape(TarnNet* net, uint32_t i, const int32_t* dims);
int Tarn_Net_SetInputParams(TarnNet* net, uint32_t i, const int32_t* alignments);
int Tarn_Net_SetInputDataType(TarnNet* net, uint32_t i, uint32_t type);
int Tarn_Net_SetInputLayout(TarnNet* net, uint32_t i, uint32_t layout);
float Tarn_Net_GetInputScale(TarnNet* net, uint32_t i);
uint32_t Tarn_Net_GetInputZeroPoint(TarnNet* net, uint32_t i);
uint32_t Tarn_Net_GetInputDims(TarnNet* net, uint32_t i, int32_t* dims, uint32_t count);

int Tarn_Net_SetOutputData(TarnNet* net, uint32_t i, void* data);
int Tarn_Net_GetOutputTensor(TarnNet* net, uint32_t i, TarnTensor** tensor);
int Tarn_Net_SetOutputShape(TarnNet* net, uint32_t i, const int32_t* dims);
int Tarn_Net_SetOutputParams(TarnNet* net, uint32_t i, const int32_t* alignments);
int Tarn_Net_SetOutputDataType(TarnNet* net, uint32_t i, uint32_t type);
int Tarn_Net_SetOutputLayout(TarnNet* net, uint32_t i, uint32_t layout);
float Tarn_Net_GetOutputScale(TarnNet* net, uint32_t i);
uint32_t Tarn_Net_GetOutputZeroPoint(TarnNet* net, uint32_t i);
uint32_t Tarn_Net_GetOutputDims(TarnNet* net, uint32_t i, int32_t* dims, uint32_t count);

// What only some back ends do; tarn_unsupported from the others.
int Tarn_Net_Reserved(TarnNet* net, void* argument);
int Tarn_Net_SetScalar(TarnNet* net, uint32_t id, const void* value, uint32_t type);
int Tarn_Net_AttachExternal(TarnNet* net, void* object, void* argument);
int Tarn_Net_RunExternal(TarnNet* net, void* argument, void* argument2);
int Tarn_Net_FinalizeDevice(TarnNet* net);
int Tarn_Net_SetExternalFlag(TarnNet* net, int32_t on);
int Tarn_Net_PlanPartialRun(TarnNet* net, const uint32_t* inputs, uint32_t input_count, const uint32_t* outputs,
                            uint32_t output_count);
