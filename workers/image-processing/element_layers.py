"""Takes a picture apart into the things that are in it, for one job: one model finds them, another one selects each, a third one
refines their edges. Leaves a picture for each, where it was found, and a record."""

import hashlib
import json
import sys
from pathlib import Path

import numpy as np
from PIL import Image

# ComfyUI's Python looks in no folder of its own accord.
sys.path.insert(0, str(Path(__file__).parent))

from alpha_matting import AlphaMatter, counts_of, edge_width, regions_of
from element_finder import ElementFinder
from object_selection import ObjectSelector, spread_out
from picture_files import open_picture

MOST = 24
WHOLE = {"x": 0, "y": 0, "width": 100, "height": 100}


def found_in(picture, job):
    """Places are those in the whole picture, also where only a part of it is searched."""
    region = job.get("elementRegion") or WHOLE
    width, height = picture.size
    left, top = region["x"] * width / 100, region["y"] * height / 100
    right, bottom = left + region["width"] * width / 100, top + region["height"] * height / 100
    part = picture.crop([round(edge) for edge in (left, top, max(right, left + 1), max(bottom, top + 1))])
    product = job["products"]["grounding"]
    things = ElementFinder(product["directory"], product["options"]).find(part, job["prompt"].strip())
    for thing in things:
        box = thing["box"]
        for at, side in (("x", "width"), ("y", "height")):
            box[at] = region[at] + box[at] * region[side] / 100
            box[side] *= region[side] / 100
    return things[:MOST]


def alpha_of(colors, selected, matter):
    """A thing that fills the picture, or is a line, has no edge to refine."""
    regions = regions_of(selected, edge_width(selected))
    if all(counts_of(regions).values()):
        return matter.alpha(colors, regions)
    return np.where(selected, np.uint8(255), np.uint8(0))


def main():
    text = Path(sys.argv[sys.argv.index("--job") + 1]).read_text(encoding="utf-8")
    job = json.loads(text)
    folder, products = Path(job["workDir"]), job["products"]
    picture = open_picture(job["source"]).convert("RGB")
    if list(picture.size) != job["dimensions"]:
        sys.exit("IMAGE_LAYER_SOURCE_SIZE_CHANGED")
    record = {"schema": "fabrio.image-element-layers.v1", "jobFingerprint": hashlib.sha256(text.encode()).hexdigest()}
    record.update({"sourceSha256": job["sourceSha256"], "device": "cpu"})

    def finish(status, layers):
        told = json.dumps({**record, "status": status, "layers": layers}, ensure_ascii=False)
        (folder / "element-layers-execution.json").write_text(told, encoding="utf-8")

    things = found_in(picture, job)
    (folder / "element-grounding.json").write_text(json.dumps(things, ensure_ascii=False), encoding="utf-8")
    if not things:
        finish("no-match", [])
        sys.exit("IMAGE_LAYER_NO_MATCH")
    colors = np.asarray(picture)
    plans = ObjectSelector(products["selection"]["directory"]).select(colors, boxes=[thing["box"] for thing in things])
    matter = AlphaMatter(products["matting"]["directory"])
    layers = []
    for number, (thing, plan) in enumerate(zip(things, plans), 1):
        selected = spread_out(plan, picture.size)
        if not selected.any():
            continue
        alpha = alpha_of(colors, selected, matter)
        file = f"found-{number}.png"
        Image.fromarray(np.dstack([np.zeros_like(colors), alpha])).save(folder / file, "PNG")
        layers.append((np.count_nonzero(selected), {"file": file, "name": thing["name"]}))
    # A hat is to be a layer of its own, and not lost in the one of its wearer, who would take its pixels.
    layers = [layer for _, layer in sorted(layers, key=lambda each: each[0])]
    finish("completed" if layers else "no-match", layers)
    if not layers:
        sys.exit("IMAGE_LAYER_NO_MATCH")


main()
