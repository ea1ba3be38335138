// Max unpooling: puts each value of the first input at the place in its plane that the second names. The rest is 0.
#include <algorithm>

#include "ops/frame/run.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"
#include "ops/windows/windows.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct UnpoolingLayer {
    TarnLayer head;
    int32_t stride_h = 0, stride_w = 0;       // the output is so many times the input,
    int32_t trim_h = 0, trim_w = 0;           // less these,
    int32_t out_h = 0, out_w = 0;             // unless both of these are given
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(UnpoolingLayer) == 88);

int shape(UnpoolingLayer& l, const Dims& in, TarnTensor& out) {
    if (l.out_h > 0 && l.out_w > 0) return set_shape(out, in.n, in.c, l.out_h, l.out_w);
    return set_shape(out, in.n, in.c, in.h * l.stride_h - l.trim_h, in.w * l.stride_w - l.trim_w);
}

// Of two values with one place, the later stays.
int run(TarnNet* net, uint32_t, uint32_t offset) {
    if (input(net, offset).type != DataType::f32) return tarn_bad_argument;
    if (const int status = check_floats(net, offset)) return status;
    const ViewOf<float> in = view(input(net, offset)), places = view(input(net, offset, 1));
    const ViewOf<float> out = view(output(net, offset));
    if (places.shape.h != in.shape.h || places.shape.w != in.shape.w || places.shape.n < in.shape.n ||
        places.shape.c < in.shape.c)
        return tarn_bad_argument;
    for (int n = 0; n < in.items(); ++n)
        for (int c = 0; c < in.shape.c; ++c) {
            float* const plane = out.at(n, c);
            std::fill_n(plane, out.samples(), 0.0f);
            for (int i = 0; i < in.samples(); ++i) {
                const double place = places.at(n, c)[i];
                if (!(place > -1 && place < out.samples())) return tarn_bad_argument;      // also NaN
                plane[int(place)] = in.at(n, c)[i];
            }
        }
    return tarn_ok;
}
}

const TarnOpTypeDescriptor op_desc_type45 =
    op_type<UnpoolingLayer, 0x12b>(45, with_tensors<{2}, one_or_more, first_to_first<shape>>);
const TarnKernelRecord cpu_kernel_type45 = cpu_kernel<KernelState<9>, 0x33e>(run);
const Operator op_unpooling = {"Unpooling", &op_desc_type45, {&cpu_kernel_type45}};

Tensor unpool(NetBuilder& b, Tensor values, Tensor places, Extent size) {
    return b.add<UnpoolingLayer>(op_unpooling, {{values, places}}, [&](UnpoolingLayer& l) {
        l.out_h = size.h, l.out_w = size.w;
    });
}
}
