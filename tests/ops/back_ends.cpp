/*
 * Builds the table of back ends that operator tests go through: the CPU, OpenCL and three Vulkan
 * devices. Each row carries the types to test, the tolerances and plain function pointers for what
 * differs, such as setting up a device or turning a model down. Where a device isn't available,
 * its row stays in the table with no types.
 */
#include "back_ends.h"

#include <algorithm>

#include "cases/case.h"
#include "opencl/pool.h"
#include "ops/convolution/convolution_layer.h"
#include "ops/convolution/deconvolution_layer.h"
#include "ops/operators.h"
#include "support/opencl.h"
#include "support/test_gpu.h"

using namespace ops;

namespace {
BackEnd on_opencl() {
    // The type plays no part here: a first OpenCL kernel is enough to count for both real types.
    const auto has_kernel = [](const Operator& op, DataType) { return op.opencl[0] != nullptr; };
    BackEnd row = {"opencl", Backend::opencl, {}, 1e-4f, 2e-3f, has_kernel};
    if (opencl_expected) row.types = {DataType::f32, DataType::f16};
    row.set_up = []() -> std::shared_ptr<void> { return std::make_shared<ClReference>(); };     // keeps the programs
    // Oclgrind doesn't see reads past a part of a buffer.
    if (test_opencl::under_oclgrind()) row.adapt = without_workspace;
    row.spoil = fill_pool_with_nan;
    return row;
}

constexpr VulkanStandIn::Settings images = {.vendor = with_images}, buffers = {.vendor = with_buffers};

// Whether a layer has more tensors and constants than a shader has buffers there.
bool binds_more_than_promised(Blobs& model) {
    const Operator* const norms[] = {&op_instance_norm, &op_group_norm, &op_instance_norm_mad, &op_layer_norm};
    // The graph is read straight from the model's bytes, since the question has to be answered
    // before the net is opened.
    TarnNet* const net = reinterpret_cast<TarnNet*>(model.graph.data());
    return std::ranges::any_of(entries(net, net->layers), [&](uint32_t layer) {
        const Operator* const op = tarn_op_registry()->operators[tarn_op_type(net, layer)->op_type];
        if (op == &op_concat || op == &op_slice) return false;                // these take them one by one
        const uint32_t statistics = std::ranges::count(norms, op) ? 2 : 0;
        // True counts as 1 here, so a convolution without a bias term may have one tensor or
        // constant more before it counts as too large.
        const bool adds_only_zeros = (op == &op_convolution && !at<ConvolutionLayer>(net, layer)->bias_term) ||
                                     (op == &op_deconvolution && !at<DeconvolutionLayer>(net, layer)->bias_term);
        return input_count(net, layer) + output_count(net, layer) + constant_count(net, layer) + statistics >
               humble_phone.max_storage_buffers + adds_only_zeros;
    });
}

// The device is a template argument because set_up is a plain function pointer, and a lambda that
// captured the device couldn't become one.
template <const VulkanStandIn::Settings& device> BackEnd on_vulkan(const char* name) {
    const auto has_kernel = [](const Operator& op, DataType type) {
        return (is_quantised(type) ? op.vulkan.quantised : op.vulkan.real) != nullptr;
    };
    BackEnd row = {name, Backend::vulkan, {}, 1e-5f, 0x1p-10f, has_kernel};
    if (has_vulkan) row.types = {DataType::f32, DataType::f16, DataType::u8, DataType::i16};
    row.set_up = []() -> std::shared_ptr<void> { return std::make_shared<OpenTestGpu>(device); };
    row.takes_volumes = false;
    if (device.max_storage_buffers) row.is_too_small_for = binds_more_than_promised;
    return row;
}
}

const std::vector<BackEnd>& back_ends() {
    using enum TarnDataType;
    // The rows are built at the first call, and has_vulkan and opencl_expected are read only then.
    static const std::vector<BackEnd> all = {
        {"cpu", Backend::cpu, {f32, f16, u8, i16, i32}, 1e-5f, 0x1p-10f, has_cpu_kernel},
        on_opencl(),
        on_vulkan<images>("vulkan_images"),
        on_vulkan<buffers>("vulkan_buffers"),
        on_vulkan<humble_phone>("vulkan_phone"),
    };
    return all;
}
