// Runs of a part of a net: only the layers that lead from some inputs to some outputs.
//
//     const uint32_t input = 0, output = 1;
//     int status = tarn_partial_plan(net, &input, 1, &output, 1);      // from now on forwards run these layers alone
//
// 2: bad argument, 8: no plan, 101: the net doesn't allow it.
#pragma once
#include "engine/net_block.h"

int tarn_partial_init(TarnNet* net);       // once, when a net is built: room for the lists
uint64_t tarn_partial_workspace_size(const TarnNet* net);      // bytes; a plan leaves the first 128 alone
int tarn_partial_plan(TarnNet* net, const uint32_t* inputs, uint32_t input_count, const uint32_t* outputs,
                      uint32_t output_count);
// The same in memory of the caller's: three areas of an entry for every layer.
int tarn_partial_plan_lists(TarnNet* net, const uint32_t* inputs, uint32_t input_count, const uint32_t* outputs,
                            uint32_t output_count, uint32_t* stack_area, uint32_t* visited_area, uint32_t* needed_area);

// Sets and stacks of numbers in memory that somebody else owns. 2: full, empty, or no memory.
struct IdSet {
    uint32_t capacity, count;
    uint32_t* storage;
};
struct IdStack {
    uint32_t capacity;
    int32_t top;                           // −1: empty
    uint32_t* storage;
};
int tarn_idset_init(TarnNet*, IdSet* set, uint32_t* storage, uint32_t capacity);
void tarn_idset_clear(TarnNet*, IdSet* set);
int tarn_idset_add(TarnNet*, IdSet* set, uint32_t id);
int tarn_idset_contains(TarnNet*, const IdSet* set, uint32_t id);
int tarn_idset_empty(TarnNet*, const IdSet* set);
int tarn_idset_full(TarnNet*, const IdSet* set);
uint32_t tarn_idset_size(TarnNet*, const IdSet* set);
int tarn_idset_remove_last(TarnNet*, IdSet* set);

int tarn_idstack_init(TarnNet*, IdStack* stack, uint32_t* storage, uint32_t capacity);
void tarn_idstack_clear(TarnNet*, IdStack* stack);
int tarn_idstack_empty(TarnNet*, const IdStack* stack);
int tarn_idstack_full(TarnNet*, const IdStack* stack);
uint32_t tarn_idstack_size(TarnNet*, const IdStack* stack);
int tarn_idstack_push(TarnNet*, IdStack* stack, uint32_t id);
int tarn_idstack_pop(TarnNet*, IdStack* stack);
int tarn_idstack_top(TarnNet*, const IdStack* stack, uint32_t* id);
