#include "ops/frame/vulkan/kernel.h"

#include "engine/vulkan/dispatch.h"
#include "engine/vulkan/pool.h"

namespace ops {
namespace {
// The first and the last layer of a run.
std::pair<uint32_t, uint32_t> ends_of_run(TarnNet* net) {
    std::pair<uint32_t, uint32_t> ends = {0, 0};
    for (const TarnArenaVector* list : lists_to_run(net))
        if (list->size) ends = {ends.first ? ends.first : +entries(net, *list).front(), entries(net, *list).back()};
    return ends;
}
}

// A block that is opened again has the shapes that its last caller left, and these may not fit. The layer then waits
// for its first recording, which refuses them if they are still there.
int prepare_on_vulkan(TarnNet* net, uint32_t state, uint32_t layer, VulkanPasses passes) {
    try {
        passes(VulkanLayer(net, layer, false), at<std::byte>(net, state));
        return tarn_ok;
    } catch (const Outgrown&) {
        return tarn_ok;
    } catch (const Fault& fault) {
        return fault.status == tarn_bad_argument ? tarn_ok : fault.status;
    } catch (const std::bad_alloc&) {
        return tarn_no_room;
    }
}

int record_on_vulkan(TarnNet* net, uint32_t state, uint32_t offset, VulkanPasses passes) {
    try {
        const VulkanLayer layer(net, offset, true);
        const auto [first, last] = ends_of_run(net);
        if (offset == first) {
            require(!tarn_vk_net_cmd_begin(layer.record), tarn_no_data);
            vk_pool_forget_layouts(net);
        }
        passes(layer, at<std::byte>(net, state));
        require(offset != last || !tarn_vk_net_cmd_end(layer.record), tarn_no_data);
        return tarn_ok;
    } catch (const Fault& fault) {
        return fault.status;
    } catch (const std::bad_alloc&) {
        return tarn_no_room;
    }
}

uint32_t VulkanScratchPlan::take(Shape shape, DataType type) {
    TarnTensor tensor = {};
    write_shape(shape, tensor.dims);
    tensor.type = type;
    require(!tarn_tensor_pool_acquire(net, net->net_state, tensor), no_memory);
    return taken.emplace_back(tensor.slot - 1);
}

VulkanScratchPlan::~VulkanScratchPlan() {
    for (const uint32_t index : taken) tarn_tensor_pool_release(net, net->net_state, index);
}
}
