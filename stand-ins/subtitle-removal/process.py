"""Stands for the program that finds burnt-in subtitles and removes them: it paints over the chosen place from its left."""

import json
import subprocess
import sys

with open(sys.argv[sys.argv.index("--job") + 1], encoding="utf-8") as file:
    job = json.load(file)
with open(job["repair"], encoding="utf-8") as file:
    # Its weights are what it should tell of itself.
    told = json.load(file)

selection = job["selection"]
region = [selection.get("eraseRegion" + name, usual) for name, usual in (("X", 10), ("Y", 70), ("Width", 80), ("Height", 20))]
sides = (job["width"], job["height"]) * 2
x, y, width, height = (int(part * side / 100 + 0.5) for part, side in zip(region, sides))

decoder = ["ffmpeg", "-v", "error", "-i", job["source"], "-f", "rawvideo", "-pix_fmt", "bgr24", "-"]
with subprocess.Popen(decoder, stdout=subprocess.PIPE) as film:
    for index in range(job["expectedFrames"]):
        frame = bytearray(film.stdout.read(job["width"] * job["height"] * 3))
        for row in range(y, y + height):
            start = (row * job["width"] + x) * 3
            frame[start : start + width * 3] = frame[start - 3 : start] * width
        sys.stdout.buffer.write(frame)
        print(json.dumps({"progress": 10 + 60 * index / job["expectedFrames"]}), file=sys.stderr, flush=True)
sys.stdout.buffer.flush()

pixels = width * height * job["expectedFrames"]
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
