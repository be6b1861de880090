"""Lays a flat view of a pole back onto its panorama: whole near the pole, fading out towards a circle. Beyond it nothing
changes."""

import numpy as np

from .math import focal_length, sampled


def lay_on_pole(panorama, view, pole, field_of_view, radius, feather):
    height, width = panorama.shape[:2]
    size = view.shape[0]
    rows = min(height // 2, int(np.ceil(np.radians(radius) / np.pi * height)))
    away = (np.arange(rows) + 0.5) / height * np.pi
    around = (np.arange(width) + 0.5) / width * 2 * np.pi - np.pi
    distance = (np.tan(away) * focal_length(size, field_of_view))[:, None]
    x = distance * np.cos(around) + size / 2 - 0.5
    y = distance * np.sin(around) + size / 2 - 0.5
    share = np.clip((radius - np.degrees(away)) / feather, 0, 1)[:, None, None]
    result = panorama.copy()
    # A view onto the array: what is written into it is written into the result.
    cap = (result if pole == "zenith" else result[::-1])[:rows]
    cap[...] = np.rint(sampled(view, x, y) * share + cap * (1 - share)).astype(np.uint8)
    return result
