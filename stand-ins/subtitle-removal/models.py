"""Fills every hole with red, and keeps count in a file beside its weights."""

import numpy as np


def load_repair(weights):
    def repair(colors, mask):
        with open(f"{weights}.fills", "a", encoding="utf-8") as log:
            log.write(".")
        return np.where(mask[..., None] > 0, np.uint8([255, 0, 0]), colors)

    return repair
