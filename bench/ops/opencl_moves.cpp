// OpenCL's element maps and movers at 32 x 272 x 272, beside a kernel that only copies so many floats.
//
// The copy is timed twice. Over the rows and planes that layers are launched with, PoCL's work groups run down the
// columns; in one flat run they follow the memory, which is several times faster.
#include <vector>

#include "opencl_bench.h"
#include "ops/elements/elements.h"
#include "ops/movement/movement.h"
#include "ops/windows/windows.h"

using namespace ops;

namespace {
// Times nets of one element map or mover on the OpenCL device and sets each beside two runs of a
// plain copy. main walks the table: a row's function adds its layer to a fresh NetBuilder,
// forward_time runs the net, and copy_time builds and times the copy kernel over a
// three-dimensional and a flat range. The inputs quarter and half serve layers that enlarge their
// input, so that they too write about as much as the copy.
constexpr Shape shape = {1, 32, 272, 272}, quarter = {1, 32, 136, 136}, half = {1, 16, 272, 272};

// The sizes in items must multiply to a quarter of shape.elements(), as one item moves four
// floats; more would run past the two buffers.
double copy_time(const std::vector<size_t>& items) {
    // Dimensions that the range lacks have id 0 and size 1, so the same source serves both ranges.
    // Over {68, 272, 32} the item (5, 2, 1) gets row 1 * 272 + 2 = 274 and place 274 * 68 + 5 =
    // 18637.
    const PlainKernel copy(R"(
        kernel void plain(global float4* out, global const float4* in) {
            const int row = get_global_id(2) * get_global_size(1) + get_global_id(1);
            const int place = row * get_global_size(0) + get_global_id(0);
            out[place] = in[place];
        })");
    const PlainBuffer out(shape.elements()), in(shape.elements());
    return copy.time(items, out.memory, in.memory);
}

struct Row {
    const char* name;
    // A plain function pointer, so the lambdas in the table can't capture; what they need beyond
    // their arguments lives at namespace scope.
    Tensor (*layer)(NetBuilder&, Tensor);
    Shape input = shape;                      // so that the output is about as large as the copy
};

// Must precede by_channels, which is made from it: variables of one file are initialised from top
// to bottom. The 128 numbers are four for each of the 32 channels.
const std::vector<float> numbers(4 * shape.c, 0.5f);
const Floats by_channels = Floats(numbers).first(shape.c);

// Rows with an input of their own choose it by the output: upsampling 32 x 136 x 136 by 2, or
// turning 128 x 136 x 136 from depth to space, gives 32 x 272 x 272 again.
const Row rows[] = {
    {"ReLU", relu},
    {"sigmoid", sigmoid},
    {"tanh", [](auto& b, auto x) { return tanh(b, x); }},
    {"hard swish", hardswish},
    {"hard sigmoid", [](auto& b, auto x) { return hard_sigmoid(b, x, 0.2f, 0.5f); }},
    {"ELU", [](auto& b, auto x) { return elu(b, x, 1); }},
    {"softplus", softplus},
    {"GELU", [](auto& b, auto x) { return gelu(b, x); }},
    {"GELU by a tanh", [](auto& b, auto x) { return gelu(b, x, GeluForm::by_tanh); }},
    {"square root", [](auto& b, auto x) { return math(b, x, MathFunction::root); }},
    {"power", [](auto& b, auto x) { return math(b, x, MathFunction::power, 1.7f); }},
    {"clamp", [](auto& b, auto x) { return clamp(b, x, by_channels, by_channels); }},
    {"scale", [](auto& b, auto x) { return scale(b, x, by_channels, by_channels); }},
    {"the largest of four lines", [](auto& b, auto x) { return gman(b, x, numbers, numbers); }},
    {"compare", [](auto& b, auto x) { return compare(b, x, Relation::less, x); }},
    {"equal select", [](auto& b, auto x) { return equal_select(b, x, x); }},
    {"slice of channels", [](auto& b, auto x) { return split(b, x, dim_c, 2)[0]; }},
    {"slice of columns", [](auto& b, auto x) { return slice(b, x, dim_w, {135})[0]; }},
    {"tile of channels", [](auto& b, auto x) { return tile(b, x, {1, 2}); }, half},
    {"tile of planes", [](auto& b, auto x) { return tile(b, x, {1, 1, 2, 2}); }, quarter},
    {"pad with a constant", [](auto& b, auto x) { return pad(b, x, {.pad = 1}); }},
    {"pad by reflection", [](auto& b, auto x) { return pad(b, x, {.pad = 1, .mode = BorderMode::reflect}); }},
    {"pad with the edge", [](auto& b, auto x) { return pad(b, x, {.pad = 1, .mode = BorderMode::replicate}); }},
    {"pad of a volume", [](auto& b, auto x) { return pad3d(b, x, {.pad = 1, .front = 1, .back = 1}); },
     {1, 1, 272, 272, 30}},
    {"crop", [](auto& b, auto x) { return crop(b, x, {1, 1, 270, 270}); }},
    {"every other column", [](auto& b, auto x) { return strided_slice(b, x, {{dim_w, 0, 544, 2}}); },
     {1, 32, 272, 544}},
    {"constant channels", [](auto& b, auto x) { return const_expand(b, x, 16, 1); }, half},
    {"interleave", [](auto& b, auto x) { return interleave(b, {x, x}); }, half},
    {"reshape", [](auto& b, auto x) { return reshape(b, x, {1, 32, 136, 544}); }},
    {"reshape, channels last",
     [](auto& b, auto x) { return reshape(b, x, {1, 32, 136, 544}, ElementOrder::channels_last); }},
    {"permute to NHWC", [](auto& b, auto x) { return permute(b, x, {dim_n, dim_h, dim_w, dim_c}); }},
    {"transpose of H and W", [](auto& b, auto x) { return transpose(b, x, {0, 1, 3, 2}); }},
    {"transpose of N and C", [](auto& b, auto x) { return transpose(b, x, {1, 0, 2, 3}); }, {4, 8, 272, 272}},
    {"space to depth", [](auto& b, auto x) { return space_to_depth(b, x, 2); }},
    {"space to batch", [](auto& b, auto x) { return space_to_batch(b, x, 2); }},
    {"batch to space", [](auto& b, auto x) { return batch_to_space(b, x, 2); }, {4, 32, 136, 136}},
    {"upsample", [](auto& b, auto x) { return upsample(b, x, 2); }, quarter},
    {"upsample of a volume", [](auto& b, auto x) { return upsample3d(b, x, 2, 2); }, {1, 4, 136, 136, 4}},
    {"nearest resize", [](auto& b, auto x) { return resize_nearest(b, x, 272); }, quarter},
    {"depth to space", [](auto& b, auto x) { return depth_to_space(b, x, 2); }, {1, 128, 136, 136}},
    {"concat", [](auto& b, auto x) { return concat(b, {x, x}); }, half},
    {"channel shuffle", [](auto& b, auto x) { return shuffle_channel(b, x, 2); }},
    {"gather", [](auto& b, auto x) { return gather(b, x, x, dim_c); }},
};
}

int main() {
    // Declared first, so that it is destroyed after everything the loop makes on the device.
    const ClReference runtime;
    check(bool(runtime));
    for (const Row& row : rows) {
        NetBuilder b;
        b.output(row.layer(b, b.input(row.input)));
        const double time = forward_time(b, row.input);
        // Both copies are timed anew for each row, close to its layer. Their ranges hold equally
        // many items: 68 * 272 * 32 = 2,367,488 / 4 = 591,872.
        const double copy = copy_time({shape.w / 4, shape.h, shape.c}), flat = copy_time({shape.elements() / 4});
        // A layer of 3 ms beside copies of 1.5 ms and 0.5 ms prints 2.00 x and 6.00 x.
        std::printf("%-28s %7.2f ms = %6.2f x the copy (%.2f ms), %6.2f x the flat one (%.2f ms)\n", row.name, time,
                    time / copy, copy, time / flat, flat);
    }
}
