"""How good a denoise network is, on photographs that it hasn't learnt from."""
import math

import torch
import torch.nn.functional as F

import pictures
import sensor

GAINS = [2, 4, 16, 48, 128]
LIGHT = 0.5


def computed_network(x, threshold=0.017, for_colours=1.3):
    """What can be had without training: cuts off what is small in the frequencies of 3 x 3 cells."""
    hadamard = torch.tensor([[1, 1, 1, 1], [1, -1, 1, -1], [1, 1, -1, -1], [1, -1, -1, 1]]) / 2
    cosine = torch.cos(math.pi / 3 * torch.outer(torch.arange(3.0), torch.arange(3) + 0.5))
    cosine = F.normalize(cosine, dim=1)
    basis = torch.einsum("hs,uy,vx->huvsyx", hadamard, cosine, cosine).reshape(36, 4, 3, 3)
    cut = threshold * torch.outer(torch.tensor([1] + 3 * [for_colours]), torch.tensor([0.0] + 8 * [1])).view(36, 1, 1)
    found = F.conv2d(F.pad(x, 4 * [2], mode="replicate"), basis)
    return F.conv2d(found - found.clamp(-cut, cut), basis.transpose(0, 1).flip(2, 3)) / 9


def decibels(result, clean):
    return -10 * math.log10(F.mse_loss(result.clamp(0, 1), clean))


@torch.no_grad()
def print_table(network, photographs):
    torch.manual_seed(0)
    print("dB in the gamma domain: input / computed network / trained network")
    print(f"{'gain':16}" + "".join(f"{gain:>18}" for gain in GAINS))

    def print_row(name, row):
        print(f"{name:16}" + "".join("    {:4.1f}/{:4.1f}/{:4.1f}".format(*cell) for cell in row))

    table = []
    for name, file in photographs.items():
        picture = pictures.through_lens(pictures.read(file), shrink=2, blur_px=0.6)
        rows, columns = (side // 8 * 8 for side in picture.shape[1:])
        planes = sensor.mosaic(LIGHT * picture[:, :rows, :columns])
        clean = sensor.encoded(planes)[None]
        frames = [sensor.encoded(sensor.with_noise(planes, sensor.Noise(gain)))[None] for gain in GAINS]
        table.append([[decibels(result, clean) for result in (noisy, computed_network(noisy), network(noisy))]
                      for noisy in frames])
        print_row(name, table[-1])
    print_row("mean", torch.tensor(table).mean(0).tolist())
