// Input: brings a caller's buffer into the net, in the type and layout of the net's own tensor. Values keep their size:
// bytes become 0.0 … 255.0.
#include "ops/frame/host_layout.h"
#include "ops/net_builder.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct State {
    Word tag;
    void* own;               // the tensor's memory, while the tensor may point at a caller's
    uint32_t reserved[6];
};
#pragma pack(pop)
static_assert(sizeof(State) == 36);

int prepare(TarnNet* net, uint32_t state, uint32_t layer, uint32_t) {
    at<State>(net, state)->own = output(net, layer).host;
    return tarn_ok;
}

int run(TarnNet* net, uint32_t state, uint32_t layer) {
    const TarnEdgeLayer& host = *at<TarnEdgeLayer>(net, layer);
    TarnTensor& tensor = output(net, layer);
    tensor.host = at<State>(net, state)->own;
    if (!host.data || !tensor.host) return tarn_no_data;
    if (tensor.type != TarnDataType::f32) return tarn_unsupported;
    if (host.type == TarnDataType::none) return tarn_bad_argument;

    const HostLayout layout(host);
    const bool volume = host.layout == TarnLayout::ncdhw || host.layout == TarnLayout::ndhwc;
    const Strides own = tensor_strides(tensor);
    float* const to = static_cast<float*>(tensor.host);
    if (host.type == TarnDataType::u8) {
        if (!layout.known || volume) return tarn_bad_argument;
        move_elements(tensor, static_cast<const uint8_t*>(host.data), layout.strides, to, own,
                      [](uint8_t v) { return float(v); });
        return tarn_ok;
    }
    if (host.type != TarnDataType::f32 || !layout.known || (volume && tensor.layout != TarnLayout::ncdhw))
        return tarn_unsupported;
    if (host.layout == TarnLayout::nchw && layout.strides == own) {
        tensor.host = host.data;                     // laid out alike: the net reads the caller's buffer
        return tarn_ok;
    }
    move_elements(tensor, static_cast<const float*>(host.data), layout.strides, to, own, [](float v) { return v; });
    return tarn_ok;
}

constexpr TarnKernelRecord kernel() {
    TarnKernelRecord record = {};
    record.record = {RecordKind::kernel, 0x6b, sizeof(State), init_state<State, 0x6b>, tarn_kernel_noop};
    record.prepare = prepare;
    record.unprepare = tarn_kernel_return_zero;
    record.reshape = [](TarnNet* net, uint32_t, uint32_t layer) { return fits_plan(net, layer); };
    record.run = run;
    return record;
}
}

const TarnOpTypeDescriptor op_desc_input = {
    {RecordKind::op_type, 7, sizeof(TarnInputLayer), tarn_input_layer_init, tarn_layer_release},
    1, tarn_op_return_zero, tarn_input_layer_shape};
const TarnKernelRecord cpu_kernel_input = kernel();
const Operator op_input = {"Input", &op_desc_input, {&cpu_kernel_input, &cpu_kernel_input, &cpu_kernel_input}};

NetBuilder::Tensor NetBuilder::input(Shape shape) {
    return add<TarnInputLayer>(op_desc_input, {}, {},
                               [&](TarnInputLayer& layer) { std::copy(shape.begin(), shape.end(), layer.edge.dims); });
}
}
