"""Turns the trained portrait network into C++: its weights, and portrait_scores() of src/ai/portrait/network.h.

    python3 tools/convert_portrait.py build/models/selfie_segmentation.tflite portrait_scores.cpp

The result differs from the file in three ways: it takes B, G, R; it has no last sigmoid, but a channel of zeros before
the score, so that a softmax gives the same; and it takes any side that is a multiple of 16.
"""
import sys
from itertools import product
from pathlib import Path

import tflite
from tflite import PADDING_SAME, PADDING_VALID, Unknown

PLAIN_OPTIONS = {"activation": 0, "dilation_w": 1, "dilation_h": 1, "multiplier": 1, "corners": False, "centres": True}
NUMBERS_IN_A_LINE = 6

SOURCE = """\
// Written by tools/convert_portrait.py. The weights are those of the package that NOTICE names.
#include "ai/portrait/network.h"
#include "ops/convolution/convolution.h"
#include "ops/elements/elements.h"
#include "ops/windows/windows.h"

using namespace ops;

namespace {{
{arrays}
}}

Tensor portrait_scores(NetBuilder& b, Tensor {input}, float input_scale) {{
    std::vector<float> first_weights(std::begin({first_weights}), std::end({first_weights}));
    for (float& weight : first_weights) weight *= input_scale;
    const auto twice = [&](Tensor x) {{ return Extent(2 * b.shape(x).h, 2 * b.shape(x).w); }};
{calls}
    return {output};
}}
"""


def expect(holds, step, what):
    if not holds:
        raise Unknown(f"{step.kind} into tensor {step.output}: expected {what}")


def channels_first(tensor):
    """Weights as output channel, input channel, row, column."""
    outputs, rows, columns, inputs = tensor.shape
    return [tensor.values[((o * rows + y) * columns + x) * inputs + i]
            for o, i, y, x in product(range(outputs), range(inputs), range(rows), range(columns))]


class Converter:
    """Has a method for each kind of step, which returns its call."""

    def __init__(self, model):
        if len(model.inputs) != 1 or len(model.outputs) != 1:
            raise Unknown("several inputs or outputs")
        self.model = model
        self.constants = {i: tensor for i, tensor in enumerate(model.tensors) if tensor.values}
        self.names = {model.inputs[0]: "picture"}       # of the tensors that the net works out
        self.arrays, self.calls, self.first_weights = [], [], None

    def source(self):
        *steps, last = self.model.steps
        expect(last.kind == "logistic" and last.output == self.model.outputs[0], last, "a sigmoid at the end")
        expect(steps[-1].kind == "deconv" and last.inputs == (steps[-1].output,), last, "a deconvolution before it")
        for step in steps:
            self.translate(step)
        return SOURCE.format(arrays="\n".join(self.arrays), calls="\n".join(self.calls), input="picture",
                             output=self.names[steps[-1].output], first_weights=self.first_weights)

    def translate(self, step):
        for name, plain in PLAIN_OPTIONS.items():
            expect(step.options.get(name, plain) == plain, step, f"{name} {plain}")
        if step.kind == "dequantize":
            expect(step.inputs[0] in self.constants, step, "a constant")
            self.constants[step.output] = self.constants[step.inputs[0]]
        elif step.kind == "relu":
            expect(step.output in self.names, step, "a convolution that nothing else reads")
        else:
            call = getattr(self, step.kind)(step)
            self.names[step.output] = f"t{step.output}"
            self.calls.append(f"    const Tensor t{step.output} = {call};")

    def operand(self, step, i=0):
        expect(step.inputs[i] in self.names, step, "an input that a step before has written")
        return self.names[step.inputs[i]]

    def constant(self, step, i):
        expect(len(step.inputs) > i and step.inputs[i] in self.constants, step, "constant weights and a bias")
        return self.constants[step.inputs[i]]

    def shape(self, place):
        return self.model.tensors[place].shape

    def readers(self, place):
        return [step for step in self.model.steps if place in step.inputs]

    def array(self, name, values):
        numbers = [f"{value:.8e}f" for value in values]
        lines = (", ".join(numbers[i:i + NUMBERS_IN_A_LINE]) for i in range(0, len(numbers), NUMBERS_IN_A_LINE))
        self.arrays.append(f"const float {name}[] = {{\n    " + ",\n    ".join(lines) + "};")
        return name

    def convolution(self, step, weights, groups):
        _, kernel, columns, _ = self.constant(step, 1).shape
        stride = step.options["stride_h"]
        expect(kernel == columns and kernel % 2 and stride == step.options["stride_w"] and stride in (1, 2), step,
               "an odd square kernel, and a stride of 1 or 2")
        expect(step.options["padding"] == PADDING_SAME or kernel == stride == 1, step, "pads that keep the size")
        # Sides are even wherever the stride is 2. The odd pad goes to the bottom and right.
        pads = max(kernel - stride, 0)
        before, after = pads // 2, pads - pads // 2
        options = f".kernel = {kernel}, .stride = {stride}, .pad = {{{before}, {before}, {after}, {after}}}"
        options += f", .groups = {groups}"
        readers = self.readers(step.output)
        if [reader.kind for reader in readers] == ["relu"]:
            options += ", .act = Act::relu"
            self.names[readers[0].output] = f"t{step.output}"
        bias = self.array(f"bias{step.output}", self.constant(step, 2).values)
        return f"conv(b, {self.operand(step)}, {{{options}}}, {weights}, {bias})"

    def conv(self, step):
        weights, name = self.constant(step, 1), f"weights{step.output}"
        if step.inputs[0] != self.model.inputs[0]:
            return self.convolution(step, self.array(name, channels_first(weights)), 1)
        expect(weights.shape[3] == 3 and self.readers(step.inputs[0]) == [step], step, "to read R, G, B alone")
        swapped = [weights.values[pixel + c] for pixel in range(0, len(weights.values), 3) for c in (2, 1, 0)]
        self.first_weights = self.array(name, channels_first(tflite.Tensor(weights.shape, swapped)))
        return self.convolution(step, "first_weights", 1)

    def depthwise_conv(self, step):
        weights = self.constant(step, 1)
        return self.convolution(step, self.array(f"weights{step.output}", channels_first(weights)), weights.shape[3])

    def deconv(self, step):
        weights = self.constant(step, 1)
        expect(self.readers(step.output) == self.model.steps[-1:] and weights.shape[:3] == (1, 2, 2) and
               step.options["stride_h"] == step.options["stride_w"] == 2, step, "the score, from blocks of 2 x 2")
        both = self.array(f"weights{step.output}", [0.0] * len(weights.values) + channels_first(weights))
        bias = self.array(f"bias{step.output}", [0.0, *self.constant(step, 2).values])
        return f"deconv(b, {self.operand(step)}, {{.kernel = 2, .stride = 2}}, {both}, {bias})"

    def average_pool(self, step):
        window = step.options["window_h"], step.options["window_w"]
        expect(window == self.shape(step.inputs[0])[1:3] and step.options["padding"] == PADDING_VALID, step,
               "the whole plane")
        return f"pool(b, {self.operand(step)}, {{.kind = PoolKind::average, .whole_plane = true}})"

    def resize_bilinear(self, step):
        doubled = tuple(2 * side for side in self.shape(step.inputs[0])[1:3])
        expect(self.constant(step, 1).values == doubled, step, "twice the size")
        return f"resize_bilinear(b, {self.operand(step)}, twice({self.operand(step)}), Samples::in_the_middle)"

    def add(self, step):
        expect(self.shape(step.inputs[0]) == self.shape(step.inputs[1]), step, "inputs of one shape")
        return f"eltwise(b, {{{self.operand(step)}, {self.operand(step, 1)}}}, Combine::sum)"

    def mul(self, step):
        expect(self.shape(step.inputs[1]) == (1, 1, 1, self.shape(step.inputs[0])[3]), step, "one factor a channel")
        return f"eltwise(b, {{{self.operand(step)}, {self.operand(step, 1)}}}, Combine::product)"

    def logistic(self, step):
        return f"sigmoid(b, {self.operand(step)})"

    def hard_swish(self, step):
        return f"hardswish(b, {self.operand(step)})"


if __name__ == "__main__":
    if len(sys.argv) != 3:
        sys.exit(__doc__)
    try:
        Path(sys.argv[2]).write_text(Converter(tflite.read(Path(sys.argv[1]).read_bytes())).source())
    except Unknown as unknown:
        sys.exit(f"{sys.argv[1]}: {unknown}")
