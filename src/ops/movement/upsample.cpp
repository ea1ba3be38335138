// Upsample: repeats each sample a whole number of times along H and W, or along D too.
#include <algorithm>

#include "common/check.h"
#include "ops/frame/map.h"
#include "ops/frame/shape_rules.h"
#include "ops/movement/movement.h"
#include "ops/movement/reindex.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// Packed, and held to its size by the assert below: 32 bytes of head, 4 of scale, 4 of factor and
// 32 reserved make 72. A new field has to come out of `reserved`, or the assert fails.
struct UpsampleLayer {
    TarnLayer head;
    float scale = 1;                          // multiplies floats and halves
    int32_t factor = 2;
    uint32_t reserved[8] = {};
};
struct Upsample3dLayer {
    TarnLayer head;
    int32_t factor_d = 1, factor_w = 1, factor_h = 1;
    uint32_t reserved[8] = {};
};
#pragma pack(pop)
static_assert(sizeof(UpsampleLayer) == 72);
static_assert(sizeof(Upsample3dLayer) == 76);

int shape(UpsampleLayer& l, const Dims& in, TarnTensor& out) {
    return set_shape(out, in.n, in.c, in.h * l.factor, in.w * l.factor);
}

// Extents go to set_five as N, C, H, W, D, with depth last. H 4, W 6, D 5 with factors of 1, 2 and
// 3 become 4, 12 and 15; a factor of 1 leaves its axis alone.
int shape3d(Upsample3dLayer& l, const Dims& in, TarnTensor& out) {
    return set_five(out, {in.n, in.c, in.h * l.factor_h, in.w * l.factor_w, in.d * l.factor_d});
}

// The usual factor has a loop of its own, which the compiler gives to vectors.
template <class T> void spread_row(const T* from, T* to, ptrdiff_t count, int factor) {
    // Sample x lands at 2x and 2x + 1, so a, b becomes a, a, b, b. With a factor of 3 the other
    // loop fills 3x to 3x + 2.
    if (factor == 2)
        for (ptrdiff_t x = 0; x < count; ++x) to[2 * x] = to[2 * x + 1] = from[x];
    else
        for (ptrdiff_t x = 0; x < count; ++x) std::fill_n(to + x * factor, factor, from[x]);
}

// The first row of each block is made; the others are copies of it.
template <class T> void enlarge(const ViewOf<T>& in, const ViewOf<T>& out, int factor, float scale) {
    for (int n = 0; n < in.items(); ++n)
        for (int c = 0; c < in.shape.c; ++c)
            for (int y = 0; y < in.shape.h; ++y) {
                // The row is built in the output itself, with no buffer between: at factor 2,
                // input row 3 makes output row 6, which is then copied to row 7.
                T* const first = out.at(n, c, y * factor);
                spread_row(in.at(n, c, y), first, in.shape.w, factor);
                // Scaling comes before the copies, so a value is multiplied once however often its
                // row is repeated. Bytes drop this step at compile time; upsample() refuses them a
                // scale other than 1.
                if constexpr (!is_byte<T>)
                    if (scale != 1) map_run(first, out.shape.w, [scale](Lanes x) { return x * scale; }, first);
                for (int row = 1; row < factor; ++row) std::copy_n(first, out.shape.w, out.at(n, c, y * factor + row));
            }
}

int run(TarnNet* net, uint32_t, uint32_t layer) {
    const UpsampleLayer& l = *at<UpsampleLayer>(net, layer);
    return run_as<float, Half, uint8_t>(net, layer, {}, [&]<class T>(const ViewOf<T>& in, const ViewOf<T>& out) {
        const Shape &from = in.shape, &to = out.shape;
        const int64_t factor = l.factor;
        // enlarge writes the input's extents times the factor and checks nothing, so an output of
        // another size would be overrun or left partly unwritten. The 64-bit factor widens the
        // products, which therefore can't wrap round to a matching int.
        if (to.n != from.n || to.c != from.c || to.h != from.h * factor || to.w != from.w * factor)
            return tarn_bad_argument;
        enlarge(in, out, l.factor, l.scale);
        return tarn_ok;
    });
}

void on_opencl(ClLayer& l) {
    const UpsampleLayer& p = l.parameters<UpsampleLayer>();
    const std::string name = kernel_name("upsample_%dx%d", p.factor, p.factor);
    reindex(l, name, [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        // There is no factor for D among the arguments: this layer repeats along H and W alone, so
        // depth has to come out as it went in.
        require(in.d == out.d, tarn_bad_argument);
        // The plus makes a copy of the scale: an ordinary float reference can't bind to a field of
        // a packed record.
        pass.bind(out, {in, out, +p.scale,
                        Int8{in.pitch, in.plane, out.w, out.h, out.pitch, out.plane, p.factor, p.factor},
                        geometry(out)});
    });
}

void volume_on_opencl(ClLayer& l) {
    const Upsample3dLayer& p = l.parameters<Upsample3dLayer>();
    const std::string name = kernel_name("upsample3d_%dx%dx%d", p.factor_d, p.factor_h, p.factor_w);
    reindex(l, name, [&](const ClPass& pass, const ClTensor& in, const ClTensor& out) {
        // The factors follow the order of the extents here, W, H, D, whereas the kernel's name has
        // them as D, H, W.
        pass.bind(out, {in, out,
                        Int16{in.w, in.h, in.d, in.c, in.pitch, in.plane, out.w, out.h, out.d, out.c, out.pitch,
                              out.plane, p.factor_w, p.factor_h, p.factor_d},
                        geometry(out)});
    });
}
}

const TarnOpTypeDescriptor op_desc_type19 = op_type<UpsampleLayer, 0x37>(19, one_to_one<shape>);
const TarnKernelRecord cpu_kernel_upsample_nearest = cpu_kernel<KernelState<1>, 0x100>(run);
const ClRecord cl_kernel_upsample = cl_record<ClMoveState, 0x125>(on_opencl);
const Operator op_upsample = {
    "Upsample", &op_desc_type19, {&cpu_kernel_upsample_nearest, &cpu_kernel_upsample_nearest}, {&cl_kernel_upsample}};

const TarnOpTypeDescriptor op_desc_upsample3d = op_type<Upsample3dLayer, 0x1b8>(56, one_to_one<shape3d>);
const ClRecord cl_kernel_upsample3d = cl_record<ClMoveState, 0x1bf>(volume_on_opencl);
// The empty braces stand where op_upsample lists its CPU kernels: this operator has one for OpenCL
// only.
const Operator op_upsample3d = {"Upsample3D", &op_desc_upsample3d, {}, {&cl_kernel_upsample3d}};

Tensor upsample(NetBuilder& b, Tensor x, int factor, float scale) {
    // With passes_range the output takes the input's scale and zero point, under which copied
    // bytes keep their meaning. Multiplied values would need another scale, so quantised tensors
    // are refused here, when the net is described.
    require(scale == 1 || !is_quantised(b.record(x).type), tarn_unsupported);
    return b.add<UpsampleLayer>(op_upsample, {.inputs = {x}, .passes_range = true}, [&](UpsampleLayer& l) {
        l.factor = factor;
        l.scale = scale;
    });
}

Tensor upsample3d(NetBuilder& b, Tensor x, Extent factor, int factor_d) {
    // The layout is fixed rather than taken from the input, because factor_d can give depth to a
    // tensor that had none.
    const LayerDescription layer = {.inputs = {x}, .format = {.layout = TarnLayout::ncdhw}, .passes_range = true};
    return b.add<Upsample3dLayer>(op_upsample3d, layer, [&](Upsample3dLayer& l) {
        l.factor_d = factor_d, l.factor_h = factor.h, l.factor_w = factor.w;
    });
}
}
