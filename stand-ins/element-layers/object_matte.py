"""Selects what has the colour of the points to keep, and not that of the points to leave. Speaks the files of the real program."""

import base64
import hashlib
import json
import sys
from pathlib import Path

import numpy as np
from PIL import Image

text = Path(sys.argv[2]).read_text(encoding="utf-8")
job = json.loads(text)
folder = Path(job["workDir"])
width, height = job["dimensions"]
pixels = np.asarray(Image.open(job["source"]).convert("RGB"))
selection = job.get("selection", {"points": []})


def alike(label):
    found = np.zeros((height, width), bool)
    for point in selection["points"]:
        if point["label"] == label:
            row, column = int(point["y"] * (height - 1) / 100), int(point["x"] * (width - 1) / 100)
            found |= (pixels == pixels[row, column]).all(axis=2)
    return found


if "edgeRefinement" in job:
    selected = np.asarray(Image.open(job["edgeRefinement"]["instance"]).convert("L")) > 0
elif selection["points"]:
    selected = alike("keep") & ~alike("erase")
else:
    selected = np.asarray(Image.open(job["mask"]["path"]).convert("L")) > 0

record = {"schema": "fabrio.object-alpha-matte.v1", "jobFingerprint": hashlib.sha256(text.encode()).hexdigest()}
record.update({"canonicalSourceSha256": job["canonicalSourceSha256"], "device": "cpu"})
foreground = int(selected.sum())
if foreground == width * height:
    counts = {"modelLoads": 1, "selectionImageEncoderCalls": 1, "selectionMaskDecoderCalls": 1, "alphaMattingCalls": 0}
    record.update({**counts, "status": "failed-no-retry", "error": "OBJECT_MATTE_TRIMAP_REQUIRES_THREE_REGIONS"})
    record.update({"nativePriorUsed": "state" in selection})
    record["regionCounts"] = {"background": 0, "unknown": 1, "foreground": foreground - 1}
else:
    alpha = np.where(selected, np.uint8(255), np.uint8(0))
    Image.fromarray(np.dstack([pixels, alpha])).save(job["output"])
    Image.fromarray(alpha).save(folder / "instance-mask.png")
    state = {"schema": "fabrio.object-selection-state.v1", "canonicalSourceSha256": job["canonicalSourceSha256"]}
    chosen = job["products"]["selection"]
    state.update({"sourceDimensions": [width, height], "encoding": "float32-le-base64", "shape": [1, 2]})
    state["selectionProduct"] = {"productId": chosen["productId"], "files": chosen["files"]}
    state["processorGeometry"] = {"orientation": "exif-transposed-rgb", "originalSizes": [[height, width]]}
    state["processorGeometry"]["pixelValuesShape"] = [1, 3, 1024, 1024]
    state["data"] = base64.b64encode(np.array([0.5, foreground], "<f4").tobytes()).decode()
    (folder / "object-selection-state.json").write_text(json.dumps(state))
    record.update({"status": "completed", "method": "same-colour", "preprocessingVersion": "same-colour-v1"})
(folder / "object-matte-execution.json").write_text(json.dumps(record))
sys.exit(0 if record["status"] == "completed" else "the selection has too few regions")
