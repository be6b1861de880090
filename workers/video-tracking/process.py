"""Follows things through a video with OpenCV and puts effects on them: the frames go out as raw pixels, the places as JSON."""

import json
import sys
from pathlib import Path

import cv2
import numpy as np

UNIT = np.float32([[0, 0], [1, 0], [1, 1], [0, 1]])
FLOW = {"winSize": (21, 21), "maxLevel": 4}
FEWEST_POINTS = 6
MOST_POINTS = 300
# How many pixels a point may be off after it was followed there and back.
MOST_ERROR = 1.5
# The longer side of what is drawn for an object before it is laid onto it.
DRAWN_SIDE = 1024
# The side of the editor's picture that its brush is measured on.
BRUSH_SIDE = 640
STEADY_SECONDS = 0.5


def report(progress):
    print(json.dumps({"progress": round(progress, 1)}), file=sys.stderr, flush=True)


def frames_of(path, count):
    video = cv2.VideoCapture(path)
    for index in range(count):
        is_read, frame = video.read()
        if not is_read:
            sys.exit(f"视频第 {index + 1} 帧无法解码")
        yield frame


def mask_of(shape, quad):
    mask = np.zeros(shape[:2], np.uint8)
    # In sixteenths of a pixel, so that edges don't jump from one frame to the next.
    cv2.fillConvexPoly(mask, np.round(quad * 16).astype(np.int32), 255, cv2.LINE_AA, 4)
    return mask


class Track:
    """One object through all frames, in pixels of the small picture that is looked at."""

    def __init__(self, target, job):
        self.target = target
        self.size = np.float32(job["trackingSize"])
        self.keyframes = {
            int(keyframe["time"] * job["fps"] + 0.5): keyframe for keyframe in target["keyframes"]
        }
        self.quads = []
        self.states = []
        self.points = None
        self.last_keyframe = 0

    def follow(self, index, before, now):
        keyframe = self.keyframes.get(index)
        if keyframe:
            quad = np.float32(keyframe["quad"]) * self.size
            self.close_gap(index, quad)
            self.last_keyframe = index
            self.points = None
            self.add(quad, "tracked" if keyframe["visible"] else "hidden")
            return
        quad, state = self.quads[-1], self.states[-1]
        if state == "tracked" and self.target["mode"] != "fixed":
            moved = self.moved(before, now, quad)
            if moved is None:
                state = "lost"
            else:
                quad = moved
        self.add(quad, state)

    def add(self, quad, state):
        self.quads.append(quad)
        self.states.append(state)

    def close_gap(self, index, quad):
        """What the way has drifted until a corrected frame is spread over the whole of it."""
        way = range(self.last_keyframe + 1, index)
        if not way or self.target["mode"] == "fixed" or any(self.states[at] != "tracked" for at in way):
            return
        error = quad - self.quads[-1]
        for at in way:
            self.quads[at] = self.quads[at] + error * ((at - self.last_keyframe) / (index - self.last_keyframe))

    def moved(self, before, now, quad):
        if self.points is None or len(self.points) < FEWEST_POINTS * 3:
            shape = mask_of(before.shape, quad)
            if self.target["mode"] == "point":
                # Something small has its corners at its edge.
                shape = cv2.dilate(shape, np.ones((9, 9), np.uint8))
            self.points = cv2.goodFeaturesToTrack(before, MOST_POINTS, 0.01, 3, mask=shape)
            if self.points is None or len(self.points) < FEWEST_POINTS:
                return None
        there, is_found, _ = cv2.calcOpticalFlowPyrLK(before, now, self.points, None, **FLOW)
        back, is_back, _ = cv2.calcOpticalFlowPyrLK(now, before, there, None, **FLOW)
        error = np.abs(self.points - back).reshape(-1, 2).max(axis=1)
        good = (is_found.ravel() == 1) & (is_back.ravel() == 1) & (error < MOST_ERROR)
        if good.sum() < FEWEST_POINTS:
            return None
        start, end = self.points[good].reshape(-1, 2), there[good].reshape(-1, 2)
        self.points = there[good]
        moved = getattr(self, "by_" + self.target["mode"])(start, end, quad)
        return moved if moved is not None and is_sound(moved, quad) else None

    def by_point(self, start, end, quad):
        return quad + np.median(end - start, axis=0)

    def by_plane(self, start, end, quad):
        way, _ = cv2.findHomography(start, end, cv2.RANSAC, 2.0)
        return None if way is None else cv2.perspectiveTransform(quad[None], way)[0]

    def by_mesh(self, start, end, quad):
        """Each corner goes with what is near it."""
        distance = np.linalg.norm(start[None] - quad[:, None], axis=2)
        near = 1 / (distance + 0.05 * np.ptp(quad, axis=0).max()) ** 2
        return quad + ((end - start)[None] * near[..., None]).sum(axis=1) / near.sum(axis=1)[:, None]


def is_sound(quad, before):
    """A shape that turns over, or grows at once, is a mistake."""
    area, area_before = (cv2.contourArea(np.float32(each), oriented=True) for each in (quad, before))
    return np.isfinite(quad).all() and area * area_before > 0 and 0.5 < area / area_before < 2


def track(job):
    tracks = [Track(target, job) for target in job["recipe"]["targets"]]
    count = job["expectedFrames"]
    before = None
    for index, frame in enumerate(frames_of(job["source"], count)):
        now = cv2.resize(cv2.cvtColor(frame, cv2.COLOR_BGR2GRAY), job["trackingSize"], interpolation=cv2.INTER_AREA)
        for each in tracks:
            each.follow(index, before, now)
            if each.states[-1] == "lost" and job["recipe"]["lostPolicy"] == "fail":
                sys.exit(f"在 {index / job['fps']:.2f} 秒跟丢“{each.target['label']}”，请在此处添加校正关键帧。")
        before = now
        if index % 10 == 0:
            report(8 + 25 * index / count)
    return tracks


class Painter:
    """Puts the effects of one object onto frames."""

    def __init__(self, target, job):
        self.target = target
        self.job = job
        self.layers = [layer for layer in target["layers"] if layer["enabled"] and layer["opacity"] > 0]
        self.drawn = {}

    def paint(self, frame, quad, hidden_by):
        if not self.layers:
            return
        keep = self.brushed()
        for index, layer in enumerate(self.layers):
            x, y, width, height = layer["area"]
            onto = cv2.getPerspectiveTransform(UNIT, np.float32(quad))
            corners = np.float32([[x, y], [x + width, y], [x + width, y + height], [x, y + height]])
            corners = cv2.perspectiveTransform(corners[None], onto)[0]
            left, top = np.maximum(np.floor(corners.min(axis=0)).astype(int), 0)
            right, bottom = np.minimum(np.ceil(corners.max(axis=0)).astype(int) + 1, frame.shape[1::-1])
            if right - left < 1 or bottom - top < 1:
                continue
            box = (slice(top, bottom), slice(left, right))
            size = (int(right - left), int(bottom - top))
            shift = np.float64([[1, 0, -left], [0, 1, -top], [0, 0, 1]])
            mask = mask_of((size[1], size[0]), corners - (left, top)).astype(np.float32) / 255
            if keep is not None:
                side = np.diag([1 / (keep.shape[1] - 1), 1 / (keep.shape[0] - 1), 1])
                mask *= cv2.warpPerspective(keep, shift @ onto @ side, size)
            for other in hidden_by:
                mask[mask_of(mask.shape, other - (left, top)) > 0] = 0
            part = frame[box]
            if layer["type"] in ("text", "image"):
                picture = self.picture(index, layer, corners)
                places = np.float32([[0, 0], [picture.shape[1], 0], picture.shape[1::-1], [0, picture.shape[0]]])
                way = cv2.getPerspectiveTransform(places, np.float32(corners - (left, top)))
                laid = cv2.warpPerspective(picture, way, size, flags=cv2.INTER_AREA)
                # Its colours are multiplied by its opacity already.
                strength = (mask * layer["opacity"])[..., None]
                part[:] = np.clip(laid[..., :3] * strength + part * (1 - laid[..., 3:] / 255 * strength), 0, 255)
                continue
            changed = getattr(self, layer["type"])(part, layer, mask)
            strength = (mask * layer["opacity"])[..., None]
            part[:] = np.clip(changed * strength + part * (1 - strength), 0, 255)

    def brushed(self):
        """Where the brush has left the effects; nothing without strokes."""
        strokes = self.target["maskStrokes"]
        if not strokes:
            return None
        if "brush" not in self.drawn:
            keep = np.ones((BRUSH_SIDE, BRUSH_SIDE), np.float32)
            for stroke in strokes:
                value = 1.0 if stroke["mode"] == "keep" else 0.0
                points = [
                    (int(point["x"] / 100 * BRUSH_SIDE), int(point["y"] / 100 * BRUSH_SIDE)) for point in stroke["points"]
                ]
                for start, end in zip(points[:1] + points, points):
                    cv2.line(keep, start, end, value, int(stroke["size"]))
            self.drawn["brush"] = keep
        return self.drawn["brush"]

    def picture(self, index, layer, corners):
        """What lies on the object, in its own shape."""
        if index not in self.drawn:
            wide = max(np.linalg.norm(corners[1] - corners[0]), 1)
            high = max(np.linalg.norm(corners[3] - corners[0]), 1)
            scale = DRAWN_SIDE / max(wide, high)
            size = (max(1, round(wide * scale)), max(1, round(high * scale)))
            drawn = self.text(layer, size) if layer["type"] == "text" else self.image(layer, size)
            pixels = np.asarray(drawn.convert("RGBa"), np.float32)
            self.drawn[index] = pixels[..., [2, 1, 0, 3]].copy()
        return self.drawn[index]

    def image(self, layer, size):
        from PIL import Image, ImageOps

        # ComfyUI's Python looks in no folder of its own accord.
        sys.path.insert(0, str(Path(__file__).parents[1] / "image-processing"))
        from picture_files import open_picture

        with open_picture(self.job["images"][layer["assetId"]]) as opened:
            return ImageOps.exif_transpose(opened).convert("RGBA").resize(size, Image.LANCZOS)

    def text(self, layer, size):
        from PIL import Image, ImageDraw, ImageFont

        sheet = Image.new("RGBA", size)
        pen = ImageDraw.Draw(sheet)
        font = ImageFont.truetype(self.job["font"], 100)
        left, top, right, bottom = pen.multiline_textbbox((0, 0), layer["text"], font)
        fit = 0.92 * min(size[0] / max(right - left, 1), size[1] / max(bottom - top, 1))
        font = ImageFont.truetype(self.job["font"], max(1, int(100 * fit)))
        left, top, right, bottom = pen.multiline_textbbox((0, 0), layer["text"], font)
        place = ((size[0] - left - right) / 2, (size[1] - top - bottom) / 2)
        pen.multiline_text(place, layer["text"], layer.get("color", "#ffffff"), font, align="center")
        return sheet

    def blur(self, part, layer, _mask):
        return cv2.GaussianBlur(part, (0, 0), max(0.3, layer["amount"]))

    def mosaic(self, part, layer, _mask):
        height, width = part.shape[:2]
        cell = max(2, round(layer["amount"]))
        small = cv2.resize(part, (max(1, width // cell), max(1, height // cell)), interpolation=cv2.INTER_AREA)
        return cv2.resize(small, (width, height), interpolation=cv2.INTER_NEAREST)

    def grade(self, part, layer, _mask):
        return part * 2.0 ** layer["amount"]

    def mask(self, part, layer, _mask):
        color = bytes.fromhex(layer.get("color", "#000000")[1:])
        return np.full_like(part, list(color[::-1]))

    def erase(self, part, layer, mask):
        hole = (mask > 0.5).astype(np.uint8)
        if layer.get("method") == "inpaint":
            return cv2.inpaint(part, hole, 3, cv2.INPAINT_TELEA)
        edge = cv2.dilate(hole, np.ones((5, 5), np.uint8)) - cv2.erode(hole, np.ones((3, 3), np.uint8))
        around = part[edge > 0] if edge.any() else part.reshape(-1, 3)
        return np.full_like(part, np.median(around, axis=0))


class Camera:
    """Frames the film anew: it holds an object still, or goes with it."""

    def __init__(self, job, tracks, size):
        self.size = tuple(job["outputSize"])
        self.motion = job["recipe"]["motion"]
        self.width, self.height = size
        if self.motion["mode"] == "none":
            return
        track = next(each for each in tracks if each.target["id"] == self.motion["targetId"])
        scale = np.float32(size) / track.size
        self.quads = [quad * scale for quad in track.quads]
        centers = np.float32([quad.mean(axis=0) for quad in self.quads])
        reach = max(1, round(STEADY_SECONDS * job["fps"]))
        padded = np.pad(centers, ((reach, reach), (0, 0)), mode="edge")
        window = np.ones(2 * reach + 1) / (2 * reach + 1)
        self.centers = np.stack([np.convolve(padded[:, axis], window, "valid") for axis in (0, 1)], axis=1)

    def frame(self, index, picture):
        wide, high = self.size
        if self.motion["mode"] == "none":
            more = (high - self.height, wide - self.width)
            return cv2.copyMakeBorder(picture, 0, more[0], 0, more[1], cv2.BORDER_REPLICATE) if any(more) else picture
        zoom = self.motion["zoom"]
        part = np.float32([wide, high]) * min(self.width / wide, self.height / high) / zoom
        middle = np.float32([self.width / 2, self.height / 2])
        if self.motion["mode"] == "follow":
            middle = np.clip(self.centers[index], part / 2, np.float32([self.width, self.height]) - part / 2)
        scale = wide / part[0]
        look = np.float64([[scale, 0, wide / 2 - middle[0] * scale], [0, scale, high / 2 - middle[1] * scale], [0, 0, 1]])
        if self.motion["mode"] == "stabilize":
            still, _ = cv2.estimateAffinePartial2D(self.quads[index], self.quads[0])
            if still is not None:
                look = look @ np.vstack([still, [0, 0, 1]])
        return cv2.warpAffine(picture, look[:2], self.size, flags=cv2.INTER_LINEAR, borderMode=cv2.BORDER_REPLICATE)


def composite(job, tracks):
    count = job["expectedFrames"]
    size = (job["width"], job["height"])
    painters = [Painter(each.target, job) for each in tracks]
    camera = Camera(job, tracks, size)
    for index, frame in enumerate(frames_of(job["source"], count)):
        shown = {
            each.target["id"]: each.quads[index] * (np.float32(size) / each.size)
            for each in tracks
            if each.states[index] == "tracked"
        }
        for painter in painters:
            quad = shown.get(painter.target["id"])
            if quad is None:
                continue
            before_it = [
                shown[other.target["id"]]
                for other in tracks
                if painter.target["id"] in other.target["occludes"] and other.target["id"] in shown
            ]
            painter.paint(frame, quad, before_it)
        sys.stdout.buffer.write(np.ascontiguousarray(camera.frame(index, frame)).data)
        if index % 10 == 0:
            report(33 + 40 * index / count)


def write_trace(job, tracks):
    count = job["expectedFrames"]

    def place(each, index):
        keyframe = each.keyframes.get(index)
        # What somebody has set is told as it was set.
        quad = keyframe and keyframe["quad"]
        quad = quad or [[round(float(part), 6) for part in corner] for corner in each.quads[index] / each.size]
        return {"id": each.target["id"], "quad": quad, "state": each.states[index]}

    states = {each.target["id"]: {state: each.states.count(state) for state in sorted(set(each.states))} for each in tracks}
    trace = {
        "version": 1,
        "sourceSha256": job["sourceSha256"],
        "recipeSha256": job["recipeSha256"],
        "fps": job["fps"],
        "sourceSize": [job["width"], job["height"]],
        "recipe": job["recipe"],
        "frames": [
            {"frame": index, "time": index / job["fps"], "targets": [place(each, index) for each in tracks]}
            for index in range(count)
        ],
        "summary": {"frames": count, "targets": states},
    }
    with open(job["trace"], "w", encoding="utf-8") as file:
        json.dump(trace, file, ensure_ascii=False, separators=(",", ":"))


def fit_region(job):
    """What a model has made of a part of the film, in the size of that part."""
    size = (job["width"], job["height"])
    count = job["expectedFrames"]
    for frame in frames_of(job["generatedRegion"]["editedSource"], count):
        sys.stdout.buffer.write(cv2.resize(frame, size, interpolation=cv2.INTER_AREA).tobytes())
    with open(job["trace"], "w", encoding="utf-8") as file:
        json.dump({"summary": {"frames": count}}, file)


def main():
    # People read what went wrong, not where.
    sys.tracebacklimit = 0
    cv2.setNumThreads(1)
    with open(sys.argv[sys.argv.index("--job") + 1], encoding="utf-8") as file:
        job = json.load(file)
    if "generatedRegion" in job:
        fit_region(job)
    else:
        tracks = track(job)
        composite(job, tracks)
        write_trace(job, tracks)
    sys.stdout.buffer.flush()


if __name__ == "__main__":
    main()
