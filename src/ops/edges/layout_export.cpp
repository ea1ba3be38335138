// Layout export: hands a tensor on in the form that another engine reads: without gaps, channels last, or as fixed
// point with pads of zeros. Its output keeps the alignments that the model gives it.
#include <cstring>

#include "ops/edges/exchange.h"
#include "ops/frame/copy.h"
#include "ops/frame/kernel_record.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
int to_fixed_point(const TarnTensor& x, const TarnTensor& y, float factor) {
    if ((x.type != DataType::f32 && x.type != DataType::u8) || (y.type != DataType::u8 && y.type != DataType::i32) ||
        !is_fixed_point_form(y))
        return tarn_bad_argument;
    const TensorView in = planar_view(x), out = planar_view(y);
    // The copies below write the samples and leave the pads alone, so the zeros have to be there
    // first. An empty output is skipped.
    if (out.items()) std::memset(out.data, 0, storage_bytes(y));
    const auto from_float = [factor](float v) { return to_int(v * factor); };
    // The zero point is subtracted in 64 bits, then one factor does both scalings: with zero point
    // 128, scale 0.5 and factor 16, the byte 138 gives 10 · 8 = 80.
    const auto from_byte = [zero = int64_t{in.zero_point}, scale = in.scale * factor](uint8_t v) {
        return to_int(float(v - zero) * scale);
    };
    if (y.type == DataType::u8) copy(in, out);
    else if (x.type == DataType::f32) copy_as<float, int32_t>(in, out, from_float);
    else copy_as<uint8_t, int32_t>(in, out, from_byte);
    return tarn_ok;
}

int to_foreign(Exchange form, float factor, const TarnTensor& x, TarnTensor& y) {
    const bool turns = x.layout == TarnLayout::nchw && y.layout == TarnLayout::nhwc;
    if (form == Exchange::as_it_is) {
        const bool alike = x.layout == y.layout && has_same_alignments(x, y);
        if (!alike && !turns) return tarn_bad_argument;
        // The output takes the input's type before the plan is checked, because its size depends
        // on that type. Tensors that lie alike are then handed over; a turn from nchw to nhwc goes
        // on to the copy below.
        y.type = x.type;
        if (outgrows_plan(y)) return tarn_no_room;
        if (alike) return hand_over(x, y);
    }
    // Stands after the hand-over, which may supply the output's memory itself.
    if (!x.host || !y.host) return tarn_no_data;
    if (form == Exchange::fixed_point) return to_fixed_point(x, y, factor);

    const bool channels_last = turns && form != Exchange::dense;
    if (!is_exchanged(x.type)) return channels_last ? tarn_unsupported : tarn_bad_argument;
    if (y.type != x.type) return tarn_bad_argument;
    // The target is written without gaps between its samples in either order. For the form dense
    // the channels stay in planes even if the layouts would allow a turn.
    copy(planar_view(x), channels_last ? view(y).interleaved() : view(y).dense());
    return tarn_ok;
}

int shape(TarnNet* net, uint32_t offset) { return exchange_shape(net, offset, 1); }
}

const TarnOpTypeDescriptor op_desc_layout_export = op_type<ExchangeLayer, 0x263>(layout_export_op_type, shape);
// run_exchange has already refused forms without a kernel and unequal shapes, so to_foreign tests
// types, layouts and memory.
const TarnKernelRecord cpu_kernel_layout_export = cpu_kernel<KernelState<9>, 0x2be>(run_exchange<to_foreign>);
const Operator op_layout_export = {
    "LayoutExport", &op_desc_layout_export, {&cpu_kernel_layout_export, &cpu_kernel_layout_export}};

Tensor layout_export(NetBuilder& b, Tensor x, const ExchangeOptions& options, const Format& format) {
    return describe_exchange(b, op_layout_export, x, options, format);
}
}
