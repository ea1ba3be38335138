// Scales an upright window of a picture to the size of the output.
#include <cmath>

#include "common/fixed_point.h"
#include "ops/camera/geometry.h"
#include "ops/camera/quad.h"

namespace ops {
namespace {
// Bytes differ by at most 255, and 255 * 2^22 is 1069547520, so the product in blend fits 32 bits;
// with 24 bits it wouldn't.
constexpr int weight_bits = 22, step_bits = 16;

// Where an output lies along an axis of the window: between two samples, and how near the second.
struct Between {
    int32_t first, second, weight;
};

// Samples lie in the middle of their pixels.
void tarn_resize_bilinear_index_table(int source_size, int count, Between* table, int shift, float scale) {
    // From 4 samples to 8 the scale is 0.5. Output 3 lies at 3.5 * 0.5 - 0.5 = 1.25, between 1 and
    // 2 with a weight of a quarter. Output 0 lies at -0.25 and output 7 at 3.25: there both
    // indices are the same edge sample, and the weight has no effect.
    for (int i = 0; i < count; ++i) {
        const float place = std::fma(float(i) + 0.5f, scale, -0.5f), low = std::floor(place);
        table[i] = {std::max(to_int(low), 0), int32_t(std::min<int64_t>(to_int<int64_t>(low) + 1, source_size - 1)),
                    to_int((place - low) * float(1 << shift))};
    }
}

struct Tables {
    // The scratch is sized by this type without a picture at hand, so columns are taken for all
    // three components, even if fewer are filled.
    Tables(Carver& memory, const Shape& out)
        : across(memory.take<Between>(out.w)), down(memory.take<Between>(out.h)), weights(memory.take<int32_t>(out.w)),
          quads(memory.take<Quad>(out.w)) {
        for (int c = 0; c < most_components; ++c) {
            left[c] = memory.take<uint32_t>(out.w);
            right[c] = memory.take<uint32_t>(out.w);
        }
    }
    Between *across, *down;
    int32_t* weights;                                                 // those across, side by side
    Quad* quads;
    uint32_t *left[most_components], *right[most_components];         // bytes into a row; nearest: only the first
};

float scale_of(int window, int out) { return float(window) / float(out); }

void blend_row(const Tables& tables, int c, const uint8_t* top, const uint8_t* bottom, int32_t down, int width,
               uint8_t* __restrict to) {
    const uint32_t *const left = tables.left[c], *const right = tables.right[c];
    const int32_t* const across = tables.weights;
    Quad* const quads = tables.quads;
    for (int x = 0; x < width; ++x) quads[x] = quad_at(top, bottom, left[x], right[x]);
    for (int x = 0; x < width; ++x) to[x] = blend<weight_bits>(quads[x], across[x], down);
}

// The step is cut off before it is multiplied: far along the axis, that can be another place than the exact ratio's.
struct NearestAxis {
    // From 640 to 480 the step is 87381, a little under 4/3, so output 3 comes to 262143 >> 16 =
    // 3, where the exact ratio gives 4.
    NearestAxis(int origin, int window, int out, int picture)
        : origin(origin), step(to_int<int64_t>(scale_of(window, out) * (1 << step_bits))), last(picture - 1) {}

    // Kept within the picture, not the window, which may reach beyond it.
    int64_t place(int i) const { return std::clamp<int64_t>(origin + (i * step >> step_bits), 0, last); }
    // True if neither the scale nor the clamp changes a column: the row is then one run of pixels
    // from `origin` on.
    bool copies(int count) const { return step == 1 << step_bits && origin >= 0 && origin + count - 1 <= last; }

    int64_t origin, step, last;
};

void pick_row(const uint8_t* from, const uint32_t* columns, int width, uint8_t* __restrict to) {
    for (int x = 0; x < width; ++x) to[x] = from[columns[x]];
}
}

uint64_t resize_scratch(const Shape& out) { return carved_bytes<Tables>(out); }

void resize_linearly(const Picture& picture, const ImageWindow& window, Halving halving, const RowSink& sink,
                     Carver& memory) {
    const Shape& out = sink.out.shape;
    const Tables tables(memory, out);
    tarn_resize_bilinear_index_table(window.width, out.w, tables.across, weight_bits, scale_of(window.width, out.w));
    tarn_resize_bilinear_index_table(window.height, out.h, tables.down, weight_bits, scale_of(window.height, out.h));
    // Matters for shifted components only: with an origin, an index and a shift of 1, the sum
    // gives 2 >> 1 = 1, the halves by themselves 0 + 0 = 0.
    const auto place = [halving](int64_t origin, int64_t index, int shift) {
        return halving == Halving::their_sum ? (origin + index) >> shift : (origin >> shift) + (index >> shift);
    };
    for (int x = 0; x < out.w; ++x) {
        const Between& across = tables.across[x];
        // Chroma shares the weight of the pixels. At a shift of 1, pixels 4 and 5 fall on one
        // sample, which stays as it is; 5 and 6 fall on two, which are blended as the luma is.
        tables.weights[x] = across.weight;
        for (int c = 0; c < picture.count; ++c) {
            const Component& component = picture.components[c];
            tables.left[c][x] = uint32_t(component.column(place(window.left, across.first, component.shift_x)));
            tables.right[c][x] = uint32_t(component.column(place(window.left, across.second, component.shift_x)));
        }
    }

    for (int n = 0; n < picture.items; ++n)
        for (int y = 0; y < out.h; ++y) {
            const Between& down = tables.down[y];
            const ComponentRows rows = sink.rows(n, y);
            for (int c = 0; c < picture.count; ++c) {
                const Component& component = picture.components[c];
                const auto row = [&](int i) { return component.row(n, place(window.top, i, component.shift_y)); };
                blend_row(tables, c, row(down.first), row(down.second), down.weight, out.w, rows[size_t(c)]);
            }
            sink.convert(n, y, rows);
        }
}

// Of the tables it fills only the left columns. Places are clamped as pixels first and shifted to
// a sample afterwards, so chroma comes from the pair that the chosen pixel belongs to.
void resize_to_nearest(const Picture& picture, const ImageWindow& window, const RowSink& sink, Carver& memory) {
    const Shape& out = sink.out.shape;
    const Tables tables(memory, out);
    const NearestAxis across(window.left, window.width, out.w, picture.width);
    const NearestAxis down(window.top, window.height, out.h, picture.height);
    for (int c = 0; c < picture.count; ++c) {
        const Component& component = picture.components[c];
        for (int x = 0; x < out.w; ++x)
            tables.left[c][x] = uint32_t(component.column(across.place(x) >> component.shift_x));
    }

    for (int n = 0; n < picture.items; ++n)
        for (int y = 0; y < out.h; ++y) {
            const ComponentRows rows = sink.rows(n, y);
            for (int c = 0; c < picture.count; ++c) {
                const Component& component = picture.components[c];
                const uint8_t* const source = component.row(n, down.place(y) >> component.shift_y);
                // This is about columns only: with either branch, the source row has been chosen
                // by its own axis, which may be scaled.
                if (across.copies(out.w)) spread_row(component, source, window.left, out.w, rows[size_t(c)]);
                else pick_row(source, tables.left[c], out.w, rows[size_t(c)]);
            }
            sink.convert(n, y, rows);
        }
}
}
