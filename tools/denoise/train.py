#!/usr/bin/python3
"""Trains the denoise network, writes its weights into the library's sources, and measures it.

    apt install python3-torch python3-numpy python3-pil fonts-dejavu-core \\
        mate-backgrounds plasma-workspace-wallpapers lomiri-wallpapers-20.04 ukui-wallpapers
    MALLOC_MMAP_THRESHOLD_=1000000000 MALLOC_TRIM_THRESHOLD_=1000000000 tools/denoise/train.py build/denoise.pt

Without the two variables most of the time goes into page faults. A run that was interrupted goes on from its
checkpoint; with --steps 0 the checkpoint is only written out and measured. Neither build nor tests need any of this.
"""
import argparse
import math
import pathlib
import random
import time

import torch
import torch.nn.functional as F

import measure
import pictures
import sensor
from network import Network
from optimiser import Orthogonal

PROJECT = pathlib.Path(__file__).resolve().parents[2]
WEIGHTS = PROJECT / "src/ai/denoise_weights.f16"
EXPECTED = PROJECT / "tests/ai/denoise_network_expected.inc"

HELD_BACK = 5                 # one photograph in so many
DRAWINGS = 60
PHOTOGRAPHED, DRAWN = 11, 3   # patches in a step, beside a flat one and one of lamps
LEARNING_RATE = 0.001
WARM_UP_STEPS = 300
LONGEST_GRADIENT = 50
ERROR_FLOOR = 1e-6            # 60 dB: beyond it a patch has little to gain
EARLY_FLOOR_FACTOR = 10       # else the patches without noise teach a young network to do nothing
WORST_SAMPLE_SHARE = 0.02
CHECKPOINT_STEPS = 1000
EXAMPLE_STEPS = 8


def batch(photographed, drawn):
    """Noisy patches and their clean ones. Flat patches keep the borders right, lamps keep rings away."""
    scenes = [(photographed.cut(), 0.04) for _ in range(PHOTOGRAPHED)] + [(drawn.cut(), 0.08) for _ in range(DRAWN)]
    scenes += [(pictures.flat(), 0.5), (pictures.lamps(), 0.5)]
    noisy, clean = [], []
    for picture, share_without_noise in scenes:
        planes = sensor.mosaic(picture)
        clean.append(planes)
        noisy.append(planes if random.random() < share_without_noise else sensor.with_noise(planes, sensor.Noise.any()))
    return sensor.encoded(torch.stack(noisy)), sensor.encoded(torch.stack(clean))


def loss_db(result, clean, floor):
    """Each patch's error counts in dB, so that strong noise doesn't rule."""
    squares = (result - clean).square()
    # On plain ground a single wrong corner shows, though the mean hardly notices it.
    worst = F.pad(squares[PHOTOGRAPHED + DRAWN:].amax((1, 2, 3)), (PHOTOGRAPHED + DRAWN, 0))
    return 10 * torch.log10(squares.mean((1, 2, 3)) + WORST_SAMPLE_SHARE * worst + floor).mean()


def train(network, optimiser, steps, files, checkpoint):
    photographed = pictures.Patches(
        pictures.through_lens(picture, shrink, random.uniform(*pictures.BLUR_PX))
        for picture in map(pictures.read, files) for shrink in (2, 3, 4.5))
    drawn = pictures.Patches(pictures.drawing() for _ in range(DRAWINGS))
    losses, start = [], time.monotonic()
    for step in steps:
        cosine = (1 + math.cos(math.pi * step / steps.stop)) / 2
        noisy, clean = batch(photographed, drawn)
        loss = loss_db(network(noisy), clean, ERROR_FLOOR * EARLY_FLOOR_FACTOR ** cosine)
        optimiser.zero_grad(set_to_none=True)
        loss.backward()
        torch.nn.utils.clip_grad_norm_(network.parameters(), LONGEST_GRADIENT)
        optimiser.step(LEARNING_RATE * min(1, (step + 1) / WARM_UP_STEPS) * cosine)
        losses.append(loss.item())
        if len(losses) == CHECKPOINT_STEPS or step + 1 == steps.stop:
            unfinished = checkpoint.with_suffix(".new")
            torch.save((step + 1, network.state_dict(), optimiser.state_dict()), unfinished)
            unfinished.replace(checkpoint)
            print(f"step {step + 1}: {-sum(losses) / len(losses):.2f} dB after {time.monotonic() - start:.0f} s",
                  flush=True)
            losses.clear()


def examples():
    random.seed(0)
    torch.manual_seed(0)
    drawn = pictures.Patches(pictures.drawing() for _ in range(EXAMPLE_STEPS))
    return torch.cat([batch(drawn, drawn)[0] for _ in range(EXAMPLE_STEPS)])


@torch.no_grad()
def expected_numbers(network):
    """For the test of the library's network, which makes the same input."""
    rows, columns, in_a_line = 8, 12, 12
    index = torch.arange(4 * rows * columns)
    planes = (0.2 + index % columns / 40 + index * 7919 % 101 / 500).view(1, 4, rows, columns)
    lines = network(planes).reshape(-1, in_a_line).tolist()
    return ("// Written by tools/denoise/train.py: what torch makes of the test's input, plane by plane.\n" +
            "".join(" ".join(f"{value:.6f}," for value in line) + "\n" for line in lines))


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("checkpoint", type=pathlib.Path)
    parser.add_argument("--steps", type=int, default=70000)
    parser.add_argument("--threads", type=int, default=1)
    parser.add_argument("--share", type=pathlib.Path, default="/usr/share", help="where the wallpapers are installed")
    arguments = parser.parse_args()
    torch.set_flush_denormal(True)
    torch.set_num_threads(arguments.threads)

    photographs = pictures.photographs(arguments.share)
    if not photographs:
        parser.error(f"no wallpapers in {arguments.share}")
    held_back = dict(list(photographs.items())[HELD_BACK - 1::HELD_BACK])

    torch.manual_seed(0)
    network, done = Network(), 0
    optimiser = Orthogonal(network.parameters())
    if arguments.checkpoint.exists():
        done, weights, moments = torch.load(arguments.checkpoint)
        network.load_state_dict(weights)
        optimiser.load_state_dict(moments)
    if done < arguments.steps:
        random.seed(done)
        torch.manual_seed(done)
        files = [file for name, file in photographs.items() if name not in held_back]
        train(network, optimiser, range(done, arguments.steps), files, arguments.checkpoint)

    WEIGHTS.write_bytes(network.round_to_halves(examples()))
    EXPECTED.write_text(expected_numbers(network))
    measure.print_table(network, held_back)


if __name__ == "__main__":
    main()
