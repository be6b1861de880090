"""Finds things in a picture by their names, with the user's Qwen3-VL, on the processor."""

import json
import re

from PIL import Image

from weights import load_whole

# Places in its answers, whatever the size of the picture.
SCALE = 1000
# How the model was taught to be spoken to; the picture comes first.
SAID = "<|im_start|>user\n<|vision_start|><|image_pad|><|vision_end|>{text}<|im_end|>\n<|im_start|>assistant\n"
ASK = "Locate {what} in this picture. Report the bounding box and a short label of each in JSON format. {naming}"
ALL = "each major visible element, the people and objects but not the background,"
FOUND = re.compile(r'\{[^{}]*"bbox_2d"[^{}]*\}')
LONGEST_NAME = 80
# Two boxes that share so much of their surface are of one thing.
ALIKE = 0.9


class ElementFinder:
    def __init__(self, directory, options):
        import torch
        from transformers import AutoProcessor, Qwen3VLForConditionalGeneration

        self.torch = torch
        self.options = options
        self.processor = AutoProcessor.from_pretrained(directory, local_files_only=True)
        self.model = load_whole(Qwen3VLForConditionalGeneration, directory, shared="lm_head", dtype="auto")

    def find(self, picture, names):
        """Each thing with its box, in percentages of the picture. Without names it is everything that stands out."""
        naming = "Label them as they are called here." if names else "Write the labels in Chinese."
        text = ASK.format(what=f"every instance of: {json.dumps(names, ensure_ascii=False)}" if names else ALL, naming=naming)
        given = self.processor(text=[SAID.format(text=text)], images=[self.fitted(picture)], return_tensors="pt")
        with self.torch.inference_mode():
            answer = self.model.generate(**given, max_new_tokens=self.options["maximumNewTokens"], do_sample=False)
        told = answer[:, given["input_ids"].shape[1] :]
        return things_in(self.processor.batch_decode(told, skip_special_tokens=True)[0])

    def fitted(self, picture):
        scale = min(1, (self.options["maximumVisualPixels"] / (picture.width * picture.height)) ** 0.5)
        size = [max(32, int(side * scale)) for side in picture.size]
        return picture.resize(size, Image.Resampling.LANCZOS)


def things_in(answer):
    """An answer that was cut off still holds whole things."""
    things = []
    for part in FOUND.findall(answer):
        try:
            told = json.loads(part)
            left, top, right, bottom = (min(max(float(edge), 0), SCALE) * 100 / SCALE for edge in told["bbox_2d"])
            name = str(told.get("label", "")).strip()[:LONGEST_NAME]
        except (TypeError, ValueError):
            continue
        box = {"x": left, "y": top, "width": right - left, "height": bottom - top}
        if name and box["width"] > 0 and box["height"] > 0 and all(shared(box, each["box"]) < ALIKE for each in things):
            things.append({"name": name, "box": box})
    return things


def shared(one, other):
    """Of the surface that both cover together."""
    across, down = (
        max(0, min(one[at] + one[side], other[at] + other[side]) - max(one[at], other[at]))
        for at, side in (("x", "width"), ("y", "height"))
    )
    both = across * down
    return both / (one["width"] * one["height"] + other["width"] * other["height"] - both)
