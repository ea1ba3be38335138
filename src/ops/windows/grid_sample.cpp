// Grid sample: reads the input at the places that a grid names, as x, y (, z) in −1 … 1.
//
// The grid is the second input, or else the constant. Its last axis holds the coordinates, those between the first and
// the last are the output's. Sampling is linear, or takes the nearest sample, of two the even one. Outside lie zeros,
// the border's samples, or a reflection about ±1.
#include "engine/vulkan/memory.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/quantised.h"
#include "ops/operators.h"
#include "ops/windows/windows.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Describes a grid sampling layer and gives it OpenCL and Vulkan kernels, with none for the CPU.
// The length of the grid's last axis steers the rest: 2 means a plane and 3 a volume, for the
// output's shape, the checks and the kernels alike. OpenCL settles that number when the layer is
// finished and keeps it in the state, while Vulkan reads it from the stored grid at each call.
// OpenCL accepts the grid as a tensor or a constant; Vulkan needs a constant, which it uploads
// once and then reuses.
struct GridSampleLayer {
    TarnLayer head;
    uint32_t sampling = 0;                    // GridSampling
    uint32_t outside = 0;                     // GridOutside
    // With 4 samples along an axis, a coordinate of 1 is position 3 when this is set and 3.5 when
    // it is not.
    uint32_t align_corners = 0;               // ±1 are the centres of the outer samples, not their outer edges
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
// 32 bytes of head, 12 of settings and 32 reserved. A new field has to be taken out of the
// reserved words, so that the size stays.
static_assert(sizeof(GridSampleLayer) == 76);

int shape(TarnNet* net, uint32_t offset) {
    // With a single input the grid has to be the first constant; without either there are no
    // places to sample, and the layer is refused.
    const TarnTensor* const places = input_count(net, offset) == 2 ? &input(net, offset, 1) : constant(net, offset, 0);
    if (!places) return tarn_bad_argument;
    const Dims in = dims_of(input(net, offset)), grid = dims_of(*places);
    // The grid is N, H, W, 2, so the output's height stands in its c and the width in its h.
    if (grid.w == 2) return set_shape(output(net, offset), in.n, in.c, grid.c, grid.h);
    // The grid is N, D, H, W, 3, held as n, c, d, h, w. One of 1×8×16×32×3 gives an output 8 deep,
    // 16 high and 32 wide.
    if (grid.w == 3) return set_five(output(net, offset), {in.n, in.c, grid.d, grid.h, grid.c});
    return tarn_bad_argument;
}

// Both back ends hand these modes on as plain numbers, so they are checked here first. An
// enumerator added after nearest or reflection is refused until the bound moves with it.
void require_known_modes(const GridSampleLayer& l) {
    require(GridSampling(l.sampling) <= GridSampling::nearest && GridOutside(l.outside) <= GridOutside::reflection,
            tarn_bad_argument);
}

// Works back from the output to the grid it must have come from, the reverse of shape(). The grid
// may have more items than the output but not fewer, and a grid of pairs needs input and output of
// depth 1.
void require_fitting_grid(const Shape& grid, bool of_volume, const Shape& in, const Shape& out) {
    const Shape places = of_volume ? Shape{grid.n, out.d, out.w, 3, out.h} : Shape{grid.n, out.h, out.w, 2};
    require(grid == places && grid.n >= out.n && (of_volume || (in.d == 1 && out.d == 1)), tarn_bad_argument);
}

#pragma pack(push, 1)
// of_volume is set by describe_for_opencl and read by on_opencl, which picks the kernel by it.
struct ClGridSampleState : ClOneKernel {
    uint32_t of_volume;                       // 0 or 1
    uint8_t reserved[124];
};
#pragma pack(pop)
static_assert(sizeof(ClGridSampleState) == 204);

void on_opencl(ClLayer& l) {
    const GridSampleLayer& p = l.parameters<GridSampleLayer>();
    ClGridSampleState& state = l.state<ClGridSampleState>();
    require_known_modes(p);
    const char* const name = state.of_volume == 0 ? "grid_sample_4d" : state.of_volume == 1 ? "grid_sample_5d" : "";
    if (const ClPass pass = l.pass(state.kernel, name)) {
        const ClTensor in = l.in(), out = l.out(), grid = l.head.inputs.count == 2 ? l.in(1) : l.stored_tensor(0);
        require_fitting_grid(grid, state.of_volume, in, out);
        // Both kernels take this one list of sixteen numbers by position, so a change of order has
        // to be made in each of them.
        pass.bind(out, {in, out, grid,
                        Int16{in.w, in.h, in.d, in.c, in.pitch, in.plane, out.h, out.d, out.c, out.pitch, out.plane,
                              grid.pitch, grid.plane, int32_t(p.align_corners), int32_t(p.sampling),
                              int32_t(p.outside)}});
    }
    l.convert_constants();
}

void describe_for_opencl(Finishing& f) {
    // The unary plus makes the dimension a plain value, so the conditional yields a number and not
    // a reference to the tensor's field.
    const int32_t coordinates = f.constants.empty() ? +f.in(1).dims[dim_w] : f.constants[0].shape.w;
    f.state<ClGridSampleState>().of_volume = coordinates == 3;
}

Tensor describe(NetBuilder& b, LayerDescription layer, const Shape& grid, const GridOptions& o) {
    // A grid of triples means data with a depth axis, so the layer's layout has to name one.
    if (grid.w == 3) layer.format.layout = TarnLayout::ncdhw;
    return b.add<GridSampleLayer>(op_grid_sample, layer, [&](GridSampleLayer& l) {
        l.sampling = uint32_t(o.sampling);
        l.outside = uint32_t(o.outside);
        l.align_corners = o.align_corners;
    });
}

// A buffer in both modes, with the grid as the model holds it. It stays until the net is released.
VulkanTensor grid_on_vulkan(const VulkanLayer& layer, TarnTensor& grid) {
    // The grid is uploaded in its own type, without conversion, so just the two types that the
    // shader is told apart are let in.
    require(grid.type == DataType::f32 || grid.type == DataType::f16, tarn_unsupported);
    const Shape shape = shape_of(grid);
    const uint32_t elements = capped_product(shape.n, shape.c, shape.h, shape.w, shape.d);
    const void* const data = stored_data(layer.net, grid, grid.type, elements);
    require(data != nullptr, tarn_bad_argument);
    const size_t bytes = size_t{elements} * element_size(grid.type);
    // The first call uploads the grid and later ones find the buffer in grid.device.
    if (!grid.device) {
        // An odd count gets one element more: 3 halves are 6 bytes, and the buffer holds 8. The
        // copy below still moves 6.
        OwnedVkMemory buffer(tarn_vk_buffer_create(elements + elements % 2, grid.type));      // whole words
        void* const mapped = buffer ? tarn_vk_memory_map(buffer.get()) : nullptr;
        require(mapped != nullptr, tarn_no_room);
        std::memcpy(mapped, data, bytes);
        tarn_vk_memory_unmap(buffer.get());
        // From here on the tensor holds the buffer. Until then the local owner frees it if mapping
        // fails.
        grid.device = buffer.release();
    }
    TarnVkMemory* const memory = static_cast<TarnVkMemory*>(grid.device);
    // Also covers memory that was there before this call, which may be of another kind or size.
    require(!memory->is_image() && memory->size >= bytes, tarn_bad_argument);
    return {.memory = memory, .type = grid.type};
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const GridSampleLayer l = layer.parameters<GridSampleLayer>();
    // A grid that is itself a tensor of the net is not taken here.
    require(layer.inputs() == 1, tarn_unsupported);
    require_known_modes(l);
    const VulkanTensor in = layer.in(), out = layer.out();
    TarnTensor* const stored = constant(layer.net, layer.layer, 0);
    require(stored != nullptr, tarn_bad_argument);
    const Shape places = shape_of(*stored);
    require_fitting_grid(places, places.w == 3, in.shape(), out.shape());
    const VulkanTensor grid = grid_on_vulkan(layer, *stored);
    layer.pass(state, {.shader = "gridsample",
                       .constants = {l.outside, l.align_corners, l.sampling, places.w, grid.type == DataType::f16},
                       .bindings = {in.read(), out.written(), grid.read()},
                       .words = {in.w, in.h, in.blocks(), out.w, out.h, out.blocks(), quantisation_words(in, out),
                                 in.d, out.d, out.n},
                       .global = out.texels()});
}
}

const TarnOpTypeDescriptor op_desc_gridsample = op_type<GridSampleLayer, 0x35b>(107, with_tensors<{1, 2}, {1}, shape>);
const ClRecord cl_kernel_gridsample = cl_record<ClGridSampleState, 0x368>(on_opencl, describe_for_opencl);
const VulkanKernel vk_kernel_gridsample = vulkan_kernel<on_vulkan, 0x38e, 56>();
// One Vulkan record fills both slots, the second being for quantised data; on_vulkan passes the
// quantisation words along for that.
const Operator op_grid_sample = {
    "GridSample", &op_desc_gridsample, {}, {&cl_kernel_gridsample}, {&vk_kernel_gridsample, &vk_kernel_gridsample}};

Tensor grid_sample(NetBuilder& b, Tensor x, Tensor grid, const GridOptions& o) {
    return describe(b, {{x, grid}}, b.shape(grid), o);
}

Tensor grid_sample(NetBuilder& b, Tensor x, Floats grid, Shape grid_shape, const GridOptions& o) {
    require(grid.size() == grid_shape.elements(), tarn_bad_argument);
    // Beside quantised data the grid stays in floats, since like_data would tie it to the type of
    // x, and grid_on_vulkan takes no bytes.
    const Role role = is_quantised(b.record(x).type) ? Role::single : Role::like_data;
    return describe(b, {{x}, {Constant(role, grid, grid_shape, TarnLayout::nchw)}}, grid_shape, o);
}
}
