// Every window that some back end has a kernel of its own for, at widths that end within a vector. Small whole numbers:
// sums and maxima are exact in any order.
#include <cstdio>

#include "../numbers.h"
#include "case.h"

namespace {
// The widths also choose variants further down: 13 drops the pads of convolutions and poolings, 5
// gives convolutions slopes and makes poolings count their pads. Changing either width here
// without the comparisons there would lose those variants.
const Extent sizes[] = {{4, 1}, {1, 5}, {6, 13}, {3, 33}};     // of outputs; of a deconvolution's input

// The braces matter in the lists below: {1, 2} is a kernel of 1 x 1 with stride 2 x 2, while {{1,
// 3}} is a kernel of 1 x 3 with stride 1. A third number is the dilation.
struct Window {
    Extent kernel, stride = 1;
    int dilation = 1;
};

// Only the width of the size is in the name, which is enough to tell cases apart because the four
// sizes differ in width.
std::string name_of(const char* kind, const Window& w, Extent size) {
    char name[96];
    std::snprintf(name, sizeof name, "%s %d x %d, stride %d x %d, dilation %d, width %d", kind, w.kernel.h, w.kernel.w,
                  w.stride.h, w.stride.w, w.dilation, size.w);
    return name;
}

// The smallest input that gives so many outputs.
Shape input_for(Extent size, int channels, const Window& w, const Pads& pad) {
    // Solves the usual output size for the input. For 33 columns from a kernel of 3 with stride 2
    // and pads of 1, that is 32 · 2 + 2 + 1 - 2 = 65, and (65 + 2 - 3) / 2 + 1 = 33 again. The
    // limit keeps at least one sample.
    return {2, channels,
            std::max(1, (size.h - 1) * w.stride.h + (w.kernel.h - 1) * w.dilation + 1 - pad.top - pad.bottom),
            std::max(1, (size.w - 1) * w.stride.w + (w.kernel.w - 1) * w.dilation + 1 - pad.left - pad.right)};
}

Value whole_input(Net& n, Shape shape) {
    Plain values(shape);
    values.data = whole_numbers(shape.elements(), 1);
    return n.input(std::move(values));
}

// `describe` adds the layer and `reference` works out the same numbers plainly; both get the same
// options, weights and bias. Slopes are made here, one per output, because the tables only name
// the activation.
template <class Options, class Describe, class Reference>
Case summed(std::string name, Shape in, int outputs, Options options, Describe describe, Reference reference) {
    return {name, real_types, [=](Net& n) {
        const Value x = whole_input(n, in);
        const size_t taps = size_t(in.c / options.groups * options.kernel.h * options.kernel.w);
        const Floats weights = n.numbers(whole_numbers(size_t(outputs) * taps, 2));
        const Floats bias = n.numbers(whole_numbers(size_t(outputs), 3));
        Options o = options;
        if (o.act == Act::prelu) o.slopes = n.numbers(whole_numbers(size_t(outputs), 4));
        const Tensor y = describe(n.b, x, o, weights, bias);
        return n.moved(y, reference(x, n.b.shape(y), o, weights, bias));
    }};
}

Case convolution(std::string name, Shape in, int outputs, const ConvOptions& o) {
    // Writing out the pointer's type fixes which function is meant, so that the template can
    // deduce it even from an overloaded name.
    Tensor (*const describe)(NetBuilder&, Tensor, const ConvOptions&, Floats, Floats) = conv;
    return summed(name, in, outputs, o, describe, plain_conv);
}

// With two groups, the fourth output channel lies in the second. One size has no pads, and one has slopes.
void add_convolutions(Cases& all, const char* kind, int groups, std::initializer_list<Window> windows) {
    for (const Window& w : windows)
        for (const Extent size : sizes) {
            // The pads add up to the kernel less one on each axis, but an even kernel splits them
            // unevenly, and in opposite ways: 4 x 4 has 2 above and 1 below, 1 on the left and 2
            // on the right.
            const Pads pad =
                size.w == 13 ? 0 : Pads{w.kernel.h / 2, (w.kernel.w - 1) / 2, (w.kernel.h - 1) / 2, w.kernel.w / 2};
            // Kernels of more than 25 taps get few channels: 5 x 5 still has 6 inputs, 7 x 7 has
            // 2. The inputs, 2, 6 or 10, and the 6 outputs of grouped cases all divide by two
            // groups; the 5 outputs occur only without groups.
            const bool large = w.kernel.h * w.kernel.w > 25;
            const int inputs = large ? 2 : w.kernel.h * w.kernel.w == 1 ? 10 : 6;
            const int outputs = groups > 1 ? 6 : large ? 2 : 5;
            all.push_back(convolution(name_of(kind, w, size), input_for(size, inputs, w, pad), outputs,
                                      {.kernel = w.kernel, .stride = w.stride, .dilation = w.dilation, .pad = pad,
                                       .groups = groups, .act = size.w == 5 ? Act::prelu : Act::none}));
        }
}

void add_depthwise(Cases& all, const Window& w, const Pads& pad) {
    for (const Extent size : sizes)
        all.push_back(convolution(name_of("depthwise", w, size), input_for(size, 6, w, pad), 6,
                                  {.kernel = w.kernel, .stride = w.stride, .pad = pad, .groups = 6}));
}

void add_deconvolution(Cases& all, const char* kind, const DeconvOptions& o) {
    Tensor (*const describe)(NetBuilder&, Tensor, const DeconvOptions&, Floats, Floats) = deconv;
    // Here the size is the input's, and the output follows from it. Kernels wider than 4 get 2
    // input channels instead of 4, both of which divide by two groups.
    for (const Extent size : sizes)
        all.push_back(summed(name_of(kind, {o.kernel, o.stride}, size), {2, o.kernel.w > 4 ? 2 : 4, size.h, size.w},
                             o.groups > 1 ? 2 : o.kernel.w > 4 ? 1 : 3, o, describe, plain_deconv));
}

void add_poolings(Cases& all, PoolKind kind, std::initializer_list<Window> windows) {
    for (const Window& w : windows)
        for (const Extent size : sizes) {
            // Unlike the convolutions above, an even window has its larger pad first on both axes:
            // 2 x 2 is padded above and on the left only.
            const Pads pad =
                size.w == 13 ? 0 : Pads{w.kernel.h / 2, w.kernel.w / 2, (w.kernel.h - 1) / 2, (w.kernel.w - 1) / 2};
            const PoolOptions o = {
                .kind = kind, .window = w.kernel, .stride = w.stride, .pad = pad, .count_pads = size.w == 5};
            const Case pooling = {
                name_of(kind == PoolKind::max ? "largest of" : "mean of", w, size), real_and_bytes, [=](Net& n) {
                    const Value x = whole_input(n, input_for(size, 2, w, pad));
                    const Tensor y = pool(n.b, x, o);
                    const Plain truth = plain_pool(x, n.b.shape(y), o);
                    return kind == PoolKind::max ? n.moved(y, truth) : n.made(y, truth);
                }};
            // The CPU is expected to refuse means over three rows at stride 1 when there are pads
            // that do not count. That leaves widths 1 and 33 refused: width 5 counts its pads and
            // width 13 has none.
            const bool ninth = kind == PoolKind::average && w.kernel.h == 3 && w.stride.h == 1 && pad.top;
            all.push_back(ninth && !o.count_pads ? refused_by(Backend::cpu, tarn_unsupported, pooling) : pooling);
        }
}
}

Cases convolution_sizes_cases() {
    Cases all;
    add_convolutions(all, "convolution", 1,
                     {{1}, {1, 2}, {{1, 3}}, {{1, 5}}, {{1, 7}}, {{3, 1}}, {{5, 1}}, {{7, 1}}, {2}, {2, 2},
                      {3}, {3, 2}, {3, 3}, {3, 1, 2}, {3, 1, 4}, {3, 1, 8}, {3, 1, 16},
                      {4}, {4, 2}, {4, {4, 1}}, {4, 4}, {5}, {5, 2}, {5, 3}, {7}, {7, 2}, {7, 3}, {9},
                      {16, 16}, {32, 32}});
    // The input has the listed size itself, and pads of 2 around a 5 x 5 kernel keep it for the
    // output. The name carries the number of the border mode, as the text made for it lives until
    // the whole call is over.
    for (const BorderMode border :
         {BorderMode::constant, BorderMode::reflect, BorderMode::symmetric, BorderMode::replicate})
        for (const Extent size : sizes)
            all.push_back(convolution(name_of(("border " + std::to_string(int(border))).c_str(), {5}, size),
                                      {2, 5, size.h, size.w}, 2,
                                      {.kernel = 5, .pad = 2, .border = border, .border_value = 2}));
    return all;
}

Cases grouped_sizes_cases() {
    Cases all;
    add_convolutions(all, "groups of", 2,
                     {{1}, {1, {1, 4}}, {2, 2}, {3}, {3, 2}, {3, 3}, {3, 1, 2}, {3, 1, 4}, {3, 1, 8}, {4, 2},
                      {5}, {5, 2}, {7}, {7, 2}, {9}});
    add_depthwise(all, {3}, 1);
    add_depthwise(all, {3, 2}, {0, 0, 1, 1});
    add_depthwise(all, {5}, 2);
    add_depthwise(all, {5, 2}, {1, 1, 2, 2});
    // The kernel is one row taller than the plane, and a single pad on top makes up for it, so
    // there is one output per channel: 4 rows and a pad under a kernel of 5.
    for (const Extent size : sizes)
        all.push_back(convolution(name_of("whole plane", {size}, size), {2, 6, size.h, size.w}, 6,
                                  {.kernel = {size.h + 1, size.w}, .pad = {1, 0, 0, 0}, .groups = 6}));
    return all;
}

Cases deconvolution_sizes_cases() {
    Cases all;
    // Naming the type once is enough, since the list's type is deduced from its first element.
    for (const Window& w : {Window{2, 2}, {3, 2}, {3, 3}, {4, 2}, {4, 4}, {8, 4}, {8, 8}, {16, 8}})
        add_deconvolution(all, "spread", {.kernel = w.kernel, .stride = w.stride});
    // With a kernel of 1 and stride 2, three in four output places get no sample, and only the
    // bias is left there.
    for (const Window& w : {Window{1, 2}, {2, 2}, {3, 2}, {3, 3}, {4, 2}, {4, 4}, {8, 4}, {16, 8}})
        add_deconvolution(all, "spread in groups",
                          {.kernel = w.kernel, .stride = w.stride, .groups = 2, .act = Act::prelu});
    add_deconvolution(all, "without the first row", {.kernel = 3, .stride = 2, .pad = {1, 1, 0, 0}});
    add_deconvolution(all, "without the last row", {.kernel = 3, .stride = 2, .pad = {0, 0, 1, 1}});
    add_deconvolution(all, "without the outer rows", {.kernel = 4, .stride = 2, .pad = 1});
    // A kernel of 2 at stride 2 turns one column into two, and the extra 5 make seven. No sample
    // reaches those last five, so they hold the bias alone.
    add_deconvolution(all, "beyond the result", {.kernel = 2, .stride = 2, .out_pad = {0, 0, 3, 5}});
    // Cut at the start and extended at the end: 6 input rows give 5 · 2 + 3 = 13, less 2, plus 5,
    // so 16.
    add_deconvolution(all, "cut, and beyond the result",
                      {.kernel = 3, .stride = 2, .pad = {2, 1, 0, 0}, .out_pad = {0, 0, 5, 3}});
    return all;
}

Cases pooling_sizes_cases() {
    Cases all;
    add_poolings(all, PoolKind::max,
                 {{1, 2}, {1, 4}, {2}, {2, {2, 1}}, {2, 2}, {3}, {3, 2}, {3, 3}, {5}, {7, 3}, {9}, {13}});
    add_poolings(all, PoolKind::average, {{2, 2}, {3}, {3, 2}, {3, 3}, {4}, {{4, 8}, {4, 8}}, {{5, 1}}, {7}});
    return all;
}
