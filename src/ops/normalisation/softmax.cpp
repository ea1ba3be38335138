// Softmax: exponentials of the values along an axis, divided by their sum.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "ops/frame/exponential.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/run.h"
#include "ops/frame/scratch.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/normalisation/normalisation.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct SoftmaxLayer {
    TarnLayer head;
    int32_t axis = dim_c;
    uint32_t inner = 1, outer = 1;    // elements after and before the axis
    uint32_t reserved = 0;
    uint16_t exponentials[256] = {};  // of 8-bit data
    uint32_t reserved2[8] = {};
};
struct SoftmaxState {
    Word tag;
    uint32_t scratch;                 // the largest value of each row, and
    uint32_t sums;                    // their sums
    uint32_t reserved[7];
    uint32_t scratch_size;            // of both
};
#pragma pack(pop)
static_assert(sizeof(SoftmaxLayer) == 592 && offsetof(SoftmaxLayer, exponentials) == 48 && sizeof(SoftmaxState) == 44);

int shape(TarnNet* net, uint32_t offset) {
    if (!offset) return tarn_ok;
    if (input_count(net, offset) != 1 || output_count(net, offset) != 1) return tarn_bad_argument;
    SoftmaxLayer& l = *at<SoftmaxLayer>(net, offset);
    const int32_t (&in)[dimensions] = input(net, offset).dims;
    int32_t (&out)[dimensions] = output(net, offset).dims;
    const uint32_t n = uint32_t(in[dim_n]), c = uint32_t(in[dim_c]), h = uint32_t(in[dim_h]), w = uint32_t(in[dim_w]),
                   d = uint32_t(in[dim_d]);
    if (d != 1) {                     // elements follow one another as N, C, D, H, W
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
    if (l.axis < 0 || l.axis > 4) return tarn_bad_argument;
    l.outer = l.inner = 1;
    for (int i = 0; i < 4; ++i) (i < l.axis ? l.outer : l.inner) *= i == l.axis ? 1 : uint32_t(in[i]);
    std::copy_n(in, 4, out);
    return tarn_ok;
}

typedef float Four __attribute__((vector_size(16)));

Four load_four(const float* from) {
    Four v;
    std::memcpy(&v, from, sizeof v);
    return v;
}

// Rows are whole groups of four, and a rest that the library's function serves. `step` is 0 for a row with one largest
// value, and 1 for a largest value at each place.
void exponentials(const float* x, const float* largest, int step, float* y, int count) {
    const int whole = count / 4 * 4;
    for (int i = 0; i < whole; i += 4) {
        const Four v = exponential(load_four(x + i) - (step ? load_four(largest + i) : Four{} + *largest));
        std::memcpy(y + i, &v, sizeof v);
    }
    for (int i = whole; i < count; ++i) y[i] = float(std::exp(double(x[i] - largest[i * step])));
}

// Along the channels, or the rows of one plane: `count` slices of `size` values, each a row of its own to the softmax.
void across_slices(const float* x, ptrdiff_t x_slice, float* y, ptrdiff_t y_slice, int count, int size, float* largest,
                   float* sum) {
    std::fill_n(largest, size, std::numeric_limits<float>::lowest());
    std::fill_n(sum, size, 0.0f);
    for (int s = 0; s < count; ++s)
        for (int i = 0; i < size; ++i) largest[i] = std::max(largest[i], x[s * x_slice + i]);
    for (int s = 0; s < count; ++s) {
        float* const to = y + s * y_slice;
        exponentials(x + s * x_slice, largest, 1, to, size);
        for (int i = 0; i < size; ++i) sum[i] += to[i];
    }
    for (int s = 0; s < count; ++s)
        for (int i = 0; i < size; ++i) y[s * y_slice + i] /= sum[i];
}

void along_row(const float* x, float* y, int size) {
    const float largest = *std::max_element(x, x + size);
    exponentials(x, &largest, 0, y, size);
    Four part = {};
    const int whole = size / 4 * 4;
    for (int i = 0; i < whole; i += 4) part += load_four(y + i);
    float sum = ((part[0] + part[1]) + part[2]) + part[3];
    for (int i = whole; i < size; ++i) sum += y[i];
    const float reciprocal = 1 / sum;
    for (int i = 0; i < whole; ++i) y[i] *= reciprocal;
    for (int i = whole; i < size; ++i) y[i] /= sum;
}

// Along rows nothing has to be kept.
uint64_t slice(TarnNet* net, uint32_t offset) {
    const ViewOf<float> in = view(input(net, offset));
    const int32_t axis = at<SoftmaxLayer>(net, offset)->axis;
    return sizeof(float) * uint64_t(axis == dim_c ? in.samples() : axis == dim_h ? in.shape.w : 0);
}
uint64_t scratch(TarnNet* net, uint32_t offset) { return 2 * slice(net, offset); }

int run(TarnNet* net, uint32_t state_offset, uint32_t offset) {
    const int32_t axis = at<SoftmaxLayer>(net, offset)->axis;
    if (axis < dim_c || axis > dim_w) return tarn_unsupported;
    if (const int status = check_floats(net, offset)) return status;
    const ViewOf<float> in = view(input(net, offset)), out = view(output(net, offset));
    const SoftmaxState& state = *at<SoftmaxState>(net, state_offset);
    const Scratch memory(net, state.scratch, state.scratch_size, scratch(net, offset));
    if (!memory.data) return tarn_no_room;
    float* const largest = reinterpret_cast<float*>(memory.data);
    float* const sums = reinterpret_cast<float*>(memory.data + slice(net, offset));
    for (int n = 0; n < out.shape.n; ++n) {
        if (axis == dim_c) {
            across_slices(in.at(n, 0), in.step[dim_c], out.at(n, 0), out.step[dim_c], in.shape.c, in.samples(), largest, sums);
            continue;
        }
        for (int c = 0; c < out.shape.c; ++c)
            if (axis == dim_h)
                across_slices(in.at(n, c), in.shape.w, out.at(n, c), out.shape.w, in.shape.h, in.shape.w, largest, sums);
            else
                for (int y = 0; y < in.shape.h; ++y)
                    along_row(in.at(n, c) + y * in.shape.w, out.at(n, c) + y * out.shape.w, in.shape.w);
    }
    return tarn_ok;
}

void on_vulkan(const VulkanLayer& layer, VulkanState& state) {
    const int32_t axis = layer.parameters<SoftmaxLayer>().axis;
    const VulkanTensor in = layer.in(), out = layer.out();
    require(axis >= dim_c && axis <= dim_d, tarn_unsupported);
    require(in.shape() == out.shape(), tarn_bad_argument);
    layer.pass(state, {.shader = "softmax",
                       .constants = axis,
                       .bindings = {in.read(), out.written()},
                       .words = {in.shape_block(in.c), out.shape_block(out.blocks()), out.n, out.d},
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
    if (l.step == ClLayer::Step::prepare && axis == dim_w && l.record_out().dims[dim_w] > widest_for_an_item)
        state.rows = state.by_groups;
    const bool by_groups = axis == dim_w && state.rows == state.by_groups;
    if (const ClPass pass = l.pass(state.kernel, by_groups ? "softmax_axis_w_reduce" : names[axis])) {
        const ClTensor in = l.in(), out = l.out_like(in);
        Shape work = out;
        if (by_groups) work.w = pass.group_for((in.w + 3) / 4 * 4, smallest_group);
        pass.bind(work, {in, out, Int16{in.w, in.h, in.d, in.c, in.pitch, in.plane,
                                        out.w, out.h, out.d, out.c, out.pitch, out.plane}});
    }
    l.convert_constants();
}
}

const TarnOpTypeDescriptor op_desc_softmax = op_type<SoftmaxLayer, 6>(6, shape);
const TarnKernelRecord cpu_kernel_softmax = cpu_kernel<SoftmaxState, 0x86>(run, scratch);
const ClRecord cl_kernel_softmax = cl_record<ClSoftmaxState, 129>(on_opencl);
const VulkanKernel vk_kernel_softmax = vulkan_kernel<on_vulkan, 0x259, 24>();
const Operator op_softmax = {
    "Softmax", &op_desc_softmax, {&cpu_kernel_softmax, &cpu_kernel_softmax},
    {&cl_kernel_softmax}, {&vk_kernel_softmax}};

Tensor softmax(NetBuilder& b, Tensor x, Dimension axis) {
    return b.add<SoftmaxLayer>(op_softmax, {{x}}, [&](SoftmaxLayer& l) { l.axis = axis; });
}
}
