// Depth to space: b · b channels become one that is b times as high and wide.
#include "ops/frame/layer.h"
#include "ops/net_builder.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct DepthToSpaceLayer {
    TarnLayer head;
    uint32_t reserved = 0;
    uint32_t block = 0;
    uint32_t mode = 0;                // 0 or 1
    uint32_t order = 0;               // DepthOrder
    uint32_t reserved2[7] = {};
};
#pragma pack(pop)
static_assert(sizeof(DepthToSpaceLayer) == 76);

int shape(TarnNet* net, uint32_t offset) {
    if (!offset) return tarn_ok;
    const DepthToSpaceLayer& l = *at<DepthToSpaceLayer>(net, offset);
    if (input_count(net, offset) != 1 || output_count(net, offset) != 1 || l.mode > 1 || l.block < 1 || l.block > 0x7fff)
        return tarn_bad_argument;
    const int32_t (&in)[dimensions] = input(net, offset).dims;
    const int64_t b = l.block;
    if (in[dim_c] % (b * b) != 0) return tarn_bad_argument;
    return set_shape(output(net, offset), in[dim_n], in[dim_c] / (b * b), in[dim_h] * b, in[dim_w] * b);
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const DepthToSpaceLayer& l = *at<DepthToSpaceLayer>(net, offset);
    const TarnTensor& x = input(net, offset);
    const DepthOrder order = DepthOrder(l.order);
    if (x.type != TarnDataType::f32 || (order != DepthOrder::blocks_first && order != DepthOrder::channels_first))
        return tarn_unsupported;
    if (order == DepthOrder::blocks_first && l.block != 2) return tarn_unsupported;
    const Planes in = planes(x), out = planes(output(net, offset));
    if (!in.data || !out.data) return tarn_no_data;
    const int b = int(l.block);
    for (int n = 0; n < out.items; ++n)
        for (int c = 0; c < out.channels; ++c)
            for (int dy = 0; dy < b; ++dy)
                for (int dx = 0; dx < b; ++dx) {
                    const int place = dy * b + dx;
                    const float* from = in.at(n, order == DepthOrder::blocks_first ? place * out.channels + c
                                                                                   : c * b * b + place);
                    for (int y = 0; y < in.rows; ++y, from += in.columns) {
                        float* const to = out.at(n, c) + ptrdiff_t{y * b + dy} * out.columns + dx;
                        for (int i = 0; i < in.columns; ++i) to[i * b] = from[i];
                    }
                }
    return tarn_ok;
}
}

const TarnOpTypeDescriptor op_desc_depth_to_space = op_type<DepthToSpaceLayer, 0x8d>(28, shape);
const TarnKernelRecord cpu_kernel_depth_to_space = cpu_kernel<KernelState<9>, 0x1cb>(run);
const Operator op_depth_to_space = {
    "DepthToSpace", &op_desc_depth_to_space, {&cpu_kernel_depth_to_space, nullptr, nullptr}};

NetBuilder::Tensor NetBuilder::depth_to_space(Tensor x, int block, DepthOrder order) {
    return add_layer(op_desc_depth_to_space, {&x, 1}, {}, 1, [&](void* layer) {
        static_cast<DepthToSpaceLayer*>(layer)->block = uint32_t(block);
        static_cast<DepthToSpaceLayer*>(layer)->order = uint32_t(order);
    })[0];
}
}
