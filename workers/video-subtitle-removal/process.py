"""Removes what is burnt into a film: hidden pixels come from frames that show them, and only what none shows is made up.

Writes every frame to its output, and what was done to a trace."""

import json
import sys
from collections import deque
from pathlib import Path

import cv2
import numpy as np

# Python was told to look in no folder of its own accord.
sys.path.insert(0, str(Path(__file__).parent))

from models import load_repair
from restoration import Restorer
from texts import TextFinder

# Words stay for a second or more: they are looked for this often in each.
LOOKS = 6
# Around the region, to see how the picture moves. In pixels.
SURROUNDINGS = 48


def frames_of(job):
    video = cv2.VideoCapture(job["source"])
    for index in range(job["expectedFrames"]):
        found, frame = video.read()
        if not found:
            sys.exit(f"The film ends at frame {index} of {job['expectedFrames']}.")
        yield frame
    video.release()


def rounded(percent, side):
    return int(percent * side / 100 + 0.5)


def region_of(job):
    """Its left, top, right and bottom edge."""
    usual = {"X": 10, "Y": 70, "Width": 80, "Height": 20}
    given = (job["selection"].get(f"eraseRegion{name}") for name in usual)
    x, y, width, height = (share if value is None else value for value, share in zip(given, usual.values()))
    left, top = rounded(x, job["width"]), rounded(y, job["height"])
    return left, top, left + rounded(width, job["width"]), top + rounded(height, job["height"])


class Region:
    """Looks ahead in the film: each part of a frame around the region, and what is hidden in it."""

    def __init__(self, job):
        left, top, right, bottom = region_of(job)
        width, height = job["width"], job["height"]
        self.left, self.top = max(0, left - SURROUNDINGS), max(0, top - SURROUNDINGS)
        self.right, self.bottom = min(width, right + SURROUNDINGS), min(height, bottom + SURROUNDINGS)
        self.inner = np.s_[top - self.top : bottom - self.top, left - self.left : right - self.left]
        self.job = job
        self.boxes = 0
        selection, fps = job["selection"], job["fps"]
        start, end = selection.get("eraseStartTime"), selection.get("eraseEndTime")
        self.first = 0 if start is None else round(start * fps)
        self.last = job["expectedFrames"] if end is None else round(end * fps)
        self.find = None if selection.get("eraseMode") == "inpaint" else TextFinder(job["detector"], job["settings"])

    def part(self, frame):
        return frame[self.top : self.bottom, self.left : self.right]

    def views(self):
        """Words count from the look before them to the one after: nobody knows when between these they came."""
        step = max(1, round(self.job["fps"] / LOOKS))
        waiting, before = [], None
        for index, frame in enumerate(frames_of(self.job)):
            view = self.part(frame).copy()
            waiting.append((index, view))
            if index % step and index + 1 < self.job["expectedFrames"]:
                continue
            now = self.hidden(view, index)
            both = now if before is None else before | now
            for at, each in waiting:
                mask = now if at == index else both
                yield each, mask if self.first <= at < self.last else np.zeros_like(mask)
            waiting, before = [], now

    def hidden(self, view, index):
        mask = np.zeros(view.shape[:2], bool)
        if not self.first - self.job["fps"] <= index < self.last + self.job["fps"]:
            return mask
        if self.find is None:
            mask[self.inner] = True
            self.boxes += 1
            return mask
        for left, top, right, bottom in self.find(view[self.inner]):
            mask[self.inner][top:bottom, left:right] = True
            self.boxes += 1
        return mask


def main():
    with open(sys.argv[sys.argv.index("--job") + 1], encoding="utf-8") as file:
        job = json.load(file)
    settings = job["settings"]
    cv2.setNumThreads(settings["threads"])
    region = Region(job)
    restorer = Restorer(settings, lambda: load_repair(job["repair"]))
    reach = max(1, round(settings["maximumReferenceGapSeconds"] * job["fps"]))
    ahead = region.views()
    # The frame that is mended lies at `at`.
    window, at = deque(), -1
    count = job["expectedFrames"]
    for index, frame in enumerate(frames_of(job)):
        at += 1
        while len(window) <= at + reach and (view := next(ahead, None)):
            window.append(view)
        if at > reach:
            window.popleft()
            at -= 1
        part = region.part(frame)
        part[:] = restorer.mended(window, at)
        sys.stdout.buffer.write(np.ascontiguousarray(frame).data)
        if index % 10 == 0:
            print(json.dumps({"progress": 10 + 60 * index / count}), file=sys.stderr, flush=True)
    sys.stdout.buffer.flush()
    summary = {"frames": count, "detectedBoxes": region.boxes, **restorer.counts()}
    with open(job["trace"], "w", encoding="utf-8") as file:
        json.dump({"device": "cpu", "summary": summary}, file)


main()
