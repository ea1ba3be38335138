// Makes a camera's image of three colour planes.
#include "ops/camera/colour.h"
#include "ops/camera/route.h"
#include "ops/frame/run.h"
#include "ops/frame/scratch.h"

namespace ops {
namespace {
// For components that don't lie by themselves. The output's width is that of the picture, or more.
struct Buffers {
    // The four rows have the output's full width, since chroma_row() may fill up to half of u and
    // v while interleave_bytes() fills all of pairs. scratch() sizes the block by this type and
    // the same output shape, so what is carved here and what is asked for there must stay in step.
    Buffers(Carver& memory, const Shape& out) {
        for (uint8_t** row : {&y, &u, &v, &pairs}) *row = memory.take<uint8_t>(out.w);
    }
    uint8_t *y, *u, *v, *pairs;
};

template <class T> void luma_row(Rgb<const T*> from, int width, uint8_t* __restrict to) {
    for (int x = 0; x < width; ++x) to[x] = luma_of(Rgb<T>{from.r[x], from.g[x], from.b[x]});
}

// An odd last column stands for its pair.
template <class T> void chroma_row(Rgb<const T*> from, int width, uint8_t* __restrict u, uint8_t* __restrict v) {
    // Here i counts chroma samples and x is the source column whose colour gives both of them.
    const auto take = [&](ptrdiff_t i, ptrdiff_t x) {
        const Chroma chroma = chroma_of(Rgb<T>{from.r[x], from.g[x], from.b[x]});
        u[i] = chroma.u;
        v[i] = chroma.v;
    };
    // The right-hand pixel of a pair decides its chroma, without averaging. At width 5, columns 1
    // and 3 fill samples 0 and 1, and the odd last column 4 fills sample 2.
    for (ptrdiff_t i = 0; i < width / 2; ++i) take(i, 2 * i + 1);
    if (width % 2 != 0) take(width / 2, width - 1);
}

void interleave_bytes(const uint8_t* even, const uint8_t* odd, ptrdiff_t bytes, uint8_t* __restrict to) {
    for (ptrdiff_t i = 0; i < bytes / 2; ++i) {
        to[2 * i] = even[i];
        to[2 * i + 1] = odd[i];
    }
    // With an odd count the last byte comes from the even source: 5 bytes are e0 o0 e1 o1 e2.
    if (bytes % 2 != 0) to[bytes - 1] = even[bytes / 2];
}

template <class T> void write_row(Rgb<const T*> from, const Picture& picture, int n, int y, const Buffers& buffers) {
    const auto& [luma, u, v] = picture.components;
    const int width = picture.width, chroma_y = y >> u.shift_y;
    // A step above 1 means that a component shares its row with others, so its bytes go through
    // the buffers first and are interleaved below.
    const bool packed = luma.step > 1, paired = u.step > 1;
    luma_row(from, width, packed ? buffers.y : luma.row(n, y));
    // Where chroma has half the height, the lower row of two supplies it: row 0 stops here and row
    // 1 writes chroma row 0. A packed picture needs shift_y to be 0, as its luma is still in the
    // buffer at this point.
    if (u.shift_y && y % 2 == 0) return;

    chroma_row(from, width, paired ? buffers.u : u.row(n, chroma_y), paired ? buffers.v : v.row(n, chroma_y));
    if (packed) {
        // Two passes build the packed row. At width 4, pairs becomes u0 v0 u1 v1, and luma then
        // takes the even places: y0 u0 y1 v0 y2 u1 y3 v1. The paired case below puts V first, and
        // so starts at V's row.
        interleave_bytes(buffers.u, buffers.v, width, buffers.pairs);
        interleave_bytes(buffers.y, buffers.pairs, 2 * ptrdiff_t{width}, luma.row(n, y));
    } else if (paired) interleave_bytes(buffers.v, buffers.u, width, v.row(n, chroma_y));
}

template <class T>
void write_picture(const ViewOf<T>& in, ChannelOrder order, const Picture& picture, const Buffers& buffers) {
    for (int n = 0; n < picture.items; ++n)
        for (int y = 0; y < picture.height; ++y)
            write_row<T>({in.at(n, red_plane(order), y), in.at(n, 1, y), in.at(n, blue_plane(order), y)}, picture, n, y,
                         buffers);
}
}

uint64_t WayBack::scratch(const Shape& out) const { return carved_bytes<Buffers>(out); }

int WayBack::run(TarnNet* net, uint32_t layer, ScratchPlace place) const {
    const TensorView in = view(input(net, layer));
    const Shape out = shape_of(output(net, layer));
    const ChannelOrder order = at<ColourLayer>(net, layer)->order;
    // These members are both switch and status: zero accepts an odd size, and another value is
    // returned as it is.
    if (odd_height && out.h % 2 != 0) return odd_height;
    if (odd_width && out.w % 2 != 0) return odd_width;
    const bool floats = takes_floats && in.type == DataType::f32;
    if (const int status = floats ? tarn_ok : Refusals{}.of_type(in.type)) return status;
    if (const int status = check_tensors(net, layer, {.output = DataType::u8})) return status;
    // The order has to be known before write_picture() picks the red and blue planes by it.
    if (!is_known(order)) return tarn_unsupported;

    Picture picture;
    if (const int status = picture_at_output(net, layer, target, picture)) return status;
    // The channel count is compared with itself, so more than three channels pass, and those after
    // the third are not read.
    if (in.shape.c < 3 || in.shape != Shape{picture.items, in.shape.c, picture.height, picture.width})
        return tarn_bad_argument;
    const Scratch block(net, place.offset, place.size, scratch(out));
    if (!block.data) return tarn_no_room;
    // An outline has been through the same checks and scratch request as a real run, but no pixel
    // is read or written.
    if (is_outline(in.data)) return tarn_ok;
    Carver memory(block.data);
    const Buffers buffers(memory, out);
    if (floats) write_picture<float>(in, order, picture, buffers);
    else write_picture<uint8_t>(in, order, picture, buffers);
    return tarn_ok;
}
}
