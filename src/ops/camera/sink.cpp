/*
 * Turns one row of components into one row of the output. RowSink::rows hands the geometry either
 * the output's own rows, if the planes are kept, or scratch rows; convert then makes colours or
 * grey of what lies in them, and has nothing to do for kept planes. The same scratch rows serve
 * the whole image, so a row must be converted before the next one is filled. apply_mask works on
 * the finished output and has to come last.
 */
#include "ops/camera/sink.h"

#include "ops/camera/colour.h"

namespace ops {
namespace {
template <auto rule, class T>
void colour_row(const uint8_t* y, const uint8_t* u, const uint8_t* v, int width, T* __restrict red, T* __restrict green,
                T* __restrict blue) {
    for (int x = 0; x < width; ++x) {
        const Rgb<T> colour = rule(y[x], u[x], v[x]);
        red[x] = colour.r;
        green[x] = colour.g;
        blue[x] = colour.b;
    }
}

void grey_row(const uint8_t* red, const uint8_t* green, const uint8_t* blue, int width, uint8_t* __restrict grey) {
    for (int x = 0; x < width; ++x) grey[x] = uint8_t(luma_q16({red[x], green[x], blue[x]}) >> 16);
}

template <class T> void mask_row(const uint8_t* mask, int width, T* __restrict row) {
    // Through int8_t, 255 becomes -1 and so all ones in 16 bits too; a plain 255 would clear the
    // upper byte.
    for (int x = 0; x < width; ++x) row[x] &= T(int8_t(mask[x]));
}
}

RowSink::Buffers::Buffers(Carver& memory, const Shape& out) {
    for (uint8_t*& row : rows) row = memory.take<uint8_t>(out.w);
}

RowSink::RowSink(Sink sink, ChannelOrder order, const TensorView& out, int components, Carver& memory)
    : out(out), planes(sink == Sink::grey ? 1 : components), sink(sink), order(order), buffers(memory, out.shape) {}

uint64_t RowSink::scratch(const Shape& out) { return carved_bytes<Buffers>(out); }

ComponentRows RowSink::output_rows(int n, int y) const {
    ComponentRows rows = {};
    for (int c = 0; c < planes; ++c)
        rows[size_t(c)] = static_cast<uint8_t*>(out.data) + out.offset(n, c, y) * ptrdiff_t{element_size(out.type)};
    return rows;
}

void RowSink::convert(int n, int y, const ComponentRows& from) const {
    if (sink == Sink::planes) return;
    // For grey the order is that of the incoming planes, for colours that of the outgoing ones;
    // green is plane 1 either way.
    const size_t red = red_plane(order), blue = blue_plane(order);
    const ComponentRows to = output_rows(n, y);
    const int width = out.shape.w;
    const auto floats = [&](size_t c) { return reinterpret_cast<float*>(to[c]); };
    if (sink == Sink::grey) grey_row(from[red], from[1], from[blue], width, to[0]);
    else if (out.type == DataType::f32)
        colour_row<yuv_to_rgb_floats>(from[0], from[1], from[2], width, floats(red), floats(1), floats(blue));
    else colour_row<yuv_to_rgb_q16>(from[0], from[1], from[2], width, to[red], to[1], to[blue]);
}

void RowSink::apply_mask(int n, int y, const uint8_t* mask) const {
    for (int c = 0; c < planes; ++c)
        if (out.type == DataType::i16) mask_row(mask, out.shape.w, ViewOf<uint16_t>(out).at(n, c, y));
        else mask_row(mask, out.shape.w, ViewOf<uint8_t>(out).at(n, c, y));
}
}
