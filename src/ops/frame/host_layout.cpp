/*
 * Reads the buffer that an edge layer describes as a view or an image, and tells whether that
 * buffer could serve as a tensor's own memory. host_view and host_image build up steps from the
 * host's alignments, and give nothing where the description doesn't fit. The can_replace overloads
 * compare such a result with the way the tensor itself lies, in steps and in length.
 */
#include "ops/frame/host_layout.h"

#include <algorithm>
#include <cstring>

namespace ops {
namespace {
Shape shape_of(const TarnEdgeLayer& host) {
    return {host.dims[dim_n], host.dims[dim_c], host.dims[dim_h], host.dims[dim_w], std::max(1, +host.dims[dim_d])};
}
}

std::optional<TensorView> host_view(const TarnEdgeLayer& host) {
    using enum TarnLayout;
    const TarnLayout layout = host.layout;
    TensorView v = {host.data, host.type, shape_of(host)};
    const bool volume = layout == ncdhw || layout == ndhwc;
    if (!volume && ((layout != nchw && layout != nhwc) || v.shape.d > 1)) return {};

    // From the innermost axis on, each alignment rounds up one step.
    const std::array<Dimension, dimensions> axes = layout == nchw || layout == ncdhw
                                                       ? std::array{dim_w, dim_h, dim_d, dim_c, dim_n}
                                                       : std::array{dim_c, dim_w, dim_h, dim_d, dim_n};
    // Steps count elements. In nchw with a width of 5, a height of 4 and a first alignment of 8,
    // rows lie 8 apart and planes 8 · 4 = 32, which the second alignment may round up.
    ptrdiff_t step = 1;
    int next = 0;
    for (const Dimension axis : axes) {
        // Depth takes no alignment in the four-dimensional layouts, so the next one goes to the
        // axis after it.
        if (axis != axes[0] && (volume || axis != dim_d)) step = aligned(step, host.align[next++]);
        v.step[axis] = step;
        step = times(step, v.shape[axis]);
    }
    return v;
}

std::optional<Image> host_image(const TarnEdgeLayer& host, ImageFormat format, ImageSpacing spacing) {
    const Shape shape = shape_of(host);
    if (shape.c != (format == ImageFormat::one_plane ? 1 : 2) || shape.d != 1) return {};
    const ptrdiff_t row = aligned(shape.w, host.align[0]), luma_bytes = aligned(times(row, shape.h), host.align[1]);
    Image image;
    ptrdiff_t start = 0, end = 0, item = shape.c * luma_bytes;
    const auto add = [&](int rows, int bytes) {
        const ptrdiff_t pitch = aligned(bytes, host.align[0]);
        image.planes[image.count++] = {static_cast<uint8_t*>(host.data) + start, rows, bytes, 0, pitch, 2 * pitch};
        end = start + times(pitch, rows - 1) + bytes;
        start += aligned(times(pitch, rows), host.align[1]);
    };
    add(shape.h, shape.w);
    if (format == ImageFormat::semi_planar) add(shape.h / 2, shape.w);
    else if (format != ImageFormat::one_plane)
        for (int i = 0; i < 2; ++i) add(format == ImageFormat::planar_420 ? shape.h / 2 : shape.h, shape.w / 2);
    // A 4 by 4 semi_planar image with alignments of 1 takes 16 + 8 = 24 bytes here, against 2 · 16
    // = 32 by channels.
    if (spacing == ImageSpacing::by_planes)
        item = std::max(start, luma_bytes + aligned(times(row, shape.h / 2), host.align[1]));
    item = aligned(item, host.align[2]);
    if (shape.n > 1 && shape.h > 1 && end > item) return {};
    for (ImagePlane& plane : image.planes) plane.item = item;
    return image;
}

bool lies_alike(const TensorView& buffer, const TensorView& tensor) {
    Steps step = buffer.step;
    // With a depth of 1 nothing steps along that axis, so its step may differ.
    if (tensor.shape.d == 1) step[dim_d] = tensor.step[dim_d];
    return buffer.type == tensor.type && step == tensor.step;
}

bool can_replace(const TensorView& buffer, const TarnTensor& tensor) {
    return lies_alike(buffer, view(tensor)) && used_bytes(buffer) >= storage_bytes(tensor);
}

bool can_replace(const Image& buffer, ImageFormat format, const TarnTensor& tensor) {
    TensorView in_place = planar_view(tensor);
    // Starting both at one address makes the comparison one of offsets between planes.
    in_place.data = buffer.planes[0].data;
    const Image wanted = image_in(in_place, format);
    for (int i = 0; i < wanted.count; ++i) {
        const ImagePlane &a = buffer.planes[i], &b = wanted.planes[i];
        if (a.data != b.data || a.to_odd != b.to_odd || a.to_even != b.to_even) return false;
    }
    // Steps between items aren't compared, hence the limit to one.
    return in_place.shape.n == 1 && used_bytes(buffer, 1) >= storage_bytes(tensor);
}

bool has_alignments_of(const TarnEdgeLayer& host, const TarnTensor& tensor) {
    return std::memcmp(host.align, tensor.align, sizeof host.align) == 0;
}
}
