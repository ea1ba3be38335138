// Makes a kernel's record from its run.
//
//     const TarnKernelRecord cpu_kernel_shuffle = cpu_kernel<KernelState<1>, 0x103>(run);
//     const Operator op_shuffle = {"ShuffleChannel", &op_desc_shuffle, {&cpu_kernel_shuffle}};
#pragma once
#include <new>

#include "engine/cpu_plan.h"
#include "ops/frame/layer.h"

namespace ops {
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

// While a net is opened: whether it hasn't been open before. Its states then hold whatever the stored model has there.
bool is_new(const TarnNet* net);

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
// After shapes have changed: no room when an output has outgrown what the memory plan holds for it.
int fits_plan(TarnNet* net, uint32_t layer);
int reshape_within_plan(TarnNet* net, uint32_t state, uint32_t layer);

// `scratch` tells the most bytes that a run needs, for the present shapes or any smaller ones: a net takes nothing from
// the heap for an input up to the size that it was planned for.
template <class State, uint32_t id>
constexpr TarnKernelRecord cpu_kernel(int (*run)(TarnNet*, uint32_t, uint32_t),
                                      uint64_t (*scratch)(TarnNet*, uint32_t) = nullptr) {
    TarnKernelRecord kernel = {};
    kernel.record = {RecordKind::kernel, id, sizeof(State), init_state<State, id>, tarn_kernel_noop};
    kernel.prepare = kernel.unprepare = tarn_kernel_return_zero;
    kernel.reshape = reshape_within_plan;
    kernel.run = run;
    if constexpr (requires { &State::scratch_size; })
        if (scratch) {
            kernel.prepare = prepare_scratch<State>;
            kernel.unprepare = unprepare_scratch<State>;
            kernel.scratch = scratch;
            kernel.place_scratch = place_scratch<State>;
        }
    return kernel;
}
}
