/*
 * Walks a net's layers and tensors to create and release their memory, prepare and run kernels,
 * and take the net apart. Layers and states are offsets into the net block; tarn_kernel_record
 * turns a state into the functions to call, and device_table leads to what the device does itself.
 * Tensor memory comes before tarn_net_prepare, which comes before running. The scalar functions
 * change stored parameters between runs and flag the net for a new reshape when a value differs.
 */
#include "engine/runner.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "engine/arena.h"
#include "engine/backend.h"
#include "engine/external.h"

namespace {
template <class Visit> int each_owned_tensor(TarnNet* net, Visit&& visit) {
    return each_layer(net, [&](uint32_t layer) {
        for (const uint32_t tensor : entries(net, at<TarnLayer>(net, layer)->constants))
            if (const int status = visit(tensor)) return status;
        return 0;
    });
}

const TarnDeviceTable& device_table(TarnNet* net) { return *net->device->table; }

// Takes back what prepare has done, which got as far as some of the layers.
void unprepare(TarnNet* net, const TarnNetStateRecord& state, uint32_t layers) {
    // Goes over all tensors, even if bind failed on the first, so a back end's unbind has to
    // accept one that was never bound.
    for (const uint32_t tensor : entries(net, net->tensors)) state.unbind(net, net->net_state, tensor);
    each_layer(net, [&](uint32_t layer) {
        // Stops after the given number of layers: with 3, the count falls to 0 in the third visit
        // and the fourth ends the walk.
        if (layers-- == 0) return 1;
        const uint32_t kernel_state = at<TarnLayer>(net, layer)->state;
        if (const TarnKernelRecord* const kernel = tarn_kernel_record(net, kernel_state))
            kernel->unprepare(net, kernel_state, layer, net->net_state);
        // What the kernel's unprepare returned is dropped, so one failure doesn't keep the later
        // layers from their turn.
        return 0;
    });
    state.finish(net, net->net_state);
}
}

uint32_t tarn_net_input_layer(TarnNet* net, uint32_t i) {
    // 0 stands for a null net as well as for a number past the end, and the host data getters
    // below hand that 0 on.
    return net && i < net->inputs.size ? uint32_t(entries(net, net->inputs)[i]) : 0;
}
uint32_t tarn_net_output_layer(TarnNet* net, uint32_t i) {
    return net && i < net->outputs.size ? uint32_t(entries(net, net->outputs)[i]) : 0;
}
void* tarn_net_input_host_data(TarnNet* net, uint32_t i) {
    return tarn_input_host_data(net, tarn_net_input_layer(net, i));
}
void* tarn_net_output_host_data(TarnNet* net, uint32_t i) {
    return tarn_output_host_data(net, tarn_net_output_layer(net, i));
}
void* tarn_net_weights_base(TarnNet* net) { return reinterpret_cast<void*>(net->weights + 8); }
void* tarn_net_workspace_base(TarnNet* net) {
    // The stored address lies 8 bytes below the first usable one; allocate_workspace stores it
    // that way too.
    return net->backend == TarnBackendId::cpu ? nullptr : reinterpret_cast<void*>(net->workspace + 8);
}

int tarn_net_create_tensor_memory(TarnNet* net) {
    return each_owned_tensor(net, [&](uint32_t tensor) {
        return device_table(net).create_tensor(net->device, net, tensor);
    });
}

int tarn_net_release_tensor_memory(TarnNet* net) {
    each_owned_tensor(net, [&](uint32_t tensor) {
        // The comma drops the status, so the walk reaches every constant even when one can't be
        // released.
        return device_table(net).release_tensor(net->device, net, tensor), 0;
    });
    return 0;
}

int tarn_net_prepare(TarnNet* net) {
    // A net without a net state has nothing to prepare, which counts as success.
    if (!net->net_state) return 0;
    const TarnNetStateRecord* const state = tarn_net_state_record(net);
    if (!state) return tarn_bad_argument;
    int status = state->prepare(net, net->net_state);
    for (const uint32_t tensor : entries(net, net->tensors))
        if (!status) status = state->bind(net, net->net_state, tensor);
    uint32_t begun = 0;                        // a layer that fails may hold something too
    if (!status)
        status = each_layer(net, [&](uint32_t layer) {
            const uint32_t kernel_state = at<TarnLayer>(net, layer)->state;
            const TarnKernelRecord* const kernel = tarn_kernel_record(net, kernel_state);
            // Counted before the kernel is called, so that unprepare includes the layer that
            // fails. If the third layer fails, begun is 3; if a bind fails, it is 0 and no kernel
            // is called.
            ++begun;
            return kernel ? kernel->prepare(net, kernel_state, layer, net->net_state) : int{tarn_bad_argument};
        });
    if (status) unprepare(net, *state, begun);
    return status;
}

int tarn_net_unprepare(TarnNet* net) {
    // UINT32_MAX is more than the layers of a net, so the walk covers them all.
    if (const TarnNetStateRecord* const state = tarn_net_state_record(net)) unprepare(net, *state, UINT32_MAX);
    return 0;
}

int tarn_net_clear_host_data(TarnNet* net) {
    // Only the pointers are dropped; the memory behind them isn't freed here.
    for (const TarnArenaVector* list : {&net->inputs, &net->outputs})
        for (const uint32_t layer : entries(net, *list)) at<TarnEdgeLayer>(net, layer)->data = nullptr;
    return 0;
}

int tarn_layer_generate_op_env(TarnDevice* device, TarnNet* net, uint32_t layer) {
    const int status = device->table->choose_kernel(device, net, layer);
    const TarnOpTypeDescriptor* const type = tarn_op_type(net, layer);
    if (status) std::printf("Generate OpEnv for Op Type : %d failed!\n", type ? int(type->op_type) : -1);
    return status;
}

int tarn_net_generate_op_envs(TarnNet* net) {
    return each_layer(net, [&](uint32_t layer) { return tarn_layer_generate_op_env(net->device, net, layer); });
}

int tarn_net_state_visit_tensors(TarnNet* net) {
    if (const TarnNetStateRecord* const state = tarn_net_state_record(net))
        for (const uint32_t tensor : entries(net, net->tensors)) state->bind(net, net->net_state, tensor);
    return 0;
}

int tarn_net_free_all(TarnNet* net) {
    // A layer's constants go with the layer: they mustn't be freed again as tensors of the net.
    each_owned_tensor(net, [&](uint32_t tensor) {
        const std::span<Word> all = entries(net, net->tensors);
        const auto found = std::find(all.begin(), all.end(), tensor);
        if (found != all.end()) tarn_vec_erase(net, &net->tensors, uint32_t(found - all.begin()));
        return 0;
    });
    for (TarnArenaVector* list : {&net->inputs, &net->layers, &net->outputs}) {
        for (const uint32_t layer : entries(net, *list)) tarn_kernel_state_release(net, layer);
        tarn_vec_free(net, list);
    }
    // Only tensors that no layer owns are left by now.
    for (const uint32_t tensor : entries(net, net->tensors)) tarn_tensor_free(net, tensor);
    tarn_vec_free(net, &net->tensors);
    return 0;
}

int tarn_net_forward(TarnNet* net, const void* options) {
    return tarn_net_forward_steps(net, options, nullptr, nullptr);
}

// Runs the layers of up to three lists in order, starting either with a reshape or where the
// cursor stands. A run stopped after layer 4 of list 1 leaves {5, 1, 1, stop} and goes on with
// layer 5; if the list has only five layers, the inner loop ends at once and list 2 starts at 0.
int tarn_net_forward_steps(TarnNet* net, const void* options, ForwardCursor* cursor, const ForwardHook* hook) {
    if (cursor && cursor->phase > 1) return 0;
    uint32_t list = 0, next = 0;
    // A resumed run neither reshapes nor looks at options: both belong to its first call.
    if (cursor && cursor->phase == 1) {
        list = cursor->list;
        next = cursor->layer;
    } else {
        if (has_flag(net, has_extension)) net->options = options;
        else if (options) return tarn_unsupported;
        if (const int status = tarn_net_reshape(net)) return status;
    }
    const std::array<const TarnArenaVector*, 3> lists = lists_to_run(net);
    // next goes back to 0 only when the list changes, so a resumed position holds for the first
    // list alone.
    for (; list < 3; ++list, next = 0)
        for (; next < lists[list]->size; ++next) {
            const uint32_t layer = entries(net, *lists[list])[next], state = at<TarnLayer>(net, layer)->state;
            const TarnKernelRecord* const kernel = tarn_kernel_record(net, state);
            const int status = kernel ? kernel->run(net, state, layer) : int{tarn_bad_argument};
            // A kernel that was interrupted runs again in the next call. After another failure the
            // cursor goes back to phase 0, so the next call starts over with the reshape.
            if (status) {
                if (cursor && status == tarn_interrupted)
                    *cursor = {next, list, 1, cursor->stop};   // the same layer once more
                else if (cursor) *cursor = {0, 0, 0, cursor->stop};
                return status;
            }
            // A hook without a cursor is never called.
            if (!cursor || !hook) continue;
            hook->after_layer(cursor);
            // stop is kept in the cursor, not cleared. Unless the hook or the caller clears it,
            // the next call returns after one more layer.
            if (cursor->stop) {
                *cursor = {next + 1, list, 1, cursor->stop};
                return tarn_interrupted;
            }
        }
    return 0;
}

// The object itself isn't used here: the caller has to have stored it in the net. The device goes
// first, then the kernels; here a layer without a kernel or a finish is skipped, whereas a run
// fails on a missing kernel.
int tarn_net_attach_external(TarnNet* net, void*, void* argument) {
    const TarnDeviceTable& table = device_table(net);
    if (table.attach_external)
        if (const int status = table.attach_external(net->device, net, argument)) return status;
    return each_layer(net, [&](uint32_t layer) {
        const uint32_t state = at<TarnLayer>(net, layer)->state;
        const TarnKernelRecord* const kernel = tarn_kernel_record(net, state);
        return kernel && kernel->finish ? kernel->finish(net, state, layer) : 0;
    });
}

int tarn_net_device_finalize(TarnNet* net) {
    const TarnDeviceTable& table = device_table(net);
    return table.finalize ? table.finalize(net->device, net) : 0;
}

int tarn_net_set_external_flag(TarnNet* net, int32_t on) {
    if (!may_extend(net, 1) || !net->external) return tarn_unsupported;
    TarnExternal& object = *static_cast<TarnExternal*>(net->external);
    // The bit has the reverse sense of the argument: 1 clears takes_statistics, 0 sets it.
    object.flags = (object.flags & ~TarnExternal::takes_statistics) | (on ? 0 : TarnExternal::takes_statistics);
    return 0;
}

int tarn_net_add_scalar_id(TarnNet* net, uint32_t id) {
    if (!has_flag(net, has_extension)) return 0;
    // A duplicate is refused, but the order isn't checked. tarn_net_scalar_find searches by halves
    // and relies on ascending IDs.
    if (tarn_vec_contains(net, &net->scalar_ids, id)) return tarn_bad_argument;
    return append(net, &net->scalar_ids, id) ? tarn_ok : tarn_no_room;
}

// Pairs with the ID at the same position, so values have to be added in the order of the IDs, one
// for each.
void tarn_net_add_scalar_value(TarnNet* net, uint32_t place) {
    if (has_flag(net, has_extension)) append(net, &net->scalar_values, place);
}

// With IDs {3, 7} and values {64, 88}, 7 is found at 1 and gives 88. An ID whose value hasn't been
// added yet gives 0, like an unknown one.
uint32_t tarn_net_scalar_find(TarnNet* net, uint32_t id) {
    if (!has_flag(net, has_extension)) return 0;
    const std::span<Word> ids = entries(net, net->scalar_ids), values = entries(net, net->scalar_values);
    const auto found = std::lower_bound(ids.begin(), ids.end(), id);
    const size_t i = size_t(found - ids.begin());
    return found != ids.end() && *found == id && i < values.size() ? uint32_t(values[i]) : 0;
}

void tarn_net_set_scalar(TarnNet* net, uint32_t id, const void* value, uint32_t type) {
    const uint32_t place = tarn_net_scalar_find(net, id), size = element_size(TarnDataType(type));
    const bool known = type == uint32_t(TarnDataType::f32) || type == uint32_t(TarnDataType::u8) ||
                       type == uint32_t(TarnDataType::i32) || type == uint32_t(TarnDataType::i16);
    // A call that can't be carried out is dropped without a word, since there is no status to
    // return.
    if (!place || !value || !known) return;
    std::byte* const stored = at<std::byte>(net, place);
    bool same = std::memcmp(stored, value, size) == 0;
    if (type == uint32_t(TarnDataType::f32)) {
        float before, after;
        std::memcpy(&before, stored, size);
        std::memcpy(&after, value, size);
        // Floats are compared as numbers, not bytes: 0 and -0 count as the same, while a NaN
        // differs even from itself and so asks for a reshape each time.
        same = before == after;
    }
    std::memcpy(stored, value, size);
    if (!same) net->flags |= must_reshape;
}

void tarn_net_heap_report(TarnNet* net) {
    std::puts("Report Object Heap:");
    tarn_arena_dump(net);
    std::puts("Report Parameter Heap:");
    // The free list is named by its offset in the net block, like everything else in it.
    tarn_freelist_dump(net, offsetof(TarnNet, parameter_heap));
}
