"""Finds a shot for each second of a film. Speaks the files of the real program; what it was started with stands in its verdict."""

import json
import os
import subprocess
import sys
from pathlib import Path

command, film, *options = sys.argv[1:]
given = dict(zip(options, options[1:]))
folder = Path(given["--out"])
folder.mkdir()
Path(os.environ["VEXLO_VIDEO_HOME"]).mkdir()
asked = ["ffprobe", "-v", "error", "-show_entries", "format=duration", "-of", "csv=p=0", film]
duration = float(subprocess.run(asked, capture_output=True, text=True, check=True).stdout)
if duration < 1:
    sys.exit(f"{film} is too short")
base = {"label": "still", "label_zh": "静止", "confidence": 0.5, "evidence": ["e" * 200, 2, "three", "four"]}
shots = [
    {"index": start, "start": start, "end": min(start + 1, duration), "transition_in": "cut", "base": base}
    for start in range(int(duration))
]
report = {
    "summary": {"verdict": " ".join([command, *options[2:]]), "shots": len(shots), "confidence": 0.5, "production_mix": ["camera"]},
    "source": {"duration": duration},
    "audio": {"has_audio": True, "bpm": 90, "music": {"bpm": 120}},
    "shots": shots,
}
(folder / "breakdown.json").write_text(json.dumps(report), encoding="utf-8")
