"""Stands for PyTorch where only its tensors are needed: NumPy's arrays under its names."""

import contextlib
import json

import numpy as np

inference_mode = contextlib.nullcontext
float32 = "float32"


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


class _C:
    class PyTorchFileReader:
        """Finds the parts of an archive also where Python doesn't, such as behind a second end."""

        def __init__(self, file):
            self.content = file.read()

        def get_all_records(self):
            return [name for name in ("constants.pkl", "data.pkl") if name.encode() in self.content]


def load(file, map_location, weights_only):
    """Its files are texts here. Lists of numbers become tensors."""
    assert weights_only

    def read(value):
        if isinstance(value, dict):
            return {name: read(part) for name, part in value.items()}
        return from_numpy(np.array(value)) if isinstance(value, list) else value

    with open(file, encoding="utf-8") as stored:
        return read(json.load(stored))
