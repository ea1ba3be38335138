// The CPU as a device (backend.h): it needs no memory of its own, only a kernel for each layer.
#include "engine/backend.h"
#include "engine/cpu_plan.h"
#include "engine/runner.h"

namespace {
// One device serves the whole process. It is complete from the first call on, so
// `tarn_device_attach` finds nothing to correct in it.
TarnDevice* get_device(const TarnDeviceTable* table) {
    static TarnDevice device = {table, TarnBackendId::cpu};
    return &device;
}

int create_net_state(TarnDevice*, TarnNet* net, uint32_t* state) {
    *state = tarn_kernel_state_create(net, named_by_id | cpu_net_state.record.id);
    return 0;
}

// Rounds planes, or rows, up to whole vectors.
void set_alignment(TarnTensor& tensor, bool volume) {
    const TarnDataType type = tensor.type;
    // Volumes of other types keep the model's alignment; `choose_kernel` has no kernel for them
    // and ends in tarn_no_room.
    if (volume && type != TarnDataType::f32 && type != TarnDataType::u8) return;
    for (uint32_t& align : tensor.align) align = 1;
    // Outside a volume, u8 rounds a row of 13 up to 16, while f32 leaves rows alone and rounds 6
    // planes up to 8.
    if (type == TarnDataType::u8) tensor.align[volume && tensor.layout == TarnLayout::ncdhw ? 4 : 3] = 8;
    else if (type == TarnDataType::f16 || type == TarnDataType::i16) tensor.align[3] = 4;
    else tensor.align[volume && tensor.layout == TarnLayout::ncdhw ? 4 : 1] = 4;
}

// Operators whose outputs keep the alignment that the model gives them.
constexpr uint32_t layout_export = 66;

int choose_kernel(TarnDevice*, TarnNet* net, uint32_t layer_offset) {
    if (!layer_offset || at<TarnLayer>(net, layer_offset)->state) return tarn_bad_argument;
    const TarnOpTypeDescriptor* const type = tarn_op_type(net, layer_offset);
    if (!type) return tarn_no_room;
    const Operator* const op = tarn_op_registry()->operators[type->op_type];

    TarnLayer& layer = *at<TarnLayer>(net, layer_offset);
    const TarnKernelRecord* kernel = type->op_type == 0 ? op->cpu.real : nullptr;   // outputs: one for all data
    const auto is_volume = [&](uint32_t tensor) {
        return tensor && at<TarnTensor>(net, tensor)->layout == TarnLayout::ncdhw;
    };
    // Each output sets `kernel` afresh, so the last one decides; without outputs it stays null.
    if (type->op_type != 0)
        for (const uint32_t output : entries(net, layer.outputs)) {
            TarnTensor& tensor = *at<TarnTensor>(net, output);
            // A flat output of a volume input still needs the volume kernel.
            const bool volume = is_volume(output) || is_volume(first(net, layer.inputs));
            const bool quantised = tensor.type == TarnDataType::u8 || tensor.type == TarnDataType::i16;
            const bool has_volume = tensor.type == TarnDataType::f32 || tensor.type == TarnDataType::u8;
            if (volume || (type->op_type != subnet_op_type && type->op_type != layout_export))
                set_alignment(tensor, volume);
            kernel = volume ? (has_volume ? op->cpu.volume : nullptr) : quantised ? op->cpu.quantised : op->cpu.real;
            // Packed wins over quantised and real when the operator accepts this layer; for
            // volumes it isn't asked.
            if (!volume && op->cpu.packed && op->cpu.takes_packed(net, layer_offset)) kernel = op->cpu.packed;
        }
    // Zero stands for no kernel and for a failed creation alike. It is stored all the same, so the
    // layer still counts as having no state and may be tried again.
    const uint32_t state = kernel ? tarn_kernel_state_create(net, named_by_id | kernel->record.id) : 0;
    at<TarnLayer>(net, layer_offset)->state = state;
    return state ? tarn_ok : tarn_no_room;
}
}

// The missing `init` counts as success in `tarn_device_attach`. Tensors get nothing here: their
// memory comes from the workspace plan.
const TarnDeviceTable cpu_device_table = {
    .get = get_device,
    .init = nullptr,
    .teardown = [](TarnDevice*, TarnNet*) {},
    .create_tensor = [](TarnDevice*, TarnNet*, uint32_t) { return 0; },
    .release_tensor = [](TarnDevice*, TarnNet*, uint32_t) {},
    .create_net_state = create_net_state,
    .choose_kernel = choose_kernel,
    .attach_external = nullptr,
    .finalize = nullptr,
};
