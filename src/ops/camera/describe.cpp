// The builder's calls: which operator serves which format.
#include <algorithm>

#include "common/check.h"
#include "ops/camera/camera.h"
#include "ops/frame/image.h"
#include "ops/operators.h"

namespace ops {
namespace {
using enum TarnLayout;
constexpr Range plain_bytes = {0, UINT8_MAX};

// Null: there is none.
struct ByWanted {
    const Operator *colours = nullptr, *planes = nullptr, *grey = nullptr;

    const Operator* operator[](Wanted wanted) const {
        return wanted == Wanted::colours ? colours : wanted == Wanted::planes ? planes : grey;
    }
};
// A null operator means that the format has no such conversion; `existing` turns it into
// tarn_unsupported when a call asks for it.
struct FormatOperators {
    TarnLayout format;
    const Operator *same_size, *way_back;
    ByWanted resize, warp;
};
// NV21 and NV12 share these operators, and the layers have no field for the order of U and V: it
// reaches a kernel only through the input tensor's layout. Grey stays null.
constexpr ByWanted semi_planar_resizes = {&op_nv21_resize_to_rgb, &op_nv21_resize_to_planes};
// Grey needs nothing but luma, so one operator serves the formats whose luma is a plane of its
// own. YUYV mixes luma with chroma and names another.
constexpr ByWanted warps(const Operator& to_colours) { return {.colours = &to_colours, .grey = &op_luma_warp_to_grey}; }

// One row for each format, as the search stops at the first match. NV12 can be read but has no way
// back.
constexpr FormatOperators formats[] = {
    {nv21, &op_nv21_to_rgb, &op_rgb_to_nv21, semi_planar_resizes, warps(op_nv21_warp_to_rgb)},
    {nv12, &op_nv21_to_rgb, nullptr, semi_planar_resizes, warps(op_nv21_warp_to_rgb)},
    {i420, &op_i420_to_rgb, &op_rgb_to_i420, {&op_i420_resize_to_rgb}, warps(op_i420_warp_to_rgb)},
    {yv12, &op_yv12_to_rgb, &op_rgb_to_yv12, {&op_yv12_resize_to_rgb}, warps(op_yv12_warp_to_rgb)},
    {i422, &op_yuv422_to_rgb, &op_rgb_to_yuv422, {&op_yuv422_resize_to_rgb}, warps(op_yuv422_warp_to_rgb)},
    {yuyv, &op_yuyv_to_rgb, &op_rgb_to_yuyv, {&op_yuyv_resize_to_rgb},
     {.colours = &op_yuyv_warp_to_rgb, .grey = &op_yuyv_warp_to_grey}},
    {uyvy, nullptr, nullptr, {.planes = &op_uyvy_resize_to_planes}, {}},
    {y_plane, nullptr, nullptr, {}, {.grey = &op_luma_warp_to_grey}},
    {nchw, nullptr, nullptr, {.planes = &op_planes_resize}, {.planes = &op_planes_warp, .grey = &op_rgb_warp_to_grey}},
};

const FormatOperators& operators_for(TarnLayout format) {
    const auto found = std::ranges::find(formats, format, &FormatOperators::format);
    require(found != std::end(formats), tarn_unsupported);
    return *found;
}

const Operator& existing(const Operator* op) {
    require(op, tarn_unsupported);
    return *op;
}

// Ordinary planes keep what their numbers stand for.
LayerDescription reading(const CameraImage& image) {
    // The check also lets `warp` cut the inputs down to one without ever having to add an empty
    // tensor.
    require(!image.tensors.empty(), tarn_bad_argument);
    if (image.format == nchw) return {.inputs = image.tensors, .passes_range = true};
    return {.inputs = image.tensors, .format = {.range = plain_bytes}};
}
}

CameraImage camera_input(NetBuilder& b, TarnLayout format, Extent size, const CameraInputOptions& o) {
    const std::optional<ImageFormat> kind = image_format(format);
    // Packed formats take two bytes a pixel, so the width stops at half the largest int:
    // 1073741823 pixels still give 2147483646 bytes without overflow.
    require(kind && size.h > 0 && size.w > 0 && size.w <= INT32_MAX / 2, tarn_bad_argument);
    const auto tensor = [&](TarnLayout layout, int channels, int rows, int bytes) {
        return b.input({o.items, channels, rows, bytes},
                       {.type = o.type, .layout = layout, .range = plain_bytes});
    };
    if (kind == ImageFormat::one_plane)
        return {format, {tensor(format, 1, size.h, format == yuyv || format == uyvy ? 2 * size.w : size.w)}};
    if (!o.plane_by_plane) return {format, {tensor(format, 2, size.h, size.w)}};

    // For 1080 x 1920, the luma is followed by 540 x 1920 for NV21 or NV12, whose rows hold pairs
    // of chroma bytes, by two planes of 540 x 960 for I420 or YV12, or by two of 1080 x 960 for
    // 4:2:2. Odd sizes halve downwards: 1081 rows give 540.
    CameraImage image = {format, {tensor(y_plane, 1, size.h, size.w)}};
    if (kind == ImageFormat::semi_planar)
        image.tensors.push_back(tensor(format == nv21 ? vu_plane : uv_plane, 1, size.h / 2, size.w));
    else
        for (const TarnLayout plane : format == yv12 ? std::array{v_plane, u_plane} : std::array{u_plane, v_plane})
            image.tensors.push_back(tensor(plane, 1, format == i422 ? size.h : size.h / 2, size.w / 2));
    return image;
}

Tensor to_colours(NetBuilder& b, const CameraImage& image, ChannelOrder order, DataType type) {
    LayerDescription layer = reading(image);
    layer.format.type = type;
    return b.add<ColourLayer>(existing(operators_for(image.format).same_size), layer,
                              [&](ColourLayer& l) { l.order = order; });
}

Tensor crop_resize(NetBuilder& b, const CameraImage& image, ImageWindow window, Extent size, const CropOptions& o) {
    const Operator& op = existing(operators_for(image.format).resize[o.wanted]);
    // Fills either resize layer. Only ColourResizeLayer has an order, so that assignment is
    // compiled only where the member exists.
    const auto fill = [&](auto& l) {
        l.window = window;
        l.sampling = o.sampling;
        l.out_h = size.h, l.out_w = size.w;
        if constexpr (requires { l.order; }) l.order = o.order;
    };
    if (o.wanted == Wanted::colours) return b.add<ColourResizeLayer>(op, reading(image), fill);
    // Grey never gets this far, as no format has a resize to it. Sampling is bilinear by default,
    // so whoever wants planes of an NV21, NV12 or UYVY image must ask for nearest or gets
    // tarn_unsupported.
    require(image.format == nchw || o.sampling == Sampling::nearest, tarn_unsupported);
    return b.add<PlaneResizeLayer>(op, reading(image), fill);
}

Tensor warp(NetBuilder& b, const CameraImage& image, const TurnedWindow& window, Extent size, Wanted wanted,
            ChannelOrder order) {
    LayerDescription layer = reading(image);
    // Drops the chroma tensors of an image held plane by plane. An image in one tensor stays
    // whole, and its operator picks out the luma.
    if (wanted == Wanted::grey) layer.inputs.resize(1);               // the luma
    return b.add<WarpLayer>(existing(operators_for(image.format).warp[wanted]), layer, [&](WarpLayer& l) {
        l.window_h = window.size.h, l.window_w = window.size.w;
        l.source_x = window.source_x, l.source_y = window.source_y;
        l.centre_x = window.centre_x, l.centre_y = window.centre_y;
        l.degrees = window.degrees;
        l.zoom = window.zoom;
        l.out_h = size.h, l.out_w = size.w;
        l.order = order;
    });
}

// The result is one tensor even for formats of three planes, unlike what `camera_input` can give.
// Layout and range are set on the output here, as the layer itself holds only the order of the
// colours.
CameraImage to_yuv(NetBuilder& b, Tensor colours, TarnLayout format, ChannelOrder order, DataType type) {
    const LayerDescription layer = {.inputs = {colours},
                                    .format = {.type = type, .layout = format, .range = plain_bytes}};
    const auto fill = [&](ColourLayer& l) { l.order = order; };
    return {format, {b.add<ColourLayer>(existing(operators_for(format).way_back), layer, fill)}};
}
}
