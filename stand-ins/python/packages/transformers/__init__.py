"""Stands for Transformers: models that go by colours, with the calls and the shapes of the real ones."""

import json
import re
from pathlib import Path
from types import SimpleNamespace

import numpy as np
from torch import from_numpy


class Model:
    @classmethod
    def from_pretrained(cls, directory, *, local_files_only, use_safetensors, output_loading_info, **options):
        assert local_files_only and use_safetensors and output_loading_info
        names = {file.name for file in Path(directory).iterdir()}
        assert {"model.safetensors", "config.json", "preprocessor_config.json"} <= names, names
        missing = ["mask_decoder"] if (Path(directory) / "model.safetensors").read_text() == "half" else []
        return cls(), {"missing_keys": missing, "mismatched_keys": [], "unexpected_keys": []}

    def eval(self):
        return self


class Sam2Model(Model):
    """Selects what has the colour of the places to keep, or of the middle of a box, and not that of the places to leave."""

    def __call__(
        self, pixel_values, input_points=None, input_labels=None, input_boxes=None, input_masks=None, multimask_output=True
    ):
        assert pixel_values.shape == (1, 3, 1024, 1024) and pixel_values.dtype == np.float32
        seen = np.asarray(pixel_values)[0, :, ::4, ::4]
        count = 1 if input_boxes is None else input_boxes.shape[1]
        plans = np.full((1, count, 3 if multimask_output else 1, 256, 256), -9, np.float32)
        scores = np.zeros(plans.shape[:3], np.float32)
        # The likeliest of three is not the first.
        scores[..., -1] = 1
        for index in range(count):
            marks = []
            if input_points is not None:
                assert input_points.shape[:2] == (1, count) and input_labels.dtype == np.int64
                marks += [(x, y, label == 1) for (x, y), label in zip(input_points[0, index], input_labels[0, index])]
            if input_boxes is not None:
                left, top, right, bottom = input_boxes[0, index]
                marks.append(((left + right) / 2, (top + bottom) / 2, True))
            chosen = np.zeros((256, 256), bool)
            if input_masks is not None:
                assert input_masks.shape == (1, 1, 256, 256)
                chosen |= np.asarray(input_masks)[0, 0] > 0
            for x, y, keeps in sorted(marks, key=lambda mark: not mark[2]):
                color = seen[:, min(255, int(y) // 4), min(255, int(x) // 4)]
                alike = (np.abs(seen - color[:, None, None]) < 0.2).all(0)
                chosen = chosen | alike if keeps else chosen & ~alike
            plans[0, index, -1][chosen] = 9
        return SimpleNamespace(pred_masks=from_numpy(plans), iou_scores=from_numpy(scores))


class VitMatteForImageMatting(Model):
    """What is open belongs half to the object."""

    def __call__(self, pixel_values):
        height, width = pixel_values.shape[2:]
        assert pixel_values.shape[:2] == (1, 4) and height % 32 == width % 32 == 0
        return SimpleNamespace(alphas=pixel_values[:, 3:])


class AutoProcessor:
    """Letters stand for tokens."""

    @classmethod
    def from_pretrained(cls, directory, *, local_files_only):
        assert local_files_only
        return cls()

    def __call__(self, text, images, return_tensors):
        assert return_tensors == "pt" and len(text) == len(images) == 1 and "<|image_pad|>" in text[0]
        letters = from_numpy(np.array([[ord(letter) for letter in text[0]]]))
        return {"input_ids": letters, "pixel_values": from_numpy(np.asarray(images[0], np.float32))}

    def batch_decode(self, tokens, skip_special_tokens):
        return ["".join(map(chr, row)) for row in np.asarray(tokens)]


class Qwen3VLForConditionalGeneration(Model):
    """Finds things by their colour: "red" and "blue"."""

    def generate(self, input_ids, pixel_values, max_new_tokens, do_sample):
        assert not do_sample
        asked = json.loads(found.group()) if (found := re.search('"[^"]*"', "".join(map(chr, input_ids[0])))) else "red blue"
        things = []
        for name, channel in (("red", 0), ("blue", 2)):
            rows, columns = np.nonzero(np.asarray(pixel_values)[..., channel] > 200)
            if name in asked.split() and rows.size:
                height, width = pixel_values.shape[:2]
                edges = columns.min() / width, rows.min() / height, (columns.max() + 1) / width, (rows.max() + 1) / height
                things.append({"bbox_2d": [round(edge * 1000) for edge in edges], "label": name})
        answer = f"```json\n{json.dumps(things)}\n```"[:max_new_tokens]
        return from_numpy(np.array([[*input_ids[0], *map(ord, answer)]]))
