// Resize: every output lies between four samples of the input.
#include "ops/windows/resize_bilinear.h"

#include <algorithm>
#include <cmath>

#include "common/fixed_point.h"
#include "engine/arena.h"
#include "ops/frame/map.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/scratch.h"
#include "ops/frame/shape_rules.h"
#include "ops/frame/vulkan/quantised.h"
#include "ops/operators.h"
#include "ops/windows/resizable.h"
#include "ops/windows/windows.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Resizes planes by blending four samples into each output, on the CPU, OpenCL and Vulkan. shape()
// sets the size of the output, and step() turns both sizes into the distance between neighbouring
// outputs, a rule that all three share. fill_table() makes of it one entry for each column and
// then each row, for the CPU and for a table in the arena, while shaders and kernels are given the
// steps themselves. On the CPU, run() takes a table from the weights or fills one in scratch, and
// resize() then goes through the output rows with blend_row().
struct ResizeLayer {
    TarnLayer head;
    uint32_t align_corners = 0;       // the first and last samples of both sides coincide
    uint32_t half_pixel = 0;          // samples lie in the middle of their pixels
    int32_t out_h = 0, out_w = 0;
    uint8_t reserved = 0;
    float ratio_h = 0, ratio_w = 0, ratio_d = 0;      // input over output, for outputs without a size
    int32_t out_d = 1;
    uint8_t reserved2[16] = {};
};
struct ResizeState {
    Word tag;
    uint32_t tables;                  // in the weights, for a layer that has no scratch
    uint32_t scratch;
    uint32_t reserved[6];
    uint32_t scratch_size;
};
#pragma pack(pop)
// The single reserved byte puts the ratios at an odd offset, 49, so this layout holds only while
// the struct is packed.
static_assert(sizeof(ResizeLayer) == 81 && offsetof(ResizeLayer, ratio_h) == 49 && offsetof(ResizeLayer, out_d) == 61);
static_assert(sizeof(ResizeState) == 40);

// Where an output lies along an axis: between two samples, and how near the second. A layer's table has an entry for
// each column of the output, and then one for each row.
template <class T> struct Between {
    // At an edge both may name the same sample, and then the weight has no effect.
    int32_t first, second;
    std::conditional_t<is_byte<T>, int32_t, float> weight;
};
// The whole way from one sample to the next is 1 << 10 = 1024, so a quarter of it is 256.
constexpr int weight_bits = 10;       // of bytes
constexpr size_t entry_words = 3;
// scratch() counts three words an entry without asking for the type, so the entries for floats and
// for bytes both have to be 12 bytes.
static_assert(sizeof(Between<float>) == 4 * entry_words && sizeof(Between<uint8_t>) == 4 * entry_words);

int shape(TarnNet* net, uint32_t offset) {
    const ResizeLayer& l = *at<ResizeLayer>(net, offset);
    TarnTensor& out = output(net, offset);
    if (input_count(net, offset) == 2) {      // the size of another tensor
        // Items and channels are copied along with the height and width; on the CPU,
        // is_resizable() later refuses those that differ from the input's.
        std::copy_n(input(net, offset, 1).dims, 4, out.dims);
        out.dims[dim_d] = l.out_d;
        return tarn_ok;
    }
    const int32_t (&in)[dimensions] = input(net, offset).dims;
    // A ratio of 0 gives a size of 0 instead of a division by it. A height of 10 with a ratio of
    // 0.5 becomes 20.
    const auto scaled = [](int32_t size, float ratio) { return ratio == 0 ? 0 : to_int(float(size) / ratio); };
    // Ratios count when both sizes are 0. With just one size set, the other is used as stored,
    // even as a 0.
    const bool by_ratio = l.out_h == 0 && l.out_w == 0;
    const int height = by_ratio ? scaled(in[dim_h], l.ratio_h) : l.out_h,
              width = by_ratio ? scaled(in[dim_w], l.ratio_w) : l.out_w;
    if (const int status = set_shape(out, in[dim_n], in[dim_c], height, width)) return status;
    // The depth falls back to 1 if it has no ratio, or no size when sizes are used.
    out.dims[dim_d] = by_ratio ? (l.ratio_d == 0 ? 1 : scaled(in[dim_d], l.ratio_d)) : l.out_d ? l.out_d : 1;
    return tarn_ok;
}

// The table, and for halves two rows of the input and one of the output as floats.
uint64_t scratch(TarnNet* net, uint32_t offset) {
    const Shape in = shape_of(input(net, offset)), out = shape_of(output(net, offset));
    // For halves from 4 × 4 to 8 × 8 the table takes 3 · 16 = 48 floats and the rows 2 · 4 + 8 =
    // 16, together 64 floats or 256 bytes.
    const uint64_t rows = input(net, offset).type == DataType::f16 ? 2 * uint64_t(in.w) + uint64_t(out.w) : 0;
    return sizeof(float) * (entry_words * (uint64_t(out.h) + uint64_t(out.w)) + rows);
}

// In the input, from one output to the next.
float step(const ResizeLayer& l, int in, int out) {
    // Aligned corners measure gaps instead of samples: from 4 to 7 the step is 3 / 6 = 0.5, and
    // the last output, 6, lands on sample 3. A single output has no gap, so it uses the plain
    // ratio and nothing is divided by 0.
    const int ends = l.align_corners && out > 1 ? 1 : 0;
    return float(in - ends) / float(out - ends);
}

// Takes the kind of weight from the entry's type, which lets Between and PackedBetween share it.
template <class Entry> void fill_table(const ResizeLayer& l, int in, int out, Entry* table) {
    const float scale = step(l, in, out);
    for (int i = 0; i < out; ++i) {
        // From 4 to 8 at half pixels the step is 0.5, and output 3 lies at 3.5 · 0.5 − 0.5 = 1.25:
        // between samples 1 and 2, with a weight of 0.25, or 256 for bytes.
        const float at = l.half_pixel ? __builtin_fmaf(float(i) + 0.5f, scale, -0.5f) : float(i) * scale;
        const int low = to_int(std::floor(at));
        const float weight = (at - float(low)) * (std::is_integral_v<decltype(table->weight)> ? 1 << weight_bits : 1);
        // The places are clamped but the weight is not. In the same example output 0 lies at
        // −0.25, so low is −1 and the weight 0.75, yet both places become 0 and the edge sample
        // comes out unchanged.
        table[i] = {std::clamp(low, 0, in - 1), std::clamp(low + 1, 0, in - 1), decltype(table->weight)(weight)};
    }
}

// Null: it passes the end of the weights, or leads outside the input.
template <class T> const Between<T>* stored_table(const TarnNet* net, uint32_t place, Shape in, Shape out) {
    const int64_t entries = int64_t{out.w} + out.h;
    // The table is described as a tensor of words, so that stored_data() can look it up like other
    // stored data.
    TarnTensor words = {};
    words.type = DataType::i32, words.data = place;
    const auto* const table =
        static_cast<const Between<T>*>(stored_data(net, words, words.type, entry_words * uint64_t(entries)));
    // These places lead straight into the input, so each entry is checked. As unsigned numbers
    // negative places become huge, and one comparison catches both ends. The first out.w entries
    // are held against the width, the rest against the height.
    for (int64_t i = 0; table && i < entries; ++i)
        if (std::max(uint32_t(table[i].first), uint32_t(table[i].second)) >= uint32_t(i < out.w ? in.w : in.h))
            return nullptr;
    return table;
}

template <class T>
void blend_row(const float* top, const float* bottom, float down, const Between<T>* across, float* to, int count) {
    for (int i = 0; i < count; ++i) {
        const Between<T>& b = across[i];
        const float above = __builtin_fmaf(b.weight, top[b.second] - top[b.first], top[b.first]);
        // Holds the lower blend less the upper one, so the next line only has to scale and add it.
        // With 10 and 20 on top, 30 and 40 at the bottom, a weight of 0.5 and a down of 0.25,
        // above is 15, below is 35 − 15 = 20, and the result is 20.
        const float below = __builtin_fmaf(b.weight, bottom[b.second] - bottom[b.first], bottom[b.first] - above);
        to[i] = __builtin_fmaf(down, below, above);
    }
}

// In 32 bits that may wrap: a stored weight can be anything.
void blend_row(const uint8_t* top, const uint8_t* bottom, int32_t down, const Between<uint8_t>* across, uint8_t* to,
               int count) {
    // Gives the blend times 1024: 20 and 10 at a weight of 256 give 20480 − 2560 = 17920, which is
    // 17.5 · 1024. The difference is negative here, but unsigned arithmetic wraps round and still
    // arrives at the right number.
    const auto blend = [](uint32_t a, uint32_t b, int32_t weight) {
        return (a << weight_bits) + (b - a) * uint32_t(weight);
    };
    for (int i = 0; i < count; ++i) {
        const Between<uint8_t> b = across[i];
        const uint32_t above = blend(top[b.first], top[b.second], b.weight);
        const uint32_t below = blend(bottom[b.first], bottom[b.second], b.weight);
        // Two blends in a row scale by 2^20. With weights from 0 to 1024 the value stays within
        // 255 · 2^20, which fits a signed word; the clamp keeps whatever other weights produce
        // within a byte.
        to[i] = uint8_t(std::clamp(round_shift<2 * weight_bits>(int32_t(blend(above, below, down))), 0, UINT8_MAX));
    }
}

template <class T> void resize(const ViewOf<T>& in, const ViewOf<T>& out, const Between<T>* table, float* rows) {
    for (int n = 0; n < out.items(); ++n)
        for (int c = 0; c < out.shape.c; ++c)
            for (int y = 0; y < out.shape.h; ++y) {
                // Entries for rows begin behind those for the out.w columns.
                const Between<T>& down = table[out.shape.w + y];
                const T *const top = in.at(n, c, down.first), *const bottom = in.at(n, c, down.second);
                if constexpr (std::is_same_v<T, Half>) {
                    // The float rows lie as scratch() counts them: upper, lower, then the result.
                    // Both input rows are widened again for each output row.
                    float *const second = rows + in.shape.w, *const blended = second + in.shape.w;
                    widen(top, rows, in.shape.w);
                    widen(bottom, second, in.shape.w);
                    blend_row(rows, second, down.weight, table, blended, out.shape.w);
                    narrow(blended, out.at(n, c, y), out.shape.w);
                } else {
                    blend_row(top, bottom, down.weight, table, out.at(n, c, y), out.shape.w);
                }
            }
}

int run(TarnNet* net, uint32_t state_offset, uint32_t offset) {
    const ResizeLayer& l = *at<ResizeLayer>(net, offset);
    const ResizeState& state = *at<ResizeState>(net, state_offset);
    // Prepare has added the net's share to the place of the scratch, also to a 0.
    const bool stored = state.tables && state.scratch == at<TarnCpuNetState>(net, net->net_state)->offset;
    const auto body = [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        if (!is_resizable(in, out)) return tarn_bad_argument;
        // Asks for what the present shapes need. Room for a table is included even if a stored one
        // is used, so the float rows begin at the same place either way.
        const Scratch memory(net, state.scratch, state.scratch_size, scratch(net, offset));
        if (!memory.data) return tarn_no_room;
        Between<T>* const own = reinterpret_cast<Between<T>*>(memory.data);
        // Columns come first and rows behind them, the order that stored_table() expects of a
        // stored table too.
        if (!stored) {
            fill_table(l, in.shape.w, out.shape.w, own);
            fill_table(l, in.shape.h, out.shape.h, own + out.shape.w);
        }
        // A stored table is checked in every run, because its places are valid only against the
        // present shapes.
        const Between<T>* const table = stored ? stored_table<T>(net, state.tables, in.shape, out.shape) : own;
        if (!table) return tarn_bad_argument;
        resize(in, out, table, reinterpret_cast<float*>(own + out.shape.w + out.shape.h));
        return tarn_ok;
    };
    return run_as<float, Half, uint8_t>(net, offset, {.mixed_inputs = true}, body);
}

#pragma pack(push, 1)
struct VulkanResizeState {
    Word tag;
    VulkanPipeline pipeline;
    uint32_t coordinates;             // their table, in the arena
    TarnVkSize local;

    void list(VulkanHandles each) { each(pipeline); }
};
// Has the fields of Between<float> in the same order, as fill_table() writes an entry by position.
struct PackedBetween {
    int32_t first, second;
    float weight;
};
struct VulkanQuantisedResizeState {
    Word tag;
    uint32_t reserved;
    VulkanPipeline pipeline;
    TarnVkSize local;

    void list(VulkanHandles each) { each(pipeline); }
};
#pragma pack(pop)

// Serves both states, using just the pipeline and the local size that they have in common. Aligned
// corners are already contained in the steps, so the shader isn't told of them, while half_pixel
// goes to it as a constant.
template <class State> void on_vulkan(const VulkanLayer& layer, State& state) {
    const ResizeLayer& l = layer.parameters<ResizeLayer>();
    const VulkanTensor in = layer.in(), out = layer.out();
    require(in.c == out.c && in.n == out.n, tarn_bad_argument);
    const auto extents = [](const VulkanTensor& t) { return VulkanWords{t.w, t.h, t.d, t.c, t.plane()}; };
    const auto along = [&](Dimension axis) { return step(l, in.shape()[axis], out.shape()[axis]); };
    layer.pass(state.pipeline, state.local,
               {.shader = shader_for(layer, "resizeBilinear"),
                .constants = l.half_pixel,
                .bindings = {in.read(), out.written()},
                .words = {extents(in), extents(out), along(dim_w), along(dim_h), along(dim_d),
                          quantisation_words(in, out), out.n},
                .global = out.texels(),
                .local = by_eight_channels(out)});
}

void on_opencl(ClLayer& l) {
    const ResizeLayer& p = l.parameters<ResizeLayer>();
    TarnClKernelSlot& kernel = l.state<ClState<212>>().kernel;
    // Depth on either side is enough to ask for the 3D kernel.
    const bool has_depth = l.record_in().dims[dim_d] > 1 || l.record_out().dims[dim_d] > 1;
    const bool volume = l.chose(kernel, "resize_bilinear_3d", has_depth);
    if (const ClPass pass = l.pass(kernel, volume ? "resize_bilinear_3d" : "resize_bilinear")) {
        const ClTensor in = l.in(), out = l.out();
        // The flat kernel is given no depth, so a layer that has settled on it is refused if a
        // depth turns up.
        require(in.n == out.n && in.c == out.c && (volume || !has_depth), tarn_bad_argument);
        const float across = step(p, in.w, out.w), down = step(p, in.h, out.h);
        const int32_t half_pixel = int32_t(p.half_pixel);
        // The 3D kernel takes a step for the depth too, and a 0 fills the fourth place.
        if (volume)
            pass.bind(out, {in, out,
                            Int16{in.w, in.h, in.pitch, in.plane, out.pitch, out.plane, half_pixel, in.d, out.d},
                            std::array{across, down, step(p, in.d, out.d), 0.0f}});
        else
            pass.bind(out, {in, out, Int8{in.w, in.h, in.pitch, in.plane, out.pitch, out.plane, half_pixel},
                            std::array{across, down}});
    }
    l.convert_constants();
}
}

int vk_resize_bilinear_coord_table(TarnNet* net, uint32_t state, uint32_t layer) {
    const Shape in = shape_of(input(net, layer)), out = shape_of(output(net, layer));
    // Sizes below 0 count as 0, and a table without entries is no error.
    const int columns = std::max(out.w, 0), rows = std::max(out.h, 0);
    const uint64_t bytes = sizeof(PackedBetween) * (uint64_t(columns) + uint64_t(rows));
    if (!bytes) return tarn_ok;
    // fill_table() clamps to in − 1, and with an empty input the bounds of that clamp would cross.
    if (in.w < 1 || in.h < 1) return tarn_bad_argument;
    // The limit is tested before the cast, which could otherwise cut the size short. An 8 × 8
    // output needs 16 · 12 = 192 bytes. A place of 0 means that there was no room.
    const uint32_t place = bytes <= INT32_MAX ? tarn_arena_alloc(net, uint32_t(bytes)) : 0;
    if (!place) return tarn_no_room;
    // The layer and the table are looked up after the allocation, so no address has to outlast it.
    const ResizeLayer& l = *at<ResizeLayer>(net, layer);
    PackedBetween* const table = at<PackedBetween>(net, place);
    fill_table(l, in.w, columns, table);
    fill_table(l, in.h, rows, table + columns);
    // Written last, so a call that fails leaves the state as it was.
    at<VulkanResizeState>(net, state)->coordinates = place;
    return tarn_ok;
}

const TarnOpTypeDescriptor op_desc_resizeBilinear = op_type<ResizeLayer, 0x75>(23, with_tensors<{1, 2}, {1}, shape>);
const TarnKernelRecord cpu_kernel_resizeBilinear = cpu_kernel<ResizeState, 0x104>(run, scratch);
const ClRecord cl_kernel_resizeBilinear = cl_record<ClState<212>, 0x11e>(on_opencl);
const VulkanKernel vk_kernel_resizeBilinear = vulkan_kernel<on_vulkan<VulkanResizeState>, 0x25f, 60>();
const VulkanKernel vk_kernel_resizeBilinear_quant = vulkan_kernel<on_vulkan<VulkanQuantisedResizeState>, 0x428, 60>();
// The one CPU kernel fills both places, because run() tells the types apart itself; Vulkan has a
// kernel for each, with a state of its own.
const Operator op_resize_bilinear = {
    "ResizeBilinear", &op_desc_resizeBilinear, {&cpu_kernel_resizeBilinear, &cpu_kernel_resizeBilinear},
    {&cl_kernel_resizeBilinear}, {&vk_kernel_resizeBilinear, &vk_kernel_resizeBilinear_quant}};

Tensor resize_bilinear(NetBuilder& b, Tensor x, Extent size, Samples samples) {
    return b.add<ResizeLayer>(op_resize_bilinear, {.inputs = {x}, .passes_range = true}, [&](ResizeLayer& l) {
        // At most one of the two flags is set. Any other value of samples leaves both at 0, which
        // puts output i at i · step.
        l.align_corners = samples == Samples::at_corners;
        l.half_pixel = samples == Samples::in_the_middle;
        l.out_h = size.h, l.out_w = size.w;
    });
}
}
