/*
 * Carries out the six packed paths for floats, halves and bytes. A named entry only passes its
 * place in the table to run(), which has packed_convolution() turn the arguments into a
 * Convolution and gives that to winograd() or convolve(), along with the caller's workspace.
 * Before that, find_packed_path() chooses the path and packed_workspace_bytes() tells how large
 * the workspace has to be. The padding routines stand apart: they rewrite the arguments, so that
 * an entry called afterwards reads a copy with its border in place.
 */
#include "ops/convolution/packed_kernels.h"

#include "ops/convolution/pieces.h"
#include "ops/convolution/sum_order.h"
#include "ops/convolution/winograd.h"
#include "ops/movement/rearrange.h"

namespace ops {
template <class T> Convolution<T> packed_convolution(const PackedConvArgs<T>& a, const PackedPath& path) {
    Convolution<T> c = a.convolution(path.window(), path.depthwise);
    // Depthwise weights are plain, so they keep the default blocks.
    if (!path.depthwise) c.blocks = weight_blocks(type_of<T>, path.layout, a.out_c, a.in_c);
    // convolution() has already set the bias for a flag of 1, so this only widens the rule. With a
    // flag of 2, a depthwise float path gets its bias at stride 1 but not at stride 2.
    if (a.bias_flag && (is_byte<T> || !path.depthwise || path.stride == 1)) c.bias = a.bias;
    // Codes of 0, below 0 or above PReLU leave the default activation.
    if (a.activation > 0 && Act(a.activation) <= Act::prelu) c.activation = {Act(a.activation), a.clamp_max, a.slopes};
    // Has to follow the line above, which has just set clamp_max as the ceiling. For depthwise
    // paths clamp_max therefore matters to ReLU6 but not to ReLU.
    if (path.depthwise && c.activation.kind == Act::relu) c.activation.ceiling = Activation<T>().ceiling;
    if (std::is_same_v<T, float> && path.depthwise) {
        // The order of additions decides how floats round, so these choices are part of the
        // result.
        c.order = path.stride == 1 ? &orders::plain : &orders::left_column;
        c.end_order = path.stride == 1 ? &orders::right_column : &orders::middle_column;
        // The columns left over after whole fours: of 10, the last 2 are summed in end_order.
        c.end_columns = a.out_w % 4;
    }
    return c;
}
// sort_groups() in packed.cpp calls the byte version, and the body is not in the header.
template Convolution<uint8_t> packed_convolution(const PackedConvArgs<uint8_t>&, const PackedPath&);

namespace {
// run() uses the value as an index, so a row that moves in the table has to move here too;
// transformed is 3, the Winograd row.
enum Path { depthwise_1, depthwise_2, pointwise, transformed, stride_1, stride_2 };       // as in packed_paths

// In the rows below the last band of four, the one or two channels that no block holds have an order of their own for
// the last two of every 22 columns. They are so few that they are simply worked out again.
void redo_ends_of_runs(const Convolution<float>& whole, void* workspace) {
    constexpr int band = 4, run = 22, end = 2;
    // With 10 channels and 11 rows, alone is 2, first is 8 and rows is 3: channels 8 and 9 are
    // redone in rows 8 to 10.
    const int alone = whole.out_channels % 4, first = whole.out_channels - alone, rows = whole.rows.out % band;
    if (alone < 1 || alone > 2 || rows == 0) return;
    Convolution<float> c = whole;
    c.out += first * c.out_plane, c.out_channels = alone;
    // The offset comes from the blocks of `whole`; c then drops its own, so the remaining weights
    // are read from there in plain order.
    c.weights += whole.blocks.find(first).offset, c.blocks = {};
    // c counts its channels from 0, so bias and slopes have to move along with output and weights.
    if (c.bias) c.bias += first;
    if (c.activation.slopes) c.activation.slopes += first;
    c.order = &orders::middle_last;
    // With 50 columns x is 22 and 44, which redoes columns 20, 21, 42 and 43. A last run of fewer
    // than 22 is left as it was.
    for (int x = run; x <= c.columns.out; x += run)
        convolve(part_of(c, {c.rows.out - rows, rows}, {x - end, end}), workspace);
}

template <class T> void run(const PackedConvArgs<T>* args, Path which) {
    // An empty output is no error; nothing is written.
    if (std::min({args->out_c, args->out_h, args->out_w}) < 1) return;
    const PackedPath& path = packed_paths[which];
    const Convolution<T> c = packed_convolution(*args, path);
    if (which == transformed) return winograd(c, args->workspace);
    convolve(c, args->workspace);
    // Has to come after convolve(), because it writes over some of those results.
    if constexpr (std::is_same_v<T, float>)
        if (which == stride_1) redo_ends_of_runs(c, args->workspace);
}

template <class T> void pad(PackedConvArgs<T>& a) {
    // The bitwise or is 0 only when all four pads are 0.
    if (!(a.pad_top | a.pad_left | a.pad_bottom | a.pad_right)) return;
    const int32_t height = a.in_h + a.pad_top + a.pad_bottom, width = a.in_w + a.pad_left + a.pad_right;
    // Floats of 5 x 5 with pads of 1 become 7 x 7: the pitch is 7, and the plane of 49 is rounded
    // up to 52. Bytes 12 wide get a pitch of 16. Staging has to hold in_c such planes.
    const int32_t pitch = usual_pitch<T>(width), plane = int32_t(aligned(ptrdiff_t{pitch} * height, 4));
    // Reads the old sizes and pitches, so it has to run before they are replaced below.
    copy_with_border(planar_view(a.src, {1, a.in_c, a.in_h, a.in_w}, a.in_pitch(), a.in_chan_stride),
                     planar_view(a.staging, {1, a.in_c, height, width}, pitch, plane),
                     {a.pad_top, a.pad_left, 0, BorderMode::constant, &a.border_value});
    a.src = a.staging;
    a.in_h = height, a.in_w = width, a.in_row_pitch = pitch, a.in_chan_stride = plane;
    // With the pads cleared, the entry adds no second border, and padding again does nothing.
    a.pad_top = a.pad_left = a.pad_bottom = a.pad_right = 0;
}
}

// The type of the arguments picks the run<T>, so the entries of a path differ between types only
// in that.
void conv_packed_fp32_depthwise_k3x3_s1x1(const TarnPackedConvArgs* args) { run(args, depthwise_1); }
void conv_packed_fp32_depthwise_k3x3_s2x2(const TarnPackedConvArgs* args) { run(args, depthwise_2); }
void conv_packed_fp32_k1x1(const TarnPackedConvArgs* args) { run(args, pointwise); }
void conv_packed_fp32_winograd_4x4_3x3(const TarnPackedConvArgs* args) { run(args, transformed); }
void conv_packed_fp32_k3x3_s1x1(const TarnPackedConvArgs* args) { run(args, stride_1); }
void conv_packed_fp32_k3x3_s2x2(const TarnPackedConvArgs* args) { run(args, stride_2); }
void conv_packed_fp32_stage_input(TarnPackedConvArgs* args) { pad(*args); }

void tarn_conv_packed_dw3x3s1_fp16(const TarnPackedConvArgsFp16* args) { run(args, depthwise_1); }
void tarn_conv_packed_dw3x3s2_fp16(const TarnPackedConvArgsFp16* args) { run(args, depthwise_2); }
void tarn_conv_packed_1x1_fp16(const TarnPackedConvArgsFp16* args) { run(args, pointwise); }
void tarn_conv_packed_winograd3x3_fp16(const TarnPackedConvArgsFp16* args) { run(args, transformed); }
void tarn_conv_packed_3x3s1_fp16(const TarnPackedConvArgsFp16* args) { run(args, stride_1); }
void tarn_conv_packed_3x3s2_fp16(const TarnPackedConvArgsFp16* args) { run(args, stride_2); }
void tarn_conv_packed_pad_fp16(TarnPackedConvArgsFp16* args) { pad(*args); }

void tarn_conv_packed_dw3x3s1_int8(const TarnPackedConvQuantArgs* args) { run(args, depthwise_1); }
void tarn_conv_packed_dw3x3s2_int8(const TarnPackedConvQuantArgs* args) { run(args, depthwise_2); }
void tarn_conv_packed_1x1_int8(const TarnPackedConvQuantArgs* args) { run(args, pointwise); }
void tarn_conv_packed_winograd3x3_int8(const TarnPackedConvQuantArgs* args) { run(args, transformed); }
void tarn_conv_packed_3x3s1_int8(const TarnPackedConvQuantArgs* args) { run(args, stride_1); }
void tarn_conv_packed_3x3s2_int8(const TarnPackedConvQuantArgs* args) { run(args, stride_2); }
void tarn_conv_packed_pad_int8(TarnPackedConvQuantArgs* args) { pad(*args); }

// The header declares this table with six rows, so a new path needs a change there as well as in
// Path.
constexpr PackedPath packed_paths[] = {
    {true, 3, 1, TarnLayout::plain,
     {conv_packed_fp32_depthwise_k3x3_s1x1, tarn_conv_packed_dw3x3s1_fp16, tarn_conv_packed_dw3x3s1_int8}},
    {true, 3, 2, TarnLayout::plain,
     {conv_packed_fp32_depthwise_k3x3_s2x2, tarn_conv_packed_dw3x3s2_fp16, tarn_conv_packed_dw3x3s2_int8}},
    {false, 1, 1, TarnLayout::packed_1x1,
     {conv_packed_fp32_k1x1, tarn_conv_packed_1x1_fp16, tarn_conv_packed_1x1_int8}},
    {false, 3, 1, TarnLayout::winograd_3x3,
     {conv_packed_fp32_winograd_4x4_3x3, tarn_conv_packed_winograd3x3_fp16, tarn_conv_packed_winograd3x3_int8}},
    {false, 3, 1, TarnLayout::packed_3x3,
     {conv_packed_fp32_k3x3_s1x1, tarn_conv_packed_3x3s1_fp16, tarn_conv_packed_3x3s1_int8}},
    {false, 3, 2, TarnLayout::packed_3x3_stride_2,
     {conv_packed_fp32_k3x3_s2x2, tarn_conv_packed_3x3s2_fp16, tarn_conv_packed_3x3s2_int8}},
};

const PackedPath* find_packed_path(bool depthwise, const ConvWindow& window, TarnLayout layout) {
    // Depthwise rows match whatever the layout. Regular ones must match it too, or the transformed
    // row would always hide the packed one with the same window.
    for (const PackedPath& path : packed_paths)
        if (path.depthwise == depthwise && path.window() == window && (depthwise || path.layout == layout))
            return &path;
    return nullptr;
}

template <class T> size_t packed_workspace_bytes(const ConvPlanes<T>& args, const PackedPath& path) {
    // Takes ConvPlanes, not the full arguments, so the size can be asked for before weights,
    // activation or workspace are known.
    const Convolution<T> c = args.convolution(path.window(), path.depthwise);
    return path.layout == TarnLayout::winograd_3x3 ? winograd_bytes(c) : staging_bytes(c);
}
// wanted_workspace() in packed.cpp asks for the type of its layer, so all three are needed.
template size_t packed_workspace_bytes(const ConvPlanes<float>&, const PackedPath&);
template size_t packed_workspace_bytes(const ConvPlanes<Half>&, const PackedPath&);
template size_t packed_workspace_bytes(const ConvPlanes<uint8_t>&, const PackedPath&);
}
