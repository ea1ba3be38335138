// What the operators share: a layer's tensors and constants, and the making of an operator's records.
//
//     struct Parameters { TarnLayer head; uint32_t groups = 1; ... };             // packed, as stored in a model
//     const TarnOpTypeDescriptor op_desc_shuffle = op_type<Parameters, 0x3a>(18, copy_four);
//     const TarnKernelRecord cpu_kernel_shuffle = cpu_kernel<KernelState<1>, 0x103>(run);
//     const Operator op_shuffle = {"ShuffleChannel", &op_desc_shuffle, {&cpu_kernel_shuffle}};
#pragma once
#include <new>

#include "engine/cpu_plan.h"
#include "engine/layers.h"
#include "ops/frame/view.h"

namespace ops {
inline TarnTensor& tensor_at(TarnNet* net, uint32_t offset) { return *at<TarnTensor>(net, offset); }
inline TarnTensor& input(TarnNet* net, uint32_t layer, size_t i = 0) {
    return tensor_at(net, entries(net, at<TarnLayer>(net, layer)->inputs)[i]);
}
inline TarnTensor& output(TarnNet* net, uint32_t layer, size_t i = 0) {
    return tensor_at(net, entries(net, at<TarnLayer>(net, layer)->outputs)[i]);
}
inline uint32_t input_count(TarnNet* net, uint32_t layer) { return at<TarnLayer>(net, layer)->inputs.count; }
inline uint32_t output_count(TarnNet* net, uint32_t layer) { return at<TarnLayer>(net, layer)->outputs.count; }
inline uint32_t constant_count(TarnNet* net, uint32_t layer) { return at<TarnLayer>(net, layer)->constants.count; }
TarnTensor* constant(TarnNet* net, uint32_t layer, size_t i);         // null: the layer has no such constant

// So many elements of a constant, however they are packed. Null: it holds another type, or the weights end before.
const void* stored_data(const TarnNet* net, const TarnTensor& constant, DataType type, uint64_t elements);
// A constant by its own shape and alignments; without data where that would be null.
TensorView stored_view(const TarnNet* net, const TarnTensor& constant, DataType type);
// Null also for a constant that is missing, or has fewer elements: shapes may have changed since it was made.
const void* constant_data(TarnNet* net, uint32_t layer, size_t i, DataType type, int64_t elements);
template <class T> const T* constant_data(TarnNet* net, uint32_t layer, size_t i, int64_t elements) {
    return static_cast<const T*>(constant_data(net, layer, i, type_of<T>, elements));
}

// Operator types.
template <class Parameters, uint32_t id> void init_layer(TarnNet* net, void* record) {
    Parameters* const layer = new (record) Parameters;                // with the defaults that it declares
    tarn_layer_init(net, &layer->head);
    layer->head.type = named_by_id | id;
}
template <class Parameters, uint32_t id>
constexpr TarnOpTypeDescriptor op_type(uint32_t number, int (*shape)(TarnNet*, uint32_t),
                                       int (*check)(TarnNet*, uint32_t) = tarn_op_return_zero) {
    return {{RecordKind::op_type, id, sizeof(Parameters), init_layer<Parameters, id>, tarn_layer_release},
            number, check, shape};
}
// Refuses dimensions below 1, and those that don't fit. The fifth stays as it is.
int set_shape(TarnTensor& tensor, int64_t n, int64_t c, int64_t h, int64_t w);
// One input, one output of the same shape. The first leaves the fifth dimension as it is.
int copy_four(TarnNet* net, uint32_t layer);
int copy_five(TarnNet* net, uint32_t layer);
inline int tarn_op_return_one(TarnNet*, uint32_t) { return 1; }

// Kernel states begin with their tag. On the CPU the second word is where the layer's scratch lies, and the last one
// how large it is; 0: nobody has planned it.
#pragma pack(push, 1)
template <int words> struct KernelState {
    Word tag;
    uint32_t scratch;
    uint32_t more[words - 3];
    uint32_t scratch_size;
};
template <> struct KernelState<1> {
    Word tag;
};
template <> struct KernelState<2> {
    Word tag;
    uint32_t reserved;
};
#pragma pack(pop)

template <class State, uint32_t id> void init_state(TarnNet*, void* record) {
    State* const state = new (record) State{};
    state->tag = named_by_id | id;
}
template <class State> void place_scratch(void* record, uint32_t offset, uint32_t size) {
    State* const state = static_cast<State*>(record);
    state->scratch = offset;
    state->scratch_size = size;
}
// A mismatch: it lies outside the net's share of the workspace, or where the layer's own tensors are.
int check_scratch(TarnNet* net, uint32_t layer, uint32_t offset, uint32_t size);
// The net's share of the workspace begins somewhere: from prepare to unprepare, scratch is counted from the workspace.
template <class State> int prepare_scratch(TarnNet* net, uint32_t state, uint32_t layer, uint32_t net_state) {
    State& s = *at<State>(net, state);
    const int status = check_scratch(net, layer, s.scratch, s.scratch_size);
    s.scratch += at<TarnCpuNetState>(net, net_state)->offset;      // also after a failure, which unprepare follows too
    return status;
}
template <class State> int unprepare_scratch(TarnNet* net, uint32_t state, uint32_t, uint32_t net_state) {
    at<State>(net, state)->scratch -= at<TarnCpuNetState>(net, net_state)->offset;
    return tarn_ok;
}
int tarn_kernel_return_zero(TarnNet*, uint32_t, uint32_t, uint32_t);

bool outgrows_plan(const TarnTensor& tensor);
// After shapes have changed: no room when an output, or the scratch, has outgrown what the memory plan holds for it.
int fits_plan(TarnNet* net, uint32_t layer);
template <class State> int reshape_within_plan(TarnNet* net, uint32_t state, uint32_t layer) {
    if (const int status = fits_plan(net, layer)) return status;
    const TarnKernelRecord* const kernel = tarn_kernel_record(net, state);
    const uint32_t planned = at<State>(net, state)->scratch_size;
    return kernel->scratch && planned && kernel->scratch(net, layer) + 16 > planned ? tarn_no_room : tarn_ok;
}

// `scratch` tells the most bytes that a run needs, for the present shapes or any smaller ones: a net takes every input
// up to the size that it was planned for.
template <class State, uint32_t id>
constexpr TarnKernelRecord cpu_kernel(int (*run)(TarnNet*, uint32_t, uint32_t),
                                      uint64_t (*scratch)(TarnNet*, uint32_t) = nullptr) {
    TarnKernelRecord kernel = {};
    kernel.record = {RecordKind::kernel, id, sizeof(State), init_state<State, id>, tarn_kernel_noop};
    kernel.prepare = kernel.unprepare = tarn_kernel_return_zero;
    kernel.reshape = [](TarnNet* net, uint32_t, uint32_t layer) { return fits_plan(net, layer); };
    kernel.run = run;
    if constexpr (requires { &State::scratch_size; })
        if (scratch) {
            kernel.prepare = prepare_scratch<State>;
            kernel.unprepare = unprepare_scratch<State>;
            kernel.reshape = reshape_within_plan<State>;
            kernel.scratch = scratch;
            kernel.place_scratch = place_scratch<State>;
        }
    return kernel;
}
}
