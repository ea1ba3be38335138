"""Pictures without noise for the denoise network to learn from: linear R, G, B as (3, rows, columns), 1 is white."""
import math
import random
import string

import numpy
import torch
import torch.nn.functional as F
from PIL import Image, ImageDraw, ImageFont

FOLDERS = ["backgrounds", "wallpapers"]
FONTS = ["DejaVuSans.ttf", "DejaVuSans-Bold.ttf", "DejaVuSerif.ttf", "DejaVuSansMono.ttf"]
GAMMA = 2.2
BLUR_PX = (0.4, 0.8)
PATCH_PX = 96


def log_uniform(low, high):
    return math.exp(random.uniform(math.log(low), math.log(high)))


def photographs(share):
    """{name: file}. A motif that comes in several sizes counts once, or it would be both learnt and measured."""
    found = {}
    files = [file for folder in FOLDERS for file in (share / folder).rglob("*.jpg") if file.stem != "screenshot"]
    for file in sorted(files, key=lambda file: file.stat().st_size):
        name = file.parents[2].name if file.parents[1].name == "contents" else file.stem.split("_")[0]
        found[name] = file
    return dict(sorted(found.items()))


def read(file):
    codes = torch.from_numpy(numpy.array(Image.open(file).convert("RGB"))).permute(2, 0, 1)
    return (codes / 255) ** GAMMA


def through_lens(picture, shrink, blur_px):
    """Shrinking takes out the noise and the blocks that the file came with."""
    small = F.interpolate(picture[None], scale_factor=1 / shrink, mode="bilinear", antialias=True)
    bell = torch.exp(-0.5 * (torch.arange(-2, 3) / blur_px) ** 2)
    bell /= bell.sum()
    return F.conv2d(small, torch.outer(bell, bell).expand(3, 1, 5, 5), groups=3)[0].contiguous()


def colour(light):
    spread = random.choice([1.05, 1.4, 1.4, 3])
    return light * torch.tensor([log_uniform(1 / spread, spread), 1, log_uniform(1 / spread, spread)])


def drawing():
    """What a town at night has and wallpapers haven't: straight edges, wires, windows, signs, small lights."""
    side, finer, colours, lights = 1536, 3, 256, 16
    sheet = Image.new("L", (side, side), lights)
    pen = ImageDraw.Draw(sheet)
    pen.fontmode = "1"   # the sheet holds numbers of colours, which must not be mixed
    count, largest = int(log_uniform(300, 2500)), log_uniform(60, 300)
    for size in sorted((log_uniform(6, largest) for _ in range(count)), reverse=True):
        x, y, ink = random.uniform(0, side), random.uniform(0, side), random.randrange(colours)
        box = [x, y, x + size, y + size * log_uniform(0.3, 3)]
        corners = [(x + random.uniform(-size, size), y + random.uniform(-size, size)) for _ in range(3)]
        kind = random.choice(["box", "box", "ellipse", "triangle", "line", "text"])
        if kind == "box":
            pen.rectangle(box, ink)
        elif kind == "ellipse":
            pen.ellipse(box, ink)
        elif kind == "triangle":
            pen.polygon(corners, ink)
        elif kind == "line":
            pen.line([(x + 3 * (u - x), y + 3 * (v - y)) for u, v in corners], ink, random.randint(2, 9))
        else:
            word = "".join(random.choices(string.ascii_letters + string.digits, k=random.randint(2, 8)))
            pen.text((x, y), word, ink, ImageFont.truetype(random.choice(FONTS), random.randint(20, 90)))
    darkest = log_uniform(0.002, 0.15)
    palette = torch.stack([colour(log_uniform(1, 10) if ink < lights else log_uniform(darkest, 0.7))
                           for ink in range(colours)])
    picture = palette[torch.from_numpy(numpy.array(sheet)).long()].permute(2, 0, 1)
    return through_lens(picture, finer, random.uniform(*BLUR_PX))


def flat():
    light = random.choices([0, log_uniform(0.0005, 1), 2], weights=[1, 16, 1])[0]
    tint = torch.tensor(3 * [light]) if random.random() < 0.4 else colour(light)
    return tint.view(3, 1, 1).expand(3, PATCH_PX, PATCH_PX)


def lamps():
    """Clipped lights, round or square, sharp or soft, on a dark or black ground."""
    picture = colour(random.choice([0, log_uniform(0.0005, 0.1)])).view(3, 1, 1)
    places = torch.arange(PATCH_PX)
    for _ in range(random.randint(1, 3)):
        down = (places - random.uniform(0, PATCH_PX)).abs().view(-1, 1)
        across = (places - random.uniform(0, PATCH_PX)).abs().view(1, -1)
        distance = torch.hypot(down, across) if random.random() < 0.7 else torch.maximum(down, across)
        edge_px = random.choice([0.01, random.uniform(*BLUR_PX), log_uniform(0.4, 3)])
        inside = torch.special.ndtr((log_uniform(1.5, 45) - distance) / edge_px)
        picture = picture + inside * colour(log_uniform(1, 12)).view(3, 1, 1)
    return picture


class Patches:
    """Cuts patches out of pictures, the more often the more texture they have."""

    GRID_PX = 32
    PLAIN, BUSY = 0.002, 0.02   # mean steps between neighbours, in the gamma domain: nothing counts less, or more

    def __init__(self, pictures):
        self.pictures, self.places, textures = [], [], []
        for picture in pictures:
            green = picture[1:2] ** (1 / GAMMA)
            steps = (green[:, 1:, 1:] - green[:, :-1, 1:]).abs() + (green[:, 1:, 1:] - green[:, 1:, :-1]).abs()
            texture = F.avg_pool2d(steps / 2, PATCH_PX + self.GRID_PX, self.GRID_PX)[0].clamp(self.PLAIN, self.BUSY)
            self.places += [(len(self.pictures), *place) for place in numpy.ndindex(*texture.shape)]
            self.pictures.append(picture.half())
            textures.append(texture.flatten() / math.sqrt(texture.numel()))   # large pictures don't rule
        self.cumulated = torch.cat(textures).double().cumsum(0).tolist()

    def cut(self):
        index, row, column = random.choices(self.places, cum_weights=self.cumulated)[0]
        top, left = (self.GRID_PX * place + random.randrange(self.GRID_PX) for place in (row, column))
        patch = self.pictures[index][:, top:top + PATCH_PX, left:left + PATCH_PX].float()
        patch = patch.flip([axis for axis in (1, 2) if random.random() < 0.5])
        patch = patch.transpose(1, 2) if random.random() < 0.5 else patch
        patch = patch[random.sample(range(3), 3)] if random.random() < 0.3 else patch
        # A sensor's colours are mostly paler than a screen's.
        patch = torch.lerp(patch, patch.mean(0, keepdim=True), max(0, random.uniform(-0.5, 0.6)))
        return patch * colour(log_uniform(1 / 11, 4)).view(3, 1, 1)
