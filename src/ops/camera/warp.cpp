// Samples a turned and scaled window of a picture. Places are Q16, and their sums wrap in 32 bits.
#include <cmath>

#include "common/fixed_point.h"
#include "ops/camera/geometry.h"
#include "ops/camera/quad.h"

namespace ops {
namespace {
constexpr int place_bits = 16;
constexpr uint32_t fraction_mask = (1 << place_bits) - 1;

// One coordinate of the source, as it follows from a pixel of the output.
struct Coordinate {
    uint32_t start, per_row, per_column;

    // Negative steps work because the sum wraps: from 2.0, which is 0x20000, a step of -0.5,
    // 0xFFFF8000, leads to 0x18000, which is 1.5.
    uint32_t at(int y, int x) const { return start + uint32_t(y) * per_row + uint32_t(x) * per_column; }
};
struct Mapping {
    Coordinate x, y;
};

// The start and each step are cut off by themselves.
Mapping affine_sample_q16(const WarpLayer& l, const Shape& out) {
    constexpr double radians_per_degree = 0.017453292516666667;       // a little below π / 180, as models expect
    const float angle = float(l.degrees * radians_per_degree), sine = std::sin(angle), cosine = std::cos(angle);
    const float across = l.zoom * float(l.window_w) / float(out.w), down = l.zoom * float(l.window_h) / float(out.h);
    const auto fixed = [](float value) { return uint32_t(to_int(value * (1 << place_bits))); };
    // The place of output pixel (0, 0): the centre's own scaled and turned offset is taken back
    // from the source place.
    const auto start = [&](int32_t source, float per_row, float per_column) {
        return fixed(float(source) - std::fma(per_row, float(l.centre_y), per_column * float(l.centre_x)));
    };
    return {{start(l.source_x, sine * down, cosine * across), fixed(sine * down), fixed(cosine * across)},
            {start(l.source_y, cosine * down, -(sine * across)), fixed(cosine * down), 0 - fixed(sine * across)}};
}

// Where the pixels of one output row lie in the picture.
struct Places {
    Places(Carver& memory, const Shape& out) : width(out.w), inside(memory.take<uint8_t>(out.w)) {
        // Quad is a uint32_t, so quads can stand in this list; with another type it would need a
        // take of its own.
        for (uint32_t** array : {&xs, &ys, &top, &bottom, &left, &right, &quads}) *array = memory.take<uint32_t>(out.w);
    }
    void find(Mapping mapping, int y, const Picture& picture) const;
    void find_samples(const Component& component) const;

    int width;
    uint8_t* inside;                          // 255 or 0
    uint32_t *xs, *ys;                        // outside: 0, which can be read like any other place
    uint32_t *top, *bottom, *left, *right;    // bytes to the rows and columns around each, in one component
    Quad* quads;
};

void Places::find(Mapping mapping, int y, const Picture& picture) const {
    // In Q16 and 32 bits, 32768 is the first place with the top bit set, where the negative ones
    // begin.
    constexpr int first_negative = 1 << (31 - place_bits);
    // 640 columns end at 639.0, so the pixel behind each kept place still exists. Compared as
    // unsigned numbers, negative places are too large as well. A picture one pixel wide or high
    // has no place inside.
    const uint32_t end_x = uint32_t(std::min(picture.width - 1, first_negative)) << place_bits,
                   end_y = uint32_t(std::min(picture.height - 1, first_negative)) << place_bits;
    uint32_t *__restrict const columns = xs, *__restrict const rows = ys;
    uint8_t* __restrict const mask = inside;
    for (int x = 0, count = width; x < count; ++x) {
        const uint32_t column = mapping.x.at(y, x), row = mapping.y.at(y, x);
        // All ones or none, so one AND keeps or clears a place without a branch, and the low byte
        // is the mask.
        const uint32_t kept = column < end_x && row < end_y ? UINT32_MAX : 0;
        columns[x] = column & kept;
        rows[x] = row & kept;
        mask[x] = uint8_t(kept);
    }
}

// The samples before and behind each place along one axis, as bytes into a plane.
template <class Bytes>
void find_neighbours(const uint32_t* places, int count, int shift, int samples, Bytes bytes_to,
                     uint32_t* __restrict before, uint32_t* __restrict behind) {
    const uint32_t last = uint32_t(samples - 1);
    for (int i = 0; i < count; ++i) {
        const uint32_t pixel = places[i] >> place_bits;
        before[i] = bytes_to(std::min(pixel >> shift, last));
        // At a shift of 1, pixel 5 has sample 2 before it and 3 behind; pixel 4 has 2 on both
        // sides, so its fraction does nothing. The limit matters where an odd width has its chroma
        // rounded down: of 641 pixels with 320 samples, pixel 640 gets sample 319.
        behind[i] = bytes_to(std::min((pixel + 1) >> shift, last));
    }
}

// Overwrites the neighbours found for the component before, so each has to be sampled before the
// next is looked up. xs and ys stay valid for the whole row.
void Places::find_samples(const Component& c) const {
    const uint32_t step = uint32_t(c.step), to_even = uint32_t(c.plane.to_even), to_odd = uint32_t(c.plane.to_odd);
    const auto to_column = [=](uint32_t x) { return x * step; };
    const auto to_row = [=](uint32_t y) { return (y >> 1) * to_even + (y & 1 ? to_odd : 0); };
    find_neighbours(xs, width, c.shift_x, c.columns, to_column, left, right);
    find_neighbours(ys, width, c.shift_y, c.plane.rows, to_row, top, bottom);
}

void blend_row(const Places p, const uint8_t* plane, uint8_t* __restrict to) {
    for (int x = 0; x < p.width; ++x)
        p.quads[x] = quad_at(plane + p.top[x], plane + p.bottom[x], p.left[x], p.right[x]);
    for (int x = 0; x < p.width; ++x)
        to[x] = blend<place_bits>(p.quads[x], int32_t(p.xs[x] & fraction_mask), int32_t(p.ys[x] & fraction_mask));
}

// The fractions are below 1, so the result lies between the samples.
template <class T> T bilinear_fixed(T p00, T p01, T p10, T p11, int64_t across, int64_t down, int shift) {
    const int64_t top = (int64_t{p00} << shift) + (p01 - p00) * across,
                  bottom = (int64_t{p10} << shift) + (p11 - p10) * across;
    // Two steps of Q16 make Q32, and half of 1 is added before the shift: 10.5 becomes 11, where
    // blend gives 10. Samples of 16 bits need 48 bits here, hence int64_t.
    return T(((top << shift) + (bottom - top) * down + (int64_t{1} << (2 * shift - 1))) >> 2 * shift);
}
constexpr auto tarn_bilinear_u8_fixed = bilinear_fixed<uint8_t>;
constexpr auto tarn_bilinear_u16_fixed = bilinear_fixed<uint16_t>;

// The offsets are in bytes and go by the component's step, so T has to be as wide as one sample of
// the picture.
template <class T, auto bilinear> void round_row(const Places p, const uint8_t* plane, uint8_t* row) {
    const auto sample = [plane](uint32_t bytes) { return *reinterpret_cast<const T*>(plane + bytes); };
    T* const to = reinterpret_cast<T*>(row);
    for (int x = 0; x < p.width; ++x)
        to[x] = bilinear(sample(p.top[x] + p.left[x]), sample(p.top[x] + p.right[x]), sample(p.bottom[x] + p.left[x]),
                         sample(p.bottom[x] + p.right[x]), p.xs[x] & fraction_mask, p.ys[x] & fraction_mask,
                         place_bits);
}

using RowSampler = void (*)(Places, const uint8_t* plane, uint8_t* row);

void warp_with(RowSampler sample_row, const Picture& picture, const WarpLayer& layer, const RowSink& sink,
               Carver& memory) {
    const Shape& out = sink.out.shape;
    const Mapping mapping = affine_sample_q16(layer, out);
    const Places places(memory, out);
    for (int n = 0; n < picture.items; ++n)
        for (int y = 0; y < out.h; ++y) {
            places.find(mapping, y, picture);
            const ComponentRows rows = sink.rows(n, y);
            for (int c = 0; c < picture.count; ++c) {
                places.find_samples(picture.components[c]);
                // Starts from row 0, since top and bottom already hold the whole way to a row.
                sample_row(places, picture.components[c].row(n, 0), rows[size_t(c)]);
            }
            sink.convert(n, y, rows);
            // For kept planes the conversion did nothing, and this clears the sampled rows where
            // they lie.
            sink.apply_mask(n, y, places.inside);         // behind the conversion: a YUV of 0 isn't black
        }
}
}

uint64_t warp_scratch(const Shape& out) { return carved_bytes<Places>(out); }

void warp_cutting_off(const Picture& picture, const WarpLayer& layer, const RowSink& sink, Carver& memory) {
    warp_with(blend_row, picture, layer, sink, memory);
}

void warp_rounding(const Picture& picture, const WarpLayer& layer, const RowSink& sink, Carver& memory) {
    // The output's type stands for the input's too, as check_types has made sure that the two
    // agree on this route.
    const RowSampler sample_row = sink.out.type == DataType::i16 ? round_row<uint16_t, tarn_bilinear_u16_fixed>
                                                                 : round_row<uint8_t, tarn_bilinear_u8_fixed>;
    warp_with(sample_row, picture, layer, sink, memory);
}
}
