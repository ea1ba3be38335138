/*
 * Plans the CPU's workspace ahead and hands it out for a run. During planning, blocks come from a
 * free list over bare addresses, and `size` in the net state keeps the highest end reached.
 * `finish_planning` boils this down to a list of offsets, in the order of the numbers that
 * `cpu_plan_block` gave out. For a run, `prepare` takes one range of that size from the workspace
 * heap, `bind` turns a tensor's slot into a pointer into it, and `finish` gives the range back.
 */
#include "engine/cpu_plan.h"

#include <algorithm>
#include <cstdio>

#include "engine/arena.h"

namespace {
#pragma pack(push, 1)
struct PlannedBlock {
    uint32_t size, offset, reserved;
};
#pragma pack(pop)

constexpr uint32_t heap = offsetof(TarnNet, workspace_heap);

TarnCpuNetState& state_at(TarnNet* net, uint32_t offset) { return *at<TarnCpuNetState>(net, offset); }

// Where a plan's places begin: build 36 gives 0, build 37 gives 8. Whatever turns a planned place
// into a distance has to subtract this.
uint32_t first_place(const TarnNet* net) {
    constexpr uint32_t first_build_from_8 = 37;
    return net->version[3] < first_build_from_8 ? 0 : 8;
}

void release_state(TarnNet* net, void* state) { tarn_list_free(net, &static_cast<TarnCpuNetState*>(state)->offsets); }

void finish_planning(TarnNet* net, uint32_t net_state) {
    TarnCpuNetState& state = state_at(net, net_state);
    tarn_freelist_destroy(net, state.planning);
    tarn_arena_free(net, state.planning, sizeof(TarnFreeList));
    TarnArenaVector& blocks = *at<TarnArenaVector>(net, state.blocks);
    tarn_list_alloc(net, &state.offsets, blocks.size);
    for (uint32_t i = 0; i < state.offsets.count; ++i) {
        const uint32_t block = entries(net, blocks)[i];
        entries(net, state.offsets)[i] = at<PlannedBlock>(net, block)->offset;
        tarn_arena_free(net, block, sizeof(PlannedBlock));
    }
    // Until now `size` was an end address. A single block of 100 bytes is rounded to 112, lies at
    // 8 and ends at 120, but the range it needs is 112.
    if (state.size) state.size -= 8;          // the range began at 8
    tarn_vec_free(net, &blocks);
    tarn_arena_free(net, state.blocks, sizeof(TarnArenaVector));
    state.planning = state.blocks = 0;
}

int prepare(TarnNet* net, uint32_t net_state) {
    TarnCpuNetState& state = state_at(net, net_state);
    state.offset = 0;
    const TarnIndexList& list = state.offsets;
    if (list.count > 1 && list.value + uint64_t{4} * list.count > net->arena_start) return tarn_mismatch;
    if (!state.size) return 0;
    const uint32_t place = tarn_freelist_alloc(net, heap, state.size);
    if (!place) return tarn_no_room;
    // With 1024 bytes of workspace and a plan of 112, place 920 just fits: 912 + 112 = 1024. Place
    // 924 is given back and refused.
    if (place < 8 || place % 4 || place - 8 + uint64_t{state.size} > net->workspace_size) {
        tarn_freelist_free(net, heap, place, state.size);
        return tarn_mismatch;
    }
    // What has to be added to a planned place: when the heap gives 8, a plan from 0 gets 8 and a
    // plan from 8 gets 0.
    state.offset = place - first_place(net);
    return 0;
}

int bind(TarnNet* net, uint32_t net_state, uint32_t tensor_offset) {
    TarnCpuNetState& state = state_at(net, net_state);
    TarnTensor& tensor = *at<TarnTensor>(net, tensor_offset);
    if (!tensor.slot) return 0;
    if (tensor.slot > state.offsets.count) return tarn_mismatch;
    const uint32_t place = entries(net, state.offsets)[tensor.slot - 1];
    // At least one byte is asked for, so `place` lies in front of the plan's end and `to_end`
    // below can't wrap or be 0.
    if (place % 4 || !cpu_plan_has(net, place, std::max(1u, tensor.planned_size))) return tarn_mismatch;
    // A model that doesn't tell was planned for the shapes that it is stored with: what lies behind belongs to others.
    const uint32_t to_end = state.size - (place - first_place(net));
    if (!tensor.planned_size) tensor.planned_size = uint32_t(std::min<uint64_t>(tarn_tensor_bytes(tensor), to_end));
    const uint64_t address = net->workspace + state.offset + place;
    if (address < net->workspace)
        std::printf("Ptr Err: %p %p \n", reinterpret_cast<void*>(address), reinterpret_cast<void*>(net->workspace));
    tensor.host = reinterpret_cast<void*>(address);
    return 0;
}

int unbind(TarnNet* net, uint32_t, uint32_t tensor) {
    at<TarnTensor>(net, tensor)->host = nullptr;
    return 0;
}

int finish(TarnNet* net, uint32_t net_state) {
    TarnCpuNetState& state = state_at(net, net_state);
    // After a failed preparation the net may hold nothing.
    const uint32_t place = state.offset + first_place(net);
    const std::span free(at<TarnExtent>(net, net->workspace_heap.storage), net->workspace_heap.count);
    // A free extent around the place means that nothing is held there, and it must not be released
    // again. For extents that begin behind the place the unsigned difference wraps and doesn't
    // match.
    const bool held = std::ranges::none_of(free, [&](const TarnExtent& e) { return place - e.offset < e.size; });
    if (state.size && held) tarn_freelist_free(net, heap, place, state.size);         // which takes nothing at 0
    state.offset = 0;
    return 0;
}
}

const TarnNetStateRecord cpu_net_state = {
    .record = {RecordKind::net_state, 0x6a, sizeof(TarnCpuNetState), tarn_cpu_net_state_init, release_state},
    .finish_planning = finish_planning, .prepare = prepare, .bind = bind, .unbind = unbind, .finish = finish};

void tarn_cpu_net_state_init(TarnNet* net, void* record) {
    TarnCpuNetState& state = *static_cast<TarnCpuNetState*>(record);
    state = {};
    state.record = named_by_id | 0x6a;
    state.planning = tarn_arena_alloc(net, sizeof(TarnFreeList));
    state.blocks = tarn_arena_alloc(net, sizeof(TarnArenaVector));
    // Only addresses, from 8 up to 0xe0000000, with no memory behind them. Starting at 8 leaves 0
    // to mean that nothing fits.
    if (state.planning) tarn_freelist_init(net, state.planning, 8, 0xdffffff8);
    if (state.blocks) tarn_vec_init(net, at<TarnArenaVector>(net, state.blocks), 4);
}

uint32_t tarn_layer_scratch_alloc(TarnNet* net, uint32_t net_state, uint32_t size) {
    TarnCpuNetState& state = state_at(net, net_state);
    size = round_up(size, 16);
    const uint32_t offset = tarn_freelist_alloc(net, state.planning, size);
    // The mark only grows: after 112 bytes at 8, another 32 at 120 bring it to 152. Freeing
    // doesn't lower it, since the workspace must hold the peak.
    if (offset && offset + size > state.size) state.size = offset + size;
    return offset;
}

void tarn_layer_scratch_free(TarnNet* net, uint32_t net_state, uint32_t offset, uint32_t size) {
    tarn_freelist_free(net, state_at(net, net_state).planning, offset, round_up(size, 16));
}

bool cpu_plan_has(TarnNet* net, uint32_t place, uint32_t size) {
    const uint32_t first = first_place(net);
    return place >= first && place - first + uint64_t{size} <= state_at(net, net->net_state).size;
}

uint32_t cpu_plan_block(TarnNet* net, uint32_t size) {
    const uint32_t offset = tarn_layer_scratch_alloc(net, net->net_state, size),
                   block = tarn_arena_alloc(net, sizeof(PlannedBlock));
    if (!offset || !block) return 0;
    *at<PlannedBlock>(net, block) = {size, offset, 0};
    TarnArenaVector& blocks = *at<TarnArenaVector>(net, state_at(net, net->net_state).blocks);
    // The number is the index plus 1, so 0 is left for failure.
    return append(net, &blocks, block) ? blocks.size : 0;
}

// Only the addresses go back; the record keeps its number and offset for `finish_planning`, and a
// later block may get the same place. `size` has to round up to the same multiple of 16 as when it
// was planned.
void cpu_release_block(TarnNet* net, uint32_t block, uint32_t size) {
    const TarnArenaVector& blocks = *at<TarnArenaVector>(net, state_at(net, net->net_state).blocks);
    tarn_layer_scratch_free(net, net->net_state, at<PlannedBlock>(net, entries(net, blocks)[block - 1])->offset, size);
}
