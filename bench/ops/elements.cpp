// What single layers cost on 16 planes of 320 x 320, against copying as many floats. The edges' share is left out.
#include "ops/elements/elements.h"

#include <cstring>

#include "bench.h"
#include "last_layer.h"
#include "ops/movement/movement.h"
#include "ops/normalisation/normalisation.h"
#include "ops/windows/windows.h"

using namespace ops;

namespace {
// Builds a net around one operation at a time and times the kernel of its last layer against a
// memcpy. main hands row a describing function; row gives it two inputs, fixes the result to the
// inputs' format, and lets LastLayer run the net once before compare repeats the last kernel
// alone. Layers that a description builds before its last one would not be counted.
constexpr Shape shape = {1, 16, 320, 320};

void row(const char* name, DataType type, const std::function<Tensor(NetBuilder&, Tensor, Tensor)>& describe) {
    NetBuilder b(type);
    // The sources that LastLayer writes run from -4 to 999 / 125 - 4 = 3.992, inside this range.
    const Format format = {.range = Range{-4, 5}};
    const Tensor x = b.input(shape, format), y = b.input(shape, format), result = b.fix(describe(b, x, y), format);
    LastLayer layer(b, {x, y}, result);
    // Counts floats whatever the type, so halves and bytes are held against the same 6,553,600
    // bytes. LastLayer sizes its buffers for the largest of inputs and result, so the copy fits
    // even where pooling leaves less.
    const size_t bytes = sizeof(float) * shape.elements();
    compare(name, layer, "memcpy", [&] { std::memcpy(layer.target.data(), layer.source.data(), bytes); }, 50);
}
}

int main() {
    using enum TarnDataType;
    const auto rectified = [](NetBuilder& b, Tensor x, Tensor) { return relu(b, x); };
    const auto sum = [](NetBuilder& b, Tensor x, Tensor y) { return eltwise(b, {x, y}, Combine::sum); };
    const auto permuted = [](Dimension c, Dimension h, Dimension w) {
        // Captures by copy, since the three dimensions are gone once permuted returns.
        return [=](NetBuilder& b, Tensor x, Tensor) { return permute(b, x, {dim_n, c, h, w}); };
    };
    row("ReLU, floats", f32, rectified);
    row("ReLU, halves", f16, rectified);
    row("ReLU, bytes", u8, rectified);
    row("sigmoid", f32, [](NetBuilder& b, Tensor x, Tensor) { return sigmoid(b, x); });
    row("sum, floats", f32, sum);
    row("sum, halves", f16, sum);
    row("sum, bytes", u8, sum);
    row("product, bytes", u8, [](NetBuilder& b, Tensor x, Tensor y) { return eltwise(b, {x, y}, Combine::product); });
    row("permute to NCWH", f32, permuted(dim_c, dim_w, dim_h));
    row("permute to NHCW", f32, permuted(dim_h, dim_c, dim_w));
    row("permute to NHWC", f32, permuted(dim_h, dim_w, dim_c));
    row("permute to NWCH", f32, permuted(dim_w, dim_c, dim_h));
    row("permute to NWHC", f32, permuted(dim_w, dim_h, dim_c));
    row("upsample by 2", f32, [](NetBuilder& b, Tensor x, Tensor) { return upsample(b, x, 2); });
    // The first pair is spelled out so that the loop can deduce the type of the two braced ones.
    for (const auto& [type, name] : {std::pair{f32, ", floats"}, {f16, ", halves"}, {u8, ", bytes"}}) {
        const auto typed = [type, name](const std::string& what, auto describe) {
            row((what + name).c_str(), type, [&](NetBuilder& b, Tensor x, Tensor) { return describe(b, x); });
        };
        const auto pooled = [](PoolOptions o) { return [=](NetBuilder& b, Tensor x) { return pool(b, x, o); }; };
        typed("largest of 2 x 2", pooled({.window = 2, .stride = 2}));
        typed("largest of 13 x 13", pooled({.window = 13, .pad = 6}));
        typed("mean of 3 x 3", pooled({.kind = PoolKind::average, .window = 3, .pad = 1, .count_pads = true}));
        typed("mean of a plane", pooled({.kind = PoolKind::average, .whole_plane = true}));
        typed("bilinear resize", [](NetBuilder& b, Tensor x) { return resize_bilinear(b, x, 300); });
        typed("softmax", [](NetBuilder& b, Tensor x) { return softmax(b, x); });
        typed("instance norm", [](NetBuilder& b, Tensor x) { return instance_norm(b, x); });
    }
}
