// Concat: joins tensors along channels, rows or columns, and at the end a constant when the layer has one to add.
#include <algorithm>

#include "common/check.h"
#include "ops/frame/activation.h"
#include "ops/net_builder.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
struct ConcatLayer {
    TarnLayer head;
    int32_t axis = dim_c;
    int32_t multipliers[10] = {};     // of 8-bit inputs, and
    int32_t shift = 22;               // the shift after them
    uint32_t activation = 0;
    uint32_t append_constant = 0;
    uint32_t reserved[7] = {};
};
#pragma pack(pop)
static_assert(sizeof(ConcatLayer) == 116 && offsetof(ConcatLayer, activation) == 80);

int shape(TarnNet* net, uint32_t offset) {
    if (!offset) return tarn_ok;
    const ConcatLayer& l = *at<ConcatLayer>(net, offset);
    const uint32_t inputs = input_count(net, offset);
    if (!inputs || output_count(net, offset) != 1 || l.axis < 0 || l.axis > 4) return tarn_bad_argument;
    const TarnTensor& first = input(net, offset);
    constexpr int slot_of_axis[] = {dim_n, dim_c, dim_d, dim_h, dim_w};       // axes of five dimensions count N, C, D, H, W
    const int slot = inputs > 1 && first.dims[dim_d] != 1 ? slot_of_axis[l.axis] : l.axis;
    int64_t joined = 0;
    for (uint32_t i = 0; i < inputs; ++i) joined += input(net, offset, i).dims[slot];
    if (inputs == 1 || l.append_constant == 1) {
        const TarnTensor* const added = constant(net, offset, 0);
        if (!added) return tarn_bad_argument;
        joined += added->dims[slot];
    }
    if (joined < 1 || joined > INT32_MAX) return tarn_bad_argument;
    int32_t (&dims)[dimensions] = output(net, offset).dims;
    std::copy_n(first.dims, dimensions, dims);
    dims[slot] = int32_t(joined);
    return tarn_ok;
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const ConcatLayer& l = *at<ConcatLayer>(net, offset);
    const uint32_t inputs = input_count(net, offset);
    if (l.axis < dim_c || l.axis > dim_w || input(net, offset).type != TarnDataType::f32) return tarn_unsupported;
    const Planes out = planes(output(net, offset)), first = planes(input(net, offset));
    if (!out.data) return tarn_no_data;

    int place = 0;                    // along the axis
    const auto join = [&](const Planes& in, bool for_every_item) {
        const bool fits = (l.axis == dim_c || in.channels == first.channels) &&
                          (l.axis == dim_h || in.rows == first.rows) &&
                          (l.axis == dim_w || in.columns == first.columns) && (for_every_item || in.items == out.items);
        const int size = l.axis == dim_c ? in.channels : l.axis == dim_h ? in.rows : in.columns;
        if (!fits || place + size > (l.axis == dim_c ? out.channels : l.axis == dim_h ? out.rows : out.columns))
            return tarn_bad_argument;
        if (!in.data) return tarn_no_data;
        for (int n = 0; n < out.items; ++n)
            for (int c = 0; c < in.channels; ++c) {
                const float* const from = in.at(for_every_item ? 0 : n, c);
                float* const to = out.at(n, l.axis == dim_c ? place + c : c);
                if (l.axis != dim_w) std::copy_n(from, in.samples(), to + (l.axis == dim_h ? place * out.columns : 0));
                else
                    for (int y = 0; y < in.rows; ++y)
                        std::copy_n(from + y * in.columns, in.columns, to + y * out.columns + place);
            }
        place += size;
        return tarn_ok;
    };
    for (uint32_t i = 0; i < inputs; ++i)
        if (const int status = join(planes(input(net, offset, i)), false)) return status;
    if (inputs == 1 || l.append_constant == 1) {
        TarnTensor added = *constant(net, offset, 0);
        added.type = TarnDataType::f32;
        added.align[1] = input(net, offset).align[1];                 // stored like a tensor of the net
        const float* const data = stored_floats(net, added, storage_bytes(added) / sizeof(float));
        if (const int status = join(planes(added, data), added.dims[dim_n] == 1)) return status;
    }
    return activate(net, offset, out, l.activation);
}
}

const TarnOpTypeDescriptor op_desc_concat = op_type<ConcatLayer, 0x1f>(9, shape);
const TarnKernelRecord cpu_kernel_concat = cpu_kernel<KernelState<9>, 0x70>(run);
const Operator op_concat = {"Concat", &op_desc_concat, {&cpu_kernel_concat, &cpu_kernel_concat, nullptr}};

NetBuilder::Tensor NetBuilder::concat(const std::vector<Tensor>& inputs, Dimension axis, const ConcatOptions& o) {
    std::vector<Constant> constants;
    std::vector<float> padded;        // planes of whole vectors, like those of the inputs
    if (!o.constant.empty()) {
        const auto& [n, c, h, w] = o.constant_shape;
        require(o.constant.size() == size_t(n) * size_t(c) * size_t(h) * size_t(w), bad_argument);
        const size_t samples = size_t(h) * size_t(w), plane = (samples + 3) / 4 * 4;
        padded.resize(size_t(n) * size_t(c) * plane);
        for (size_t i = 0; i < size_t(n) * size_t(c); ++i)
            std::copy_n(&o.constant[i * samples], samples, &padded[i * plane]);
        constants.push_back({padded, o.constant_shape});
    }
    if (o.act == Act::prelu) constants.push_back({o.slopes, {1, int32_t(o.slopes.size()), 1, 1}});
    return add_layer(op_desc_concat, inputs, constants, 1, [&](void* layer) {
        ConcatLayer& l = *static_cast<ConcatLayer*>(layer);
        l.axis = axis;
        l.activation = uint32_t(o.act);
        l.append_constant = !o.constant.empty();
    })[0];
}
}
