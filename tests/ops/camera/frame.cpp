/*
 * Lays full-size test planes out as camera buffers and works out which chroma survives. packed()
 * subsamples the planes into one or more tensors, feed() hands these to a net in the same order,
 * and seen() gives the full-size planes that a reader of whole blocks recovers. packed() and
 * seen() must agree on the chroma samples they pick, or comparisons built on them would set
 * different pictures side by side.
 */
#include "frame.h"

#include <random>

using enum TarnLayout;

namespace {
constexpr int u = 1, v = 2;

bool is_420(TarnLayout format) { return is_semi_planar(format) || format == i420 || format == yv12; }
int largest(DataType type) { return type == DataType::i16 ? UINT16_MAX : UINT8_MAX; }

// Item by item, the elements of the parts one behind the other. The rest is 0.
Plain joined(const std::vector<Frame::Part>& parts, Shape shape) {
    Plain whole(shape);
    for (int n = 0; n < shape.n; ++n) {
        float* to = &whole(n, 0, 0, 0);
        for (const Frame::Part& part : parts) {
            // The elements of one item in this part: a luma part of {2, 1, 38, 70} gives 5320 / 2
            // = 2660.
            const ptrdiff_t count = std::ssize(part.values.data) / shape.n;
            to = std::copy_n(part.values.data.begin() + n * count, count, to);
        }
    }
    return whole;
}
}

std::vector<Frame::Part> Frame::packed(Form form) const {
    if (format == nchw) return {{planes, nchw}};
    const Shape& s = planes.shape;
    const int chroma_rows = is_420(format) ? s.h / 2 : s.h;
    const auto chroma = [&](int n, int c, int row, int pair) {
        // With s.w = 35 the last pair, 17, would read column 35; the min holds it at 34.
        return planes(n, c, is_420(format) ? 2 * row + 1 : row, std::min(2 * pair + 1, s.w - 1));
    };
    const auto part = [&](TarnLayout layout, int rows, int bytes, auto value) {
        return Part{Plain({s.n, 1, rows, bytes}).fill(value), layout};
    };
    if (format == yuyv || format == uyvy)
        return {part(format, s.h, 2 * s.w, [&](int n, int, int y, int byte) {
            const bool is_luma = byte % 2 == (format == uyvy);
            return is_luma ? planes(n, 0, y, byte / 2) : chroma(n, byte % 4 < 2 ? u : v, y, byte / 4);
        })};

    std::vector<Part> parts = {part(y_plane, s.h, s.w, [&](int n, int, int y, int x) { return planes(n, 0, y, x); })};
    if (is_semi_planar(format))
        parts.push_back(part(format == nv21 ? vu_plane : uv_plane, chroma_rows, s.w, [&](int n, int, int y, int byte) {
            return chroma(n, byte % 2 == (format == nv21) ? u : v, y, byte / 2);
        }));
    else
        for (const int c : format == yv12 ? std::array{v, u} : std::array{u, v}) {
            parts.push_back(part(c == u ? u_plane : v_plane, chroma_rows, s.w / 2,
                                 [&](int n, int, int y, int x) { return chroma(n, c, y, x); }));
            // Only the shape changes, not the elements: 38 x 35 and 19 x 70 are both 1330. This
            // needs even sides.
            if (form == Form::two_rows_to_a_pitch) parts.back().values.shape = {s.n, 1, s.h / 2, s.w};
        }
    if (form == Form::one_tensor) return {{joined(parts, {s.n, 2, s.h, s.w}), format}};
    if (form == Form::stacked) return {{joined(parts, {s.n, 1, (3 * s.h + 1) / 2, s.w}), format}};
    return parts;
}

Plain Frame::seen() const {
    // With a count of 35, place 34 gives min(17, 16) * 2 + 1 = 33, the last whole pair. A count of
    // 1 gives -1, which the max lifts to 0.
    const auto odd_one = [](int i, int count) { return std::max(0, std::min(i / 2, count / 2 - 1) * 2 + 1); };
    const Shape& s = planes.shape;
    return Plain(s).fill([&](int n, int c, int y, int x) {
        if (c == 0 || format == nchw) return planes(n, c, y, x);
        return planes(n, c, is_420(format) ? odd_one(y, s.h) : y, odd_one(x, s.w));
    });
}

CameraImage Frame::feed(Net& net, Form form) const {
    CameraImage image = {format, {}};
    for (const Part& part : packed(form))
        image.tensors.push_back(
            net.input(part.values, {.type = type, .layout = part.layout, .range = Range{0, float(largest(type))}}));
    return image;
}

Frame noise_frame(TarnLayout format, Shape shape, DataType type) {
    std::mt19937 random(uint32_t(format) + uint32_t(shape.w));
    Frame frame = {format, shape, type};
    // The mask works as a range because largest() has all of its low bits set.
    for (float& value : frame.planes.data) value = float(random() & uint32_t(largest(type)));
    return frame;
}
