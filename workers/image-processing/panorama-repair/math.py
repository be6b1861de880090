"""Where a place around a pole of a panorama lies in a flat view of that pole, and the other way round."""

import numpy as np


def focal_length(size, field_of_view):
    return size / 2 / np.tan(np.radians(field_of_view) / 2)


def plane_places(size, field_of_view):
    """The angles from the pole, and those around it, for each pixel of a view."""
    at = (np.arange(size, dtype=np.float64) + 0.5 - size / 2) / focal_length(size, field_of_view)
    across, down = np.meshgrid(at, at)
    return np.arctan(np.hypot(across, down)), np.arctan2(down, across)


def sampled(pixels, x, y, wraps=False):
    """Between four pixels; a panorama goes on at its other side."""
    height, width = pixels.shape[:2]
    left, top = np.floor(x).astype(np.int64), np.floor(y).astype(np.int64)
    part_x, part_y = (x - left)[..., None], (y - top)[..., None]

    def column(index):
        return index % width if wraps else np.clip(index, 0, width - 1)

    def row(index):
        return np.clip(index, 0, height - 1)

    upper = pixels[row(top), column(left)] * (1 - part_x) + pixels[row(top), column(left + 1)] * part_x
    lower = pixels[row(top + 1), column(left)] * (1 - part_x) + pixels[row(top + 1), column(left + 1)] * part_x
    return upper * (1 - part_y) + lower * part_y
