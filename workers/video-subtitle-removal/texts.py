"""Finds lines of text with the user's detector."""

import cv2
import numpy as np

MEAN = np.float32([0.485, 0.456, 0.406])
DEVIATION = np.float32([0.229, 0.224, 0.225])
# The model halves its input so often.
STEP = 32
LARGEST = 960
TEXT = 0.3
# The model marks the heart of a line; its letters reach so much further, in heights of what it marks.
WIDER = 0.6
# Specks, in pixels of what the model saw.
SMALLEST = 3


class TextFinder:
    def __init__(self, weights, settings):
        import onnxruntime

        options = onnxruntime.SessionOptions()
        options.intra_op_num_threads = settings["threads"]
        self.session = onnxruntime.InferenceSession(weights, options, providers=["CPUExecutionProvider"])
        self.input = self.session.get_inputs()[0].name

    def __call__(self, picture):
        """Answers boxes: left, top, right and bottom edge."""
        height, width = picture.shape[:2]
        scale = min(1, LARGEST / max(height, width))
        size = [max(STEP, round(side * scale / STEP) * STEP) for side in (width, height)]
        shown = (cv2.resize(picture, size).astype(np.float32) / 255 - MEAN) / DEVIATION
        answer = self.session.run(None, {self.input: np.ascontiguousarray(shown.transpose(2, 0, 1)[None])})[0]
        marked = (np.asarray(answer)[0, 0] > TEXT).astype(np.uint8)
        across, down = width / size[0], height / size[1]
        for x, y, wide, high, _ in cv2.connectedComponentsWithStats(marked)[2][1:]:
            if min(wide, high) < SMALLEST:
                continue
            more = high * WIDER
            edges = (x - more) * across, (y - more) * down, (x + wide + more) * across, (y + high + more) * down
            yield [int(np.clip(edge, 0, side)) for edge, side in zip(edges, (width, height, width, height))]
