// Tensors and layers of a net, the two kinds of layers at its edges, and how a new input shape travels through it.
#pragma once
#include <array>

#include "engine/registry.h"

// 0: the block is full.
uint32_t tarn_tensor_alloc(TarnNet* net);
void tarn_tensor_free(TarnNet* net, uint32_t tensor);

// What init and release of every operator type share.
void tarn_layer_init(TarnNet* net, TarnLayer* layer);
void tarn_layer_release(TarnNet* net, void* layer);

// Where a caller's data enters or leaves: his buffer as he describes it. The tensor beside it has the engine's own
// type and layout.
#pragma pack(push, 1)
struct TarnEdgeLayer {
    TarnLayer head;
    void* data = nullptr;
    TarnDataType type = TarnDataType::f32;
    TarnLayout layout = TarnLayout::nchw;
    uint32_t align[5] = {1, 1, 1, 1, 1};       // elements
    int32_t dims[dimensions] = {1, 1, 1, 1, 1};
};
struct TarnInputLayer {
    TarnEdgeLayer edge;
    uint64_t reserved = 0;
    float scale = 0;
    uint32_t zero_point = 0;
};
#pragma pack(pop)
static_assert(sizeof(TarnEdgeLayer) == 88 && offsetof(TarnEdgeLayer, align) == 48 && offsetof(TarnEdgeLayer, dims) == 68);
static_assert(sizeof(TarnInputLayer) == 104 && offsetof(TarnInputLayer, scale) == 96);

void tarn_input_layer_init(TarnNet* net, void* layer);
void tarn_output_layer_init(TarnNet* net, void* layer);
int tarn_input_layer_shape(TarnNet* net, uint32_t layer);
int tarn_output_layer_shape(TarnNet* net, uint32_t layer);

// Setters mark the net as changed only when a value differs. They stop at the first value below 1; a fifth dimension
// counts for layouts that have one.
void tarn_input_set_data(TarnNet* net, uint32_t layer, void* data);
void tarn_input_set_shape(TarnNet* net, uint32_t layer, const int32_t* dims);
void tarn_input_set_align(TarnNet* net, uint32_t layer, const int32_t* align);
void tarn_input_set_type(TarnNet* net, uint32_t layer, uint32_t type);
void tarn_input_set_layout(TarnNet* net, uint32_t layer, uint32_t layout);
void tarn_input_get_tensor(TarnNet* net, uint32_t layer, TarnTensor** tensor);
// The dimensions up to the last one above 1. Copies at most `count`, and returns how many there are, or were copied.
uint32_t tarn_input_get_dims(TarnNet* net, uint32_t layer, int32_t* dims, uint32_t count);
void* tarn_input_host_data(TarnNet* net, uint32_t layer);

void tarn_output_set_data(TarnNet* net, uint32_t layer, void* data);
void tarn_output_set_shape(TarnNet* net, uint32_t layer, const int32_t* dims);
void tarn_output_set_align(TarnNet* net, uint32_t layer, const int32_t* align);
void tarn_output_set_type(TarnNet* net, uint32_t layer, uint32_t type);
void tarn_output_set_layout(TarnNet* net, uint32_t layer, uint32_t layout);
void tarn_output_get_tensor(TarnNet* net, uint32_t layer, TarnTensor** tensor);
// Of the shapes set last; 0: they don't fit the net.
uint32_t tarn_output_get_dims(TarnNet* net, uint32_t layer, int32_t* dims, uint32_t count);
void* tarn_output_host_data(TarnNet* net, uint32_t layer);

// The rules of these setters and getters, for records of any kind. True: a value was new.
constexpr int rank_of(TarnLayout layout) { return layout == TarnLayout::ncdhw || layout == TarnLayout::ndhwc ? 5 : 4; }
template <class Field> bool set_some(Field* fields, const int32_t* values, int count) {
    bool changed = false;
    for (int i = 0; i < count && values[i] >= 1; ++i) {
        changed |= fields[i] != Field(values[i]);
        fields[i] = Field(values[i]);
    }
    return changed;
}
uint32_t get_dims(const int32_t (&dims)[dimensions], int32_t* out, uint32_t capacity);

// Visits the layers in the order in which they run; the first status that isn't 0 ends the walk.
template <class Visit> int each_layer(TarnNet* net, const TarnArenaVector& list, Visit&& visit) {
    for (const uint32_t layer : entries(net, list))
        if (const int status = visit(layer)) return status;
    return 0;
}
template <class Visit> int each_layer(TarnNet* net, const std::array<const TarnArenaVector*, 3>& lists, Visit&& visit) {
    for (const TarnArenaVector* list : lists)
        if (const int status = each_layer(net, *list, visit)) return status;
    return 0;
}
template <class Visit> int each_layer(TarnNet* net, Visit&& visit) {
    return each_layer(net, {&net->inputs, &net->layers, &net->outputs}, visit);
}

// What a run goes through: all layers, or those of a partial plan.
std::array<const TarnArenaVector*, 3> lists_to_run(const TarnNet* net);

int tarn_net_shape_all(TarnNet* net);
int tarn_net_reshape(TarnNet* net);      // does nothing while no setting has changed
