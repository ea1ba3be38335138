// Output: writes a result into a caller's buffer, in the type and layout that he asked for. Bytes are cut off, not
// rounded: 0.99 becomes 0, 300 becomes 255.
#include <cstring>

#include "common/fixed_point.h"
#include "ops/frame/host_layout.h"
#include "ops/net_builder.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr uint32_t subnet = 64, layout_convert = 67;     // operator types that hand their results over in their own way

#pragma pack(push, 1)
struct State {
    Word tag;
    void *own, *own_source;  // memory of the result, and of what it is made from, while they may point at a caller's
    uint32_t reserved[4];
};
struct LayoutConvert {
    TarnLayer head;
    uint32_t divisor, mode;
};
#pragma pack(pop)
static_assert(sizeof(State) == 36);

TarnTensor* source(TarnNet* net, uint32_t layer) {
    const uint32_t producer = input(net, layer).producer;
    return is_op_type(net, producer, layout_convert) ? &input(net, producer) : nullptr;
}

int prepare(TarnNet* net, uint32_t state, uint32_t layer, uint32_t) {
    State& s = *at<State>(net, state);
    s.own = input(net, layer).host;
    s.own_source = source(net, layer) ? source(net, layer)->host : nullptr;
    return tarn_ok;
}

// A layer that only changes the layout can write into the caller's buffer at once.
int reshape(TarnNet* net, uint32_t state, uint32_t layer) {
    const TarnEdgeLayer& host = *at<TarnEdgeLayer>(net, layer);
    TarnTensor& result = input(net, layer);
    TarnTensor* const from = source(net, layer);
    result.host = at<State>(net, state)->own;
    if (from) from->host = at<State>(net, state)->own_source;
    if (!result.producer) return tarn_ok;
    if (from && host.data) {
        const uint32_t mode = at<LayoutConvert>(net, result.producer)->mode;
        if (mode >= 8 && mode <= 10) {
            if (std::memcmp(host.align, result.align, sizeof host.align) == 0 && host.layout == result.layout)
                result.host = from->host = host.data;
            result.type = from->type = host.type;
            return result.host != host.data && (outgrows_plan(result) || outgrows_plan(*from)) ? tarn_no_room : tarn_ok;
        }
        const HostLayout layout(host);
        if (host.layout == TarnLayout::nchw && result.type == TarnDataType::f32 && host.type == result.type &&
            layout.strides == tensor_strides(result))
            result.host = host.data;
    }
    return result.host ? tarn_ok : tarn_bad_argument;
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const TarnEdgeLayer& host = *at<TarnEdgeLayer>(net, layer);
    const TarnTensor& result = input(net, layer);
    if (!host.data || !result.host) return tarn_no_data;
    const std::span<Word> layers = entries(net, net->layers);
    if (result.host != host.data && !layers.empty() && is_op_type(net, layers.back(), subnet)) {
        std::memcpy(host.data, result.host,
                    size_t(element_size(result.type)) * size_t(result.dims[dim_c]) * size_t(result.dims[dim_h]) *
                        size_t(result.dims[dim_w]));
        return tarn_ok;
    }
    const HostLayout layout(host);
    if (result.type != TarnDataType::f32 || !layout.known || host.layout == TarnLayout::ndhwc) return tarn_unsupported;
    const bool volume = host.layout == TarnLayout::ncdhw;
    const float* const from = static_cast<const float*>(result.host);
    const Strides own = tensor_strides(result);
    if (host.type == TarnDataType::f32 &&
        (!volume || result.layout == TarnLayout::ncdhw || result.layout == TarnLayout::nchw)) {
        move_elements(result, from, own, static_cast<float*>(host.data), layout.strides, [](float v) { return v; });
        return tarn_ok;
    }
    if (host.type != TarnDataType::u8 || volume || result.layout != TarnLayout::nchw) return tarn_unsupported;
    move_elements(result, from, own, static_cast<uint8_t*>(host.data), layout.strides,
                  [](float v) { return to_int<uint8_t>(v); });
    return tarn_ok;
}

constexpr TarnKernelRecord kernel() {
    TarnKernelRecord record = {};
    record.record = {RecordKind::kernel, 0x6c, sizeof(State), init_state<State, 0x6c>, tarn_kernel_noop};
    record.prepare = prepare;
    record.unprepare = tarn_kernel_return_zero;
    record.reshape = reshape;
    record.run = run;
    return record;
}
}

const TarnOpTypeDescriptor op_desc_output = {
    {RecordKind::op_type, 8, sizeof(TarnEdgeLayer), tarn_output_layer_init, tarn_layer_release},
    0, tarn_op_return_zero, tarn_output_layer_shape};
const TarnKernelRecord cpu_kernel_output = kernel();
const Operator op_output = {"Output", &op_desc_output, {&cpu_kernel_output, &cpu_kernel_output, &cpu_kernel_output}};

void NetBuilder::output(Tensor x) {
    add_layer(op_desc_output, {&x, 1}, {}, 0, [](void*) {});
}
}
