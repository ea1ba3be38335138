/*
 * Lays a layer's tensors out as a Picture whose components point into the tensors' own memory.
 * picture_at_inputs has takes_planes check the number and layouts of the inputs, then goes by
 * their number: one tensor is split by its storage, two are luma and pairs, three are luma and two
 * chroma planes. YUV planes become components in the order Y, U, V, others stay as they lie. The
 * picture may be filled even when the answer is a refusal, so the status has to be looked at
 * first.
 */
#include "ops/camera/picture.h"

#include "ops/camera/plane_set.h"
#include "ops/frame/layer.h"

namespace ops {
namespace {
using enum Storage;
constexpr int pixel_bytes = 2, pair_bytes = 4;            // of a packed image

ImagePlane plane_of(const TensorView& tensor, int channel = 0) {
    const ptrdiff_t size = element_size(tensor.type), pitch = tensor.step[dim_h] * size;
    uint8_t* const data = static_cast<uint8_t*>(tensor.part(dim_c, channel, 1).data);
    // The last two lead from an even row to the odd one below it, and from one even row to the
    // next: row 5 starts 2 * (2 * pitch) + pitch bytes in.
    return {data, tensor.shape.h, tensor.shape.w, tensor.step[dim_n] * size, pitch, 2 * pitch};
}

// Takes every `step`th byte of a row, from `first` on. A last group that isn't whole doesn't count.
Component samples_of(ImagePlane plane, int first, int step, int shift_x = 0, int shift_y = 0) {
    plane.data += first;
    // Columns are counted over the whole row, not from `first` on: 8 bytes with a step of 4 give
    // 2, also from byte 3, where the samples are bytes 3 and 7.
    return {plane, plane.bytes / step, step, shift_x, shift_y};
}

Picture yuv_picture(int items, const Component& luma, const Component& first, const Component& second, bool v_first) {
    return {items, luma.plane.rows, luma.columns, 3, {luma, v_first ? second : first, v_first ? first : second}};
}

// Pixel 5 of row 3 takes pair 2 of row 1, which is bytes 4 and 5.
Picture with_pairs(int items, const ImagePlane& luma, const ImagePlane& pairs, bool v_first) {
    return yuv_picture(items, samples_of(luma, 0, 1), samples_of(pairs, 0, 2, 1, 1), samples_of(pairs, 1, 2, 1, 1),
                       v_first);
}

Picture with_planes(int items, const Image& image, Storage storage) {
    const auto chroma = [&](int i) { return samples_of(image.planes[i], 0, 1, 1, storage == i422 ? 0 : 1); };
    // Planes are numbered as they lie in memory, so with V first the second and third change
    // places, and components[1] is U either way.
    return yuv_picture(items, samples_of(image.planes[0], 0, 1), chroma(1), chroma(2),
                       storage == yv12 || storage == yv12_by_layout);
}

Picture packed(const TensorView& tensor, Storage storage) {
    const ImagePlane rows = plane_of(tensor);
    // YUYV has luma in bytes 0 and 2, U in 1 and V in 3; UYVY has luma in 1 and 3, U in 0 and V in
    // 2. The tensor's width counts bytes, so 1280 of them are 640 pixels.
    const int first_luma = storage == uyvy, first_chroma = 1 - first_luma;
    Picture picture = yuv_picture(tensor.shape.n, samples_of(rows, first_luma, pixel_bytes),
                                  samples_of(rows, first_chroma, pair_bytes, 1),
                                  samples_of(rows, first_chroma + pixel_bytes, pair_bytes, 1), false);
    if (storage == yuyv_luma) picture.count = 1;
    return picture;
}

int plain_planes(const TensorView& tensor, Storage storage, Picture& picture) {
    const Shape& shape = tensor.shape;
    if (storage == one_or_three_planes && shape.c != 1 && (shape.c != 3 || tensor.type != DataType::u8))
        return tarn_unsupported;
    const int count = storage == first_plane ? 1 : storage == one_or_three_planes ? shape.c : 3;
    if (shape.c < count || (storage == three_planes && shape.c > count)) return tarn_bad_argument;
    picture = {shape.n, shape.h, shape.w, count, {}};
    for (int c = 0; c < count; ++c)
        picture.components[c] = {plane_of(tensor, c), shape.w, int(element_size(tensor.type))};
    return tarn_ok;
}

int in_one_tensor(const TarnTensor& tensor, Storage storage, Picture& picture) {
    TensorView whole = view(tensor);
    const int items = whole.shape.n;
    switch (storage) {
    case semi_planar: case semi_planar_stacked: case nv21: {
        if (storage != nv21 && !is_semi_planar(tensor.layout)) return tarn_unsupported;
        // One channel of 720 rows is 480 of luma with 240 of chroma below. The product is taken in
        // 64 bits, as doubling could overflow an int.
        if (storage == semi_planar_stacked && whole.shape.c == 1) whole.shape.h = int(int64_t{whole.shape.h} * 2 / 3);
        else if (whole.shape.c < 2) return tarn_bad_argument;
        const Image image = image_in(whole, ImageFormat::semi_planar);
        const bool v_first = storage == nv21 || tensor.layout == TarnLayout::nv21;
        picture = with_pairs(items, image.planes[0], image.planes[1], v_first);
        return tarn_ok;
    }
    case i420: case yv12: case yv12_by_layout: case i422: {
        if (storage == yv12_by_layout && tensor.layout != TarnLayout::yv12) return tarn_unsupported;
        if (whole.shape.c < 2) return tarn_bad_argument;
        const ImageFormat format = storage == i422 ? ImageFormat::planar_422 : ImageFormat::planar_420;
        picture = with_planes(items, image_in(whole, format), storage);
        return tarn_ok;
    }
    case yuyv: case uyvy: case yuyv_luma:
        picture = packed(whole, storage);
        return whole.shape.c < 1 ? tarn_bad_argument : tarn_ok;
    default: return plain_planes(whole, storage, picture);
    }
}

int in_two_tensors(TarnNet* net, uint32_t layer, Picture& picture) {
    const TensorView luma = view(input(net, layer, 0)), pairs = view(input(net, layer, 1));
    const Shape& s = luma.shape;
    if (s.h % 2 != 0 || pairs.shape != Shape{s.n, s.c, s.h / 2, s.w}) return tarn_bad_argument;
    picture = with_pairs(s.n, plane_of(luma), plane_of(pairs), input(net, layer, 1).layout == TarnLayout::vu_plane);
    return tarn_ok;
}

// None: the tensor is too small. It may have a sample of its own for an odd last row or column.
std::optional<ImagePlane> chroma_plane(const TensorView& tensor, const Shape& luma, Storage storage) {
    ImagePlane plane = plane_of(tensor);
    if (tensor.shape.n < luma.n || tensor.shape.c < 1 || plane.bytes < luma.w / 2) return {};
    // A 4:2:2 plane at least as wide as the luma holds two chroma rows in each of its own, the
    // second from byte luma.w / 2 on.
    const bool two_rows_to_a_pitch = storage == i422 && plane.bytes >= luma.w;
    // Halves are rounded down, so 5 rows of luma are content with 2 of chroma, and the clamp in
    // Component::row then repeats the last one.
    if (plane.rows < (storage == i422 && !two_rows_to_a_pitch ? luma.h : luma.h / 2)) return {};
    if (two_rows_to_a_pitch) {
        plane.rows = int(std::min<int64_t>(luma.h, int64_t{plane.rows} * 2));
        // The old pitch now leads from one even row to the next. With 640 pixels, row 3 starts one
        // pitch and 320 bytes in.
        plane.to_even = plane.to_odd;
        plane.to_odd = plane.bytes = luma.w / 2;
    }
    plane.rows = std::min(plane.rows, storage == i422 ? luma.h : luma.h - luma.h / 2);
    plane.bytes = std::min(plane.bytes, luma.w - luma.w / 2);
    return plane;
}

int in_three_tensors(TarnNet* net, uint32_t layer, Storage storage, Picture& picture) {
    const TensorView luma = view(input(net, layer, 0));
    const std::optional<ImagePlane> first = chroma_plane(view(input(net, layer, 1)), luma.shape, storage),
                                    second = chroma_plane(view(input(net, layer, 2)), luma.shape, storage);
    if (!first || !second) return tarn_bad_argument;
    picture = with_planes(luma.shape.n, {3, {plane_of(luma), *first, *second}}, storage);
    return tarn_ok;
}

PlaneSet plane_set(Storage storage) {
    switch (storage) {
    case semi_planar: case semi_planar_stacked: return PlaneSet::semi_planar;
    case i420: case i422: return PlaneSet::planar_uv;
    case yv12: case yv12_by_layout: return PlaneSet::planar_vu;
    default: return PlaneSet::one_tensor;
    }
}
}

int picture_at_inputs(TarnNet* net, uint32_t layer, Storage storage, Picture& picture) {
    // Also turns away a layer without inputs, before the first is read below. Past this line, two
    // inputs can only be luma and pairs, which is why in_two_tensors needs no storage.
    if (!takes_planes(net, layer, plane_set(storage))) return tarn_bad_argument;
    const TarnTensor& first = input(net, layer);
    const uint32_t tensors = input_count(net, layer);
    const int status = tensors == 1   ? in_one_tensor(first, storage, picture)
                       : tensors == 2 ? in_two_tensors(net, layer, picture)
                                      : in_three_tensors(net, layer, storage, picture);
    if (status) return status;
    // The clamps in Component need at least one row and one column. Components beyond the count
    // aren't asked: 2 bytes of yuyv_luma are one pixel, though too few for chroma.
    const auto is_empty = [](const Component& component) { return component.plane.rows < 1 || component.columns < 1; };
    return std::any_of(picture.components, picture.components + picture.count, is_empty) ? tarn_bad_argument : tarn_ok;
}

int picture_at_output(TarnNet* net, uint32_t layer, Storage storage, Picture& picture) {
    return in_one_tensor(output(net, layer), storage, picture);
}
}
