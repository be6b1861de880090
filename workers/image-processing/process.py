"""Changes a picture for one job: cuts out its subject, mends, extends or composes it. Models only take part where a job names
one; every pixel that a job doesn't ask to change stays as it is."""

import argparse
import importlib.util
import json
import sys
from pathlib import Path

import numpy as np
from PIL import Image

# ComfyUI's Python looks in no folder of its own accord.
sys.path.insert(0, str(Path(__file__).parent))

from picture_files import open_picture
from pictures import Picture, blended, digest_of, resized, save_mask
from repair import Repair, erase, outpaint, repair_poles
from selections import feathered, selection_of, stroked

OPAQUE = 128


class Job:
    def __init__(self, path):
        self.given = json.loads(Path(path).read_text(encoding="utf-8"))
        self.folder = Path(self.given["workDir"])
        self.recipe = self.given["recipe"]
        self.picture = Picture(self.given["source"], self.given["maximumPixels"], self.given["sourceSha256"])
        self.outputs = []
        self.mask = None
        self.provenance = {"device": "cpu"}

    def get(self, name):
        return self.given.get(name)

    def edited(self):
        return Picture(self.given["editedSource"], self.given["maximumPixels"], self.given["editedSha256"])

    def write(self, role, file, pixels, **more):
        self.picture.save(pixels, self.folder / file)
        height, width = pixels.shape[:2]
        self.outputs.append({"role": role, "file": file, "width": width, "height": height, **more})

    def write_result(self, pixels):
        self.write(self.recipe["operation"], "result.png", pixels)

    def tell(self, **facts):
        self.provenance.update(facts)

    def report(self):
        told = {
            "version": 1,
            "sourceSha256": self.given["sourceSha256"],
            "provenance": self.provenance,
            "outputs": self.outputs,
            **({"mask": self.mask} if self.mask else {}),
        }
        (self.folder / "result.json").write_text(json.dumps(told, ensure_ascii=False), encoding="utf-8")


def load_module(path, name):
    spec = importlib.util.spec_from_file_location(name, path)
    module = importlib.util.module_from_spec(spec)
    spec.loader.exec_module(module)
    return module


# The subject of a picture


def mask_from(path, channel, size):
    with open_picture(path) as stored:
        if stored.size != size:
            sys.exit("IMAGE_PROCESSING_MASK_SIZE_CHANGED")
        return np.asarray(stored.convert("RGBA").getchannel("A") if channel == "alpha" else stored.convert("L"))


def subject_mask(job):
    """How much of each pixel belongs to the subject, and how that was found."""
    picture, recipe = job.picture, job.recipe
    external, base = job.get("externalMask"), job.get("maskSource")
    if external:
        job.tell(method=external["method"], maskBackendId=external["backendId"])
        job.tell(preprocessingVersion=external["preprocessingVersion"])
        return mask_from(external["path"], external["channel"], picture.size)
    if recipe.get("foregroundCorrections"):
        data = Path(base["path"]).read_bytes()
        if digest_of(data) != base["sha256"]:
            sys.exit("IMAGE_PROCESSING_MASK_CHANGED")
        channel = "luminance" if base["kind"] == "continuous-mask" else "alpha"
        job.tell(method="corrected-mask", preprocessingVersion=base["preprocessingVersion"])
        if base.get("modelSha256"):
            job.tell(modelSha256=base["modelSha256"])
        return stroked(mask_from(base["path"], channel, picture.size), recipe["foregroundCorrections"]["strokes"], 255, 0)
    if picture.has_transparency:
        job.tell(method="source-alpha", preprocessingVersion="source-alpha-v1")
        return picture.alpha
    profile = job.get("foregroundProfile")
    foreground = load_module(job.get("foregroundModule"), "foreground")
    mask, providers = foreground.foreground_alpha(picture.colors, job.get("foregroundModel"), profile)
    job.tell(method=profile["method"], preprocessingVersion=profile["preprocessingVersion"])
    # Of the weights that are there, whatever was declared.
    job.tell(modelSha256=digest_of(Path(job.get("foregroundModel")).read_bytes()), providers=providers)
    return mask


def cut_out(job):
    picture = job.picture
    mask = subject_mask(job)
    save_mask(mask, job.folder / "foreground-mask.png")
    width, height = picture.size
    job.mask = {"file": "foreground-mask.png", "width": width, "height": height}
    # What was invisible before can't become visible.
    visible = np.minimum(mask, picture.alpha)
    if job.recipe.get("removeBgEdge") == "clean":
        visible = np.where(visible >= OPAQUE, np.uint8(255), np.uint8(0))
    return visible


def remove_background(job):
    job.write("foreground", "result.png", job.picture.with_alpha(cut_out(job)))


def split_foreground(job):
    picture = job.picture
    foreground = cut_out(job)
    job.write("foreground", "foreground.png", picture.with_alpha(foreground))
    job.write("background", "background.png", picture.with_alpha(picture.alpha - foreground))


def element_layers(job):
    """From the back to the front. What no element covers becomes a layer of its own when it was asked for, or when all elements
    were: together they then show the whole picture."""
    picture, recipe, found = job.picture, job.recipe, job.get("elementLayers")
    layers, remaining = [], picture.alpha.copy()
    for layer in found["layers"]:
        if found["reconstructed"]:
            pixels = Picture(job.folder / layer["file"], job.given["maximumPixels"]).pixels
        else:
            alpha = np.minimum(mask_from(job.folder / layer["file"], "alpha", picture.size), remaining)
            remaining -= alpha
            pixels = picture.with_alpha(alpha)
        layers.append((pixels, {"name": layer["name"]} if layer.get("name") else {}))
    for number, (pixels, more) in enumerate(layers, 1):
        job.write(f"element-{number}", f"element-{number}.png", pixels, **more)
    keeps_rest = recipe.get("includeElementBackground", not recipe.get("prompt"))
    if keeps_rest and not found["reconstructed"] and remaining.any():
        rest = picture.with_alpha(remaining)
        job.write("remaining-background", "remaining-background.png", rest)
        layers.insert(0, (rest, {}))
    preview = Image.new("RGBA", picture.size)
    for pixels, _ in layers:
        preview.alpha_composite(Image.fromarray(pixels))
    job.write("layer-preview", "layer-preview.png", np.asarray(preview))
    job.tell(method="element-layers", hiddenBackgroundReconstructed=bool(found["reconstructed"]))


# Parts of a picture that a model edits: what it is shown, and what is taken from its answer


def selected(job):
    mask = selection_of(job.picture, job.recipe)
    count = int(np.count_nonzero(mask))
    if count == 0:
        sys.exit("IMAGE_PROCESSING_SELECTION_EMPTY")
    job.tell(sourceDimensions=list(job.picture.size), selectionMaskSha256=digest_of(mask.tobytes()))
    return mask, count


def preview_selection(job):
    mask, count = selected(job)
    job.tell(method="selection-mask", selectedPixels=count)
    job.write_result(mask)


def annotation_reference(job):
    """A model changes what is transparent."""
    mask, _ = selected(job)
    job.tell(method="source-image-with-alpha-region-mask")
    job.write_result(np.dstack([job.picture.on_white(), 255 - mask]))


def annotation_composite(job):
    picture, edited = job.picture, job.edited()
    job.tell(outsidePixelsPreserved=True, editedSha256=job.get("editedSha256"))
    bounds = job.recipe.get("replacementPixelBounds")
    if bounds:
        pixels = picture.pixels.copy()
        rows = slice(bounds["y"], bounds["y"] + bounds["height"])
        pixels[rows, bounds["x"] : bounds["x"] + bounds["width"]] = edited.pixels
        job.tell(method="existing-asset-cell-replacement", resampled=False, featherInsidePixels=0)
        job.tell(sourceDimensions=list(picture.size))
        return job.write_result(pixels)
    mask, _ = selected(job)
    if job.get("referenceFrame"):
        job.tell(referenceFrame=job.get("referenceFrame"), workDimensions=job.get("workDimensions"))
    share = feathered(mask)
    colors = blended(picture.colors, resized(edited.on_white(), picture.size), share)
    job.tell(method="edited-region-composite")
    return job.write_result(np.dstack([colors, np.maximum(picture.alpha, share)]))


def canvas_in_frame(geometry, frame):
    """Where the extended picture lies in the canvas of a model that keeps its proportions."""
    width, height = geometry["outputWidth"], geometry["outputHeight"]
    scale = min(frame["width"] / width, frame["height"] / height)
    across, down = max(1, round(width * scale)), max(1, round(height * scale))
    left, top = (frame["width"] - across) // 2, (frame["height"] - down) // 2
    return {"x": left, "y": top, "width": across, "height": down}


def tell_extension(job):
    geometry, frame = job.get("geometry"), job.get("referenceFrame")
    job.tell(geometry=geometry)
    if not frame:
        return None
    mapping = canvas_in_frame(geometry, job.get("workDimensions"))
    job.tell(referenceFrame=frame, modelCanvasMapping=mapping)
    return mapping


def outpaint_reference(job):
    geometry, padding = job.get("geometry"), job.get("referencePadding")
    inner = geometry["inner"]
    canvas = np.zeros((geometry["outputHeight"], geometry["outputWidth"], 4), np.uint8)
    canvas[..., :3] = padding["color"] if padding else 255
    source = resized(job.picture.on_white(), (inner["width"], inner["height"]))
    place = (slice(inner["y"], inner["y"] + inner["height"]), slice(inner["x"], inner["x"] + inner["width"]))
    canvas[place] = np.dstack([source, np.full(source.shape[:2], 255, np.uint8)])
    mapping = tell_extension(job)
    job.tell(method="source-image-with-alpha-outer-mask")
    if not mapping:
        return job.write_result(canvas)
    frame = job.get("workDimensions")
    framed = np.zeros((frame["height"], frame["width"], 4), np.uint8)
    framed[..., :3] = padding["color"]
    size = (mapping["width"], mapping["height"])
    part = np.dstack([resized(canvas[..., :3], size), resized(canvas[..., 3], size)])
    framed[mapping["y"] : mapping["y"] + size[1], mapping["x"] : mapping["x"] + size[0]] = part
    return job.write_result(framed)


def outpaint_composite(job):
    geometry, picture = job.get("geometry"), job.picture
    mapping = tell_extension(job)
    edited = job.edited().on_white()
    if mapping:
        frame = job.get("workDimensions")
        edited = resized(edited, (frame["width"], frame["height"]))
        edited = edited[mapping["y"] :, mapping["x"] :][: mapping["height"], : mapping["width"]]
    result = resized(edited, (geometry["outputWidth"], geometry["outputHeight"])).copy()
    inner = geometry["inner"]
    source = resized(picture.on_white(), (inner["width"], inner["height"]))
    result[inner["y"] : inner["y"] + inner["height"], inner["x"] : inner["x"] + inner["width"]] = source
    job.tell(method="extended-canvas-composite", innerPixelsPreserved=True, editedSha256=job.get("editedSha256"))
    return job.write_result(result)


# What a repair model fills in


def repair_of(job):
    module = load_module(job.get("repairModule"), "repair_models")
    job.tell(repairDeclaration=job.get("repairDeclaration"))
    return Repair(module.load_repair(job.get("repairModel")), job.get("maximumModelSide"))


OPERATIONS = {
    "remove-background": remove_background,
    "foreground-background": split_foreground,
    "element-layers": element_layers,
    "annotation-selection-preview": preview_selection,
    "annotation-reference": annotation_reference,
    "annotation-composite": annotation_composite,
    "outpaint-reference": outpaint_reference,
    "outpaint-composite": outpaint_composite,
    "erase": lambda job: erase(job, repair_of(job)),
    "outpaint": lambda job: outpaint(job, repair_of(job)),
    "panorama-repair": lambda job: repair_poles(job, lambda: repair_of(job)),
}


def inspect(options):
    picture = Picture(options.inspect_source, options.maximum_pixels, options.expected_source_sha256)
    if options.export_normalized:
        picture.save(picture.pixels, options.export_normalized)
    width, height = picture.size
    told = {"width": width, "height": height, "orientation": "exif-transposed"}
    print(json.dumps({**told, "hasTransparency": picture.has_transparency}))


def main():
    parser = argparse.ArgumentParser()
    parser.add_argument("--job")
    parser.add_argument("--inspect-source")
    parser.add_argument("--maximum-pixels", type=int)
    parser.add_argument("--expected-source-sha256")
    parser.add_argument("--export-normalized")
    options = parser.parse_args()
    if options.inspect_source:
        return inspect(options)
    job = Job(options.job)
    OPERATIONS[job.recipe["operation"]](job)
    return job.report()


if __name__ == "__main__":
    main()
