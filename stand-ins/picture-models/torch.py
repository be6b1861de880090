"""Stands for PyTorch where only its tensors are needed: NumPy's arrays under its names."""

import contextlib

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
