"""Finds the subject of a picture with a model of the user, on the processor alone. Run by itself, it prepares the picture from
which a 3D shape is made: the subject, large and in the middle of a white square."""

import argparse
import json
import sys
from pathlib import Path

import numpy as np
from PIL import Image

# ComfyUI's Python looks in no folder of its own accord.
sys.path.insert(0, str(Path(__file__).parent))

from pictures import Picture, digest_of

PROVIDERS = ["CPUExecutionProvider"]
MOST_PIXELS = 64_000_000
SIDE = 1024
SUBJECT_SHARE = 0.85
VISIBLE = 16


def foreground_alpha(colors, model, profile):
    """How much of each pixel belongs to the subject, from 0 to 255, and what the model ran on."""
    try:
        import onnxruntime
    except ImportError:
        sys.exit("IMAGE_FOREGROUND_DEPENDENCY_MISSING")
    height, width = colors.shape[:2]
    shown, place = model_view(Image.fromarray(np.ascontiguousarray(colors)), profile)
    session = onnxruntime.InferenceSession(str(model), providers=PROVIDERS)
    answer = session.run(None, {session.get_inputs()[0].name: model_input(shown, profile)})[0]
    values = np.asarray(answer, np.float32)
    values = values.reshape(-1, *values.shape[-2:])[0]
    if profile.get("outputActivation", "none") == "sigmoid":
        values = 1 / (1 + np.exp(-values))
    if profile["outputNormalization"] == "minmax":
        values = (values - values.min()) / max(float(values.max() - values.min()), 1e-6)
    if not np.isfinite(values).all():
        sys.exit("IMAGE_FOREGROUND_ANSWER_INVALID")
    mask = Image.fromarray(np.rint(np.clip(values, 0, 1) * 255).astype(np.uint8))
    mask = mask.resize((profile["inputSize"],) * 2, Image.Resampling.BILINEAR).crop(place)
    return np.asarray(mask.resize((width, height), Image.Resampling.LANCZOS)), session.get_providers()


def model_view(picture, profile):
    """The square that the model is shown, and where the picture lies in it."""
    side = profile["inputSize"]
    if profile["resize"] == "stretch":
        return picture.resize((side, side), Image.Resampling.LANCZOS), (0, 0, side, side)
    scale = side / max(picture.size)
    width, height = (max(1, round(length * scale)) for length in picture.size)
    left, top = (side - width) // 2, (side - height) // 2
    square = Image.new("RGB", (side, side))
    square.paste(picture.resize((width, height), Image.Resampling.LANCZOS), (left, top))
    return square, (left, top, left + width, top + height)


def model_input(shown, profile):
    values = np.asarray(shown, np.float32)
    values /= 255 if profile["normalization"] == "zero-one" else max(float(values.max()), 1e-6)
    values = (values - np.float32(profile["mean"])) / np.float32(profile["std"])
    return values.transpose(2, 0, 1)[None].astype(np.float32)


def subject_in_square(picture, alpha):
    rows, columns = np.flatnonzero((alpha >= VISIBLE).any(axis=1)), np.flatnonzero((alpha >= VISIBLE).any(axis=0))
    if not len(rows):
        sys.exit("IMAGE_FOREGROUND_SUBJECT_MISSING")
    subject = Image.fromarray(picture.with_alpha(alpha)).crop((columns[0], rows[0], columns[-1] + 1, rows[-1] + 1))
    scale = SIDE * SUBJECT_SHARE / max(subject.size)
    subject = subject.resize([max(1, round(length * scale)) for length in subject.size], Image.Resampling.LANCZOS)
    square = Image.new("RGBA", (SIDE, SIDE), "white")
    square.alpha_composite(subject, ((SIDE - subject.width) // 2, (SIDE - subject.height) // 2))
    return square.convert("RGB")


def main():
    parser = argparse.ArgumentParser()
    for name in ("source", "source-sha256", "output", "model", "model-profile-json"):
        parser.add_argument(f"--{name}", required=True)
    options = parser.parse_args()
    profile = json.loads(options.model_profile_json)
    picture = Picture(options.source, MOST_PIXELS, options.source_sha256)
    if picture.has_transparency:
        alpha, providers, method = picture.alpha, PROVIDERS, "source-alpha"
    elif not Path(options.model).is_file():
        sys.exit("IMAGE_FOREGROUND_MODEL_MISSING")
    else:
        alpha, providers = foreground_alpha(picture.colors, options.model, profile)
        method = profile["method"]
    subject_in_square(picture, alpha).save(options.output, "PNG")
    prepared = digest_of(Path(options.output).read_bytes())
    told = {"schema": "fabrio.image-shape-reference.v1", "sourceSha256": picture.sha256, "preparedSha256": prepared}
    print(json.dumps({**told, "method": method, "providers": providers}))


if __name__ == "__main__":
    main()
