"""Takes a picture apart into its left and its right half. Speaks the files of the real program."""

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
if not pixels[..., :3].any():
    sys.exit("Generated head mask is empty")
middle = pixels.shape[1] // 2
layers = []
for number, (name, part) in enumerate([("hair", slice(None, middle)), ("face", slice(middle, None))], 1):
    layer = np.zeros_like(pixels)
    layer[:, part] = pixels[:, part]
    file = folder / f"restored-{number}.png"
    Image.fromarray(layer).save(file)
    layers.append({"file": file.name, "name": name, "sha256": hashlib.sha256(file.read_bytes()).hexdigest()})
record = {"schema": "fabrio.see-through.v1", "jobFingerprint": hashlib.sha256(text.encode()).hexdigest()}
record.update({"sourceSha256": job["sourceSha256"], "device": "cpu", "layers": layers})
(folder / "element-layers-execution.json").write_text(json.dumps(record))
