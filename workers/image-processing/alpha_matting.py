"""Finds how much of each pixel along the edge of an object belongs to it, with the user's ViTMatte, on the processor."""

import numpy as np
from PIL import Image

from pictures import resized
from selections import widened
from weights import load_whole

OUTSIDE, OPEN, INSIDE = 0, 128, 255
# The model cuts its input into squares of this side.
STEP = 32
# It needs memory for the square of what it sees.
MOST_PIXELS = 1024 * 1024
# Around the object, to see what is behind it. In pixels.
SURROUNDINGS = 32
# Of the longer side of the object: so far from its edge hair and blur may reach.
EDGE_SHARE = 0.015
NARROWEST, WIDEST = 3, 64


def edge_width(selected):
    rows, columns = np.nonzero(selected)
    if not rows.size:
        return NARROWEST
    longer = max(np.ptp(rows), np.ptp(columns)) + 1
    return int(np.clip(round(longer * EDGE_SHARE), NARROWEST, WIDEST))


def regions_of(selected, edge):
    """Sure inside, sure outside, and what lies open between. A thin object keeps at least its heart."""
    mask = np.where(selected, np.uint8(255), np.uint8(0))
    outside = widened(mask, edge) == 0
    while not (inside := widened(255 - mask, edge) == 0).any() and edge > 1:
        edge //= 2
    regions = np.full(mask.shape, OPEN, np.uint8)
    regions[outside], regions[inside] = OUTSIDE, INSIDE
    return regions


def counts_of(regions):
    names = {"background": OUTSIDE, "unknown": OPEN, "foreground": INSIDE}
    return {name: int(np.count_nonzero(regions == value)) for name, value in names.items()}


class AlphaMatter:
    def __init__(self, directory):
        import torch
        from transformers import VitMatteForImageMatting

        self.torch = torch
        self.model = load_whole(VitMatteForImageMatting, directory)

    def alpha(self, colors, regions):
        """From 0 to 255. Only what lies open is decided by the model."""
        rows, columns = (np.nonzero((regions == OPEN).any(axis))[0] for axis in (1, 0))
        part = tuple(slice(max(0, int(at[0]) - SURROUNDINGS), int(at[-1]) + SURROUNDINGS) for at in (rows, columns))
        shown, known = colors[part], regions[part]
        height, width = known.shape
        scale = min(1, (MOST_PIXELS / (height * width)) ** 0.5)
        size = max(1, int(width * scale)), max(1, int(height * scale))
        found = resized(self.ask(resized(shown, size), resized_regions(known, size)), (width, height))
        alpha = np.where(regions == INSIDE, np.uint8(255), np.uint8(0))
        alpha[part] = np.where(known == OPEN, found, known)
        return alpha

    def ask(self, colors, regions):
        height, width = regions.shape
        picture = np.float32(colors) / 255 * 2 - 1
        given = np.dstack([picture, np.float32(regions) / 255])
        given = np.pad(given, ((0, -height % STEP), (0, -width % STEP), (0, 0)))
        with self.torch.inference_mode():
            answer = self.model(pixel_values=self.torch.from_numpy(np.ascontiguousarray(given.transpose(2, 0, 1)[None])))
        alpha = answer.alphas.float().numpy()[0, 0, :height, :width]
        return np.rint(np.clip(alpha, 0, 1) * 255).astype(np.uint8)


def resized_regions(regions, size):
    return np.asarray(Image.fromarray(regions).resize(size, Image.Resampling.NEAREST))
