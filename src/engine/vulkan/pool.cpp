/*
 * Plans which tensors share device memory, then makes that memory and hands it out. While
 * planning, acquire and release work on records in the net's arena that hold extents and a type
 * but no memory, and a tensor notes just its slot. Later prepare makes one memory for each record
 * and bind points tensors at it; unbind and finish undo this but keep the records, so that the net
 * can be prepared again. The engine reaches these steps through the function pointers in
 * vk_net_state.
 */
#include "engine/vulkan/pool.h"

#include <algorithm>

#include "engine/arena.h"
#include "engine/check_model.h"
#include "engine/vulkan/context.h"
#include "engine/vulkan/memory.h"

namespace {
constexpr uint32_t record_id = 0x255, first_capacity = 2;

TarnArenaVector& pool_of(TarnNet* net, uint32_t net_state) { return at<TarnVkNetState>(net, net_state)->pool; }

template <class Visit> void each_pooled(TarnNet* net, const TarnArenaVector& pool, Visit visit) {
    for (const uint32_t place : entries(net, pool)) visit(*at<TarnVkPooled>(net, place));
}

void destroy_memory(TarnVkPooled& pooled) {
    // The pointer is cleared because release_state may follow finish, and mustn't destroy the same
    // memory again.
    tarn_vk_memory_destroy(pooled.memory);
    pooled.memory = nullptr;
}

// The count n is left out, so growth in n alone looks free to tarn_tensor_pool_acquire.
uint32_t item_elements(const TarnVkPooled& pooled) { return capped_product(pooled.w, pooled.h, pooled.c, pooled.d); }

// The result is marked as in use and has no memory, ready to replace `a` in the pool. Its type is
// that of `a`, so callers have to compare types themselves.
TarnVkPooled holding_both(const TarnVkPooled& a, const TarnVkPooled& b) {
    const auto most = [](uint32_t x, uint32_t y) { return std::max(x, y); };
    return {nullptr, most(a.w, b.w), most(a.h, b.h), most(a.c, b.c), most(a.n, b.n), true, most(a.d, b.d), a.type};
}

void release_state(TarnNet* net, void* state) {
    TarnArenaVector& pool = static_cast<TarnVkNetState*>(state)->pool;
    for (const uint32_t place : entries(net, pool)) {
        destroy_memory(*at<TarnVkPooled>(net, place));
        *at<TarnVkPooled>(net, place) = {};
        tarn_arena_free(net, place, sizeof(TarnVkPooled));
    }
    tarn_vec_free(net, &pool);
}

void survey(TarnNet* net, uint32_t net_state, ModelPieces& pieces) {
    pieces.take_vector(pool_of(net, net_state));
    for (const uint32_t place : entries(net, pool_of(net, net_state))) {
        pieces.take(place, sizeof(TarnVkPooled));
        at<TarnVkPooled>(net, place)->memory = nullptr;
    }
}

void finish_planning(TarnNet* net, uint32_t net_state) { tarn_vec_shrink(net, &pool_of(net, net_state)); }

int prepare(TarnNet* net, uint32_t net_state) {
    // Attaching comes first, as the memory below needs a device. If a later record fails, the
    // memory made so far stays in its records, where finish or release_state finds it.
    if (const int status = tarn_vk_net_attach(net)) return status;
    for (const uint32_t place : entries(net, pool_of(net, net_state))) {
        TarnVkPooled& pooled = *at<TarnVkPooled>(net, place);
        if (!tarn_vk_format(pooled.type)) return tarn_mismatch;
        const TarnVkSize texels = pooled.texels();
        pooled.memory =
            tarn_vk_tensor_memory_create(3, {texels.x, texels.y, capped_product(texels.z, vk_lanes)}, pooled.type);
        if (!pooled.memory) return tarn_no_room;
    }
    return tarn_ok;
}

int bind(TarnNet* net, uint32_t, uint32_t tensor_offset) {
    TarnTensor& tensor = *at<TarnTensor>(net, tensor_offset);
    // Slot 0 means that the tensor has no place in the pool, which isn't an error. Others count
    // from 1, hence the index one lower.
    if (!tensor.slot) return tarn_ok;
    const TarnVkPooled* const pooled = vk_pooled(net, tensor.slot - 1);
    if (!pooled || pooled->type != tensor.type) return tarn_mismatch;
    tensor.device = pooled->memory;
    return tarn_ok;
}

int unbind(TarnNet* net, uint32_t, uint32_t tensor) {
    at<TarnTensor>(net, tensor)->device = nullptr;
    return tarn_ok;
}

int finish(TarnNet* net, uint32_t net_state) {
    each_pooled(net, pool_of(net, net_state), destroy_memory);
    return tarn_ok;
}
}

const TarnNetStateRecord vk_net_state = {
    .record = {RecordKind::net_state, record_id, sizeof(TarnVkNetState), tarn_vk_net_state_init, release_state,
               TarnBackendId::vulkan, survey},
    .finish_planning = finish_planning, .prepare = prepare, .bind = bind, .unbind = unbind, .finish = finish};

void tarn_vk_net_state_init(TarnNet* net, void* record) {
    TarnVkNetState& state = *static_cast<TarnVkNetState*>(record);
    state.record = named_by_id | record_id;
    tarn_vec_init(net, &state.pool, first_capacity);
}

TarnVkPooled vk_needs_of(const TarnTensor& tensor) {
    const auto extent = [&](Dimension axis) { return uint32_t(tensor.dims[axis]); };
    // A tensor without a depth has a d below 1 and counts as one layer; otherwise its products
    // would be 0.
    const uint32_t depth = tensor.dims[dim_d] < 1 ? 1 : extent(dim_d);
    return {nullptr, extent(dim_w), extent(dim_h), extent(dim_c), extent(dim_n), true, depth, tensor.type};
}

// The last free record of its type that would grow by less than a new one takes.
int tarn_tensor_pool_acquire(TarnNet* net, uint32_t net_state, TarnTensor& tensor) {
    TarnArenaVector& pool = pool_of(net, net_state);
    const TarnVkPooled needs = vk_needs_of(tensor);
    for (uint32_t slot = pool.size; slot > 0; --slot) {
        TarnVkPooled& pooled = *at<TarnVkPooled>(net, entries(net, pool)[slot - 1]);
        const TarnVkPooled grown = holding_both(pooled, needs);
        if (pooled.in_use || pooled.type != needs.type) continue;
        // Reuse must cost less than a new record. A free 10 × 10 × 4 (400) grows by 80 for a 12 ×
        // 10 × 4 (480) and is taken. A free 100 × 1 × 1 would grow to 10000 for a 1 × 100 × 1, by
        // 9900 against 100, and is passed over.
        if (item_elements(grown) - item_elements(pooled) >= item_elements(needs)) continue;
        // This also marks the record as in use and sets its memory to null, so planning has to be
        // over before prepare makes any.
        pooled = grown;
        tensor.slot = slot;
        return tarn_ok;
    }
    const uint32_t place = tarn_arena_alloc(net, sizeof(TarnVkPooled));
    if (!place || !append(net, &pool, place)) return tarn_no_room;
    *at<TarnVkPooled>(net, place) = needs;
    // The record was just appended, so the new size is its slot, counted from 1.
    tensor.slot = pool.size;
    return tarn_ok;
}

// The record keeps its grown extents and only becomes free for the next acquire. An index beyond
// the pool does nothing, which covers slot 0 too: less one, it wraps to the largest uint32_t.
void tarn_tensor_pool_release(TarnNet* net, uint32_t net_state, uint32_t index) {
    const std::span<Word> pool = entries(net, pool_of(net, net_state));
    if (index < pool.size()) at<TarnVkPooled>(net, pool[index])->in_use = false;
}

TarnVkPooled* vk_pooled(TarnNet* net, uint32_t index) {
    const std::span<Word> pool = entries(net, pool_of(net, net->net_state));
    return index < pool.size() ? at<TarnVkPooled>(net, pool[index]) : nullptr;
}

// Works only between prepare and finish, when each record has its memory. Moving an image out of
// the undefined layout lets the driver drop its contents, so nothing in the pool may be needed
// from an earlier run.
void vk_pool_forget_layouts(TarnNet* net) {
    each_pooled(net, pool_of(net, net->net_state),
                [](TarnVkPooled& pooled) { pooled.memory->layout = VK_IMAGE_LAYOUT_UNDEFINED; });
}
