/*
 * Turns the words by which a net block names its records into pointers, and makes and releases the
 * layers and states those records describe. tarn_registry_lookup does the search; find adds the
 * check of the kind for the typed getters, and the create and release functions use the record's
 * size, init and release. Blocks are passed as offsets into the net, with 0 for nothing.
 */
#include "engine/registry.h"

#include <algorithm>

#include "engine/arena.h"

int32_t tarn_find_u32(const uint32_t* sorted, int32_t count, uint32_t key) {
    if (count < 1) return -1;
    const uint32_t* const found = std::lower_bound(sorted, sorted + count, key);
    return found != sorted + count && *found == key ? int32_t(found - sorted) : -1;
}

// A hit by ID rewrites the word, so a stored reference is searched for once. With IDs {0, 5, 9},
// 0x80000009 finds place 2, the word becomes 2, and the next call takes records[2] directly. A
// miss leaves the word as it was.
const TarnRecord* tarn_registry_lookup(TarnNet*, Word* reference) {
    const std::span records = tarn_op_registry()->records;
    if (!(*reference & named_by_id)) return *reference < records.size() ? records[*reference] : nullptr;
    const std::span ids = tarn_op_registry()->ids;
    const int32_t place = tarn_find_u32(ids.data(), int32_t(ids.size()), *reference & ~named_by_id);
    if (place < 0) return nullptr;
    *reference = uint32_t(place);
    return records[place];
}

namespace {
// Every record begins with its TarnRecord, so a pointer to the one is a pointer to the other.
template <class Record> const Record* find(TarnNet* net, uint32_t offset, RecordKind kind) {
    if (!offset) return nullptr;
    // The first word of a layer or state is its reference, which this call may rewrite inside the
    // net.
    const TarnRecord* const record = tarn_registry_lookup(net, at<Word>(net, offset));
    return record && record->kind == kind ? reinterpret_cast<const Record*>(record) : nullptr;
}
}

const TarnOpTypeDescriptor* tarn_op_type(TarnNet* net, uint32_t layer) {
    return find<TarnOpTypeDescriptor>(net, layer, RecordKind::op_type);
}

const TarnKernelRecord* tarn_kernel_record(TarnNet* net, uint32_t state) {
    return find<TarnKernelRecord>(net, state, RecordKind::kernel);
}

const TarnNetStateRecord* tarn_net_state_record(TarnNet* net) {
    return find<TarnNetStateRecord>(net, net->net_state, RecordKind::net_state);
}

bool is_op_type(TarnNet* net, uint32_t layer, uint32_t op_type) {
    const TarnOpTypeDescriptor* const type = tarn_op_type(net, layer);
    return type && type->op_type == op_type;
}

uint32_t tarn_kernel_state_create(TarnNet* net, uint32_t reference) {
    // The lookup writes to this copy only. find and release read a reference from the block's
    // first word, so init has to put one there.
    Word place = reference;
    const TarnRecord* const record = tarn_registry_lookup(net, &place);
    const uint32_t state = record ? tarn_arena_alloc(net, record->size) : 0;
    if (state) record->init(net, at<std::byte>(net, state));
    return state;
}

void tarn_kernel_state_release(TarnNet* net, uint32_t offset) {
    if (!offset) return;
    const TarnRecord* const record = tarn_registry_lookup(net, at<Word>(net, offset));
    if (!record) return;
    // Before the memory goes back, since release still works on the block.
    record->release(net, at<std::byte>(net, offset));
    tarn_arena_free(net, offset, record->size);
}

void tarn_kernel_noop(TarnNet*, void*) {}
int tarn_op_return_zero(TarnNet*, uint32_t) { return 0; }
