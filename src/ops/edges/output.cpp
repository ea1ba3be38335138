// Output: writes a result into a caller's buffer, in the type and layout that he asked for. Bytes are cut off, not
// rounded: 0.99 becomes 0, 300 becomes 255. A layout conversion before it may write into that buffer at once.
#include <cstring>

#include "engine/backend.h"
#include "ops/edges/edge.h"
#include "ops/edges/exchange.h"
#include "ops/frame/copy.h"
#include "ops/frame/kernel_record.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// What prepare recorded of the two tensors before reshape changed their types or pointed them at
// the caller's buffer. The source half is filled, and read, just where source_of finds a layout
// conversion.
struct State {
    Word tag;
    OwnMemory result, source;         // the source: what a layout conversion makes the result from
    uint32_t reserved[2];
};
#pragma pack(pop)
static_assert(sizeof(State) == 36);

// Null unless the result comes from a layout conversion that has an input. The callers take null
// to mean that there is just the one tensor to look after.
TarnTensor* source_of(TarnNet* net, const TarnTensor& result) {
    const uint32_t layer = result.producer;
    return is_op_type(net, layer, layout_convert_op_type) && input_count(net, layer) ? &input(net, layer) : nullptr;
}

// Has to come before reshape: that overwrites the types and data pointers of these tensors, and
// what isn't recorded here can't be put back.
int prepare(TarnNet* net, uint32_t state, uint32_t layer, uint32_t) {
    State& s = *at<State>(net, state);
    s.result = OwnMemory::of(input(net, layer));
    if (const TarnTensor* const source = source_of(net, input(net, layer))) s.source = OwnMemory::of(*source);
    return tarn_ok;
}

// Puts back the types alone, since reshape may have set both to the caller's.
int unprepare(TarnNet* net, uint32_t state, uint32_t layer, uint32_t) {
    const State& s = *at<State>(net, state);
    input(net, layer).type = s.result.type;
    if (TarnTensor* const source = source_of(net, input(net, layer))) source->type = s.source.type;
    return tarn_ok;
}

// Takes the caller's buffer out of both tensors again. Without a conversion there is nothing to
// take back, because reshape shares the buffer only past its own test for a source.
int forget_buffer(TarnNet* net, uint32_t state, uint32_t layer) {
    TarnTensor* const source = source_of(net, input(net, layer));
    if (!source) return tarn_ok;
    at<State>(net, state)->result.give_back(input(net, layer));
    at<State>(net, state)->source.give_back(*source);
    return tarn_ok;
}

int reshape(TarnNet* net, uint32_t state, uint32_t layer) {
    const TarnEdgeLayer& host = *at<TarnEdgeLayer>(net, layer);
    TarnTensor& result = input(net, layer);
    if (!result.producer) return tarn_ok;
    // Comes first, so that a second reshape with another buffer, or with none, doesn't build on
    // the pointer of the one before.
    forget_buffer(net, state, layer);
    TarnTensor* const source = source_of(net, result);
    if (!source) return result.host ? tarn_ok : tarn_bad_argument;

    const std::optional<TensorView> buffer = host.data ? host_view(host) : std::nullopt;
    // Redirects a tensor only if host_view can describe the caller's buffer and can_replace
    // accepts it for this tensor. Otherwise the tensor keeps its memory, and run has to copy.
    const auto share = [&](TarnTensor& tensor) {
        if (buffer && can_replace(*buffer, tensor)) tensor.host = host.data;
    };
    if (at<ExchangeLayer>(net, result.producer)->form() == Exchange::as_it_is) {
        // Both types change before the two size checks, which must judge the new element size: a
        // u8 tensor asked for as f32 takes four times the bytes.
        result.type = source->type = host.type;
        if (outgrows_plan(result) || outgrows_plan(*source)) return tarn_no_room;
        if (!has_alignments_of(host, result) || host.layout != result.layout) return tarn_ok;
        share(result);
        // An export may change its output's type when it runs, and then the buffer would be too small.
        if (source->layout == result.layout && !is_op_type(net, source->producer, layout_export_op_type))
            share(*source);
        return tarn_ok;
    }
    if (host.layout != TarnLayout::nchw) return tarn_ok;
    if (result.type == DataType::f32 || result.type == DataType::u8) share(result);
    // A result still without memory is an error only if there is a buffer to fill. With no buffer,
    // run answers tarn_no_data later.
    return result.host || !host.data ? tarn_ok : tarn_bad_argument;
}

int give(const TarnTensor& result, const TarnEdgeLayer& host) {
    const std::optional<TensorView> buffer = host_view(host);
    if (!buffer) return tarn_unsupported;
    copy(view(result), *buffer);
    return tarn_ok;
}

int give_image(const TarnTensor& result, const TarnEdgeLayer& host, ImageFormat format) {
    const std::optional<Image> buffer = host_image(host, format);
    if (!buffer) return tarn_bad_argument;
    // The semi-planar orders differ in which chroma value of a pair comes first. If the layouts
    // differ, each pair is swapped on the way, and only an nv21 result is accepted for that.
    const bool swap_pairs = format == ImageFormat::semi_planar && result.layout != host.layout;
    if (swap_pairs && result.layout != TarnLayout::nv21) return tarn_unsupported;
    const Image image = image_in(planar_view(result), format);
    copy(image, *buffer, result.dims[dim_n], swap_pairs);
    return tarn_ok;
}

// What another engine has written is given as it lies, when that engine's layer is the net's last.
bool is_raw(TarnNet* net, const TarnTensor& result) {
    const std::span<Word> layers = entries(net, net->layers);
    return !layers.empty() && is_op_type(net, layers.back(), subnet_op_type) &&
           (!result.producer || is_op_type(net, result.producer, subnet_op_type));
}

int give_raw(const TarnTensor& result, const TarnEdgeLayer& host) {
    const bool takes_volume = host.layout == TarnLayout::ncdhw || host.layout == TarnLayout::ndhwc;
    const bool has_room = result.dims[dim_d] <= 1 || takes_volume;
    // The bytes are copied in the result's type, so the caller's elements must be at least as
    // wide: 10 u8 elements put 10 bytes into a buffer of 10 i16, but 10 f32 elements are refused
    // for it.
    if (!has_room || element_size(host.type) < element_size(result.type)) return tarn_unsupported;
    const size_t bytes = shape_of(result).elements() * element_size(result.type);
    // An outline in place of a buffer gets no bytes, and the layer still succeeds.
    if (!is_outline(host.data)) std::memcpy(host.data, result.host, bytes);
    return tarn_ok;
}

// A converted result without any alignment, for a caller without any.
bool is_direct(TarnNet* net, const TarnTensor& result, const TarnEdgeLayer& host) {
    bool unaligned = true;
    for (int i = 0; i < dimensions; ++i) unaligned &= result.align[i] == 1;
    return unaligned && has_alignments_of(host, result) && source_of(net, result);
}

int give_directly(const TarnTensor& result, const TarnEdgeLayer& host) {
    if (host.layout == result.layout) return host.type == result.type ? give_raw(result, host) : tarn_unsupported;
    if (!is_four_dimensional(host.layout) || !is_four_dimensional(result.layout)) return tarn_unsupported;
    if (!is_exchanged(host.type)) return result.layout == TarnLayout::nchw ? tarn_bad_argument : tarn_unsupported;
    return host.type == result.type ? give(result, host) : tarn_unsupported;
}

bool can_convert(const TarnTensor& result, const TarnEdgeLayer& host) {
    using enum TarnDataType;
    const bool plain = is_four_dimensional(host.layout), volume = host.layout == TarnLayout::ncdhw;
    const bool ordinary = result.layout == TarnLayout::nchw;
    // This goes one way: an f16 result can be given as f32, but an f32 result asked for as f16
    // gets as far as the comparison of types and is refused.
    if (result.type == f16 && is_real(host.type)) return plain;
    if (is_real(result.type) && host.type == u8) return plain && ordinary;
    if (host.type != result.type) return false;
    switch (host.type) {
    case f32: return plain || (volume && (ordinary || result.layout == TarnLayout::ncdhw));
    case i16: return plain && ordinary;
    case i32: return host.layout == TarnLayout::nchw && ordinary;
    // Compares by position in the enumeration: image layouts after yuyv are refused, so the order
    // of TarnLayout matters here.
    case u8: return plain || volume || (image_format(host.layout) && host.layout <= TarnLayout::yuyv);
    default: return false;
    }
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const TarnEdgeLayer& host = *at<TarnEdgeLayer>(net, layer);
    const TarnTensor& result = input(net, layer);
    if (!host.data || !result.host) return tarn_no_data;
    // A result that already lies in the caller's buffer skips this, since memcpy must not get
    // overlapping memory.
    if (result.host != host.data && is_raw(net, result)) return give_raw(result, host);
    // If reshape let the conversion write into the caller's buffer, nothing is left to do.
    if (is_direct(net, result, host)) return result.host == host.data ? tarn_ok : give_directly(result, host);
    if (!can_convert(result, host)) return tarn_unsupported;
    if (const std::optional<ImageFormat> format = image_format(host.layout))
        return give_image(result, host, *format);
    return give(result, host);
}

constexpr TarnKernelRecord kernel() {
    TarnKernelRecord record = cpu_kernel<State, 0x6c>(run);
    record.prepare = prepare;
    record.unprepare = unprepare;
    record.reshape = reshape;
    record.host_reshape = forget_buffer;
    return record;
}
}

const TarnOpTypeDescriptor op_desc_output = {
    {RecordKind::op_type, 8, sizeof(TarnEdgeLayer), tarn_output_layer_init, tarn_layer_release},
    0, tarn_op_return_zero, tarn_output_layer_shape};
const TarnKernelRecord cpu_kernel_output = kernel();
const Operator op_output = {
    "Output", &op_desc_output, {&cpu_kernel_output, &cpu_kernel_output, &cpu_kernel_output},
    {&cl_kernel_output}, {&vk_kernel_output, &vk_kernel_output_quant}};

void NetBuilder::output(Tensor x) {
    // The layer makes no tensor of its own, so its edge record is filled from its input.
    const auto finish = [](Finishing& f) { describe_edge(f.parameters<TarnEdgeLayer>(), f.in()); };
    add_layer(op_output, {.inputs = {x}, .outputs = 0, .finish = finish});
}
}
