"""The user's LaMa model, which fills holes in pictures from what is around them: as TorchScript or as ONNX, on the processor."""

import numpy as np
from PIL import Image

# The model halves its input this often.
STEP = 8


def load_repair(weights):
    """Answers what takes colours and a mask of the holes (255), and gives colours of the same size."""
    return load_onnx(weights) if weights.lower().endswith(".onnx") else load_torch(weights)


def prepared(colors, mask):
    """As the model wants them: from 0 to 1, channels first."""
    picture = colors.astype(np.float32).transpose(2, 0, 1)[None] / 255
    return picture, (mask > 0).astype(np.float32)[None, None]


def colors_of(answer):
    """Some exports answer shares, others whole colours."""
    values = np.asarray(answer, np.float32)[0].transpose(1, 2, 0)
    return np.rint(np.clip(values if values.max() > 2 else values * 255, 0, 255)).astype(np.uint8)


def load_torch(weights):
    import torch

    model = torch.jit.load(weights, map_location="cpu").eval()

    def repair(colors, mask):
        height, width = mask.shape
        borders = ((0, -height % STEP), (0, -width % STEP))
        picture, holes = prepared(np.pad(colors, (*borders, (0, 0)), "symmetric"), np.pad(mask, borders))
        with torch.inference_mode():
            answer = model(torch.from_numpy(picture), torch.from_numpy(holes))
        return colors_of(answer.numpy())[:height, :width]

    return repair


def load_onnx(weights):
    import onnxruntime

    session = onnxruntime.InferenceSession(weights, providers=["CPUExecutionProvider"])
    picture_input, mask_input = session.get_inputs()
    sides = picture_input.shape[2:]
    fixed = tuple(reversed(sides)) if all(isinstance(side, int) for side in sides) else None

    def repair(colors, mask):
        height, width = mask.shape
        size = fixed or (width + -width % STEP, height + -height % STEP)
        shown = np.asarray(Image.fromarray(colors).resize(size, Image.Resampling.LANCZOS))
        holes = np.asarray(Image.fromarray(mask).resize(size, Image.Resampling.NEAREST))
        picture, holes = prepared(shown, holes)
        answer = session.run(None, {picture_input.name: picture, mask_input.name: holes})[0]
        return np.asarray(Image.fromarray(colors_of(answer)).resize((width, height), Image.Resampling.LANCZOS))

    return repair
