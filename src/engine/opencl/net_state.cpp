/*
 * Keeps track of which tensors share which GPU buffer, from building a net to running it. While a
 * net is built, ClPoolPlan hands out buffers and slots, and store writes them into the net's block
 * as records found by offset. For a block that comes from a model, survey checks these numbers,
 * and binding relies on that when it indexes without a test. Preparing makes memory for each
 * buffer of the pool, binding lends it to tensors through their slots, and release destroys it, so
 * preparing has to come before binding.
 */
#include "engine/opencl/net_state.h"

#include <algorithm>
#include <new>
#include <tuple>

#include "common/check.h"
#include "engine/arena.h"
#include "engine/check_model.h"
#include "engine/opencl/opencl.h"

namespace {
constexpr uint32_t record_id = 0x82;
// The workspace's first bytes hold the buffer that the constants share (device.cpp).
constexpr uint32_t heap = offsetof(TarnNet, workspace_heap), pointer_place = 8, pointer_size = 8;

TarnClNetState& state_at(TarnNet* net, uint32_t offset) { return *at<TarnClNetState>(net, offset); }
TarnTensor& scratch_at(TarnNet* net, uint32_t offset) { return at<TarnClScratch>(net, offset)->tensor; }

// Counts three extents alone. Huge products stop at 2⁶², so two tensors beyond that compare as
// equally large.
uint64_t bytes_of(const TarnTensor& tensor) {
    return bounded_product({element_size(tensor.type), tensor.extent[0], tensor.extent[1], tensor.extent[2]});
}

void survey(TarnNet* net, uint32_t net_state, ModelPieces& pieces) {
    const TarnClNetState& state = state_at(net, net_state);
    pieces.take_vector(state.slots);
    pieces.take_vector(state.pool);
    for (const uint32_t slot : entries(net, state.slots)) {
        pieces.take(slot, sizeof(TarnClSlot));
        // Buffers count from 0, so the number must be below the pool's size. Tensors' slots count
        // from 1, with 0 for none, so below the size itself is allowed: with 3 slots, 0 to 3.
        require(at<TarnClSlot>(net, slot)->buffer < state.pool.size, tarn_mismatch);
    }
    for (const uint32_t tensor : entries(net, net->tensors))
        require(at<TarnTensor>(net, tensor)->slot <= state.slots.size, tarn_mismatch);
    for (const uint32_t scratch : entries(net, state.pool)) {
        pieces.take(scratch, sizeof(TarnClScratch));
        // A pointer stored in the block means nothing here, and release would delete it if
        // preparing stopped before this buffer.
        scratch_at(net, scratch).device = nullptr;
    }
}

int tarn_cl_net_state_prepare(TarnNet* net, uint32_t net_state) {
    for (const uint32_t scratch : entries(net, state_at(net, net_state).pool)) {
        TarnTensor& buffer = scratch_at(net, scratch);
        buffer.device = tarn_cl_mem_create_for_layout(buffer.layout, buffer.type, buffer.extent[0], buffer.extent[1],
                                                      buffer.extent[2]);
        // What was made so far stays in the pool; release destroys it, and skips over the null
        // ones.
        if (!buffer.device) return tarn_no_room;
    }
    // Comes last, so that a return from the loop leaves the heap as it was; release tells the two
    // cases apart by the free list.
    tarn_freelist_alloc(net, heap, pointer_size);
    return tarn_ok;
}

int tarn_cl_net_state_bind_tensor(TarnNet* net, uint32_t net_state, uint32_t offset) {
    TarnTensor& tensor = *at<TarnTensor>(net, offset);
    if (!tensor.slot) return tarn_ok;
    // Slot 3 is the entry at index 2.
    const uint32_t slot = entries(net, state_at(net, net_state).slots)[tensor.slot - 1];
    tensor.device = tarn_tensor_backend_mem(net, int32_t(at<TarnClSlot>(net, slot)->buffer));
    return tarn_ok;
}

// Only forgets the pointer: the memory belongs to the pool, and other tensors may share it.
int tarn_cl_net_state_unbind_tensor(TarnNet* net, uint32_t, uint32_t tensor) {
    at<TarnTensor>(net, tensor)->device = nullptr;
    return tarn_ok;
}

int tarn_cl_net_state_release(TarnNet* net, uint32_t net_state) {
    for (const uint32_t scratch : entries(net, state_at(net, net_state).pool)) {
        tarn_cl_mem_destroy(tarn_cl_tensor_memory(scratch_at(net, scratch)));
        scratch_at(net, scratch).device = nullptr;
    }
    // A preparation that has failed hasn't taken it.
    const TarnFreeList& free = net->workspace_heap;
    // Looks at the first free extent: if it starts at 8, the place is still free, and if it starts
    // at 16, the place is in use.
    const bool taken = !free.count || at<TarnExtent>(net, free.storage)->offset > pointer_place;
    if (net->workspace_size >= 16 && taken) tarn_freelist_free(net, heap, pointer_place, pointer_size);
    return tarn_ok;
}

void init(TarnNet*, void* state) { *static_cast<TarnClNetState*>(state) = {named_by_id | record_id, {}, {}}; }

// A new record at the end of a vector; null: the block is full.
template <class Record> Record* add_record(TarnNet* net, TarnArenaVector& vector) {
    const uint32_t offset = tarn_arena_alloc(net, sizeof(Record));
    return offset && append(net, &vector, offset) ? new (at<Record>(net, offset)) Record{} : nullptr;
}
}

const TarnNetStateRecord tarn_cl_net_state = {
    .record = {RecordKind::net_state, record_id, sizeof(TarnClNetState), init, tarn_kernel_noop, TarnBackendId::opencl,
               survey},
    .finish_planning = nullptr,
    .prepare = tarn_cl_net_state_prepare,
    .bind = tarn_cl_net_state_bind_tensor,
    .unbind = tarn_cl_net_state_unbind_tensor,
    .finish = tarn_cl_net_state_release,
};

uint32_t tarn_cl_pool_size(TarnNet* net) { return net->net_state ? state_at(net, net->net_state).pool.size : 0; }

GpuMemory* tarn_tensor_backend_mem(TarnNet* net, int32_t buffer) {
    // As unsigned, −1 becomes 4294967295, so one comparison refuses negative numbers too. A net
    // without a state has a pool of 0, and its state is never read.
    if (uint32_t(buffer) >= tarn_cl_pool_size(net)) return nullptr;
    return tarn_cl_tensor_memory(scratch_at(net, entries(net, state_at(net, net->net_state).pool)[uint32_t(buffer)]));
}

// The smallest free buffer that is large enough; else the largest one grows.
uint32_t ClPoolPlan::acquire(const TarnTensor& tensor) {
    const uint64_t wanted = bytes_of(tensor);
    // Compared from left to right: free before in use, large enough before too small, then the
    // nearest size. For 100 wanted bytes and free buffers of 80, 120 and 300, the one of 120 wins;
    // with 40 and 80 alone, 80 wins and grows.
    const auto misfit = [&](const Buffer& buffer) {
        const uint64_t bytes = bytes_of(buffer.largest);
        return std::tuple(buffer.in_use, bytes < wanted, bytes < wanted ? wanted - bytes : bytes - wanted);
    };
    auto chosen = std::ranges::min_element(buffers, {}, misfit);
    // If the best one is in use, so are all others. The new one goes to the end, because slots and
    // callers hold the numbers of those before it.
    if (chosen == buffers.end() || chosen->in_use) chosen = buffers.insert(buffers.end(), {tensor, true});
    // Growing only changes the plan, as memory is made later from the final size. Earlier tensors
    // still fit, since the bytes never shrink.
    if (bytes_of(chosen->largest) < wanted) chosen->largest = tensor;
    chosen->in_use = true;
    return uint32_t(chosen - buffers.begin());
}

uint32_t ClPoolPlan::add_slot(uint32_t buffer) {
    slots.push_back(buffer);
    // The size after the push is the new slot's number from 1, which leaves 0 for tensors without
    // a slot.
    return uint32_t(slots.size());
}

uint32_t ClPoolPlan::store(TarnNet* net) const {
    const uint32_t net_state = tarn_kernel_state_create(net, named_by_id | record_id);
    if (!net_state) return 0;
    TarnClNetState& state = state_at(net, net_state);
    tarn_vec_init(net, &state.slots, uint32_t(slots.size()));
    tarn_vec_init(net, &state.pool, uint32_t(buffers.size()));
    // Records are added in the plan's order, because tensors and slots refer to them by position.
    for (const uint32_t buffer : slots) {
        TarnClSlot* const slot = add_record<TarnClSlot>(net, state.slots);
        if (!slot) return 0;
        slot->buffer = buffer;
    }
    for (const Buffer& buffer : buffers) {
        TarnClScratch* const scratch = add_record<TarnClScratch>(net, state.pool);
        if (!scratch) return 0;
        scratch->tensor.type = buffer.largest.type;
        scratch->tensor.layout = TarnLayout::nchw;
        std::copy_n(buffer.largest.extent, 3, scratch->tensor.extent);
    }
    return net_state;
}
