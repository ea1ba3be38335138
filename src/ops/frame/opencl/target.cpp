// Models for OpenCL: every layer names its record and carries its state, and tensors share the buffers of a pool.
#include "ops/frame/opencl/target.h"

#include <map>

#include "engine/arena.h"
#include "engine/partial_run.h"
#include "ops/frame/copy.h"
#include "ops/frame/opencl/record.h"

namespace ops {
namespace {
// A mark, not a slot: plan_pool swaps it for a real one when the tensor's lifetime begins.
constexpr uint32_t slot_of_input = UINT32_MAX;         // until the pool is planned

bool lies_like_a_tensor(TarnLayout layout) { return tarn_cl_storage(layout) == ClStorage::planes; }

// With the gaps of a tensor of its shape.
void spread_out(Constant& constant) {
    TarnTensor padded = {};
    set_extents(padded, constant.shape);
    const TensorView from = constant.view();
    TensorView to = from;
    // The steps come from the widened extents, but the shape then goes back to the real one, so
    // copy() moves only the samples and the gaps stay zero.
    to.shape.w = int32_t(padded.extent[0]), to.shape.h = int32_t(padded.extent[1]);
    std::vector<std::byte> bytes(to.shape.elements() * element_size(to.type));
    to.data = bytes.data();
    to = to.dense();
    to.shape = from.shape;
    copy(from, to);
    // Only after the copy, which still reads the old bytes through the view.
    constant.bytes = std::move(bytes);
}

// The state comes first: a record describes it together with the constants.
void adapt(Finishing& f) {
    const Operator& op = *tarn_op_registry()->operators[tarn_op_type(f.net, f.layer)->op_type];
    // A kernel already set in f wins; without one, the operator's first OpenCL record serves.
    const ClRecord* const record = static_cast<const ClRecord*>(f.kernel ? f.kernel : op.opencl[0]);
    require(record, tarn_unsupported);
    const uint32_t state = tarn_kernel_state_create(f.net, named_by_id | record->record.id);
    require(state, no_memory);
    f.parameters<TarnLayer>().state = state;
    if (record->describe) record->describe(f);
    // Runs after describe, so that constants which a record adds or changes there get their gaps
    // too.
    for (Constant& constant : f.constants)
        if (lies_like_a_tensor(constant.layout)) spread_out(constant);
}

// Gives constants the extents for which spread_out laid out their bytes. Both take them from
// set_extents, and have to stay alike.
void choose(const Finishing& f) {
    for (const uint32_t place : entries(f.net, f.parameters<TarnLayer>().constants))
        if (TarnTensor& constant = tensor_at(f.net, place); lies_like_a_tensor(constant.layout))
            set_extents(constant, shape_of(constant));
}

void plan_pool(TarnNet* net) {
    ClPoolPlan pool;
    // Several tensors may live in one slot, and its buffer goes back to the pool only at a count
    // of 0: where an output shares its input's slot, the count goes 1, 2, 1, 0.
    std::map<uint32_t, int> living;            // tensors, by their slot
    each_lifetime(
        net,
        [&](uint32_t place) {
            TarnTensor& tensor = tensor_at(net, place);
            set_extents(tensor, shape_of(tensor));
            const bool shares = tensor.slot == slot_of_input;
            // A sharing tensor takes the slot of its producer's first input, which must have its
            // own by then.
            tensor.slot = shares ? +input(net, tensor.producer).slot : pool.add_slot(pool.acquire(tensor));
            ++living[+tensor.slot];
        },
        [&](uint32_t layer) {
            if (const int status = list_passes(ClLayer::Step::plan, net, layer, &pool)) throw Fault(status);
        },
        [&](uint32_t place) {
            const uint32_t slot = tensor_at(net, place).slot;
            if (--living[slot] == 0) pool.release(pool.buffer_of(slot));
        });
    net->net_state = pool.store(net);
    require(net->net_state != 0, no_memory);
    net->workspace_size = uint32_t(tarn_partial_workspace_size(net));
    tarn_freelist_init(net, offsetof(TarnNet, workspace_heap), 8, net->workspace_size);
}
}

void share_slot(Finishing& f) { f.out().slot = slot_of_input; }

const Target opencl_target = {Backend::opencl, false, [](TarnNet*) {}, adapt, choose, plan_pool};
}
