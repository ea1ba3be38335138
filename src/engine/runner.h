// The passes over a net that all back ends are made of: memory, preparation, running.
//
//     ForwardCursor cursor = {};                                       // a run that can stop between two layers
//     while ((status = tarn_net_forward_steps(net, nullptr, &cursor, &hook)) == 6) ...
//
// A net is driven by one thread at a time; nothing here locks.
#pragma once
#include "engine/layers.h"

uint32_t tarn_net_input_layer(TarnNet* net, uint32_t i);        // 0: no such layer
uint32_t tarn_net_output_layer(TarnNet* net, uint32_t i);
void* tarn_net_input_host_data(TarnNet* net, uint32_t i);
void* tarn_net_output_host_data(TarnNet* net, uint32_t i);
void* tarn_net_weights_base(TarnNet* net);
void* tarn_net_workspace_base(TarnNet* net);                    // null on the CPU

// Life of a net. Each pass ends with the first status that isn't 0; those that release carry on. A failed preparation has
// taken itself back, in the layer or the net state that failed too: only a prepared net gets unprepared.
int tarn_net_create_tensor_memory(TarnNet* net);
int tarn_net_release_tensor_memory(TarnNet* net);
int tarn_net_prepare(TarnNet* net);
int tarn_net_unprepare(TarnNet* net);
int tarn_net_clear_host_data(TarnNet* net);

// Building a net in memory, and taking it apart.
int tarn_net_generate_op_envs(TarnNet* net);                    // a kernel for every layer
int tarn_layer_generate_op_env(TarnDevice* device, TarnNet* net, uint32_t layer);
int tarn_net_state_visit_tensors(TarnNet* net);
int tarn_net_free_all(TarnNet* net);

struct ForwardCursor {
    uint32_t layer, list;        // the next one to run
    uint32_t phase;              // 0 not started, 1 under way, 2 over
    uint32_t stop;               // the hook sets it: return 6 before the next layer
};
struct ForwardHook {
    void (*after_layer)(ForwardCursor*);
};
int tarn_net_forward(TarnNet* net, const void* options);
int tarn_net_forward_steps(TarnNet* net, const void* options, ForwardCursor* cursor, const ForwardHook* hook);

// Level 1: external objects; 2: partial runs too.
inline bool may_extend(const TarnNet* net, uint32_t level) {
    return has_flag(net, has_extension) && net->extension >= level;
}
int tarn_net_attach_external(TarnNet* net, void* object, void* argument);
int tarn_net_device_finalize(TarnNet* net);
int tarn_net_set_external_flag(TarnNet* net, int32_t on);

// Parameters of layers that a caller may change by an ID. IDs are added in ascending order.
int tarn_net_add_scalar_id(TarnNet* net, uint32_t id);
void tarn_net_add_scalar_value(TarnNet* net, uint32_t place);
uint32_t tarn_net_scalar_find(TarnNet* net, uint32_t id);
void tarn_net_set_scalar(TarnNet* net, uint32_t id, const void* value, uint32_t type);

void tarn_net_heap_report(TarnNet* net);
