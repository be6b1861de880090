"""Selects objects in a picture from a few hints, with the user's SAM 2.1, on the processor."""

import numpy as np
from PIL import Image

from weights import load_whole

# The model sees every picture as a square of this side.
SIDE = 1024
MEAN = np.float32([0.485, 0.456, 0.406])
DEVIATION = np.float32([0.229, 0.224, 0.225])
# What it answers, and takes to go on from.
PLAN = (256, 256)
# In its own measure: how sure a mask that somebody has drawn is.
SURE = 8


class ObjectSelector:
    def __init__(self, directory):
        import torch
        from transformers import Sam2Model

        self.torch = torch
        self.model = load_whole(Sam2Model, directory, shared="prompt_encoder.shared_embedding")

    def select(self, colors, points=(), boxes=(), prior=None):
        """One plan for each box, or one for all hints together: above 0 lies the object. Places are percentages."""
        place = SIDE / 100
        hints = {}
        if len(points):
            hints["input_points"] = [[[[point["x"] * place, point["y"] * place] for point in points]]]
            hints["input_labels"] = [[[int(point["label"] == "keep") for point in points]]]
        if len(boxes):
            hints["input_boxes"] = [[edges_of(box, place) for box in boxes]]
        if prior is not None:
            hints["input_masks"] = prior[None, None]
        # A single point may mean a button or the whole coat: then the model says which it thinks likelier.
        is_open = len(points) == 1 and not len(boxes) and prior is None
        given = {name: self.tensor(value, whole=name == "input_labels") for name, value in hints.items()}
        with self.torch.inference_mode():
            answer = self.model(pixel_values=self.tensor(seen(colors)), **given, multimask_output=is_open)
        plans, scores = answer.pred_masks.float().numpy()[0], answer.iou_scores.float().numpy()[0]
        return np.stack([found[score.argmax()] for found, score in zip(plans, scores)]).astype(np.float32)

    def tensor(self, values, whole=False):
        return self.torch.from_numpy(np.ascontiguousarray(values, np.int64 if whole else np.float32))


def edges_of(box, place):
    right, bottom = box["x"] + box["width"], box["y"] + box["height"]
    return [edge * place for edge in (box["x"], box["y"], right, bottom)]


def seen(colors):
    picture = Image.fromarray(np.ascontiguousarray(colors)).resize((SIDE, SIDE), Image.Resampling.BILINEAR)
    return ((np.asarray(picture, np.float32) / 255 - MEAN) / DEVIATION).transpose(2, 0, 1)[None]


def spread_out(plan, size):
    """Which pixels of the picture belong to the object."""
    return np.asarray(Image.fromarray(plan).resize(size, Image.Resampling.BILINEAR)) > 0


def plan_of(mask):
    """A mask as the model would have answered it."""
    small = Image.fromarray(mask).resize(PLAN, Image.Resampling.BILINEAR)
    return (np.asarray(small, np.float32) / 255 - 0.5) * 2 * SURE
