"""The part of a picture that an edit is about, as a mask: 0 outside, 255 inside. All places are percentages of the picture."""

import math

import numpy as np
from PIL import Image, ImageDraw, ImageFilter

WIDEST_FEATHER = 8
CORNERS = 24


def stroke_mask(size, stroke):
    """As the editor shows it: drawn on a square of 100 units, which is then stretched over the picture."""
    width, height = size
    mask = Image.new("L", size)
    draw = ImageDraw.Draw(mask)
    radius = max(1, stroke["size"] / 12) / 2
    points = [(point["x"], point["y"]) for point in stroke["points"]]
    for start, end in zip(points, points[1:] or points):
        angle = math.atan2(end[1] - start[1], end[0] - start[0])
        outline = []
        for center, turn in ((start, angle + math.pi / 2), (end, angle - math.pi / 2)):
            for step in range(CORNERS + 1):
                at = turn + math.pi * step / CORNERS
                x = center[0] + radius * math.cos(at)
                y = center[1] + radius * math.sin(at)
                outline.append((x * (width - 1) / 100, y * (height - 1) / 100))
        draw.polygon(outline, fill=255)
    return np.asarray(mask) > 0


def stroked(mask, strokes, marked, unmarked):
    """The mask with what the strokes set in it, one after another."""
    height, width = mask.shape
    result = mask.copy()
    for stroke in strokes:
        result[stroke_mask((width, height), stroke)] = marked if stroke["mode"] == "keep" else unmarked
    return result


def brushed(size, strokes, padding):
    """What is marked to be changed; "keep" takes away from it."""
    width, height = size
    return widened(stroked(np.zeros((height, width), np.uint8), strokes, 0, 255), padding)


def selection_of(picture, recipe):
    mode = recipe.get("annotationSelectionMode", "rectangle")
    width, height = picture.size
    if mode == "brush":
        return brushed(picture.size, recipe["maskStrokes"], recipe["eraseMaskPadding"])
    if mode != "rectangle":
        return color_range(picture.colors, recipe)
    left, top = round(recipe["cropX"] * width / 100), round(recipe["cropY"] * height / 100)
    right = round((recipe["cropX"] + recipe["cropWidth"]) * width / 100)
    bottom = round((recipe["cropY"] + recipe["cropHeight"]) * height / 100)
    left, top = min(left, width - 1), min(top, height - 1)
    mask = np.zeros((height, width), np.uint8)
    mask[top : max(bottom, top + 1), left : max(right, left + 1)] = 255
    return mask


def color_range(colors, recipe):
    height, width = colors.shape[:2]
    seed = recipe["annotationColorSeed"]
    x, y = round(seed["x"] * (width - 1) / 100), round(seed["y"] * (height - 1) / 100)
    # One channel after another: a large picture would not fit into memory three times.
    distance = sum((colors[..., channel].astype(np.int32) - int(colors[y, x, channel])) ** 2 for channel in range(3))
    alike = distance <= 3 * (255 * recipe["annotationColorTolerance"] / 100) ** 2
    return (connected(alike, x, y) if recipe["annotationColorContiguous"] else alike).astype(np.uint8) * 255


def connected(alike, x, y):
    """What can be reached from a place: whole runs of rows and columns in turn, until nothing is added."""
    reached = np.zeros_like(alike)
    reached[y, x] = True
    rows, columns = runs_of(alike), runs_of(alike.T)
    count = 0
    while count != (count := int(np.count_nonzero(reached))):
        reached = spread(reached, alike, rows)
        reached = spread(reached.T, alike.T, columns).T
    return reached


def runs_of(alike):
    """The number of its run for each place."""
    begins = alike.copy()
    begins[:, 1:] &= ~alike[:, :-1]
    return np.cumsum(begins, dtype=np.int32).reshape(alike.shape)


def spread(reached, alike, runs):
    touched = np.zeros(int(runs.max()) + 1, bool)
    touched[runs[reached]] = True
    return touched[runs] & alike


def widened(mask, pixels):
    """By so many pixels to all sides, in steps that double."""
    done = 0
    while done < pixels:
        step = min(max(done, 1), pixels - done)
        for axis in (0, 1):
            mask = np.maximum(mask, np.maximum(shifted(mask, step, axis), shifted(mask, -step, axis)))
        done += step
    return mask


def shifted(mask, by, axis):
    result = np.zeros_like(mask)
    source, target = [slice(None)] * 2, [slice(None)] * 2
    source[axis] = slice(None, -by) if by > 0 else slice(-by, None)
    target[axis] = slice(by, None) if by > 0 else slice(None, by)
    result[tuple(target)] = mask[tuple(source)]
    return result


def feathered(mask):
    """Soft towards its edge and never beyond it. Thin selections have a narrower edge, or they would vanish."""
    area = np.count_nonzero(mask)
    feather = WIDEST_FEATHER
    while feather > 0:
        inner = 255 - widened(255 - mask, feather)
        if np.count_nonzero(inner) * 2 >= area:
            soft = np.asarray(Image.fromarray(inner).filter(ImageFilter.BoxBlur(feather)))
            return np.minimum(soft, mask)
        feather //= 2
    return mask
