"""Fills parts of a picture from what is around them. The model is the user's; here is what it is shown, and where its answer
goes."""

import importlib
import json
import sys
import types

import numpy as np
from PIL import Image

from picture_files import open_picture
from pictures import blended, digest_of, resized
from selections import brushed

LEAST_CONTEXT = 64


class Repair:
    """`model` is given colours and a mask of what to fill (255), and answers colours of the same size."""

    def __init__(self, model, maximum_side):
        self.model = model
        self.maximum_side = maximum_side

    def fill(self, colors, mask):
        """The colours with the masked part filled in; the rest is as it was."""
        rows, columns = np.flatnonzero(mask.any(axis=1)), np.flatnonzero(mask.any(axis=0))
        if not len(rows):
            return colors
        context = max(LEAST_CONTEXT, (rows[-1] - rows[0]) // 2, (columns[-1] - columns[0]) // 2)
        top, left = max(0, rows[0] - context), max(0, columns[0] - context)
        place = (slice(top, rows[-1] + context + 1), slice(left, columns[-1] + context + 1))
        part, hole = colors[place], mask[place]
        height, width = hole.shape
        scale = min(1, self.maximum_side / max(width, height))
        size = (max(1, round(width * scale)), max(1, round(height * scale)))
        shown = resized(part, size)
        small = np.asarray(Image.fromarray(hole).resize(size, Image.Resampling.BOX))
        answer = np.asarray(self.model(shown, np.where(small > 0, np.uint8(255), np.uint8(0))))
        if answer.shape != shown.shape or answer.dtype != np.uint8:
            sys.exit("IMAGE_REPAIR_ANSWER_INVALID")
        result = colors.copy()
        result[place] = blended(part, resized(answer, (width, height)), hole)
        return result


def erase(job, repair):
    picture, recipe = job.picture, job.recipe
    mask = brushed(picture.size, recipe["maskStrokes"], recipe["eraseMaskPadding"])
    if not mask.any():
        sys.exit("IMAGE_PROCESSING_SELECTION_EMPTY")
    job.tell(method="masked-repair", outsidePixelsPreserved=True)
    job.write_result(np.dstack([repair.fill(picture.on_white(), mask), np.maximum(picture.alpha, mask)]))


def outpaint(job, repair):
    geometry, picture = job.get("geometry"), job.picture
    left, top = geometry["left"], geometry["top"]
    right = geometry["width"] - left - geometry["sourceWidth"]
    bottom = geometry["height"] - top - geometry["sourceHeight"]
    borders = ((top, bottom), (left, right))
    canvas = np.pad(picture.on_white(), (*borders, (0, 0)), "edge")
    hole = np.pad(np.zeros(picture.alpha.shape, np.uint8), borders, constant_values=255)
    filled = repair.fill(canvas, hole)
    job.tell(method="extended-canvas-repair", geometry=geometry)
    job.write_result(resized(filled, (geometry["outputWidth"], geometry["outputHeight"])))


def repair_poles(job, load):
    """What was filled in for one pole is kept with a record: a job that is asked again only composes it."""
    recipe, colors = job.recipe, job.picture.colors
    projection = load_projection(job.get("projectionDirectory"))
    repair = None
    for pole in recipe["poles"]:
        patch = kept_patch(job, pole)
        if patch is None:
            repair = repair or load()
            patch = new_patch(job, pole, projection, repair)
        circle = (recipe["fieldOfView"], recipe["radiusDegrees"], recipe["featherDegrees"])
        colors = projection.stickers.lay_on_pole(colors, patch, pole, *circle)
    job.tell(method="panorama-pole-repair", poles=recipe["poles"])
    job.write_result(np.dstack([colors, job.picture.alpha]))


def load_projection(folder):
    """The three files of the folder, as modules that know each other."""
    name = "panorama_projection"
    package = types.ModuleType(name)
    package.__path__ = [folder]
    sys.modules[name] = package
    for part in ("math", "cutout", "stickers"):
        setattr(package, part, importlib.import_module(f"{name}.{part}"))
    return package


def record_of(job, pole):
    return job.folder / f"pole-{pole}.json"


def kept_patch(job, pole):
    record, file = record_of(job, pole), job.folder / f"pole-{pole}.png"
    if not record.is_file():
        return None
    try:
        told = json.loads(record.read_text(encoding="utf-8"))
    except ValueError:  # The disk was full, or the power went, while it was written.
        return None
    if told.get("status") != "completed" or not file.is_file() or digest_of(file.read_bytes()) != told.get("sha256"):
        return None
    with open_picture(file) as stored:
        return np.asarray(stored.convert("RGB"))


def new_patch(job, pole, projection, repair):
    recipe, record, file = job.recipe, record_of(job, pole), job.folder / f"pole-{pole}.png"
    record.write_text(json.dumps({"status": "started", "pole": pole}), encoding="utf-8")
    view_of = (recipe["fieldOfView"], recipe["patchSize"])
    view = projection.cutout.cut_out_pole(job.picture.colors, pole, *view_of)
    away, _ = projection.math.plane_places(recipe["patchSize"], recipe["fieldOfView"])
    hole = np.where(np.degrees(away) <= recipe["radiusDegrees"], np.uint8(255), np.uint8(0))
    patch = repair.fill(view, hole)
    Image.fromarray(patch).save(file, "PNG")
    told = {"status": "completed", "pole": pole, "sha256": digest_of(file.read_bytes())}
    record.write_text(json.dumps(told), encoding="utf-8")
    return patch
