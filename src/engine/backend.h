// How the engine reaches a back end: one table of functions for nets, one for the device under them.
//
// Places in both tables are fixed, and an empty one means that the back end can't do it: callers get 101.
#pragma once
#include "engine/net_block.h"

struct TarnNetConfig;

struct TarnRuntimeTable {
    int (*create)(TarnNet** out, TarnNet*, uint32_t block_size, const void* weights, uint32_t weights_size, void* workspace,
                  uint32_t workspace_size, TarnNetConfig*);
    int (*forward)(TarnNet*, const void* options);
    int (*release)(TarnNet*);

    void (*set_input_data)(TarnNet*, uint32_t i, void* data);
    int (*get_input_tensor)(TarnNet*, uint32_t i, TarnTensor** tensor);
    int (*set_input_shape)(TarnNet*, uint32_t i, const int32_t* dims);
    void (*set_input_align)(TarnNet*, uint32_t i, const int32_t* align);
    void (*set_input_type)(TarnNet*, uint32_t i, uint32_t type);
    void (*set_input_layout)(TarnNet*, uint32_t i, uint32_t layout);
    float (*input_scale)(TarnNet*, uint32_t i);
    uint32_t (*input_zero_point)(TarnNet*, uint32_t i);

    void (*set_output_data)(TarnNet*, uint32_t i, void* data);
    int (*get_output_tensor)(TarnNet*, uint32_t i, TarnTensor** tensor);
    void (*set_output_shape)(TarnNet*, uint32_t i, const int32_t* dims);
    void (*set_output_align)(TarnNet*, uint32_t i, const int32_t* align);
    void (*set_output_type)(TarnNet*, uint32_t i, uint32_t type);
    void (*set_output_layout)(TarnNet*, uint32_t i, uint32_t layout);
    float (*output_scale)(TarnNet*, uint32_t i);
    uint32_t (*output_zero_point)(TarnNet*, uint32_t i);

    int (*reserved)(TarnNet*, void*);
    int (*create_with_workspace)(TarnNet** out, TarnNet*, uint32_t block_size, const void* weights, uint32_t weights_size,
                                 TarnNetConfig*);
    uint32_t (*input_dims)(TarnNet*, uint32_t i, int32_t* dims, uint32_t count);
    uint32_t (*output_dims)(TarnNet*, uint32_t i, int32_t* dims, uint32_t count);
    uint32_t (*query)(const TarnNet* net_or_header, uint32_t key);
    int (*set_scalar)(TarnNet*, uint32_t id, const void* value, uint32_t type);
    int (*attach_external)(TarnNet*, void* object, void* argument);
    int (*run_external)(TarnNet*, void*, void*);
    int (*finalize_device)(TarnNet*);
    int (*set_external_flag)(TarnNet*, int32_t on);
    int (*plan_partial_run)(TarnNet*, const uint32_t* inputs, uint32_t input_count, const uint32_t* outputs,
                            uint32_t output_count);
    int (*version)(uint32_t out[4]);
};
static_assert(sizeof(TarnRuntimeTable) == 31 * sizeof(void*));

// Fills any place that answers with a status.
inline constexpr auto not_offered = [](auto...) -> int { return tarn_unsupported; };

struct TarnDeviceTable {
    TarnDevice* (*get)(const TarnDeviceTable*);
    int (*init)(TarnDevice*);
    void (*teardown)(TarnDevice*, TarnNet*);                       // once for each net whose init has succeeded
    int (*create_tensor)(TarnDevice*, TarnNet*, uint32_t tensor);
    void (*release_tensor)(TarnDevice*, TarnNet*, uint32_t tensor);
    int (*create_net_state)(TarnDevice*, TarnNet*, uint32_t* state);
    int (*choose_kernel)(TarnDevice*, TarnNet*, uint32_t layer);   // 0 chosen, 1 none, 2 has one already
    int (*attach_external)(TarnDevice*, TarnNet*, void* argument);
    int (*finalize)(TarnDevice*, TarnNet*);
};
static_assert(sizeof(TarnDeviceTable) == 9 * sizeof(void*));

// One for each back end and process.
struct TarnDevice {
    const TarnDeviceTable* table;
    TarnBackendId backend;
};

const TarnRuntimeTable* tarn_backend_runtime_table(uint32_t backend);   // null: isn't built
const TarnDeviceTable* tarn_backend_device_table(uint32_t backend);
const char* tarn_backend_names();                                       // five, each with its closing zero
int tarn_device_attach(TarnDevice** device, uint32_t backend);          // a failure leaves no device
int tarn_device_detach(TarnDevice* device, TarnNet* net = nullptr);

extern const TarnRuntimeTable cpu_runtime_table, gpu_runtime_table, dsp_runtime_table, vpu_runtime_table;
extern const TarnDeviceTable cpu_device_table;
extern const TarnDeviceTable vulkan_device_table;

// Sets up the bridge from a sub-network to its runtime. The operators define it, like the registry.
constexpr uint32_t subnet_op_type = 64;
int tarn_subnet_create(TarnNet* net, uint32_t state, uint32_t layer, const TarnNetConfig* config);
