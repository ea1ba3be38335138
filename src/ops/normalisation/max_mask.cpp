// Maximum mask: marks, at each place, every channel that holds the largest value.
#include "ops/frame/opencl/record.h"
#include "ops/frame/shape_rules.h"
#include "ops/normalisation/normalisation.h"
#include "ops/normalisation/slices.h"
#include "ops/operators.h"

namespace ops {
namespace {
// The CPU goes over the slices twice: first to find the largest value of each place, then to
// compare each channel with it. The comparison is exact, so ties are all marked: channels 2, 5 and
// 5 give 0, 1 and 1. OpenCL does the work in a single pass of its own kernel.
template <class T> void mark_largest(Slices<T> x, Slices<T> y, int places) {
    // A byte mark is 255, the top of the byte range, because max_mask gives its output the range 0
    // to 1; a mark of 1 would read as 1/255 there.
    constexpr T mark = is_byte<T> ? UINT8_MAX : 1;
    T largest[block_places];
    largest_of(x, places, largest);
    for (int s = 0; s < x.count; ++s)
        for (int i = 0; i < places; ++i) y[s][i] = x[s][i] == largest[i] ? mark : T{0};
}

int run(TarnNet* net, uint32_t, uint32_t offset) {
    const auto body = []<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        across_slices(in, out, dim_c, mark_largest<T>);
        return tarn_ok;
    };
    return run_as<float, uint8_t>(net, offset, {.same_shape = true}, body);
}

void on_opencl(ClLayer& l) {
    if (const ClPass pass = l.pass(l.state<ClState<204>>().kernel, "max_select")) {
        const ClTensor in = l.in(), out = l.out_like(in);
        pass.bind(out, {in, out, Int4{in.pitch, in.plane, out.pitch, out.plane}, Int2{in.c, in.d}});
    }
    l.convert_constants();
}
}

const TarnOpTypeDescriptor op_desc_max_mask = op_type<BareLayer<68>, 0x1cf>(60, copy_five);
const TarnKernelRecord cpu_kernel_channel_max_mask = cpu_kernel<KernelState<10>, 0x26c>(run);
const ClRecord cl_kernel_max_select = cl_record<ClState<204>, 0x269>(on_opencl);
const Operator op_max_mask = {
    "MaxMask", &op_desc_max_mask, {&cpu_kernel_channel_max_mask, &cpu_kernel_channel_max_mask},
    {&cl_kernel_max_select}};

Tensor max_mask(NetBuilder& b, Tensor x) {
    return b.add_layer(op_max_mask, {.inputs = {x}, .format = {.range = Range{0, 1}}})[0];
}
}
