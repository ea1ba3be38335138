// Softmax: exponentials of the values along an axis, divided by their sum.
#include <algorithm>
#include <cmath>

#include "ops/frame/exponential.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/requantise.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/quantised.h"
#include "ops/normalisation/normalisation.h"
#include "ops/normalisation/slices.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Normalises values along one axis into shares that add up to 1. softmax creates the layer, shape
// records how many elements lie on either side of the axis, and fill_exponentials prepares the
// table that 8-bit data needs. On the CPU, run walks the tensor in blocks and picks soften_bytes,
// soften_row or soften_slices by element type and axis. These subtract the largest value first, so
// that exponentials stay at or below 1. on_opencl and on_vulkan choose a kernel or shader and
// leave the arithmetic to it.
struct SoftmaxLayer {
    TarnLayer head;
    int32_t axis = dim_c;
    uint32_t inner = 1, outer = 1;    // elements after and before the axis
    uint32_t reserved = 0;
    uint16_t exponentials[256] = {};  // of 8-bit data, by the steps that a value lies below the largest
    uint32_t reserved2[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(SoftmaxLayer) == 592 && offsetof(SoftmaxLayer, exponentials) == 48);

int shape(TarnNet* net, uint32_t offset) {
    SoftmaxLayer& l = *at<SoftmaxLayer>(net, offset);
    const int32_t (&in)[dimensions] = input(net, offset).dims;
    int32_t (&out)[dimensions] = output(net, offset).dims;
    const uint32_t n = uint32_t(in[dim_n]), c = uint32_t(in[dim_c]), h = uint32_t(in[dim_h]), w = uint32_t(in[dim_w]),
                   d = uint32_t(in[dim_d]);
    if (d != 1) {                     // elements follow one another as N, C, D, H, W
        // For 1 x 2 x 3 x 4 x 5 in this order, axis H gives outer = 1 * 2 * 3 = 6 and inner = 5.
        switch (l.axis) {
        case dim_c: l.outer = n, l.inner = d * h * w; break;
        case dim_h: l.outer = n * c * d, l.inner = w; break;
        case dim_w: l.outer = n * c * d * h, l.inner = 1; break;
        case dim_d: l.outer = n * c, l.inner = h * w; break;
        default: return tarn_unsupported;
        }
        std::copy_n(in, dimensions, out);
        return tarn_ok;
    }
    if (l.axis < 0 || l.axis >= dimensions) return tarn_bad_argument;
    l.outer = l.inner = 1;
    // Sizes before the axis go into outer and those after it into inner, while the axis itself
    // counts as 1. For 1 x 8 x 4 x 6 along C, outer is 1 and inner is 24.
    for (int i = 0; i < 4; ++i) (i < l.axis ? l.outer : l.inner) *= i == l.axis ? 1 : uint32_t(in[i]);
    std::copy_n(in, 4, out);
    return tarn_ok;
}

// Exponentials of floats wait in the output for their sum. Halves are rounded only once, so theirs are taken twice.
template <class T> void soften_slices(Slices<T> x, Slices<T> y, int places) {
    constexpr bool kept = std::is_same_v<T, float>;
    const auto raised = [](Lanes v, Lanes most) { return exponential(v - most); };
    float largest[block_places], sums[block_places], passing[block_places];
    const auto exponentials = [&](int s) {
        if constexpr (kept) return y[s];
        else return +passing;
    };
    // Subtracting the largest keeps finite input from overflowing, and makes one exponential 1, so
    // the sum cannot be 0. Values 1, 2 and 3 become 0.135, 0.368 and 1, add up to 1.503, and end
    // as 0.090, 0.245 and 0.665.
    largest_of(x, places, largest);
    std::fill_n(sums, places, 0.0f);
    for (int s = 0; s < x.count; ++s) {
        map_run(exponentials(s), places, raised, x[s], largest);
        map_run(sums, places, std::plus{}, sums, exponentials(s));
    }
    for (int s = 0; s < x.count; ++s) {
        // Halves left no exponentials behind: passing holds just one slice and was overwritten by
        // the next. x[s] is read again before y[s] is written.
        if (!kept) map_run(exponentials(s), places, raised, x[s], largest);
        map_run(y[s], places, std::divides{}, exponentials(s), sums);
    }
}

// Takes a whole row of adjacent elements at once, where soften_slices would handle a single place
// per slice. The sum gathers in double over the blocks.
template <class T> void soften_row(const T* x, T* y, int size) {
    const Lanes largest = splat(largest_of(Plane<T>{x, size}));
    const auto raised = [&](Lanes v) { return exponential(v - largest); };
    float passing[block_places];
    double sum = 0;
    for (int i = 0; i < size; i += block_places) {
        const int count = std::min(block_places, size - i);
        map_run(passing, count, raised, x + i);
        sum += sum_of(Plane<float>{passing, count});
    }
    const Lanes divisor = splat(float(sum));
    // passing holds the last block only. A row of 300 is still there in full, but one of 1000 has
    // kept just its last 488 exponentials, so they are computed again from x.
    if (size <= block_places) map_run(y, size, [&](Lanes v) { return v / divisor; }, passing);
    else map_run(y, size, [&](Lanes v) { return raised(v) / divisor; }, x);
}

// Works in whole numbers apart from one division for each place. Only distances from the largest
// matter, so the input's zero point cancels out.
void soften_bytes(const SoftmaxLayer& l, Quantisation out, Slices<uint8_t> x, Slices<uint8_t> y, int places) {
    constexpr int share_bits = 22;
    uint8_t largest[block_places];
    int64_t totals[block_places];     // first the sums, then what one of their units is worth in the output
    largest_of(x, places, largest);
    // The index stays a byte even where a damaged plan lets the output overwrite x.
    const auto raised = [&](int s, int i) -> int64_t { return l.exponentials[uint8_t(largest[i] - x[s][i])]; };
    std::fill_n(totals, places, 0);
    for (int s = 0; s < x.count; ++s)
        for (int i = 0; i < places; ++i) totals[i] += raised(s, i);
    // Dividing once here leaves a multiplication and a shift for each element. Two equal values
    // have 65535 each, a total of 131070. At an output scale of 1/256 the unit is worth 8192, and
    // 8192 * 65535 / 2^22 is about 128, or 0.5.
    for (int i = 0; i < places; ++i) totals[i] = to_int(float(1 << share_bits) / (out.scale * float(totals[i])));
    for (int s = 0; s < x.count; ++s)
        for (int i = 0; i < places; ++i) y[s][i] = requantise(totals[i] * raised(s, i), share_bits, out.zero_point);
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const SoftmaxLayer& l = *at<SoftmaxLayer>(net, offset);
    // Narrower than shape, which also accepts N for plain tensors and D for volumes.
    if (l.axis < dim_c || l.axis > dim_w) return tarn_unsupported;
    const Dimension axis = Dimension(l.axis);
    const auto body = [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        across_slices(in, out, axis, [&](Slices<T> x, Slices<T> y, int places) {
            if constexpr (is_byte<T>) soften_bytes(l, {out.scale, out.zero_point}, x, y, places);
            else if (axis == dim_w && places == 1) soften_row(x.first, y.first, x.count);
            else soften_slices(x, y, places);
        });
        return tarn_ok;
    };
    return run_as<float, Half, uint8_t>(net, offset, {.same_shape = true}, body);
}

void fill_exponentials(Finishing& f) {
    if (f.in().type != DataType::u8) return;
    // Entry i is exp(-scale * i) in units of 1/65535. At a scale of 0.1, entry 0 is 65535 and
    // entry 10 about 24109.
    const auto table = table_of<uint16_t>([&](int i) { return UINT16_MAX * std::exp(-double(f.in().scale) * i); });
    std::memcpy(f.parameters<SoftmaxLayer>().exponentials, table.data(), sizeof table);
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const int32_t axis = layer.parameters<SoftmaxLayer>().axis;
    const VulkanTensor in = layer.in(), out = layer.out();
    require(axis >= dim_c && axis <= dim_d, tarn_unsupported);
    require(in.shape() == out.shape(), tarn_bad_argument);
    // The words stay empty for a type that is not quantised.
    const VulkanWords quantisations = is_quantised(layer.type) ? quantisation_words(in, out) : VulkanWords();
    layer.pass(state, {.shader = shader_for(layer, "softmax"),
                       .constants = axis,
                       .bindings = {in.read(), out.written()},
                       .words = {in.shape_block(in.c), out.shape_block(out.blocks()), quantisations, out.n, out.d},
                       .global = out.texels()});
}

#pragma pack(push, 1)
struct ClSoftmaxState : ClOneKernel {
    static constexpr uint32_t by_groups = 3;
    uint32_t rows;                    // by_groups: a work group takes a row
    uint8_t reserved[124];
};
#pragma pack(pop)
static_assert(sizeof(ClSoftmaxState) == 204);

void on_opencl(ClLayer& l) {
    constexpr const char* names[] = {"", "softmax_axis_c", "softmax_axis_h", "softmax_axis_w"};
    constexpr int32_t widest_for_an_item = 92, smallest_group = 16;
    const int32_t axis = l.parameters<SoftmaxLayer>().axis;
    ClSoftmaxState& state = l.state<ClSoftmaxState>();
    require(axis >= dim_c && axis <= dim_w, tarn_bad_argument);
    // Decided while preparing and kept in the state, so that later steps ask for the same kernel.
    if (l.step == ClLayer::Step::prepare && axis == dim_w && l.record_out().dims[dim_w] > widest_for_an_item)
        state.rows = state.by_groups;
    const bool by_groups = axis == dim_w && state.rows == state.by_groups;
    if (const ClPass pass = l.pass(state.kernel, by_groups ? "softmax_axis_w_reduce" : names[axis])) {
        const ClTensor in = l.in(), out = l.out_like(in);
        Shape work = out;
        // The width is rounded up to a multiple of 4 before a group size is sought: 93 becomes 96.
        if (by_groups) work.w = pass.group_for((in.w + 3) / 4 * 4, smallest_group);
        pass.bind(work, {in, out, Int16{in.w, in.h, in.d, in.c, in.pitch, in.plane,
                                        out.w, out.h, out.d, out.c, out.pitch, out.plane}});
    }
    l.convert_constants();
}
}

const TarnOpTypeDescriptor op_desc_softmax = op_type<SoftmaxLayer, 6>(6, with_tensors<{1}, {1}, shape>);
const TarnKernelRecord cpu_kernel_softmax = cpu_kernel<KernelState<11>, 0x86>(run);
const ClRecord cl_kernel_softmax = cl_record<ClSoftmaxState, 0x81>(on_opencl);
const VulkanKernel vk_kernel_softmax = vulkan_kernel<on_vulkan, 0x259, 24>();
const VulkanKernel vk_kernel_softmax_quant = vulkan_kernel<on_vulkan, 0x423, 24>();
const Operator op_softmax = {
    "Softmax", &op_desc_softmax, {&cpu_kernel_softmax, &cpu_kernel_softmax},
    {&cl_kernel_softmax}, {&vk_kernel_softmax, &vk_kernel_softmax_quant}};

Tensor softmax(NetBuilder& b, Tensor x, Dimension axis) {
    // Shares lie between 0 and 1, so the output's range is known without measuring it.
    const LayerDescription layer = {.inputs = {x}, .format = {.range = Range{0, 1}}, .finish = fill_exponentials};
    return b.add<SoftmaxLayer>(op_softmax, layer, [&](SoftmaxLayer& l) { l.axis = axis; });
}
}
