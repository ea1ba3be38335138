// Shuffle channel: takes the first channel of each group, then the second of each, and so on.
#include <algorithm>

#include "ops/frame/layer.h"
#include "ops/net_builder.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct ShuffleChannelLayer {
    TarnLayer head;
    int32_t groups = 1;
    uint32_t reserved[10] = {};
};
#pragma pack(pop)
static_assert(sizeof(ShuffleChannelLayer) == 76);

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const TarnTensor& x = input(net, offset);
    if (x.type != TarnDataType::f32) return tarn_unsupported;
    const Planes in = planes(x), out = planes(output(net, offset));
    if (!in.data || !out.data) return tarn_no_data;
    const int groups = at<ShuffleChannelLayer>(net, offset)->groups;
    if (groups < 1 || in.channels % groups != 0) return tarn_bad_argument;
    const int of_group = in.channels / groups;
    for (int n = 0; n < out.items; ++n)
        for (int g = 0; g < groups; ++g)
            for (int i = 0; i < of_group; ++i)
                std::copy_n(in.at(n, g * of_group + i), in.samples(), out.at(n, i * groups + g));
    return tarn_ok;
}
}

const TarnOpTypeDescriptor op_desc_shufflechannel = op_type<ShuffleChannelLayer, 0x3a>(18, copy_four);
const TarnKernelRecord cpu_kernel_shufflechannel = cpu_kernel<KernelState<3>, 0x103>(run);
const Operator op_shufflechannel = {
    "ShuffleChannel", &op_desc_shufflechannel, {&cpu_kernel_shufflechannel, &cpu_kernel_shufflechannel, nullptr}};

NetBuilder::Tensor NetBuilder::shuffle_channel(Tensor x, int groups) {
    return add_layer(op_desc_shufflechannel, {&x, 1}, {}, 1,
                     [&](void* layer) { static_cast<ShuffleChannelLayer*>(layer)->groups = groups; })[0];
}
}
