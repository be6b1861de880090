"""A flat view of a pole, as a camera would see it that looks straight up or down."""

import numpy as np

from .math import plane_places, sampled


def cut_out_pole(panorama, pole, field_of_view, size):
    height, width = panorama.shape[:2]
    away, around = plane_places(size, field_of_view)
    x = (around + np.pi) / (2 * np.pi) * width - 0.5
    y = away / np.pi * height - 0.5
    if pole == "nadir":
        y = height - 1 - y
    return np.rint(sampled(panorama, x, y, wraps=True)).astype(np.uint8)
