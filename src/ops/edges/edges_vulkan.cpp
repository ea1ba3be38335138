// A net's inputs and outputs on Vulkan. A caller's elements pass through a staging buffer as they are, without the gaps
// of his alignments; a shader converts between that buffer and the tensor. The last input submits the whole run.
//
// What a caller has set is judged when the net runs, as on the CPU: until then he may not have set it all.
#include <cstdio>

#include "engine/vulkan/context.h"
#include "engine/vulkan/dispatch.h"
#include "engine/vulkan/staging.h"
#include "ops/edges/edge.h"
#include "ops/frame/copy.h"
#include "ops/frame/vulkan/kernel.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// What a kernel keeps between building its pass and running it: staging_for puts the staging
// buffer here, and transfer copies through it. list hands the handles to a visitor, so a handle
// that is added to the struct must be added to list too.
struct PlainState {
    Word tag;
    VulkanPipeline pipeline;
    VulkanBuffer staging;

    void list(VulkanHandles each) { each(pipeline, staging); }
};
struct QuantisedState {
    Word tag;
    VulkanPipeline pipeline;
    VulkanBuffer reserved, staging;

    void list(VulkanHandles each) { each(pipeline, reserved, staging); }
};
#pragma pack(pop)
// The members are packed, so these sizes are plain sums. sizeof(State) also goes into the kernel
// below, so a new member changes both.
static_assert(sizeof(PlainState) == 20 && sizeof(QuantisedState) == 28);

enum class Way { in, out };

// A caller's buffer beside the tensor that it fills or reads.
class Edge {
public:
    // An input layer fills its output tensor, and an output layer reads its input tensor. Both
    // members are references into the net, so an Edge sees the caller's current settings and must
    // not outlive the net.
    Edge(TarnNet* net, uint32_t layer, Way way)
        : host(*at<TarnEdgeLayer>(net, layer)),
          tensor(way == Way::in ? output(net, layer) : input(net, layer)), way(way) {}

    bool knows_layout() const {
        return is_four_dimensional(host.layout) || is_camera_image() ||
               (way == Way::out && host.layout == TarnLayout::ncdhw);
    }
    // 0: the shaders can convert between the two.
    int status() const {
        // The order of the tests decides which error a caller gets: first an unknown layout, then
        // a pair of types that cannot be converted, then the geometry. Types that the shaders do
        // not convert may still pass if they are equal.
        const bool converts = is_real(tensor.type) && (is_real(host.type) || host.type == DataType::u8);
        if (!knows_layout()) return tarn_no_backend;
        if (!converts && host.type != tensor.type) return tarn_unsupported;
        if (!is_camera_image()) return host_view(host) ? tarn_ok : tarn_unsupported;
        if (host.type != DataType::u8) return tarn_unsupported;
        // A camera's image is accepted for bytes, and for a tensor with at least two rows and two
        // columns, since its chroma has half as many of both.
        return image_of(host) && tensor.dims[dim_h] > 1 && tensor.dims[dim_w] > 1 ? tarn_ok : tarn_bad_argument;
    }
    bool swaps_chroma() const {
        const auto v_first = [](TarnLayout layout) { return layout == TarnLayout::nv21 || layout == TarnLayout::yv12; };
        // True when one side stores V before U and the other does not: an i420 buffer for a yv12
        // tensor swaps, while nv21 for yv12 does not. A tensor that is no image itself gives
        // false.
        return image_format(tensor.layout) && v_first(host.layout) != v_first(tensor.layout);
    }
    // A camera's image counts as one plane.
    TarnVkHostShape shape() const {
        const Shape s = shape_of(tensor);
        const uint32_t w = uint32_t(s.w), h = uint32_t(s.h), n = uint32_t(s.n);
        // Half as many rows again hold the chroma: an image of 640 by 480 becomes one plane of 640
        // by 720. For other layouts the depth is folded into the channels, so 3 channels of depth
        // 4 count as 12.
        return is_camera_image() ? TarnVkHostShape{w, h + h / 2, 1, n}
                                 : TarnVkHostShape{w, h, capped_product(s.c, s.d), n};
    }

    // Needs a status() of 0, because is_dense dereferences the view that status() has tested. A
    // buffer with gaps is first packed into a temporary one; if that cannot be allocated, transfer
    // catches the exception.
    bool write(TarnVkMemory* staging) const {
        if (is_dense()) return tarn_vk_memory_write(staging, host.data, shape(), host.type);
        std::vector<std::byte> dense(dense_size());
        copy_with(dense.data());
        return tarn_vk_memory_write(staging, dense.data(), shape(), host.type);
    }
    bool read(TarnVkMemory* staging) const {
        if (is_dense()) return tarn_vk_memory_read(staging, host.data, shape(), host.type);
        std::vector<std::byte> dense(dense_size());
        // The copy to the caller comes after the check, so a failed read leaves a buffer with gaps
        // as it was.
        if (!tarn_vk_memory_read(staging, dense.data(), shape(), host.type)) return false;
        copy_with(dense.data());
        return true;
    }

    const TarnEdgeLayer& host;

private:
    bool is_camera_image() const { return is_semi_planar(host.layout) || host.layout == TarnLayout::i420; }
    // Dereferences the image format, so it may be asked just for layouts that have one; the
    // callers test is_camera_image() first.
    static std::optional<Image> image_of(const TarnEdgeLayer& edge) {
        return host_image(edge, *image_format(edge.layout), ImageSpacing::by_planes);
    }

    // The caller's layer with another address and alignments of 1. Type, layout and dimensions
    // stay, so that a view of it differs from his own just by the gaps.
    TarnEdgeLayer without_gaps(void* data) const {
        TarnEdgeLayer dense = host;
        dense.data = data;
        for (int i = 0; i < dimensions; ++i) dense.align[i] = 1;
        return dense;
    }
    bool is_dense() const {
        // Equal steps mean that the caller's bytes already lie as the staging buffer wants them. A
        // camera's image takes the way through the temporary buffer in either case.
        return !is_camera_image() && host_view(host)->step == host_view(without_gaps(nullptr))->step;
    }
    size_t dense_size() const {
        // The first factor is a size_t, so the product is not computed in 32 bits. A float input
        // of 1 × 3 × 224 × 224 takes 4 · 224 · 224 · 3 = 602112 bytes.
        return size_t{element_size(host.type)} * shape().w * shape().h * shape().c * shape().n;
    }

    // From the caller's buffer to one without gaps, or back.
    void copy_with(void* data) const {
        if (!is_camera_image()) {
            const TensorView own = *host_view(host), dense = *host_view(without_gaps(data));
            return way == Way::in ? copy(own, dense) : copy(dense, own);
        }
        const Image own = *image_of(host), dense = *image_of(without_gaps(data));
        return way == Way::in ? copy(own, dense, int(shape().n)) : copy(dense, own, int(shape().n));
    }

    const TarnTensor& tensor;
    Way way;
};

// Four bytes for each lane, whatever the caller's type. It grows only in a block whose last life ended with a small
// input.
template <class State> VulkanTensor staging_for(State& state, TarnVkSize texels, TarnVkHostUse use) {
    const uint32_t elements = capped_product(texels.x, texels.y, texels.z, vk_lanes);
    // The size is divided rather than the count multiplied, so the comparison cannot overflow. A
    // buffer that is large enough stays, with its pipeline.
    if (!state.staging.memory || state.staging.memory->size / sizeof(float) < elements) {
        // Runs before the new buffer is stored, so the visitor meets the old handles, the pipeline
        // among them.
        state.list(VulkanHandles(VulkanHandles::prepared));
        state.staging.memory = tarn_vk_buffer_create(elements, DataType::f32, use);
        require(state.staging.memory != nullptr, tarn_no_room);
    }
    return {.memory = state.staging.memory};
}

std::string shader(const VulkanLayer& layer, const char* with_images, const char* with_buffers) {
    // The suffix follows the type of the layer: a quantised input without images gives
    // "buffer_to_buffer_quant", a float one plain "buffer_to_buffer".
    return std::string(tarn_vk_uses_images() ? with_images : with_buffers) +
           (layer.type == DataType::i32 ? "_i32" : is_quantised(layer.type) ? "_quant" : "");
}

template <class State> void input_on_vulkan(const VulkanLayer& layer, State& state) {
    const Edge edge(layer.net, layer.layer, Way::in);
    const VulkanTensor out = layer.of_any_type(output(layer.net, layer.layer));
    const VulkanBinding staging = staging_for(state, out.texels(), TarnVkHostUse::writes).read();
    TarnVkSize local = {0, 0, 0};
    // Both shaders share these bindings and words, so their order is a contract with the shaders.
    // The pass runs if the caller has set a buffer by the time of recording and status() accepts
    // it; the bytes themselves come later, in run_input.
    layer.pass(state.pipeline, local,
               {.shader = shader(layer, "buffer_to_image", "buffer_to_buffer"),
                .bindings = {staging, staging, staging, out.written()},
                .words = {out.w, out.plane(), out.w, out.h, out.c, out.n, out.slices(), edge.host.type,
                          edge.host.layout, edge.shape().written_item(), edge.swaps_chroma()},
                .global = {edge.shape().read_row(), out.h, out.slices()},
                .local = TarnVkSize{16, 16, 1},
                .runs = layer.recording && edge.host.data && !edge.status()});
}

template <class State> void output_on_vulkan(const VulkanLayer& layer, State& state) {
    constexpr uint32_t group_width = 32;
    const Edge edge(layer.net, layer.layer, Way::out);
    require(layer.outputs() == 0, tarn_bad_argument);
    const VulkanTensor in = layer.of_any_type(input(layer.net, layer.layer));
    const TarnVkHostShape host = edge.shape();
    // The width comes from the caller's row and the other two sizes from the tensor. The same
    // texels give the size of the staging buffer and the extent of the dispatch, so the shader
    // stays inside the buffer.
    const TarnVkSize texels = {host.read_row(), in.h, in.slices()};
    const VulkanBinding staging = staging_for(state, texels, TarnVkHostUse::reads).written();
    const char* const with_images = is_quantised(layer.type) ? "image_out_buffer" : "image_to_buffer";
    TarnVkSize local = {0, 0, 0};
    layer.pass(state.pipeline, local,
               {.shader = shader(layer, with_images, "buffer_out_buffer"),
                .bindings = {in.read(), staging, staging, staging},
                .words = {texels.x, texels.x * in.h, in.w, in.h, in.d, in.c, edge.host.type, edge.host.layout,
                          host.read_item(), host.h * host.c, in.n, edge.swaps_chroma()},
                .global = texels,
                .local = TarnVkSize{group_width, tarn_vk_max_invocations() / group_width, 1},
                .runs = layer.recording && edge.host.data && !edge.status()});
}

int transfer(TarnNet* net, TarnVkMemory* staging, uint32_t layer, Way way) try {
    const Edge edge(net, layer, way);
    // Without a buffer there is nothing to copy, and the layer succeeds before its layout or type
    // is judged.
    if (!edge.host.data) return tarn_ok;
    if (!edge.knows_layout())
        std::puts(way == Way::in ? "Unsupported data layout in Input OpEnv!"
                                 : "Unsupported data layout in Output OpEnv!");
    if (const int status = edge.status()) return status;
    return (way == Way::in ? edge.write(staging) : edge.read(staging)) ? tarn_ok : tarn_no_data;
} catch (const std::bad_alloc&) {
    return tarn_no_room;
}

template <class State> int run_input(TarnNet* net, uint32_t state, uint32_t layer) {
    if (const int status = transfer(net, at<State>(net, state)->staging.memory, layer, Way::in)) return status;
    // Inputs have to be in their staging buffers before the work is submitted, so the submission
    // waits for the last entry of the list. An input without a buffer still counts as done, but a
    // failed transfer on the last one returns before submitting.
    const bool is_last = layer == entries(net, *lists_to_run(net)[0]).back();
    return is_last && tarn_vk_net_submit_wait(tarn_vk_net_index(net)) ? tarn_no_data : tarn_ok;
}

template <class State> int run_output(TarnNet* net, uint32_t state, uint32_t layer) {
    // Copies results out and submits nothing, so it has to follow the last input, which waits for
    // the device.
    return transfer(net, at<State>(net, state)->staging.memory, layer, Way::out);
}

template <class State, uint32_t id> constexpr VulkanKernel input_kernel() {
    // The generic kernel builds and records the pass; run is replaced because a run here copies
    // between host and staging buffer.
    VulkanKernel kernel = vulkan_kernel<input_on_vulkan<State>, id, sizeof(State)>();
    kernel.run = run_input<State>;
    kernel.finds_buffer = true;
    return kernel;
}

template <class State, uint32_t id> constexpr VulkanKernel output_kernel() {
    VulkanKernel kernel = vulkan_kernel<output_on_vulkan<State>, id, sizeof(State)>();
    kernel.run = run_output<State>;
    kernel.finds_buffer = true;
    return kernel;
}
}

constexpr VulkanKernel vk_kernel_input = input_kernel<PlainState, 0x25c>();
constexpr VulkanKernel vk_kernel_input_quant = input_kernel<QuantisedState, 0x424>();
constexpr VulkanKernel vk_kernel_output = output_kernel<PlainState, 0x260>();
constexpr VulkanKernel vk_kernel_output_quant = output_kernel<QuantisedState, 0x425>();
}
