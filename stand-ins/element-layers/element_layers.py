"""Finds what the prompt names by colour: "red" and "blue". Speaks the files of the real program."""

import hashlib
import json
import sys
from pathlib import Path

import numpy as np
from PIL import Image

text = Path(sys.argv[2]).read_text(encoding="utf-8")
job = json.loads(text)
folder = Path(job["workDir"])
pixels = np.asarray(Image.open(job["source"]).convert("RGBA"))
layers = []
for name, channel in (("red", 0), ("blue", 2)):
    alpha = np.where(pixels[..., channel] > 200, np.uint8(255), np.uint8(0))
    if name in (job["prompt"] or "red blue").split() and alpha.any():
        Image.fromarray(np.dstack([pixels[..., :3], alpha])).save(folder / f"found-{name}.png")
        layers.append({"file": f"found-{name}.png", "name": name})
record = {"schema": "fabrio.image-element-layers.v1", "jobFingerprint": hashlib.sha256(text.encode()).hexdigest()}
record.update({"device": "cpu", "status": "completed" if layers else "no-match", "layers": layers})
(folder / "element-layers-execution.json").write_text(json.dumps(record))
(folder / "element-grounding.json").write_text(json.dumps([layer["name"] for layer in layers]))
sys.exit(0 if layers else 1)
