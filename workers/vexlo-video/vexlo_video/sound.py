"""Finds the beat of a film's sound: its loudness rises at even distances."""

import array
import subprocess
import sys
from operator import mul

RATE = 8000
STEP = RATE // 100
# Minutes of a song tell its beat as well as all of it.
SECONDS = 240
# In steps of 10 ms: 50 to 200 beats a minute.
LAGS = range(30, 121)
# How much of the rises comes back after one beat. Speech and noise stay below.
CLEAR = 0.2


def read_sound(film):
    command = ["ffmpeg", "-nostdin", "-v", "error", "-i", f"file:{film}", "-map", "0:a:0", "-t", str(SECONDS)]
    run = subprocess.run([*command, "-ac", "1", "-ar", str(RATE), "-f", "s16le", "-"], capture_output=True)
    if not run.stdout:
        return {"has_audio": False}
    samples = array.array("h", run.stdout[: len(run.stdout) // 2 * 2])
    if sys.byteorder == "big":
        samples.byteswap()
    bpm = beat_of(samples)
    return {"has_audio": True, **({"bpm": bpm} if bpm else {})}


def beat_of(samples):
    loudness = [sum(map(abs, samples[at : at + STEP])) for at in range(0, len(samples) - STEP, STEP)]
    rises = [max(0, after - before) for before, after in zip(loudness, loudness[1:])]
    if len(rises) < 4 * LAGS.stop or not any(rises):
        return None
    average = sum(rises) / len(rises)
    rises = [rise - average for rise in rises]
    whole = sum(map(mul, rises, rises)) / len(rises)
    alike = {lag: sum(map(mul, rises, rises[lag:])) / (len(rises) - lag) / whole for lag in LAGS}
    best = max(alike, key=alike.get)
    return round(6000 / best, 1) if alike[best] > CLEAR else None
