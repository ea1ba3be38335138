// What each camera kernel answers to a layer that it can't run, with layers as a model would store them.
#include "../lone_layer.h"
#include "../open_net.h"
#include "common/check.h"
#include "ops/camera/camera.h"

using enum TarnDataType;

namespace {
// One layer to run by itself: its operator, the input tensors and fields in text form, and the
// data types at both ends. The operator is held by reference and must outlive the layer. damage,
// where given, alters the output tensor once the net is open.
struct Layer {
    const Operator& op;
    std::string tensors, fields = "";         // written as for a LoneLayer
    DataType in = u8, out = u8;
    std::function<void(TarnTensor& output)> damage = {};
};

// Builds a net of this one layer, opens it, and calls the layer's kernel directly instead of
// running the net. Returns the kernel's status, and checks on the way that a refusal leaves the
// output untouched.
int status_of(const Layer& l) {
    NetBuilder b;
    std::vector<Tensor> inputs;
    LoneLayer(l.op, l.tensors, 1).each_input([&](const TarnTensor& t) {
        inputs.push_back(b.input(shape_of(t), {.type = l.in, .layout = t.layout, .range = Range{0, 255}}));
    });
    const auto fill = [&](void* layer) {
        // Writes into the layer's raw record, bounded by the size that the operator's type
        // declares.
        write_fields({static_cast<uint8_t*>(layer), l.op.type->record.size}, l.fields);
    };
    b.output(b.add_layer(l.op, {.inputs = inputs, .format = {.type = l.out, .range = Range{0, 255}}}, fill)[0]);
    OpenNet opened(b.write(Backend::cpu));
    TarnNet* const net = opened.net;

    // The layer runs by itself, on whatever the workspace holds: the net's edges have refusals of their own.
    const uint32_t layer = entries(net, net->layers)[0], state = at<TarnLayer>(net, layer)->state;
    // Comes after opening, so the net was built and planned with the true shape and only the
    // kernel meets the altered one.
    if (l.damage) l.damage(output(net, layer));
    constexpr uint8_t unwritten = 0x5a;
    const std::span written(static_cast<uint8_t*>(output(net, layer).host), output(net, layer).planned_size);
    // Marks the whole output, so that any write shows unless it happens to store the same byte.
    std::ranges::fill(written, unwritten);
    const int status = tarn_kernel_record(net, state)->run(net, state, layer);
    // Holds both ways: a kernel that refuses must do so before its first write, and one that
    // reports 0 must have changed something.
    EXPECT_EQ(std::ranges::count(written, unwritten) == std::ssize(written), status != 0) << l.op.name;
    return status;
}

// Fields of layers that run.
const std::string resizes = "32: 0 0 4 8 0 1 8 4 ", resizes_planes = "32: 0 0 4 8 1 8 4 ",
                  warps = "40: 4 8 72: 1.0 4 8 ";
// The same picture of 4 x 8 in four arrangements; packed has 16 columns because each pixel takes
// two bytes. Each has two items, so that an output cut to one item no longer fits.
constexpr char pairs[] = "2x2x4x8@16", planar[] = "2x2x4x8@23", packed[] = "2x1x4x16", planes[] = "2x3x4x8";
}

// Pins each operator's place in the registry, its id and its state size, then runs its layer once
// as it should be and again with one thing wrong at a time. The statuses differ from kernel to
// kernel, so they are listed rather than derived.
TEST(Camera, EachKernelHasItsOwnRecordAndStatuses) {
    struct Row {
        Layer layer;
        uint32_t index, id, state_bytes;
        int floats, halves;                   // at the input
        // Byte offsets of the order and mode fields within the layer. 0 means that there is
        // nothing to try, and the check is skipped. other_mode is the status for a mode of 2.
        int order_at = 0, mode_at = 0, other_mode = 101;
    };
    // The first row reads: record 177 has id 0x285 and a state of 36 bytes, answers 101 to both
    // f32 and f16 inputs, and keeps its order at byte 32.
    const Row rows[] = {
        {{op_nv21_to_rgb, pairs}, 177, 0x285, 36, 101, 101, 32},
        {{op_yv12_to_rgb, planar}, 179, 0x288, 36, 101, 101, 32},
        {{op_i420_to_rgb, planar}, 198, 0x2ad, 36, 101, 2, 32},
        {{op_yuv422_to_rgb, planar}, 199, 0x2ae, 36, 101, 2, 32},
        {{op_yuyv_to_rgb, packed}, 202, 0x2b1, 36, 101, 101, 32},
        {{op_yv12_resize_to_rgb, planar, resizes}, 182, 0x28d, 40, 2, 2, 48, 52},
        {{op_i420_resize_to_rgb, planar, resizes}, 205, 0x2b5, 40, 101, 2, 48, 52},
        {{op_nv21_resize_to_rgb, pairs, resizes}, 233, 0x2df, 40, 101, 2, 48, 52, 2},
        {{op_yuv422_resize_to_rgb, planar, resizes}, 236, 0x2e2, 40, 101, 2, 48, 52},
        {{op_yuyv_resize_to_rgb, packed, resizes}, 238, 0x2e4, 40, 101, 2, 48, 52},
        {{op_planes_resize, planes, resizes_planes}, 194, 0x2a9, 40, 101, 2, 0, 48},
        {{op_nv21_resize_to_planes, pairs, resizes_planes}, 323, 0x3e0, 40, 101, 101, 0, 48, 2},
        {{op_uyvy_resize_to_planes, packed, resizes_planes}, 322, 0x3df, 40, 2, 2, 0, 48},
        {{op_yv12_warp_to_rgb, planar, warps}, 235, 0x2e1, 40, 101, 2, 84},
        {{op_nv21_warp_to_rgb, pairs, warps}, 234, 0x2e0, 40, 101, 2, 84},
        {{op_yuv422_warp_to_rgb, planar, warps}, 237, 0x2e3, 36, 101, 2, 84},
        {{op_yuyv_warp_to_rgb, packed, warps}, 239, 0x2e5, 36, 101, 2, 84},
        {{op_i420_warp_to_rgb, planar, warps}, 240, 0x2e6, 36, 101, 2, 84},
        {{op_planes_warp, planes, warps}, 210, 0x2bc, 36, 101, 2},
        {{op_rgb_warp_to_grey, planes, warps}, 241, 0x2e7, 36, 101, 2, 84},
        {{op_luma_warp_to_grey, planes, warps}, 242, 0x2e8, 36, 101, 2},
        {{op_yuyv_warp_to_grey, packed, warps}, 243, 0x2e9, 36, 101, 2},
        {{op_rgb_to_nv21, planes}, 200, 0x2af, 36, 0, 2, 32},
        {{op_rgb_to_yv12, planes}, 195, 0x2aa, 36, 101, 2, 32},
        {{op_rgb_to_i420, planes}, 196, 0x2ab, 36, 101, 2, 32},
        {{op_rgb_to_yuv422, planes}, 197, 0x2ac, 36, 101, 2, 32},
        {{op_rgb_to_yuyv, planes}, 201, 0x2b0, 36, 101, 2, 32},
    };
    for (const Row& row : rows) {
        const Layer& l = row.layer;
        SCOPED_TRACE(l.op.name);
        const TarnRecord& record = l.op.cpu.quantised->record;
        // Compares addresses, so the registry must hold this very record and not merely one with
        // equal contents.
        EXPECT_EQ(tarn_op_registry()->records[row.index], &record);
        EXPECT_EQ(record.id, row.id);
        EXPECT_EQ(record.size, row.state_bytes);

        const auto with_two_at = [&](int offset) {
            // Appends a field such as "32: 2" to the working ones. This relies on the trailing
            // space of the shared field strings, and on the later value replacing the earlier one.
            return status_of({l.op, l.tensors, l.fields + std::to_string(offset) + ": 2"});
        };
        EXPECT_EQ(status_of(l), 0);
        EXPECT_EQ(status_of({l.op, l.tensors, l.fields, f32}), row.floats);
        EXPECT_EQ(status_of({l.op, l.tensors, l.fields, f16}), row.halves);
        // op_nv21_to_rgb is the one operator here that also turns bytes into f32; the others
        // answer 101.
        EXPECT_EQ(status_of({l.op, l.tensors, l.fields, u8, f32}), &l.op == &op_nv21_to_rgb ? 0 : 101);
        EXPECT_EQ(status_of({l.op, l.tensors, l.fields, u8, i16}), 101);
        // The output claims one item while the input has two.
        EXPECT_EQ(status_of({l.op, l.tensors, l.fields, u8, u8, [](TarnTensor& t) { t.dims[dim_n] = 1; }}), 2);
        EXPECT_TRUE(!row.order_at || with_two_at(row.order_at) == 101);
        EXPECT_TRUE(!row.mode_at || with_two_at(row.mode_at) == row.other_mode);
    }
}

TEST(Camera, TensorsMustHoldWhatIsReadAndWritten) {
    // Makes a damage function that sets the output's channels; count is captured by value, since
    // the function runs after this call has returned.
    const auto channels = [](int count) { return [count](TarnTensor& t) { t.dims[dim_c] = count; }; };
    // Each layer with the status its kernel must give. Some rows expect 0 and mark the near side
    // of a limit: op_rgb_to_yuyv accepts a fourth plane, while op_planes_resize answers 2 to it.
    const std::pair<Layer, int> rows[] = {
        // A single tensor without room for its chroma, or without the layout that tells its order.
        {{op_nv21_resize_to_rgb, "1x1x6x8@16", resizes}, 2},
        {{op_i420_to_rgb, "1x1x6x8@24"}, 2},
        {{op_yuv422_warp_to_rgb, "1x1x8x8@25", warps}, 2},
        {{op_nv21_to_rgb, "1x2x4x8"}, 101},
        {{op_nv21_resize_to_rgb, "1x2x4x8@24", resizes}, 101},
        {{op_nv21_warp_to_rgb, "1x2x4x8", warps}, 101},
        {{op_nv21_resize_to_planes, "1x2x4x8", resizes_planes}, 101},
        {{op_yv12_to_rgb, "1x2x4x8@24"}, 101},
        {{op_yv12_resize_to_rgb, "1x2x4x8", resizes}, 0},
        // Planes that don't belong together.
        {{op_nv21_to_rgb, "1x1x4x8@39 1x1x3x8@43"}, 2},
        {{op_nv21_warp_to_rgb, "1x1x5x8@39 1x1x2x8@43", warps}, 2},
        {{op_nv21_resize_to_rgb, "1x1x4x8@39 1x1x2x6@42", resizes}, 2},
        {{op_nv21_resize_to_planes, "2x1x4x8@39 1x1x2x8@42", resizes_planes}, 2},
        {{op_nv21_to_rgb, "1x1x4x8@39 1x2x2x8@43"}, 2},
        {{op_i420_to_rgb, "1x1x4x8@39 1x1x1x4@40 1x1x2x4@41"}, 2},
        {{op_yv12_to_rgb, "1x1x4x8@39 1x1x2x4@41 1x1x2x3@40"}, 2},
        {{op_i420_warp_to_rgb, "2x1x4x8@39 2x1x2x4@40 1x1x2x4@41", warps}, 2},
        {{op_yuv422_to_rgb, "1x1x4x8@39 1x1x2x4@40 1x1x2x4@41"}, 2},
        {{op_yuv422_resize_to_rgb, "1x1x4x8@39 1x1x1x8@40 1x1x1x8@41", resizes}, 2},
        // Colour planes: too few, and more.
        {{op_rgb_to_nv21, "1x2x4x8"}, 2},
        {{op_rgb_warp_to_grey, "1x2x4x8", warps}, 2},
        {{op_planes_resize, "1x1x4x8", resizes_planes}, 2},
        {{op_rgb_to_yuyv, "1x4x4x8"}, 0},
        {{op_rgb_warp_to_grey, "1x4x4x8", warps}, 0},
        {{op_planes_resize, "1x4x4x8", resizes_planes}, 2},
        {{op_planes_warp, "1x2x4x8", warps}, 101},
        {{op_planes_warp, "1x4x4x8", warps}, 101},
        {{op_planes_warp, planes, warps, i16, i16}, 101},
        {{op_planes_warp, planes, warps, u8, u8, channels(1)}, 101},
        {{op_luma_warp_to_grey, packed, warps, i16, i16}, 2},
        // An output that a model has stored in another size.
        {{op_i420_to_rgb, planar, "", u8, u8, channels(2)}, 2},
        {{op_rgb_to_i420, planes, "", u8, u8, channels(1)}, 2},
        {{op_yuyv_to_rgb, packed, "", u8, u8, [](TarnTensor& t) { t.dims[dim_h] = 2; }}, 2},
        {{op_rgb_to_yuyv, planes, "", u8, u8, [](TarnTensor& t) { t.dims[dim_w] = 8; }}, 2},
        // Only to the nearest.
        {{op_nv21_resize_to_planes, pairs, resizes_planes + "48: 0"}, 2},
        {{op_uyvy_resize_to_planes, packed, resizes_planes + "48: 0"}, 101},
    };
    // A row that expects 0 also has its output checked for writes inside status_of, so it can't
    // pass by doing nothing.
    for (const auto& [layer, status] : rows)
        EXPECT_EQ(status_of(layer), status) << layer.op.name << ": " << layer.tensors;
}

// Here the refusal comes while the net is being described: nothing is written or opened, and the
// builder itself must throw.
TEST(Camera, TheBuilderThrowsWhereThereIsNoOperator) {
    using enum TarnLayout;
    NetBuilder b(u8);
    const CameraImage semi_planar = camera_input(b, nv12, 8), in_planes = camera_input(b, i420, 8);
    // Stands outside the guarded calls because it has to succeed: nv12 can be read into colours,
    // though the calls below expect that colours can't be written as nv12.
    const Tensor colours = to_colours(b, semi_planar);
    // Kept as functions so that each one throws inside its own guarded call and the rest still
    // run.
    const std::function<void()> calls[] = {
        [&] { to_colours(b, camera_input(b, uyvy, 8)); },
        [&] { to_colours(b, {nhwc, {colours}}); },
        [&] { to_yuv(b, colours, nv12); },
        [&] { crop_resize(b, semi_planar, {0, 0, 8, 8}, 4, {Wanted::planes, Sampling::bilinear}); },
        [&] { crop_resize(b, in_planes, {0, 0, 8, 8}, 4, {Wanted::grey}); },
        [&] { warp(b, in_planes, {8, 4, 4, 2, 2}, 4, Wanted::planes); },
    };
    // A call that doesn't throw yields 0 through the comma, which then fails the comparison with
    // tarn_unsupported.
    for (const auto& call : calls) EXPECT_EQ(guarded([&] { return call(), 0; }), tarn_unsupported);
}
