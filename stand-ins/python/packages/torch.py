"""Stands for PyTorch where only its tensors are needed: NumPy's arrays under its names."""

import contextlib
import json

import numpy as np

inference_mode = contextlib.nullcontext


class Tensor(np.ndarray):
    def float(self):
        return self.astype(np.float32)

    def numpy(self):
        return np.asarray(self)


def from_numpy(array):
    if not isinstance(array, np.ndarray):
        raise TypeError(f"expected np.ndarray (got {type(array).__name__})")
    return array.view(Tensor)


def is_tensor(value):
    return isinstance(value, Tensor)


def load(file, map_location, weights_only):
    """Its files are texts here: the name of each value, and its numbers."""
    assert weights_only
    with open(file, encoding="utf-8") as stored:
        return {name: {part: from_numpy(np.array(values)) for part, values in voice.items()} for name, voice in json.load(stored).items()}
