// Argmax and argmin: where the largest, or smallest, value lies along an axis. Of equal ones the first counts.
#include <cstdio>

#include "ops/frame/shape_rules.h"
#include "ops/normalisation/normalisation.h"
#include "ops/normalisation/slices.h"
#include "ops/operators.h"

namespace ops {
namespace {
constexpr uint32_t all_places = 7;                            // of a channel; the result is its d, h and w

#pragma pack(push, 1)
struct ArgLayer {
    TarnLayer head;
    uint32_t axis = 0;                        // C, W or all places
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(ArgLayer) == 68);

int shape(ArgLayer& l, const Dims& in, TarnTensor& out) {
    switch (l.axis) {
    case dim_c: return set_five(out, {in.n, 1, in.h, in.w, in.d});
    case dim_w: return set_five(out, {in.n, in.c, in.h, 1, in.d});
    case all_places: return set_five(out, {in.n, in.c, 1, 3, 1});
    default: return tarn_bad_argument;
    }
}

// NaN takes the index, but doesn't become the value to beat.
template <class Index> void find_largest(const ViewOf<float>& in, const ViewOf<Index>& out, Dimension axis) {
    across_slices(in, out, axis, [](Slices<float> x, Slices<Index> y, int places) {
        float largest[block_places];
        Index* const index = y.first;
        std::fill_n(largest, places, lowest_of<float>);
        std::fill_n(index, places, Index{0});
        for (int s = 0; s < x.count; ++s)
            for (int i = 0; i < places; ++i) {
                const float v = x[s][i], most = largest[i];
                index[i] = most >= v ? index[i] : Index(s);
                largest[i] = v > most ? v : most;
            }
    });
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const uint32_t axis = at<ArgLayer>(net, offset)->axis;
    if (axis != dim_c && axis != dim_w) return tarn_unsupported;
    const bool whole = output(net, offset).type == DataType::i32;
    const auto body = [&]<class>(const TensorView& in, const TensorView& out) {
        if (whole) {
            std::printf("argmax: out:%d in:%d  axis: %d \n", 4, 1, int(axis));
            find_largest<int32_t>(in, out, Dimension(axis));
        } else {
            find_largest<float>(in, out, Dimension(axis));
        }
        return tarn_ok;
    };
    return run_as<float>(net, offset, {.output = whole ? DataType::i32 : DataType::f32}, body);
}
}

const TarnOpTypeDescriptor op_desc_argmax = op_type<ArgLayer, 0x341>(104, one_to_one<shape>);
const TarnKernelRecord cpu_kernel_argmax = cpu_kernel<KernelState<9>, 0x3e7>(run);
const Operator op_argmax = {"ArgMax", &op_desc_argmax, {&cpu_kernel_argmax, &cpu_kernel_argmax}};

const TarnOpTypeDescriptor op_desc_argmin = op_type<ArgLayer, 0x35d>(108, one_to_one<shape>);
const Operator op_argmin = {"ArgMin", &op_desc_argmin};

Tensor argmax(NetBuilder& b, Tensor x, Dimension axis, DataType indices) {
    return b.add<ArgLayer>(op_argmax, {.inputs = {x}, .format = {.type = indices}}, [&](ArgLayer& l) { l.axis = axis; });
}
}
