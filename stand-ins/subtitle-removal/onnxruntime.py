"""Stands for ONNX Runtime and its models: what is nearly white is text, and holes are filled with grey."""

from types import SimpleNamespace

import numpy as np


class SessionOptions:
    pass


class InferenceSession:
    def __init__(self, weights, options=None, providers=()):
        self.fills = "repair" in weights

    def get_inputs(self):
        names = ["image", "mask"] if self.fills else ["x"]
        return [SimpleNamespace(name=name, shape=[1, 3, "height", "width"]) for name in names]

    def run(self, _, given):
        if self.fills:
            return [np.where(given["mask"] > 0, np.float32(0.5), given["image"])]
        text = given["x"].mean(1, keepdims=True) > 2
        # The real one marks whole lines.
        for reach in (1, 2, 4, 8, 16):
            text[..., reach:] |= text[..., :-reach]
            text[..., :-reach] |= text[..., reach:]
        return [text.astype(np.float32)]
