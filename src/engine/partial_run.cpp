/*
 * Finds the layers that a run from chosen inputs to chosen outputs needs and lists them in the
 * net. The search walks back from the outputs through the producers of each layer's input tensors,
 * with an explicit stack instead of recursion, and the layers it marks are then listed in the
 * net's own order. tarn_partial_init must have made room for the lists before a plan is made. The
 * sets and the stack own no memory: their areas lie in the net's workspace or come from the
 * caller.
 */
#include "engine/partial_run.h"

#include <algorithm>

#include "engine/arena.h"
#include "engine/runner.h"

namespace {
bool allowed(const TarnNet* net) { return may_extend(net, 2); }
// Four bytes for each layer number, in steps of 128: 40 layers need 160 bytes and get 256.
uint32_t area_bytes(uint32_t layers) { return round_up(4 * layers, 128); }
// Input and output layers count as well, because the walk puts them on the stack too.
uint32_t layer_count(const TarnNet* net) { return net->inputs.size + net->layers.size + net->outputs.size; }

// 0 when every layer that the outputs need could be listed. A layer goes on the stack once, so there is room for all.
int find_needed(TarnNet* net, IdStack& stack, IdSet& visited, IdSet& needed) {
    // Fails for layer 0, which stands for no layer, and for a full set or stack. The set and stack
    // functions answer 0 for success, hence the negations.
    const auto visit = [&](uint32_t layer) {
        return layer && !tarn_idset_add(net, &visited, layer) && !tarn_idstack_push(net, &stack, layer);
    };
    for (const uint32_t layer : entries(net, net->partial_outputs))
        if (!visit(layer)) return tarn_no_plan;
    // A layer stays on the stack until all its producers have been visited, and only then counts
    // as needed. For a chain of input, A and output, the stack grows from output to A to input,
    // and needed receives them in the opposite order.
    for (uint32_t layer; !tarn_idstack_top(net, &stack, &layer);) {
        const std::span<Word> inputs = entries(net, at<TarnLayer>(net, layer)->inputs);
        const bool is_input = tarn_vec_contains(net, &net->partial_inputs, layer);
        if (inputs.empty() && !is_input) return tarn_no_plan;     // it hangs on an input that wasn't chosen
        const auto producer = [&](uint32_t tensor) -> uint32_t { return at<TarnTensor>(net, tensor)->producer; };
        // A chosen input ends the walk: whatever produces its own inputs isn't followed.
        const auto next = std::ranges::find_if(inputs, [&](uint32_t tensor) {
            return !is_input && !tarn_idset_contains(net, &visited, producer(tensor));
        });
        // One producer at a time goes on top; this layer's inputs are searched again once it is
        // back on top.
        if (next != inputs.end()) {
            if (!visit(producer(*next))) return tarn_no_plan;
            continue;
        }
        tarn_idstack_pop(net, &stack);
        tarn_idset_add(net, &needed, layer);
    }
    return 0;
}
}

int tarn_partial_init(TarnNet* net) {
    if (!allowed(net)) return tarn_unsupported;
    tarn_vec_init(net, &net->partial_inputs, net->inputs.size);
    tarn_vec_init(net, &net->partial_layers, net->layers.size);
    tarn_vec_init(net, &net->partial_outputs, net->outputs.size);
    // Success is read from the capacities: a list that got less room than it asked for means no
    // room.
    const bool has_room = net->partial_inputs.capacity == net->inputs.size &&
                          net->partial_layers.capacity == net->layers.size &&
                          net->partial_outputs.capacity == net->outputs.size;
    return has_room ? tarn_ok : tarn_no_room;
}

// Computed in 64 bits so that the sum can't wrap. For 40 layers it is 128 + 3 * 256 = 896 bytes.
uint64_t tarn_partial_workspace_size(const TarnNet* net) { return 128 + 3 * uint64_t{area_bytes(layer_count(net))}; }

int tarn_partial_plan(TarnNet* net, const uint32_t* inputs, uint32_t input_count, const uint32_t* outputs,
                      uint32_t output_count) {
    if (!allowed(net)) return tarn_unsupported;
    const uint32_t area = area_bytes(layer_count(net));
    int status = tarn_no_plan;
    if (net->workspace && tarn_partial_workspace_size(net) <= net->workspace_size) {
        uint32_t* const start = reinterpret_cast<uint32_t*>(net->workspace + 8 + 128);
        // The area is in bytes but the pointer steps in entries of four: with 256 bytes the second
        // area begins at entry 64 and the third at entry 128.
        status = tarn_partial_plan_lists(net, inputs, input_count, outputs, output_count, start, start + area / 4,
                                         start + area / 2);
    }
    // Layers that haven't run lately don't know the latest shapes.
    net->flags |= runs_partially | must_reshape;
    // A plan that fails also ends an earlier partial run, while must_reshape stays set.
    if (status) net->flags &= ~runs_partially;
    return status;
}

int tarn_partial_plan_lists(TarnNet* net, const uint32_t* inputs, uint32_t input_count, const uint32_t* outputs,
                            uint32_t output_count, uint32_t* stack_area, uint32_t* visited_area,
                            uint32_t* needed_area) {
    if (!outputs || !inputs || !stack_area || !visited_area || !needed_area) return tarn_bad_argument;
    if (input_count > net->inputs.size || output_count > net->outputs.size) return tarn_bad_argument;
    // Binds a size and gives back the test for it, so that inputs and outputs can share it.
    const auto out_of_range = [](uint32_t size) { return [=](uint32_t i) { return i >= size; }; };
    if (std::any_of(inputs, inputs + input_count, out_of_range(net->inputs.size)) ||
        std::any_of(outputs, outputs + output_count, out_of_range(net->outputs.size)))
        return tarn_bad_argument;
    if (!allowed(net)) return tarn_unsupported;

    // Done after the checks, so refused arguments leave the earlier lists as they were. Later
    // failures leave them partly filled.
    net->partial_inputs.size = net->partial_layers.size = net->partial_outputs.size = 0;
    // Each layer once: on Vulkan, the first and the last one frame the whole run.
    const auto list = [&](TarnArenaVector& chosen, uint32_t layer) {
        // Unlike the set functions, append answers true for success.
        return tarn_vec_contains(net, &chosen, layer) || append(net, &chosen, layer);
    };
    for (uint32_t i = 0; i < input_count; ++i)
        if (!list(net->partial_inputs, entries(net, net->inputs)[inputs[i]])) return tarn_no_room;
    for (uint32_t i = 0; i < output_count; ++i)
        if (!list(net->partial_outputs, entries(net, net->outputs)[outputs[i]])) return tarn_no_room;

    IdStack stack;
    IdSet visited, needed;
    const uint32_t count = layer_count(net);
    tarn_idstack_init(net, &stack, stack_area, count);
    tarn_idset_init(net, &visited, visited_area, count);
    tarn_idset_init(net, &needed, needed_area, count);
    if (const int status = find_needed(net, stack, visited, needed)) return status;
    // Going through the net's layers, not the set, keeps their order in the partial list, whatever
    // order the walk found them in.
    for (const uint32_t layer : entries(net, net->layers))
        if (tarn_idset_contains(net, &needed, layer) && !append(net, &net->partial_layers, layer)) return tarn_no_room;
    return 0;
}

int tarn_idset_init(TarnNet*, IdSet* set, uint32_t* storage, uint32_t capacity) {
    if (!storage) return tarn_bad_argument;
    *set = {capacity, 0, storage};
    return 0;
}
// Lets go of the storage but keeps the capacity, so the set must be initialised again before the
// next add.
void tarn_idset_clear(TarnNet*, IdSet* set) { *set = {set->capacity, 0, nullptr}; }
// Doesn't look for duplicates, and each one would take up room. find_needed only adds numbers that
// aren't in the set yet, which is why one entry per layer is enough.
int tarn_idset_add(TarnNet*, IdSet* set, uint32_t id) {
    if (set->count == set->capacity) return tarn_bad_argument;
    set->storage[set->count++] = id;
    return 0;
}
int tarn_idset_contains(TarnNet*, const IdSet* set, uint32_t id) {
    // A linear search, so the cost of a plan grows faster than the number of layers.
    return std::find(set->storage, set->storage + set->count, id) != set->storage + set->count;
}
int tarn_idset_empty(TarnNet*, const IdSet* set) { return set->count == 0; }
int tarn_idset_full(TarnNet*, const IdSet* set) { return set->count == set->capacity; }
uint32_t tarn_idset_size(TarnNet*, const IdSet* set) { return set->count; }
int tarn_idset_remove_last(TarnNet*, IdSet* set) {
    if (!set->count) return tarn_bad_argument;
    set->storage[--set->count] = 0;
    return 0;
}

int tarn_idstack_init(TarnNet*, IdStack* stack, uint32_t* storage, uint32_t capacity) {
    if (!storage) return tarn_bad_argument;
    *stack = {capacity, -1, storage};
    return 0;
}
void tarn_idstack_clear(TarnNet*, IdStack* stack) { *stack = {stack->capacity, -1, nullptr}; }
int tarn_idstack_empty(TarnNet*, const IdStack* stack) { return stack->top == -1; }
// top is the index of the last entry, so −1 gives 0 and an index of 2 gives 3.
uint32_t tarn_idstack_size(TarnNet*, const IdStack* stack) { return uint32_t(stack->top + 1); }
int tarn_idstack_full(TarnNet* net, const IdStack* stack) { return tarn_idstack_size(net, stack) == stack->capacity; }
int tarn_idstack_push(TarnNet* net, IdStack* stack, uint32_t id) {
    if (tarn_idstack_full(net, stack)) return tarn_bad_argument;
    stack->storage[++stack->top] = id;
    return 0;
}
int tarn_idstack_pop(TarnNet*, IdStack* stack) {
    if (stack->top == -1) return tarn_bad_argument;
    stack->storage[stack->top--] = 0;
    return 0;
}
// Leaves id untouched when the stack is empty; the walk in find_needed ends on that non-zero
// answer.
int tarn_idstack_top(TarnNet*, const IdStack* stack, uint32_t* id) {
    if (stack->top == -1) return tarn_bad_argument;
    *id = stack->storage[stack->top];
    return 0;
}
