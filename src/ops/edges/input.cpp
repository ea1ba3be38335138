// Input: brings a caller's buffer into the net, in the type and layout of the net's own tensor. Values keep their size:
// bytes become 0.0 … 255.0. A buffer that is laid out like the tensor is read where it is, until the run ends.
#include "ops/edges/edge.h"
#include "ops/frame/copy.h"
#include "ops/frame/kernel_record.h"
#include "ops/frame/opencl/record.h"
#include "ops/frame/vulkan/kernel.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Remembers the tensor's own memory and type, since a run may point the tensor at the caller's
// buffer or change its type. Each run starts by giving them back.
struct State {
    Word tag;
    OwnMemory own;
    uint32_t reserved[5];
};
#pragma pack(pop)
static_assert(sizeof(State) == 36);

int take(const TarnEdgeLayer& host, TarnTensor& tensor, const TensorView& to, bool may_share) {
    const std::optional<TensorView> buffer = host_view(host);
    if (!buffer) return tarn_unsupported;
    // Sharing is tried before the tensor's own memory is asked for, so a tensor without memory
    // still works when the buffer can stand in for it. The copy is the last resort and needs that
    // memory.
    if (may_share && can_replace(*buffer, tensor) && lies_alike(*buffer, to)) tensor.host = host.data;
    else if (!tensor.host) return tarn_no_data;
    else copy(*buffer, to);
    return tarn_ok;
}

int take_image(const TarnEdgeLayer& host, TarnTensor& tensor, ImageFormat format) {
    const std::optional<Image> buffer = host_image(host, format);
    if (!buffer) return tarn_bad_argument;
    // A range test: it relies on the enumerators from y_plane to vu_plane standing next to each
    // other.
    const bool one_of_three = host.layout >= TarnLayout::y_plane && host.layout <= TarnLayout::vu_plane;
    const bool other_code = tensor.layout != host.layout, swap_pairs = format == ImageFormat::semi_planar && other_code;
    // Differing codes of a semi-planar buffer mean that the chroma pairs are swapped on the way,
    // which needs a semi-planar tensor too. A layout from the range above has to match exactly
    // otherwise.
    if (swap_pairs ? !is_semi_planar(tensor.layout) : one_of_three && other_code) return tarn_unsupported;

    // Swapped pairs rule out sharing, because the bytes themselves have to change.
    if (!swap_pairs && can_replace(*buffer, format, tensor)) tensor.host = host.data;
    else if (!tensor.host) return tarn_no_data;
    else copy(*buffer, image_in(planar_view(tensor), format), tensor.dims[dim_n], swap_pairs);
    return tarn_ok;
}

// A tensor with the caller's own alignments, which no choice of a kernel gives, takes whatever type he brings.
bool is_direct(const TarnEdgeLayer& host, const TarnTensor& tensor) {
    // Alignments of 4 in align[1], or of 4 or 8 in align[3], count as a kernel's choice even if
    // the caller has the same. Such a tensor keeps its type, and run converts for it.
    return has_alignments_of(host, tensor) && tensor.align[1] != 4 && tensor.align[3] != 4 && tensor.align[3] != 8;
}

int take_directly(const TarnEdgeLayer& host, TarnTensor& tensor) {
    const bool known_type = host.type == DataType::f32 || is_quantised(host.type);
    // Two different four-dimensional layouts are allowed for floats and quantised values; for
    // other types the layouts must be equal.
    const bool may_turn = is_four_dimensional(host.layout) && is_four_dimensional(tensor.layout) && known_type;
    if (host.layout != tensor.layout && !may_turn) return tarn_bad_argument;
    // The type is set before the plan is checked, because the bytes that the tensor needs depend
    // on it: floats in place of bytes take four times as many. The next run gives the old type
    // back.
    tensor.type = host.type;
    if (outgrows_plan(tensor)) return tarn_no_room;
    if (host.type == DataType::none) return tarn_ok;
    const std::optional<ImageFormat> format = image_format(host.layout);
    if (format && host.type == DataType::u8) return take_image(host, tensor, *format);
    const uint32_t size = element_size(host.type);
    if (size != 1 && size != 2 && size != 4) return tarn_unsupported;
    if (format || !(is_four_dimensional(host.layout) || host.layout == TarnLayout::ncdhw)) {
        // A form that only the layer behind knows. Without gaps it fills what the tensor would.
        if (tensor.dims[dim_d] > 1 && host.layout != TarnLayout::ndhwc) return tarn_unsupported;
        // The pointer is handed on without a conversion, so the tensor must have no gaps:
        // otherwise its steps would not fit the caller's bytes.
        if (planar_view(tensor).step != planar_view(tensor).dense().step) return tarn_unsupported;
        if (format == ImageFormat::semi_planar || format == ImageFormat::planar_420) return tarn_unsupported;
        tensor.host = host.data;
        return tarn_ok;
    }
    // A channels-last tensor is viewed as interleaved, so that the buffer is compared or copied in
    // the order in which its samples lie.
    return take(host, tensor, tensor.layout == TarnLayout::nhwc ? view(tensor).interleaved() : view(tensor), true);
}

// 0: a buffer of this type and layout may be converted for the tensor.
int accepts(const TarnEdgeLayer& host, const TarnTensor& tensor) {
    using enum TarnDataType;
    const bool plain = is_four_dimensional(host.layout), volume = host.layout == TarnLayout::ncdhw;
    const auto only = [](bool fits) { return fits ? tarn_ok : tarn_unsupported; };
    // Bytes for a real tensor are settled first, since below here the two types must agree, except
    // for a tensor of f16. A float tensor thus takes u8 in a four-dimensional layout but refuses
    // i32.
    if (host.type == u8 && is_real(tensor.type)) return plain ? tarn_ok : tarn_bad_argument;
    if (tensor.type == f16) return only(is_real(host.type) && plain);
    if (host.type == none) return tarn_bad_argument;
    if (host.type != tensor.type) return tarn_unsupported;
    switch (host.type) {
    case f32: return only(plain || volume || (host.layout == TarnLayout::ndhwc && tensor.layout == TarnLayout::ncdhw));
    case i16: return only(plain && tensor.layout == TarnLayout::nchw);
    case u8: return only(plain || volume || image_format(host.layout));
    default: return tarn_unsupported;
    }
}

int run(TarnNet* net, uint32_t state, uint32_t layer) {
    const TarnEdgeLayer& host = *at<TarnEdgeLayer>(net, layer);
    TarnTensor& tensor = output(net, layer);
    // Comes before any test, so that even a run that fails leaves no pointer from an earlier
    // caller in the tensor.
    at<State>(net, state)->own.give_back(tensor);
    if (!host.data) return tarn_no_data;
    // Has to precede accepts(), which would refuse types that a direct tensor simply takes over.
    if (is_direct(host, tensor)) return take_directly(host, tensor);
    if (host.type == DataType::none && tensor.type == DataType::none) return tarn_ok;
    if (const int status = accepts(host, tensor)) return status;
    if (const std::optional<ImageFormat> format = image_format(host.layout)) return take_image(host, tensor, *format);
    // Buffers in other layouts than nchw, and those of i16, are copied even where they would lie
    // alike.
    return take(host, tensor, view(tensor), host.layout == TarnLayout::nchw && host.type != DataType::i16);
}

constexpr TarnKernelRecord kernel() {
    TarnKernelRecord record = cpu_kernel<State, 0x6b>(run);
    record.prepare = [](TarnNet* net, uint32_t state, uint32_t layer, uint32_t) -> int {
        // Recorded before a run can replace the pointer or the type; what is saved here is what
        // the later runs give back.
        at<State>(net, state)->own = OwnMemory::of(output(net, layer));
        return tarn_ok;
    };
    record.unprepare = [](TarnNet* net, uint32_t state, uint32_t layer, uint32_t) -> int {
        // take_directly may have left the caller's type in the tensor.
        output(net, layer).type = at<State>(net, state)->own.type;
        return tarn_ok;
    };
    record.reshape = [](TarnNet* net, uint32_t state, uint32_t layer) {
        // The plan is to be checked against the tensor's own type and memory, not against those of
        // the last caller.
        at<State>(net, state)->own.give_back(output(net, layer));
        return fits_plan(net, layer);
    };
    return record;
}
}

const TarnOpTypeDescriptor op_desc_input = {
    {RecordKind::op_type, 7, sizeof(TarnInputLayer), tarn_input_layer_init, tarn_layer_release},
    1, tarn_op_return_zero, tarn_input_layer_shape};
const TarnKernelRecord cpu_kernel_input = kernel();
const Operator op_input = {
    "Input", &op_desc_input, {&cpu_kernel_input, &cpu_kernel_input, &cpu_kernel_input},
    {&cl_kernel_input}, {&vk_kernel_input, &vk_kernel_input_quant}};

Tensor NetBuilder::input(Shape shape, const Format& format) {
    LayerDescription layer = {.inputs = {}, .format = format, .finish = [](Finishing& f) {
        TarnInputLayer& l = f.parameters<TarnInputLayer>();
        describe_edge(l.edge, f.out());
        // One channel in a semi-planar layout keeps the layout that describe_edge has set; other
        // images take over the tensor's.
        const bool stacked = is_semi_planar(f.out().layout) && f.out().dims[dim_c] == 1;      // comes as plain rows
        if (image_format(f.out().layout) && !stacked) l.edge.layout = f.out().layout;
        l.scale = f.out().scale;
        l.zero_point = uint32_t(f.out().zero_point);
    }};
    // A volume without a stated layout becomes ncdhw. A layout that the model gives is left as it
    // is.
    if (!format.layout && shape.d > 1) layer.format.layout = TarnLayout::ncdhw;
    return add<TarnInputLayer>(op_input, layer, [&](TarnInputLayer& l) { write_shape(shape, l.edge.dims); });
}
}
