"""Compares two pictures of a thing, as the server does: by its outline, its colour and its shape.

Called as: director_model_compare.py --json <render.jpg> <reference.jpg>
Writes one JSON object. Needs Pillow.
"""

import json
import math
import sys

SIDE = 64
GRID = 4
CELL = SIDE // GRID
LEAST_CONTRAST = 54
CAVEAT = "Metrics are advisory only; visual inspection remains required for final acceptance."


class CompareError(Exception):
    def __init__(self, code, phase, message):
        super().__init__(message)
        self.answer = {"ok": False, "error": {"code": code, "phase": phase, "message": message}}


def rounded(value):
    return math.floor(value * 1000 + 0.5) / 1000


def share(value):
    return rounded(min(1.0, max(0.0, value)))


def read(path):
    try:
        from PIL import Image
    except ImportError as error:
        raise CompareError("PYTHON_DEPENDENCY_NOT_READY", "readiness", "Pillow is not installed") from error
    with Image.open(path, formats=["JPEG"]) as picture:
        small = picture.convert("RGB")
    scale = min(SIDE / small.width, SIDE / small.height)
    size = (max(1, round(small.width * scale)), max(1, round(small.height * scale)))
    whole = Image.new("RGB", (SIDE, SIDE), "white")
    whole.paste(small.resize(size, Image.BICUBIC), ((SIDE - size[0]) // 2, (SIDE - size[1]) // 2))
    flat = whole.tobytes()
    return [tuple(flat[at : at + 3]) for at in range(0, len(flat), 3)]


def foreground(pixels):
    """The outline stretched to the whole picture, its width for its height, and its mean colour."""
    corners = [pixels[0], pixels[SIDE - 1], pixels[-SIDE], pixels[-1]]
    behind = [sum(corner[channel] for corner in corners) / 4 for channel in range(3)]
    mask = [sum(abs(a - b) for a, b in zip(pixel, behind)) >= LEAST_CONTRAST for pixel in pixels]
    inside = [at for at, is_inside in enumerate(mask) if is_inside]
    if not inside:
        raise CompareError("COMPARE_FOREGROUND_EMPTY", "analysis", "the picture shows nothing before its background")
    columns = [at % SIDE for at in inside]
    rows = [at // SIDE for at in inside]
    left, top = min(columns), min(rows)
    width, height = max(columns) - left + 1, max(rows) - top + 1
    colour = [sum(pixels[at][channel] for at in inside) / len(inside) for channel in range(3)]
    stretched = [
        mask[(top + y * height // SIDE) * SIDE + left + x * width // SIDE] for y in range(SIDE) for x in range(SIDE)
    ]
    return stretched, width / height, colour


def compare(render, reference):
    (one, aspect, colour), (other, wanted, wanted_colour) = foreground(read(render)), foreground(read(reference))
    common = sum(a and b for a, b in zip(one, other))
    either = sum(a or b for a, b in zip(one, other))
    differing = [0] * (GRID * GRID)
    for at, (a, b) in enumerate(zip(one, other)):
        differing[at // SIDE // CELL * GRID + at % SIDE // CELL] += a != b
    silhouette = share(common / either if either else 0)
    similarity = share(1 - math.dist(colour, wanted_colour) / (255 * math.sqrt(3)))
    delta = share(abs(aspect - wanted) / max(aspect, wanted))
    score = share(0.65 * silhouette + 0.25 * similarity + 0.1 * (1 - delta))
    grid = [share(count / CELL**2) for count in differing]
    worst = grid.index(max(grid))
    return {
        "ok": True,
        "silhouette_iou": silhouette,
        "aspect_ratio": {"render": rounded(aspect), "reference": rounded(wanted), "delta_ratio": delta},
        "color_similarity": similarity,
        "grid_diff_4x4_row_major": grid,
        "worst_cell": {"row": worst // GRID, "col": worst % GRID, "diff": grid[worst]},
        "composite_score": score,
        "verdict": "strong" if score >= 0.8 else "moderate" if score >= 0.58 else "weak",
        "caveat": CAVEAT,
    }


def main():
    _, _, render, reference = sys.argv
    try:
        answer = compare(render, reference)
    except CompareError as error:
        answer = error.answer
    except Exception as error:  # the caller gets an answer, whatever the files hold
        answer = {"ok": False, "error": {"code": "COMPARE_FAILED", "phase": "worker", "message": str(error)[:800]}}
    json.dump(answer, sys.stdout)
    return 0 if answer["ok"] else 1


if __name__ == "__main__":
    sys.exit(main())
