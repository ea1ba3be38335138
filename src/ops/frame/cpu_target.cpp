// Models for the CPU and the accelerators: the CPU's choice of kernels, and one workspace for all tensors and scratch.
#include <algorithm>

#include "common/check.h"
#include "engine/arena.h"
#include "engine/backend.h"
#include "engine/cpu_plan.h"
#include "engine/runner.h"
#include "ops/frame/rehearsal.h"
#include "ops/operators.h"

namespace ops {
namespace {
TarnDevice* device() { return cpu_device_table.get(&cpu_device_table); }

void begin(TarnNet* net) {
    uint32_t state = 0;
    cpu_device_table.create_net_state(device(), net, &state);
    require(state, no_memory);
    net->net_state = state;
}

// The choice also aligns the outputs, so it is made even for a layer that names its kernel.
void choose(const Finishing& f) {
    if (const int status = tarn_layer_generate_op_env(device(), f.net, f.layer)) throw Fault(status);
    if (!f.kernel) return;
    TarnLayer& layer = f.parameters<TarnLayer>();
    tarn_kernel_state_release(f.net, layer.state);
    layer.state = tarn_kernel_state_create(f.net, named_by_id | f.kernel->record.id);
    require(layer.state != 0, no_memory);
}

void plan_tensor(TarnNet* net, uint32_t place) {
    TarnTensor& tensor = tensor_at(net, place);
    const uint64_t size = storage_bytes(tensor);
    require(size <= INT32_MAX, no_memory);
    tensor.slot = cpu_plan_block(net, uint32_t(size));
    require(tensor.slot != 0, no_memory);
    tensor.planned_size = uint32_t(size);
}

// Where a layer of eltwise puts its result over an operand that nobody reads afterwards: each sample depends on its own
// place alone. Null: it can't.
const TarnTensor* operand_to_overwrite(TarnNet* net, const TarnTensor& result,
                                       const std::map<uint32_t, uint32_t>& last_reader) {
    if (!is_op_type(net, result.producer, op_eltwise.type->op_type)) return nullptr;
    for (const uint32_t input : entries(net, at<TarnLayer>(net, result.producer)->inputs)) {
        const TarnTensor& operand = tensor_at(net, input);
        const bool alike = operand.type == result.type && operand.layout == result.layout &&
                           std::ranges::equal(operand.dims, result.dims) &&
                           std::ranges::equal(operand.align, result.align);
        if (alike && last_reader.at(input) == result.producer) return &operand;
    }
    return nullptr;
}

// An accelerator runs the plan with kernels of its own, which may not read an operand before they write.
template <bool overwrites_operands> void plan_workspace(TarnNet* net) {
    if (net->workspace_tensor) plan_tensor(net, net->workspace_tensor);       // and it is never released
    const std::map<uint32_t, uint32_t> last_reader = last_readers(net);
    std::map<uint32_t, int> tensors_in;       // a block
    each_lifetime(
        net,
        [&](uint32_t place) {
            TarnTensor& tensor = tensor_at(net, place);
            const TarnTensor* const operand =
                overwrites_operands ? operand_to_overwrite(net, tensor, last_reader) : nullptr;
            if (operand) tensor.slot = operand->slot, tensor.planned_size = operand->planned_size;
            else plan_tensor(net, place);
            ++tensors_in[tensor.slot];
        },
        [&](uint32_t layer) {
            const uint32_t state = at<TarnLayer>(net, layer)->state;
            const TarnKernelRecord* const kernel = tarn_kernel_record(net, state);
            if (!kernel->scratch) return;
            const uint64_t wanted = kernel->scratch(net, layer) + 16 + 15;   // a block takes 16 more than it gives
            require(wanted <= INT32_MAX, no_memory);
            const uint32_t size = uint32_t(wanted) / 16 * 16;
            const uint32_t place = tarn_layer_scratch_alloc(net, net->net_state, size);
            require(place, no_memory);
            kernel->place_scratch(at<std::byte>(net, state), place, size);
            tarn_layer_scratch_free(net, net->net_state, place, size);
        },
        [&](uint32_t place) {
            const TarnTensor& tensor = tensor_at(net, place);
            if (--tensors_in[tensor.slot] == 0) cpu_release_block(net, tensor.slot, tensor.planned_size);
        });
    tarn_net_state_record(net)->finish_planning(net, net->net_state);
    net->workspace_size = at<TarnCpuNetState>(net, net->net_state)->size;
    tarn_freelist_init(net, offsetof(TarnNet, workspace_heap), 8, net->workspace_size);
}

// The DSP's host takes the type of an edge for that of its tensor.
void name_native_type(Finishing& f) {
    if (is_op_type(f.net, f.layer, op_input.type->op_type)) f.parameters<TarnEdgeLayer>().type = f.out().type;
    if (is_op_type(f.net, f.layer, op_output.type->op_type)) f.parameters<TarnEdgeLayer>().type = f.in().type;
}
}

const Target cpu_target = {Backend::cpu, false, begin, [](Finishing&) {}, choose, plan_workspace<true>, rehearse};
const Target dsp_target = {
    Backend::hexagon, false, begin, name_native_type, choose, plan_workspace<false>, nullptr, Backend::cpu};
const Target vpu_target = {
    Backend::vpu, false, begin, [](Finishing&) {}, choose, plan_workspace<false>, nullptr, Backend::cpu};
}
