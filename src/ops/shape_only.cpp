// Op types that a model may name, but that no back end runs. They shape their outputs, and no more.
#include "ops/frame/shape_rules.h"
#include "ops/frame/window.h"
#include "ops/operators.h"

namespace ops {
namespace {
#pragma pack(push, 1)
// These structs are laid over the net's own data by at<>(net, offset), so the order and width of
// their fields are a fixed layout, and packing keeps padding out of it.
struct Type30Layer {
    TarnLayer head;
    int32_t out_n = 1, out_c = 1, out_h = 1, out_w = 1;
    uint32_t reserved[8] = {};
};
struct Type32Layer {
    TarnLayer head;
    // Only the first element is 2; the other four become 0. The same holds for the short
    // initialisers of the reserved arrays below.
    uint32_t reserved[5] = {2};
    int32_t out_n = 1, out_c = 1, out_h = 1, out_w = 1;
    uint32_t reserved2[8] = {};
};
struct Type62Layer {
    TarnLayer head;
    uint32_t reserved[13] = {5};
};
struct Type72Layer {
    TarnLayer head;
    float reserved[10] = {1};
};
struct RegionsLayer {
    TarnLayer head;
    int32_t out_h = 0, out_w = 0;
    uint32_t reserved[9] = {};
};
struct Type114Layer {
    TarnLayer head;
    uint32_t axis = 0;                        // has to be C
    uint32_t reserved[8] = {};
};
struct PatchesLayer {
    TarnLayer head;
    int32_t kernel_h = 1, kernel_w = 1, stride_h = 1, stride_w = 1, dilation_h = 1, dilation_w = 1;
    int32_t pad_top = 0, pad_left = 0, pad_bottom = 0, pad_right = 0;
    uint32_t keep_rows = 0;                   // else all places lie in one column
    uint32_t reserved[7] = {};
};
struct Type131Layer {
    TarnLayer head;
    int32_t reserved[2] = {0, -1};
    uint32_t mode = 0;                        // 0: N, C and D come from the input
    uint32_t reserved2 = 0;
    int32_t out_n = 0, out_c = 0;
    uint32_t reserved3 = 0;
    // length is read in both modes, but out_d, like out_n and out_c, only if mode is not 0.
    int32_t out_d = 0, length = 0;
    uint32_t reserved4[8] = {};
};
struct Type133Layer {
    TarnLayer head;
    float reserved[9] = {0, 0, 1, 0, 0, 0, 1};
    int32_t out_c = 0, out_h = 0, out_w = 0;
    uint32_t reserved2[9] = {};
};
#pragma pack(pop)
// The sizes include a head of 32 bytes: here 32 + 4 · 4 + 8 · 4 = 80. A new field has to take its
// bytes from a reserved array, or the assertion fails.
static_assert(sizeof(Type30Layer) == 80);
static_assert(sizeof(Type32Layer) == 100);
static_assert(sizeof(Type62Layer) == 84);
static_assert(sizeof(Type72Layer) == 72);
static_assert(sizeof(RegionsLayer) == 76);
static_assert(sizeof(Type114Layer) == 68);
static_assert(sizeof(PatchesLayer) == 104);
static_assert(sizeof(Type131Layer) == 100);
static_assert(sizeof(Type133Layer) == 116);

// Serves any layer struct with these four fields. The input's dimensions have no influence on the
// result.
template <class Layer> int given_shape(Layer& l, const Dims&, TarnTensor& out) {
    return set_shape(out, l.out_n, l.out_c, l.out_h, l.out_w);
}

// Regions of a feature map, each scaled into an item of its own. The second input lists them.
int shape_regions(TarnNet* net, uint32_t offset) {
    const RegionsLayer& l = *at<RegionsLayer>(net, offset);
    const Dims map = dims_of(input(net, offset, 0)), regions = dims_of(input(net, offset, 1));
    // A map of 1 × 256 × 50 × 50 with 300 regions and a 7 × 7 output gives 300 × 256 × 7 × 7. The
    // map's own N is not used.
    return set_shape(output(net, offset), regions.n, map.c, l.out_h, l.out_w);
}

// Both outputs get the input's dimensions with C set to 1, so 2 × 64 × 8 × 8 gives 2 × 1 × 8 × 8
// twice. If the first cannot be set, the second is left as it was.
int shape_114(TarnNet* net, uint32_t offset) {
    if (at<Type114Layer>(net, offset)->axis != dim_c) return tarn_bad_argument;
    Dims one_channel = dims_of(input(net, offset));
    one_channel.c = 1;
    if (const int status = set_five(output(net, offset, 0), one_channel)) return status;
    return set_five(output(net, offset, 1), one_channel);
}

// What a window sees becomes the channels of its place.
int shape_patches(PatchesLayer& l, const Dims& in, TarnTensor& out) {
    const int64_t rows = WindowAxis{in.h, l.kernel_h, l.stride_h, l.dilation_h}.outputs(l.pad_top, l.pad_bottom),
                  columns = WindowAxis{in.w, l.kernel_w, l.stride_w, l.dilation_w}.outputs(l.pad_left, l.pad_right),
                  channels = extent_product({in.c, l.kernel_h, l.kernel_w});
    // Each count is tested by itself and before they are multiplied, as two negative ones would
    // give a positive product.
    if (rows < 1 || columns < 1) return tarn_bad_argument;
    // With 3 input channels, a 3 × 3 kernel and 6 × 6 places, C is 3 · 3 · 3 = 27. The output is
    // then 27 × 6 × 6, or 27 × 36 × 1 without keep_rows.
    return l.keep_rows ? set_shape(out, in.n, channels, rows, columns)
                       : set_shape(out, in.n, channels, extent_product({rows, columns}), 1);
}

// An input with a depth of its own is refused, because neither mode has a place for it in the
// output.
int shape_131(Type131Layer& l, const Dims& in, TarnTensor& out) {
    if (in.is_volume()) return tarn_bad_argument;
    // The input's width becomes the output's height here, but stays the width in the other mode.
    // With an input of 1 × 8 × 20 × 32 and length 5, this gives H 32, W 5 and D 20; the other mode
    // gives H 5, W 32 and D from out_d.
    if (l.mode == 0) return set_five(out, {in.n, in.c, in.w, l.length, in.h});
    return set_five(out, {l.out_n, l.out_c, l.length, in.w, l.out_d});
}

int shape_133(Type133Layer& l, const Dims& in, TarnTensor& out) {
    return set_shape(out, in.n, l.out_c, l.out_h, l.out_w);
}
}

// The number in parentheses has to match the operator's place in the table of registry.cpp. The
// braces of with_tensors give the numbers of inputs and outputs, which the shape functions rely
// on: shape_regions reads input 1, and shape_114 writes output 1.
const TarnOpTypeDescriptor
    op_desc_type12 = op_type<BareLayer<68>, 0x22>(12, tarn_op_return_zero),
    op_desc_type24 = op_type<BareLayer<68>, 0x79>(24, copy_four, tarn_op_return_one),
    op_desc_type30 = op_type<Type30Layer, 0xb5>(30, one_to_one<given_shape<Type30Layer>>, tarn_op_return_one),
    op_desc_type31 = op_type<BareLayer<64>, 0xb7>(31, copy_four),
    op_desc_type32 = op_type<Type32Layer, 0xb9>(32, one_to_one<given_shape<Type32Layer>>),
    op_desc_type39 = op_type<BareLayer<80>, 0xf0>(39, copy_five),
    op_desc_type62 = op_type<Type62Layer, 0x244>(62, copy_five),
    op_desc_type72 = op_type<Type72Layer, 0x289>(72, copy_five),
    op_desc_type103 = op_type<RegionsLayer, 0x31d>(103, with_tensors<{2}, {1}, shape_regions>),
    op_desc_type106 = op_type<BareLayer<64>, 0x349>(106, copy_five),
    op_desc_type110 = op_type<BareLayer<64>, 0x370>(110, with_tensors<{2}, {1}, first_five>),
    op_desc_type114 = op_type<Type114Layer, 0x385>(114, with_tensors<{1}, {2}, shape_114>),
    op_desc_type127 = op_type<BareLayer<68>, 0x3ef>(127, copy_five),
    op_desc_type129 = op_type<PatchesLayer, 0x3f5>(129, one_to_one<shape_patches>),
    op_desc_type131 = op_type<Type131Layer, 0x431>(131, one_to_one<shape_131>),
    op_desc_type133 = op_type<Type133Layer, 0x444>(133, one_to_one<shape_133>);

// These operators name no kernels, so fill_registry gets just the descriptor's record from each.
const Operator op_type12 = {"Type12", &op_desc_type12};
const Operator op_type24 = {"Type24", &op_desc_type24};
const Operator op_type30 = {"Type30", &op_desc_type30};
const Operator op_type31 = {"Type31", &op_desc_type31};
const Operator op_type32 = {"Type32", &op_desc_type32};
const Operator op_type39 = {"Type39", &op_desc_type39};
const Operator op_type62 = {"Type62", &op_desc_type62};
const Operator op_type72 = {"Type72", &op_desc_type72};
const Operator op_type103 = {"Type103", &op_desc_type103};
const Operator op_type106 = {"Type106", &op_desc_type106};
const Operator op_type110 = {"Type110", &op_desc_type110};
const Operator op_type114 = {"Type114", &op_desc_type114};
const Operator op_type127 = {"Type127", &op_desc_type127};
const Operator op_type129 = {"Type129", &op_desc_type129};
const Operator op_type131 = {"Type131", &op_desc_type131};
const Operator op_type133 = {"Type133", &op_desc_type133};
}
