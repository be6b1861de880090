"""Stands for the program that finds burnt-in subtitles and removes them: it fills the chosen place from its surroundings."""

import json
import os
import sys

import cv2
import numpy

with open(sys.argv[sys.argv.index("--job") + 1], encoding="utf-8") as file:
    job = json.load(file)
with open(job["repair"], encoding="utf-8") as file:
    # Its weights are what it should tell of itself.
    told = json.load(file)

selection = job["selection"]
region = [selection.get("eraseRegion" + name, usual) for name, usual in (("X", 10), ("Y", 70), ("Width", 80), ("Height", 20))]
sides = (job["width"], job["height"]) * 2
x, y, width, height = (int(part * side / 100 + 0.5) for part, side in zip(region, sides))
mask = numpy.zeros((job["height"], job["width"]), numpy.uint8)
mask[y : y + height, x : x + width] = 255

video = cv2.VideoCapture(job["source"])
for index in range(job["expectedFrames"]):
    _, frame = video.read()
    sys.stdout.buffer.write(cv2.inpaint(frame, mask, 3, cv2.INPAINT_TELEA).tobytes())
    print(json.dumps({"progress": 10 + 60 * index / job["expectedFrames"]}), file=sys.stderr, flush=True)
sys.stdout.buffer.flush()

pixels = int(mask.astype(bool).sum()) * job["expectedFrames"]
summary = {
    "frames": job["expectedFrames"],
    "detectedBoxes": 1,
    "maskedPixels": pixels,
    "temporalPixels": 0,
    "modelPixels": pixels,
    "boundaryMatchedPixels": 0,
}
summary.update(told.get("summary", {}))
with open(job["trace"], "w", encoding="utf-8") as file:
    json.dump({"device": told.get("device", "cpu"), "summary": summary}, file)
