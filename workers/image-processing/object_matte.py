"""Cuts an object out of a picture for one job: a few hints select it, then its edge is refined. Leaves the mask, a record of what
was done, and what a later selection can go on from."""

import base64
import hashlib
import json
import shutil
import sys
from pathlib import Path

import numpy as np
from PIL import Image

# ComfyUI's Python looks in no folder of its own accord.
sys.path.insert(0, str(Path(__file__).parent))

from alpha_matting import INSIDE, OUTSIDE, AlphaMatter, counts_of, edge_width, regions_of
from object_selection import SIDE, ObjectSelector, plan_of, spread_out
from picture_files import open_picture
from pictures import save_mask
from selections import stroked

STATE = "object-selection-state.json"
EXECUTION = "object-matte-execution.json"
# Of each stroke, which is much longer than a hint has to be.
HINTS = 8
HALF = 128


class Work:
    def __init__(self, text):
        self.job = json.loads(text)
        self.folder = Path(self.job["workDir"])
        self.colors = np.asarray(open_picture(self.job["source"]).convert("RGB"))
        self.size = tuple(self.job["dimensions"])
        if self.colors.shape[1::-1] != self.size:
            sys.exit("OBJECT_MATTE_SOURCE_SIZE_CHANGED")
        self.counts = dict.fromkeys(
            ("modelLoads", "selectionImageEncoderCalls", "selectionMaskDecoderCalls", "alphaMattingCalls"), 0
        )
        self.record = {
            "schema": "fabrio.object-alpha-matte.v1",
            "jobFingerprint": hashlib.sha256(text.encode()).hexdigest(),
            "canonicalSourceSha256": self.job["canonicalSourceSha256"],
            "device": "cpu",
            "nativePriorUsed": "state" in self.job.get("selection", {}),
        }

    def count(self, *names):
        for name in names:
            self.counts[name] += 1

    def tell(self, **facts):
        told = {**self.record, **self.counts, **facts}
        (self.folder / EXECUTION).write_text(json.dumps(told), encoding="utf-8")

    def select(self, **hints):
        selector = ObjectSelector(self.job["products"]["selection"]["directory"])
        plan = selector.select(self.colors, **hints)[0]
        self.count("modelLoads", "selectionImageEncoderCalls", "selectionMaskDecoderCalls")
        return plan

    def selected(self):
        """The pixels of the object, what is surely inside and outside, and how both were found."""
        job = self.job
        if "edgeRefinement" in job:
            given = job["edgeRefinement"]
            shutil.copyfile(job["selectionState"], self.folder / STATE)
            selected = mask_in(given["instance"]) >= HALF
            return selected, regions_of(selected, given["edgePixels"]), "vitmatte-edge"
        if "mask" in job:
            return *self.marked(job["mask"]), "sam2-vitmatte-marks"
        selection = job["selection"]
        prior = read_plan(job["selectionState"]) if "selectionState" in job else None
        boxes = [selection["box"]] if "box" in selection else []
        plan = self.select(points=selection["points"], boxes=boxes, prior=prior)
        self.keep(plan)
        selected = spread_out(plan, self.size)
        return selected, regions_of(selected, edge_width(selected)), "sam2-vitmatte"

    def marked(self, mask):
        """An earlier mask that somebody has marked: what lies under a mark is sure."""
        strokes = mask["strokes"]
        before = mask_in(mask["path"], "L" if mask["kind"] == "continuous-mask" else "A")
        points = [
            {**point, "label": stroke["mode"]}
            for stroke in strokes
            for point in stroke["points"][:: -(-len(stroke["points"]) // HINTS)]
        ]
        selected = spread_out(self.select(points=points, prior=plan_of(before)), self.size)
        return selected, stroked(regions_of(selected, edge_width(selected)), strokes, INSIDE, OUTSIDE)

    def keep(self, plan):
        chosen, (width, height) = self.job["products"]["selection"], self.size
        state = {
            "schema": "fabrio.object-selection-state.v1",
            "canonicalSourceSha256": self.job["canonicalSourceSha256"],
            "sourceDimensions": [width, height],
            "selectionProduct": {"productId": chosen["productId"], "files": chosen["files"]},
            "processorGeometry": {
                "orientation": "exif-transposed-rgb",
                "originalSizes": [[height, width]],
                "pixelValuesShape": [1, 3, SIDE, SIDE],
            },
            "shape": list(plan.shape),
            "encoding": "float32-le-base64",
            "data": base64.b64encode(plan.astype("<f4").tobytes()).decode(),
        }
        (self.folder / STATE).write_text(json.dumps(state), encoding="utf-8")


def mask_in(path, channel="L"):
    with open_picture(path) as stored:
        return np.asarray(stored.convert("RGBA").getchannel("A") if channel == "A" else stored.convert("L"))


def read_plan(path):
    state = json.loads(Path(path).read_text(encoding="utf-8"))
    return np.frombuffer(base64.b64decode(state["data"]), "<f4").reshape(state["shape"])


def main():
    work = Work(Path(sys.argv[sys.argv.index("--job") + 1]).read_text(encoding="utf-8"))
    selected, regions, method = work.selected()
    counts = counts_of(regions)
    if not all(counts.values()):
        error = "OBJECT_MATTE_TRIMAP_REQUIRES_THREE_REGIONS"
        work.tell(status="failed-no-retry", error=error, regionCounts=counts)
        sys.exit(error)
    matter = AlphaMatter(work.job["products"]["matting"]["directory"])
    alpha = matter.alpha(work.colors, regions)
    work.count("modelLoads", "alphaMattingCalls")
    save_mask(np.where(selected, np.uint8(255), np.uint8(0)), work.folder / "instance-mask.png")
    Image.fromarray(np.dstack([np.zeros_like(work.colors), alpha])).save(work.job["output"], "PNG")
    work.tell(status="completed", method=method, preprocessingVersion="sam2-square-1024-v1", regionCounts=counts)


main()
