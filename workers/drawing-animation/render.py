"""Draws a short animation with Pillow: for each line with the places of all layers, one frame of raw pixels."""

import json
import math
import struct
import sys
from collections import defaultdict
from pathlib import Path

from PIL import Image, ImageDraw, ImageFont, ImageOps

# ComfyUI's Python looks in no folder of its own accord.
sys.path.insert(0, str(Path(__file__).parents[1] / "image-processing"))

from picture_files import open_picture

# How fine shapes are drawn before they are made as large as they are shown: their edges come out smooth.
FINENESS = 4
MOST_FINE_PIXELS = 64 * 1024 * 1024
# All layers together.
MOST_TILE_PIXELS = 16 * 1024 * 1024
MARGIN = 2
OPAQUE = 255


def is_still(layer):
    """Whether it stands at one place from the first frame to the last."""
    fields = ("x", "y", "rotation", "scale", "opacity")
    return len({tuple(keyframe[field] for field in fields) for keyframe in layer["keyframes"]}) == 1


def sharpness_of(layers):
    """Layers that are shown larger than they are need more pixels, as far as there is room."""
    area = sum(math.ceil(layer["width"]) * math.ceil(layer["height"]) for layer in layers)
    most = math.sqrt(MOST_TILE_PIXELS / max(area, 1))

    def sharpness(layer):
        largest = max(keyframe["scale"] for keyframe in layer["keyframes"])
        return max(1, min(4, largest, most))

    return sharpness


def middle_of_letters(font_file):
    """How far the middle of a line of text lies above the foot of its letters, as a part of the font's size."""
    try:
        with open(font_file, "rb") as font:
            start = 0
            if font.read(4) == b"ttcf":
                font.seek(12)
                (start,) = struct.unpack(">I", font.read(4))
            font.seek(start + 4)
            (count,) = struct.unpack(">H6x", font.read(8))
            tables = [struct.unpack(">4sIII", font.read(16)) for _ in range(count)]
            offset = next(table[2] for table in tables if table[0] == b"OS/2")
            font.seek(offset + 68)
            ascent, descent = struct.unpack(">hh", font.read(4))
        return (ascent + descent) / (ascent - descent) / 2
    except (OSError, StopIteration, struct.error, ZeroDivisionError):
        return 0.38


def fill_outline(pen, points, height):
    """All that the line goes round, also where it crosses itself."""
    crossings = defaultdict(list)
    for (x, y), (next_x, next_y) in zip(points, points[1:] + points[:1]):
        turn = 1
        if y > next_y:
            x, y, next_x, next_y, turn = next_x, next_y, x, y, -1
        for row in range(max(0, math.ceil(y - 0.5)), min(height, math.ceil(next_y - 0.5))):
            crossings[row].append((x + (row + 0.5 - y) * (next_x - x) / (next_y - y), turn))
    for row, found in crossings.items():
        found.sort()
        depth = 0
        for (x, turn), (end, _) in zip(found, found[1:]):
            depth += turn
            if depth and round(end) > round(x):
                pen.rectangle((round(x), row, round(end) - 1, row), fill=OPAQUE)


def draw_stroke(pen, points, width):
    """With round corners, and cut straight at its ends."""
    half = width / 2
    for index, ((x, y), (next_x, next_y)) in enumerate(zip(points, points[1:])):
        length = math.hypot(next_x - x, next_y - y)
        if length == 0:
            continue
        across, down = (y - next_y) / length * half, (next_x - x) / length * half
        corners = [
            (x + across, y + down),
            (next_x + across, next_y + down),
            (next_x - across, next_y - down),
            (x - across, y - down),
        ]
        pen.polygon(corners, fill=OPAQUE)
        if index > 0:
            pen.ellipse((x - half, y - half, x + half, y + half), fill=OPAQUE)


class Tile:
    """A layer, drawn once. Frames take it from here, turned and scaled."""

    def __init__(self, layer, sharpness, job):
        self.sharpness = sharpness
        # A stroke is as thick beyond the box as within it.
        edge = layer["strokeWidth"] / 2 if layer["type"] == "path" and not layer.get("fill") else 0
        self.border = math.ceil(edge * sharpness) + MARGIN
        self.half = (layer["width"] / 2 + edge + 1, layer["height"] / 2 + edge + 1)
        self.middle = tuple(layer[side] / 2 * sharpness + self.border for side in ("width", "height"))
        size = tuple(math.ceil(layer[side] * sharpness) + 2 * self.border for side in ("width", "height"))
        self.color = tuple(bytes.fromhex(layer["color"][1:]))
        if layer["type"] == "image":
            picture = self.picture(layer, size, job["images"][layer["assetId"]])
        elif layer["type"] == "text":
            picture = self.text(layer, size, job["font"])
        else:
            picture = self.shape(layer, size)
        self.levels = {1: picture}
        self.last = None

    def picture(self, layer, size, file):
        try:
            with open_picture(file) as opened:
                picture = ImageOps.exif_transpose(opened).convert("RGBA").convert("RGBa")
        except (OSError, ValueError) as error:
            sys.exit(f"无法读取图片 {layer['assetId']}（{type(error).__name__}）")
        fit = min(layer["width"] / picture.width, layer["height"] / picture.height) * self.sharpness
        wide, high = (max(1, round(side * fit)) for side in picture.size)
        sheet = Image.new("RGBa", size)
        place = (round(self.middle[0] - wide / 2), round(self.middle[1] - high / 2))
        sheet.paste(picture.resize((wide, high), Image.LANCZOS), place)
        return sheet

    def text(self, layer, size, font_file):
        font_size = max(1, round(layer["fontSize"] * self.sharpness))
        x, y = self.middle
        foot = y + middle_of_letters(font_file) * font_size
        sheet = Image.new("L", size)
        line = " ".join(layer["text"].split("\n"))
        ImageDraw.Draw(sheet).text((x, foot), line, OPAQUE, ImageFont.truetype(font_file, font_size), "ms")
        # What is longer than its box ends there.
        width, height = (round(layer[side] * self.sharpness) for side in ("width", "height"))
        box = (self.border, self.border, self.border + width, self.border + height)
        cut = Image.new("L", size)
        cut.paste(sheet.crop(box), box)
        return cut

    def shape(self, layer, size):
        fineness = max(1, min(FINENESS, int(math.sqrt(MOST_FINE_PIXELS / (size[0] * size[1])))))
        scale = self.sharpness * fineness
        start = self.border * fineness
        sheet = Image.new("L", tuple(side * fineness for side in size))
        pen = ImageDraw.Draw(sheet)
        box = (start, start, start + layer["width"] * scale - 1, start + layer["height"] * scale - 1)
        if layer["type"] == "rect":
            pen.rectangle(box, fill=OPAQUE)
        elif layer["type"] == "ellipse":
            pen.ellipse(box, fill=OPAQUE)
        else:
            points = [(start + x * scale, start + y * scale) for x, y in layer["points"]]
            if layer.get("fill"):
                fill_outline(pen, points, sheet.height)
            else:
                draw_stroke(pen, points, layer["strokeWidth"] * scale)
        return sheet.reduce(fineness) if fineness > 1 else sheet

    def level(self, scale):
        """Small copies lose no pixels between those that are shown."""
        step = 1
        while self.sharpness / scale / step >= 2 * 1.01:
            step *= 2
        if step not in self.levels:
            self.levels[step] = self.levels[1].reduce(step)
        return step, self.levels[step]

    def place(self, pose, sheet_size):
        """What is painted, through which mask, and where; nothing when no part of it is on the sheet."""
        turn = math.radians(pose["rotation"])
        cosine, sine, scale = math.cos(turn), math.sin(turn), pose["scale"]
        wide, high = self.half
        reach = (
            scale * (abs(wide * cosine) + abs(high * sine)),
            scale * (abs(wide * sine) + abs(high * cosine)),
        )
        x, y = pose["x"], pose["y"]
        left, top = max(0, math.floor(x - reach[0])), max(0, math.floor(y - reach[1]))
        right = min(sheet_size[0], math.ceil(x + reach[0]))
        bottom = min(sheet_size[1], math.ceil(y + reach[1]))
        if right <= left or bottom <= top:
            return None
        step, tile = self.level(scale)
        zoom = self.sharpness / scale / step
        across, down = cosine * zoom, sine * zoom
        way = (
            *(across, down, (left - x) * across + (top - y) * down + self.middle[0] / step),
            *(-down, across, (x - left) * down + (top - y) * across + self.middle[1] / step),
        )
        shown = tile.transform((right - left, bottom - top), Image.AFFINE, way, Image.BILINEAR)
        if shown.mode == "L":
            paint, mask = self.color, shown
        else:
            paint = shown.convert("RGBA")
            mask = paint.getchannel("A")
        if pose["opacity"] < 1:
            mask = mask.point([round(value * pose["opacity"]) for value in range(256)])
        return paint, mask, (left, top, right, bottom)

    def paint(self, sheet, pose):
        if pose["opacity"] <= 0:
            return
        if self.last is None or self.last[0] != pose:
            self.last = (pose, self.place(pose, sheet.size))
        placed = self.last[1]
        if not placed:
            return
        paint, mask, box = placed
        if sheet.mode == "RGB":
            sheet.paste(paint if isinstance(paint, tuple) else paint.convert("RGB"), box, mask)
            return
        # On a transparent sheet colours are kept multiplied by their opacity, so that one rule holds for both.
        if isinstance(paint, tuple):
            paint = Image.new("RGB", mask.size, paint)
        sheet.paste(paint.convert("RGB").convert("RGBA"), box, mask)


def first_sheet(scene, job):
    size = (scene["width"], scene["height"])
    if job["alpha"]:
        return Image.new("RGBA", size)
    if job.get("paper"):
        with open(job["paper"], "rb") as paper:
            return Image.frombytes("RGB", size, paper.read())
    return Image.new("RGB", size, scene["background"])


def pixels_of(sheet):
    if sheet.mode == "RGB":
        return sheet.tobytes()
    return Image.frombytes("RGBa", sheet.size, sheet.tobytes()).convert("RGBA").tobytes()


def main():
    # People read what went wrong, not where.
    sys.tracebacklimit = 0
    with open(sys.argv[-1], encoding="utf-8") as file:
        job = json.load(file)
    scene = job["scene"]
    layers = scene["layers"]
    sharpness = sharpness_of(layers)
    tiles = [Tile(layer, sharpness(layer), job) for layer in layers]
    still = next((index for index, layer in enumerate(layers) if not is_still(layer)), len(layers))

    ground = None
    last_line = None
    pixels = b""
    for line in sys.stdin:
        if line != last_line:
            poses = json.loads(line)
            if ground is None:
                ground = first_sheet(scene, job)
                for tile, pose in zip(tiles[:still], poses):
                    tile.paint(ground, pose)
            sheet = ground.copy()
            for tile, pose in zip(tiles[still:], poses[still:]):
                tile.paint(sheet, pose)
            pixels = pixels_of(sheet)
            last_line = line
        sys.stdout.buffer.write(pixels)
    sys.stdout.buffer.flush()


if __name__ == "__main__":
    main()
