// Layout convert: takes a tensor in the form that another engine has written, and makes an ordinary one of it. Fixed
// point becomes floats, or bytes that are cut off.
#include <cstring>

#include "ops/edges/exchange.h"
#include "ops/frame/copy.h"
#include "ops/frame/kernel_record.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
int from_fixed_point(const TarnTensor& x, const TarnTensor& y, float divisor) {
    if (!is_fixed_point_form(x) || x.type != DataType::i32 || (y.type != DataType::f32 && y.type != DataType::u8))
        return tarn_bad_argument;
    const TensorView in = planar_view(x), out = planar_view(y);
    const auto to_float = [factor = 1 / divisor](int32_t v) { return float(v) * factor; };
    // Undoes the fixed point and quantises in one step: with divisor 16, scale 0.5 and zero point
    // 10, the value 40 gives 40 / 8 + 10 = 15. As a float it would be 40 / 16 = 2.5. The fused
    // operation rounds once.
    const auto to_byte = [factor = 1 / (out.scale * divisor), zero = float(out.zero_point)](int32_t v) {
        return to_int<uint8_t>(__builtin_fmaf(factor, float(v), zero));
    };
    if (y.type == DataType::f32) copy_as<int32_t, float>(in, out, to_float);
    else copy_as<int32_t, uint8_t>(in, out, to_byte);
    return tarn_ok;
}

// A stored plan may give both tensors one block. Planes move up then, the last one first.
int spread_in_place(const ViewOf<float>& in, const ViewOf<float>& out) {
    if (!out.has_dense_rows() || out.shape.d > 1) return tarn_bad_argument;
    const size_t plane_bytes = sizeof(float) * size_t(in.samples());
    // The planes lie further apart in the output, so going backwards keeps one from overwriting
    // another that is still to move. With 15 samples in planes 16 apart, plane 2 goes from 30 to
    // 32 before plane 1 goes from 15 to 16. A plane may overlap its own target, hence memmove.
    for (int n = in.shape.n; n-- > 0;)
        for (int c = in.shape.c; c-- > 0;) std::memmove(out.at(n, c), in.at(n, c), plane_bytes);
    return tarn_ok;
}

int to_ordinary(Exchange form, float factor, const TarnTensor& x, TarnTensor& y) {
    const bool turns = x.layout == TarnLayout::nhwc && y.layout == TarnLayout::nchw;
    if (form == Exchange::as_it_is && !turns) {
        const bool alike = x.layout == TarnLayout::nhwc && y.layout == x.layout && has_same_alignments(x, y);
        // Precedes the test for memory, because hand_over can give an output without a slot the
        // input's pointer.
        return alike && x.type == y.type ? hand_over(x, y) : tarn_bad_argument;
    }
    if (!x.host || !y.host) return tarn_no_data;
    if (form == Exchange::fixed_point) return from_fixed_point(x, y, factor);

    const bool channels_last = turns && form != Exchange::dense;
    // The form channels_last takes floats alone; as_it_is with a turn of the layout also takes
    // quantised values.
    const bool floats_only = channels_last && form == Exchange::channels_last;
    if (y.type != x.type || !(floats_only ? x.type == DataType::f32 : is_exchanged(x.type))) return tarn_bad_argument;
    // With one block for both, an ordinary copy could overwrite samples before they are read.
    if (!channels_last && x.host == y.host && x.type == DataType::f32)
        return spread_in_place(view(x).dense(), planar_view(y));
    copy(channels_last ? view(x).interleaved() : view(x).dense(), planar_view(y));
    return tarn_ok;
}

// The margins that an export has added are taken off again.
int shape(TarnNet* net, uint32_t offset) { return exchange_shape(net, offset, -1); }
}

const TarnOpTypeDescriptor op_desc_mode_transform = op_type<ExchangeLayer, 0x265>(layout_convert_op_type, shape);
const TarnKernelRecord cpu_kernel_layout_convert = cpu_kernel<KernelState<9>, 0x2bf>(run_exchange<to_ordinary>);
const Operator op_layout_convert = {
    "LayoutConvert", &op_desc_mode_transform, {&cpu_kernel_layout_convert, &cpu_kernel_layout_convert}};

Tensor layout_convert(NetBuilder& b, Tensor x, const ExchangeOptions& options, const Format& format) {
    return describe_exchange(b, op_layout_convert, x, options, format);
}
}
