// The Vulkan back end: how the engine reaches it (backend.h). The context comes with a net's state (pool.h), so nothing
// here needs a device until there is memory to give back.
#include "engine/backend.h"
#include "engine/vulkan/context.h"
#include "engine/vulkan/memory.h"
#include "engine/vulkan/pool.h"

namespace {
TarnDevice* get_device(const TarnDeviceTable* table) {
    static TarnDevice device = {table, TarnBackendId::vulkan};
    return &device;
}

void release_tensor(TarnDevice*, TarnNet* net, uint32_t offset) {
    TarnTensor& tensor = *at<TarnTensor>(net, offset);
    tarn_vk_memory_destroy(static_cast<TarnVkMemory*>(tensor.device));
    tensor.device = nullptr;
}

int create_net_state(TarnDevice*, TarnNet* net, uint32_t* state) {
    *state = tarn_kernel_state_create(net, named_by_id | vk_net_state.record.id);
    return 0;
}

// By the type of what the layer writes; an output layer's, by what it reads.
int tarn_vk_choose_kernel_record(TarnDevice*, TarnNet* net, uint32_t offset) {
    if (!offset || at<TarnLayer>(net, offset)->state) return tarn_bad_argument;
    TarnLayer& layer = *at<TarnLayer>(net, offset);
    const TarnOpTypeDescriptor* const type = tarn_op_type(net, offset);
    const Operator* const op = type ? tarn_op_registry()->operators[type->op_type] : nullptr;
    const uint32_t tensor = op ? first(net, type->op_type == 0 ? layer.inputs : layer.outputs) : 0;
    if (!tensor) return tarn_no_room;
    const TarnDataType data = at<TarnTensor>(net, tensor)->type;
    const bool quantised = data == TarnDataType::u8 || data == TarnDataType::i16;
    if (const TarnKernelRecord* const kernel = quantised ? op->vulkan.quantised : op->vulkan.real)
        layer.state = tarn_kernel_state_create(net, named_by_id | kernel->record.id);
    return layer.state ? tarn_ok : tarn_no_room;
}
}

const TarnDeviceTable vulkan_device_table = {
    .get = get_device,
    .init = nullptr,
    .teardown = [](TarnDevice*, TarnNet* net) { tarn_vk_net_detach(net); },
    .create_tensor = [](TarnDevice*, TarnNet*, uint32_t) { return 0; },       // the kernels upload their constants
    .release_tensor = release_tensor,
    .create_net_state = create_net_state,
    .choose_kernel = tarn_vk_choose_kernel_record,
    .attach_external = nullptr,
    .finalize = nullptr,
};
