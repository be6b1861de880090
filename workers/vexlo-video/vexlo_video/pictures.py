"""Reads the pictures of a film in one pass: where it cuts, and small grey frames to look at."""

import re
import subprocess
from typing import NamedTuple

WIDTH, HEIGHT, RATE = 160, 90, 5
SIZE = WIDTH * HEIGHT
# Of the difference between two frames, in percent.
CUT = 10
TIMES = re.compile(r"pts_time:(-?[\d.]+)")


class Pictures(NamedTuple):
    start: float
    end: float
    # Each with its time and how much changed.
    cuts: list
    frames: list

    def between(self, start, end):
        """Those next to a cut may show both its sides."""
        first, last = ((time - self.start) * RATE for time in (start, end))
        inside = [frame for at, frame in enumerate(self.frames) if first + 0.5 <= at <= last - 1]
        middle = min(len(self.frames) - 1, int((first + last) / 2))
        return inside or [self.frames[middle]]


def read_pictures(film, folder, threads):
    scores = folder / "scores.txt"
    # The file of the scores is named in the working folder: a path has signs that filters understand otherwise.
    looks = [
        f"scale=320:-2,scdet=threshold={CUT},metadata=print:file={scores.name}",
        f"fps={RATE},scale={WIDTH}:{HEIGHT},format=gray",
    ]
    command = ["ffmpeg", "-nostdin", "-v", "error", "-threads", str(threads), "-i", f"file:{film}"]
    output = ["-map", "0:v:0", "-vf", ",".join(looks), "-f", "rawvideo", "-"]
    run = subprocess.run([*command, *output], cwd=folder, capture_output=True)
    frames = [run.stdout[at : at + SIZE] for at in range(0, len(run.stdout) - SIZE + 1, SIZE)]
    if run.returncode != 0 or not frames:
        raise ValueError(run.stderr.decode("utf-8", "replace")[-2000:] or "The film has no pictures.")
    times, cuts = read_scores(scores.read_text(encoding="utf-8"))
    scores.unlink()
    length = (times[-1] - times[0]) / max(1, len(times) - 1)
    return Pictures(times[0], times[-1] + length, cuts, frames)


def read_scores(text):
    times, cuts, score = [], [], 0.0
    for line in text.splitlines():
        if found := TIMES.search(line):
            times.append(float(found[1]))
        elif line.startswith("lavfi.scd.score="):
            score = float(line.partition("=")[2])
        elif line.startswith("lavfi.scd.time=") and times[-1] > times[0]:
            cuts.append((times[-1], score))
    return times, cuts
