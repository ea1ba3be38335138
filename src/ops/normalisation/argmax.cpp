// Argmax and argmin: where the largest, or smallest, value lies along an axis. Of equal ones the first counts.
#include <cstdio>

#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/normalisation/indices.h"
#include "ops/normalisation/normalisation.h"
#include "ops/normalisation/slices.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// The head's 32 bytes, the axis and the reserved words make the 68 asserted below.
struct ArgLayer {
    TarnLayer head;
    uint32_t axis = 0;                        // C, W or all places
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(ArgLayer) == 68);

// The chosen axis shrinks to 1: 2×5×4×6 becomes 2×1×4×6 along C and 2×5×4×1 along W. Over all
// places a channel gets three numbers in a row, whatever its depth, height and width. H alone is
// refused.
int shape(ArgLayer& l, const Dims& in, TarnTensor& out) {
    switch (l.axis) {
    case dim_c: return set_five(out, {in.n, 1, in.h, in.w, in.d});
    case dim_w: return set_five(out, {in.n, in.c, in.h, 1, in.d});
    case all_places: return set_five(out, {in.n, in.c, 1, 3, 1});
    default: return tarn_bad_argument;
    }
}

// NaN takes the index, but doesn't become the value to beat.
template <class Index> void find_largest(const ViewOf<float>& in, const ViewOf<Index>& out, Dimension axis) {
    // Slices are gone through in blocks of places side by side, with one running maximum for each
    // place. `places` must not pass block_places, the size of the buffer.
    across_slices(in, out, axis, [](Slices<float> x, Slices<Index> y, int places) {
        float largest[block_places];
        Index* const index = y.first;
        // Starting from the lowest float with index 0 gives 0 for places where nothing larger
        // turns up.
        std::fill_n(largest, places, lowest_of<float>);
        std::fill_n(index, places, Index{0});
        for (int s = 0; s < x.count; ++s)
            for (int i = 0; i < places; ++i) {
                const float v = x[s][i], most = largest[i];
                // For 3, 7, 7, 5 the index goes 0, 1, 1, 1: an equal value doesn't move it. For 3,
                // NaN, 5 it goes 0, 1, 2: the comparison with NaN fails, so its index is taken,
                // but 3 stays the value that 5 must beat. Turning this into v > most would change
                // what NaN does.
                index[i] = most >= v ? index[i] : Index(s);
                largest[i] = v > most ? v : most;
            }
    });
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const uint32_t axis = at<ArgLayer>(net, offset)->axis;
    // The shape rule also lets all places through, but the CPU kernel has no loop for them.
    if (axis != dim_c && axis != dim_w) return tarn_unsupported;
    const bool whole = output(net, offset).type == DataType::i32;
    // The output comes as an untyped view, because its type is that of the indices and not the
    // input's. The type run_as would supply is left unnamed for the same reason.
    const auto body = [&]<class>(const TensorView& in, const TensorView& out) {
        if (whole) {
            std::printf("argmax: out:%d in:%d  axis: %d \n", 4, 1, int(axis));
            find_largest<int32_t>(in, out, Dimension(axis));
        } else {
            find_largest<float>(in, out, Dimension(axis));
        }
        return tarn_ok;
    };
    return run_as<float>(net, offset, {.output = whole ? DataType::i32 : DataType::f32}, body);
}

// The kernel's precision is the input's: the indices may be ints.
void find_on_opencl(ClLayer& l, const std::string& name) {
    const uint32_t axis = l.parameters<ArgLayer>().axis;
    const bool channels = axis == dim_c;
    // OpenCL takes C or all places, not W, which the CPU does take.
    require(channels || axis == all_places, tarn_bad_argument);
    const DataType type = l.record_in().type;
    const ClPass pass = l.pass(l.state<ClState<204>>().kernel, name + (channels ? "_axis_c" : "_axis_dhw"), type);
    if (!pass) return;
    const ClTensor in = l.in(0, type);
    // The last argument bounds the indices, so that the output's type can hold them: 2049 channels
    // still fit a half, as the largest index is 2048, but 2050 don't. Over all places an index
    // runs along one axis at a time, so the longest of the three decides.
    const ClIndices out = channels ? index_output(l, 0, {in.n, 1, in.h, in.w, in.d}, in.c)
                                   : index_output(l, 0, {in.n, in.c, 1, 3}, std::max({in.d, in.h, in.w}));
    // Along C there is one work item for each place of the output. Over all places H counts
    // channels and D counts items, while W is a group sized for the d × h rows of a volume.
    const Shape work = channels ? out.shape() : Shape{.h = in.c, .w = pass.group_for(in.d * in.h), .d = in.n};
    pass.bind(work, {in, out, Int16{in.w, in.h, in.d, in.c, in.pitch, in.plane,
                                    out.w, out.h, out.d, out.c, out.pitch, out.plane, out.is_real, out.bytes}});
}

// The shader's variant is that of the input's type; a suffix tells of indices of another.
void find_on_vulkan(const VulkanLayer& layer, VulkanState& state, std::string name, Dimension axis) {
    constexpr int32_t whole_in_half = 1 << 11;
    // A shader searches one fixed axis, W for argmax and C for argmin, so a layer that asks for
    // another is turned away.
    require(layer.parameters<ArgLayer>().axis == axis, tarn_unsupported);
    const VulkanTensor in = layer.of_any_type(input(layer.net, layer.layer)),
                       out = layer.of_any_type(output(layer.net, layer.layer));
    const bool real = in.type == DataType::f32 || in.type == DataType::f16;
    // Real inputs may have indices of their own type, floats or ints; quantised ones only their
    // own type. So f16 may give f16, f32 or i32, but u8 gives u8 alone.
    require(real ? out.type == in.type || out.type == DataType::f32 || out.type == DataType::i32
                 : out.type == in.type && is_quantised(in.type),
            tarn_unsupported);
    // A half holds whole numbers exactly up to 2048, so an axis may be 2049 long at most.
    require(out.type != DataType::f16 || in.shape()[axis] - 1 <= whole_in_half, tarn_bad_argument);
    // After the checks above, a type that differs can only be i32 or f32, so two suffixes are
    // enough: f16 to i32 makes argmax_to_i32.
    if (out.type != in.type) name += out.type == DataType::i32 ? "_to_i32" : "_to_f32";
    layer.pass(state, {.shader = name,
                       .bindings = {in.read(), out.written()},
                       .words = {axis, in.w, in.h, in.blocks(), out.w, out.h, out.blocks(), out.n, in.c, in.d,
                                 out.zero_point, out.scale},
                       .global = out.texels(),
                       .type = in.type});
}
void largest_on_vulkan(const VulkanLayer& layer, VulkanState& state) { find_on_vulkan(layer, state, "argmax", dim_w); }
void smallest_on_vulkan(const VulkanLayer& layer, VulkanState& state) { find_on_vulkan(layer, state, "argmin", dim_c); }

Tensor add(NetBuilder& b, const Operator& op, Tensor x, Dimension axis, DataType indices) {
    // No range is set or passed on, so if the indices are u8 the caller has to fix one before
    // finish, which throws otherwise.
    return b.add<ArgLayer>(op, {.inputs = {x}, .format = {.type = indices}}, [&](ArgLayer& l) { l.axis = axis; });
}
}

const TarnOpTypeDescriptor op_desc_argmax = op_type<ArgLayer, 0x341>(104, one_to_one<shape>);
const TarnKernelRecord cpu_kernel_argmax = cpu_kernel<KernelState<9>, 0x3e7>(run);
const ClRecord cl_kernel_argmax = cl_record<ClState<204>, 0x343>([](ClLayer& l) { find_on_opencl(l, "argmax"); });
const VulkanKernel vk_kernel_argmax = vulkan_kernel<largest_on_vulkan, 0x39a, 56>();
const Operator op_argmax = {
    "ArgMax", &op_desc_argmax, {&cpu_kernel_argmax, &cpu_kernel_argmax}, {&cl_kernel_argmax},
    {&vk_kernel_argmax, &vk_kernel_argmax}};

const TarnOpTypeDescriptor op_desc_argmin = op_type<ArgLayer, 0x35d>(108, one_to_one<shape>);
const ClRecord cl_kernel_argmin = cl_record<ClState<204>, 0x369>([](ClLayer& l) { find_on_opencl(l, "argmin"); });
const VulkanKernel vk_kernel_argmin = vulkan_kernel<smallest_on_vulkan, 0x39b, 56>();
// Unlike ArgMax, this has no CPU kernel: the list is empty.
const Operator op_argmin = {"ArgMin", &op_desc_argmin, {}, {&cl_kernel_argmin}, {&vk_kernel_argmin, &vk_kernel_argmin}};

Tensor argmax(NetBuilder& b, Tensor x, Dimension axis, DataType indices) { return add(b, op_argmax, x, axis, indices); }
Tensor argmin(NetBuilder& b, Tensor x, Dimension axis, DataType indices) { return add(b, op_argmin, x, axis, indices); }
}
