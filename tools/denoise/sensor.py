"""What the denoise network sees of a picture: four planes R, G, G, B in the gamma domain, with a sensor's noise."""
import random
from typing import NamedTuple

import torch

from pictures import GAMMA, log_uniform

FULL_WELL = 9000   # electrons at white, at a gain of 1
WHITE = 16383


class Noise(NamedTuple):
    gain: float
    frames: float = 1        # that were merged
    read: float = 2.5        # electrons
    red: float = 1.9         # white balance
    blue: float = 1.6
    shading: float = 1

    @staticmethod
    def any():
        return Noise(gain=log_uniform(2, 256), frames=log_uniform(1, 6), read=log_uniform(1.2, 5),
                     red=random.uniform(1.2, 2.5), blue=random.uniform(1.2, 2.5), shading=log_uniform(1, 2))


def mosaic(picture):
    red, green, blue = picture
    return torch.stack([red[0::2, 0::2], green[0::2, 1::2], green[1::2, 0::2], blue[1::2, 1::2]])


def with_noise(planes, noise):
    electron = torch.tensor([noise.red, 1, 1, noise.blue]).view(4, 1, 1) * (noise.shading * noise.gain / FULL_WELL)
    variance = (planes * electron + (noise.read * electron) ** 2) / noise.frames
    return planes + variance.sqrt() * torch.randn(planes.shape)


def encoded(planes):
    return ((planes.clamp(0, 1) * WHITE).round() / WHITE) ** (1 / GAMMA)
