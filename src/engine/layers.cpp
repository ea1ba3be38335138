/*
 * Sets up layer records and tensors in a net's arena, stores what callers say about their buffers
 * in the edge layers, and brings shapes and kernels up to date. Setters raise inputs_changed or
 * outputs_changed when a kernel has to know of a change; tarn_net_reshape acts on these flags
 * before shapes are used. Layers and tensors are named by offsets into the net, and 0 stands for
 * none.
 */
#include "engine/layers.h"

#include <algorithm>
#include <cstring>

#include "engine/arena.h"

// Gives 0 when the arena has no room. Sizes start as 1, not 0, so dimensions that nobody sets
// don't alter the element count.
uint32_t tarn_tensor_alloc(TarnNet* net) {
    const uint32_t offset = tarn_arena_alloc(net, sizeof(TarnTensor));
    if (!offset) return 0;
    TarnTensor& tensor = *at<TarnTensor>(net, offset);
    tensor = {};
    tensor.type = TarnDataType::f32;
    for (int i = 0; i < dimensions; ++i) tensor.align[i] = 1, tensor.dims[i] = 1;
    tensor.scale = 1;
    return offset;
}

void tarn_tensor_free(TarnNet* net, uint32_t tensor) { tarn_arena_free(net, tensor, sizeof(TarnTensor)); }

// Leaves the lists empty and writes a type that the edge layers' set-up replaces with its own, so
// that has to come after this call.
void tarn_layer_init(TarnNet* net, TarnLayer* layer) {
    layer->type = named_by_id | 1;
    layer->state = 0;
    for (TarnIndexList* list : {&layer->outputs, &layer->inputs, &layer->constants}) tarn_list_alloc(net, list, 0);
}

// Only the constants belong to the layer, so only their tensors are freed, and before the list
// that names them. Of inputs and outputs just the lists go, and the record itself stays.
void tarn_layer_release(TarnNet* net, void* record) {
    TarnLayer* const layer = static_cast<TarnLayer*>(record);
    tarn_list_free(net, &layer->outputs);
    tarn_list_free(net, &layer->inputs);
    for (const uint32_t tensor : entries(net, layer->constants)) tarn_tensor_free(net, tensor);
    tarn_list_free(net, &layer->constants);
}

void tarn_input_layer_init(TarnNet* net, void* record) {
    TarnInputLayer* const layer = static_cast<TarnInputLayer*>(record);
    *layer = {};
    tarn_layer_init(net, &layer->edge.head);
    layer->edge.head.type = named_by_id | 7;
}

void tarn_output_layer_init(TarnNet* net, void* record) {
    TarnEdgeLayer* const layer = static_cast<TarnEdgeLayer*>(record);
    *layer = {};
    tarn_layer_init(net, &layer->head);
    layer->head.type = named_by_id | 8;
}

namespace {
TarnEdgeLayer& edge(TarnNet* net, uint32_t layer) { return *at<TarnEdgeLayer>(net, layer); }

// Marks the net when one of the values is new. The fields of a layer aren't aligned.
template <class Field> void set_fields(TarnNet* net, uint32_t flag, void* fields, const int32_t* values, int count) {
    // Copies the whole array out and back, even if count is smaller, so entries past count keep
    // their values and fields must have room for all dimensions.
    Field aligned[dimensions];
    std::memcpy(aligned, fields, sizeof aligned);
    if (set_some(aligned, values, count)) net->flags |= flag;
    std::memcpy(fields, aligned, sizeof aligned);
}

// One buffer in the place of another is no news to a kernel that looks for it in each run.
void set_data(TarnNet* net, uint32_t layer, uint32_t flag, void* data) {
    if (!layer || edge(net, layer).data == data) return;
    const TarnKernelRecord* const kernel = tarn_kernel_record(net, edge(net, layer).head.state);
    // Going from or to null is always news, since it changes whether there is a buffer at all.
    // Otherwise the flag is spared only if a kernel exists and says that it finds the buffer
    // itself.
    if (!edge(net, layer).data || !data || !kernel || !kernel->finds_buffer) net->flags |= flag;
    edge(net, layer).data = data;
}

void set_shape(TarnNet* net, uint32_t layer, uint32_t flag, const int32_t* dims) {
    if (!layer || !dims) return;
    // The layout already stored decides how many values are read, so a layout of another rank must
    // be set before the shape.
    set_fields<int32_t>(net, flag, edge(net, layer).dims, dims, rank_of(edge(net, layer).layout));
}

void set_align(TarnNet* net, uint32_t layer, uint32_t flag, const int32_t* align) {
    if (layer && align) set_fields<uint32_t>(net, flag, edge(net, layer).align, align, 4);
}

void set_type(TarnNet* net, uint32_t layer, uint32_t flag, uint32_t type) {
    if (!layer || edge(net, layer).type == TarnDataType(type)) return;
    edge(net, layer).type = TarnDataType(type);
    net->flags |= flag;
}

void set_layout(TarnNet* net, uint32_t layer, uint32_t flag, uint32_t layout) {
    if (!layer || edge(net, layer).layout == TarnLayout(layout)) return;
    edge(net, layer).layout = TarnLayout(layout);
    net->flags |= flag;
}

// Leaves *out as it was when there is no tensor.
void get_tensor(TarnNet* net, uint32_t tensor, TarnTensor** out) {
    if (out && tensor) *out = at<TarnTensor>(net, tensor);
}
}

// Drops trailing sizes below 2, but keeps at least one: 1, 3, 224, 224 and then ones gives 4. With
// out null, that count is all the caller gets.
uint32_t get_dims(const int32_t (&dims)[dimensions], int32_t* out, uint32_t capacity) {
    uint32_t count = dimensions;
    while (count > 1 && dims[count - 1] < 2) --count;
    if (!out) return count;
    // Tested before count is cut, so the closing 0 appears only if there is room behind all sizes.
    // With a capacity of 2, the example above yields 1, 3 and no 0.
    if (count < capacity) out[count] = 0;
    count = std::min(count, capacity);
    std::copy_n(dims, count, out);
    return count;
}

// Shapes enter the net here: the layer's sizes go to the tensor it feeds. All are checked first,
// so a size below 1 leaves the tensor unchanged.
int tarn_input_layer_shape(TarnNet* net, uint32_t layer) {
    if (!layer) return 0;
    const int32_t (&dims)[dimensions] = edge(net, layer).dims;
    if (std::any_of(dims, dims + dimensions, [](int32_t dim) { return dim < 1; })) return tarn_bad_argument;
    if (const uint32_t tensor = first(net, edge(net, layer).head.outputs))
        std::copy_n(dims, dimensions, at<TarnTensor>(net, tensor)->dims);
    return 0;
}

// Runs the other way: the net's result overwrites the sizes kept in the layer, so the layer that
// makes the tensor must have been shaped already.
int tarn_output_layer_shape(TarnNet* net, uint32_t layer) {
    if (!layer) return 0;
    if (const uint32_t tensor = first(net, edge(net, layer).head.inputs))
        std::copy_n(at<TarnTensor>(net, tensor)->dims, dimensions, edge(net, layer).dims);
    return 0;
}

void tarn_input_set_data(TarnNet* net, uint32_t layer, void* data) { set_data(net, layer, inputs_changed, data); }
void tarn_input_set_shape(TarnNet* net, uint32_t layer, const int32_t* dims) {
    set_shape(net, layer, inputs_changed, dims);
}
void tarn_input_set_align(TarnNet* net, uint32_t layer, const int32_t* align) {
    set_align(net, layer, inputs_changed, align);
}
void tarn_input_set_type(TarnNet* net, uint32_t layer, uint32_t type) { set_type(net, layer, inputs_changed, type); }
void tarn_input_set_layout(TarnNet* net, uint32_t layer, uint32_t layout) {
    set_layout(net, layer, inputs_changed, layout);
}
// An input layer's tensor is the first of its outputs, as it feeds the net; an output layer's is
// the first of its inputs.
void tarn_input_get_tensor(TarnNet* net, uint32_t layer, TarnTensor** tensor) {
    if (layer) get_tensor(net, first(net, edge(net, layer).head.outputs), tensor);
}
uint32_t tarn_input_get_dims(TarnNet* net, uint32_t layer, int32_t* dims, uint32_t count) {
    return get_dims(edge(net, layer).dims, dims, count);
}
void* tarn_input_host_data(TarnNet* net, uint32_t layer) { return layer ? edge(net, layer).data : nullptr; }

void tarn_output_set_data(TarnNet* net, uint32_t layer, void* data) { set_data(net, layer, outputs_changed, data); }
void tarn_output_set_shape(TarnNet* net, uint32_t layer, const int32_t* dims) {
    set_shape(net, layer, outputs_changed, dims);
}
void tarn_output_set_align(TarnNet* net, uint32_t layer, const int32_t* align) {
    set_align(net, layer, outputs_changed, align);
}
void tarn_output_set_type(TarnNet* net, uint32_t layer, uint32_t type) { set_type(net, layer, outputs_changed, type); }
void tarn_output_set_layout(TarnNet* net, uint32_t layer, uint32_t layout) {
    set_layout(net, layer, outputs_changed, layout);
}
void tarn_output_get_tensor(TarnNet* net, uint32_t layer, TarnTensor** tensor) {
    if (layer) get_tensor(net, first(net, edge(net, layer).head.inputs), tensor);
}
// An output's sizes follow from the inputs', so pending changes are worked through first. A
// failure there reads as 0 dimensions.
uint32_t tarn_output_get_dims(TarnNet* net, uint32_t layer, int32_t* dims, uint32_t count) {
    return tarn_net_reshape(net) ? 0 : get_dims(edge(net, layer).dims, dims, count);
}
void* tarn_output_host_data(TarnNet* net, uint32_t layer) { return tarn_input_host_data(net, layer); }

// Inputs come first and outputs last because shapes flow in that order.
std::array<const TarnArenaVector*, 3> lists_to_run(const TarnNet* net) {
    if (has_flag(net, runs_partially)) return {&net->partial_inputs, &net->partial_layers, &net->partial_outputs};
    return {&net->inputs, &net->layers, &net->outputs};
}

// A type without a shape function is passed over, but an unknown type is an error.
int tarn_net_shape_all(TarnNet* net) {
    return each_layer(net, lists_to_run(net), [&](uint32_t layer) -> int {
        const TarnOpTypeDescriptor* const type = tarn_op_type(net, layer);
        if (!type) return tarn_bad_argument;
        return type->shape ? type->shape(net, layer) : 0;
    });
}

int tarn_net_reshape(TarnNet* net) {
    if (!has_flag(net, inputs_changed | outputs_changed | must_reshape)) return 0;
    // Tells the kernels at the edges that a caller's buffer has changed. Here a layer without a
    // kernel is skipped, while the last pass below refuses it.
    const auto host_reshape = [&](uint32_t layer) {
        const uint32_t state = at<TarnLayer>(net, layer)->state;
        const TarnKernelRecord* const kernel = tarn_kernel_record(net, state);
        if (kernel && kernel->host_reshape) kernel->host_reshape(net, state, layer);
        return 0;
    };
    // Both walks cover the net's full lists, even for a partial run, because the flags are cleared
    // for all edges at once.
    if (has_flag(net, inputs_changed)) each_layer(net, net->inputs, host_reshape);
    if (has_flag(net, outputs_changed)) each_layer(net, net->outputs, host_reshape);
    // must_reshape is raised before the passes that can fail, so it remains set after an early
    // return. The changes themselves have been passed on and needn't be repeated.
    net->flags = (net->flags & ~(inputs_changed | outputs_changed)) | must_reshape;

    // All shapes are settled before any kernel's reshape, so a kernel can rely on the sizes of its
    // inputs and outputs.
    if (const int status = tarn_net_shape_all(net)) return status;
    const int status = each_layer(net, lists_to_run(net), [&](uint32_t layer) -> int {
        const uint32_t state = at<TarnLayer>(net, layer)->state;
        const TarnKernelRecord* const kernel = tarn_kernel_record(net, state);
        if (!kernel) return tarn_bad_argument;
        return kernel->reshape ? kernel->reshape(net, state, layer) : 0;
    });
    if (!status) net->flags &= ~must_reshape;      // else the next run has to try again
    return status;
}
