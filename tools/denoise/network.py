"""The denoise network in torch. src/ai/denoise_network.cpp describes the same layers, in the same order."""
import math

import torch
import torch.nn.functional as F
from torch import nn

# Small differences matter: the first layer sees them larger, and the last one's result counts less.
MAGNIFIED = 8


class Up(nn.Module):
    """A 2 x 2 deconvolution of stride 2, in a form that trains several times as fast as ConvTranspose2d."""

    def __init__(self, inputs, outputs):
        super().__init__()
        self.weight = nn.Parameter((torch.randn(outputs, inputs, 1, 1) / math.sqrt(4 * inputs)).repeat(1, 1, 2, 2))
        self.bias = nn.Parameter(torch.zeros(outputs))

    def forward(self, x):
        weight = self.weight.permute(0, 2, 3, 1).reshape(-1, x.shape[1], 1, 1)
        return F.pixel_shuffle(F.conv2d(x, weight, self.bias.repeat_interleave(4)), 2)


def conv(inputs, outputs, stride=1):
    return nn.Conv2d(inputs, outputs, 3, stride, padding=1)


class Network(nn.Module):
    def __init__(self):
        super().__init__()
        self.first = conv(4, 16)
        self.to_half, self.at_half = conv(16, 32, stride=2), conv(32, 32)
        self.to_quarter, self.at_quarter = conv(32, 48, stride=2), conv(48, 48)
        self.from_quarter, self.back_at_half = Up(48, 32), conv(32, 32)
        self.from_half, self.back_at_full = Up(32, 16), conv(16, 16)
        self.last = conv(16, 4)
        nn.init.zeros_(self.last.weight)
        nn.init.zeros_(self.last.bias)
        self.to(memory_format=torch.channels_last)

    def forward(self, x):
        x = x.contiguous(memory_format=torch.channels_last)
        full = self.first(MAGNIFIED * x).relu_()
        half = self.at_half(self.to_half(full).relu_()).relu_()
        quarter = self.at_quarter(self.to_quarter(half).relu_()).relu_()
        half = self.back_at_half(self.from_quarter(quarter) + half).relu_()
        full = self.back_at_full(self.from_half(half) + full).relu_()
        return x + self.last(full) / MAGNIFIED

    @torch.no_grad()
    def round_to_halves(self, examples):
        """Returns the library's file. For each layer: its weights (output, input, row, column), its biases, and the
        lowest and highest of its results for the examples, by which nets of 8 bits are scaled.

        MAGNIFIED is part of those numbers. Afterwards this network computes with exactly them."""
        ranges = {}
        hooks = [layer.register_forward_hook(lambda layer, _, y: ranges.update({layer: torch.stack(y.aminmax())}))
                 for layer in self.children()]
        self(examples)
        for hook in hooks:
            hook.remove()

        stored = b""
        for layer in self.children():
            on_input = MAGNIFIED if layer is self.first else 1
            on_output = 1 / MAGNIFIED if layer is self.last else 1
            parts = [(layer.weight, on_input * on_output), (layer.bias, on_output), (ranges[layer], on_output)]
            for values, factor in parts:
                halves = (values * factor).half()
                values.copy_(halves.float() / factor)
                stored += halves.contiguous().numpy().astype("<f2").tobytes()
        return stored
