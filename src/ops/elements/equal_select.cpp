// Equal select: the first input where it equals the second, else 0.
#include "ops/elements/elements.h"
#include "ops/elements/map_opencl.h"
#include "ops/frame/map.h"
#include "ops/frame/shape_rules.h"
#include "ops/operators.h"

namespace ops {
namespace {
// Keeps the elements of the first input that equal those of the second and makes the others 0. The
// CPU checks types and shapes before it maps both views together; OpenCL checks the shapes and
// binds the operands to a kernel. The layer has no parameters of its own.
int run(TarnNet* net, uint32_t, uint32_t layer) {
    if (output(net, layer).type != DataType::f32) return tarn_unsupported;
    // The comparison serves as the index: 1 where there is a second input, else 0, which compares
    // the input with itself.
    const ViewOf<float> other = view(input(net, layer, input_count(net, layer) > 1));
    if (other.type != DataType::f32) return tarn_bad_argument;
    const Demands demands = map_demands(tarn_bad_argument);
    return run_as<float>(net, layer, demands, [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        if (other.shape != out.shape) return tarn_bad_argument;
        // Of 3 and 3 it keeps 3, of 3 and 4 it gives 0. NaN equals nothing, so it gives 0 too.
        map_elements(out, [](Lanes x, Lanes y) { return x == y ? x : splat(0); }, in, other);
        return tarn_ok;
    });
}

// The kernel compares two operands, and takes from a third.
void on_opencl(ClLayer& l) {
    map_on_opencl(l, "equal_select", [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        const ClTensor other = l.in(1);
        require(other.shape() == in.shape(), tarn_bad_argument);
        // The second input is bound twice, as an operand and as the source. Where the two are
        // equal, it holds the same value as the first.
        pass.bind(out, {in, other, other, out,
                        Int8{in.pitch, in.plane, other.pitch, other.plane, other.pitch, other.plane, out.pitch,
                             out.plane}});
    });
}
}

const TarnOpTypeDescriptor op_desc_type59 = op_type<BareLayer<64>, 0x1cc>(59, with_tensors<{2}, {1}, first_five>);
const TarnKernelRecord cpu_kernel_type59 = cpu_kernel<KernelState<9>, 0x26f>(run);
const ClRecord cl_kernel_equal_select = cl_record<ClMapState, 0x1ce>(on_opencl);
const Operator op_equal_select = {"EqualSelect", &op_desc_type59, {&cpu_kernel_type59}, {&cl_kernel_equal_select}};

Tensor equal_select(NetBuilder& b, Tensor x, Tensor other) { return b.add_layer(op_equal_select, {{x, other}})[0]; }
}
