"""Writes what a film is made of into `breakdown.json`: shots, how the camera moves in them, and the beat of the sound."""

import argparse
import json
import sys
from pathlib import Path

from vexlo_video.labels import described
from vexlo_video.pictures import read_pictures
from vexlo_video.sound import read_sound

LANGUAGES = ("zh", "en")


def shots_of(pictures):
    starts = [pictures.start, *(time for time, _ in pictures.cuts)]
    ends = [*starts[1:], pictures.end]
    scores = [None, *(score for _, score in pictures.cuts)]
    return [
        {
            "index": index,
            "start": round(start, 3),
            "end": round(end, 3),
            "transition_in": "start" if score is None else "cut",
            "base": described(pictures.between(start, end), score),
        }
        for index, (start, end, score) in enumerate(zip(starts, ends, scores))
    ]


def mix_of(shots):
    """What kinds of pictures there are, the most frequent first."""
    seconds = {}
    for shot in shots:
        kind = shot["base"]["picture"]
        seconds[kind] = seconds.get(kind, 0) + shot["end"] - shot["start"]
    return sorted(seconds, key=seconds.get, reverse=True)


def verdict(language, shots, duration, sound):
    average = duration / len(shots)
    bpm = sound.get("bpm")
    if language == "en":
        beat = f" The sound has about {bpm:.0f} beats a minute." if bpm else ""
        count = f"{len(shots)} shots" if len(shots) > 1 else "1 shot"
        return f"{duration:.1f} seconds in {count}, {average:.1f} seconds each on average.{beat}"
    beat = f"声音约每分钟 {bpm:.0f} 拍。" if bpm else ""
    return f"全片 {duration:.1f} 秒，共 {len(shots)} 个镜头，平均每个 {average:.1f} 秒。{beat}"


def decompose(film, folder, language, threads):
    folder.mkdir(parents=True, exist_ok=True)
    pictures = read_pictures(film, folder, threads)
    sound = read_sound(film)
    shots = shots_of(pictures)
    duration = pictures.end - pictures.start
    confidences = [shot["base"]["confidence"] for shot in shots]
    report = {
        "summary": {
            "verdict": verdict(language, shots, duration, sound),
            "shots": len(shots),
            "confidence": round(sum(confidences) / len(confidences), 2),
            "production_mix": mix_of(shots),
        },
        "source": {"duration": round(duration, 3)},
        "audio": sound,
        "shots": [in_language(shot, language) for shot in shots],
    }
    text = json.dumps(report, ensure_ascii=False)
    (folder / "breakdown.json").write_text(text, encoding="utf-8")


def in_language(shot, language):
    """Readers take the Chinese label where there is one."""
    base = dict(shot["base"])
    if language != "zh":
        del base["label_zh"]
    return {**shot, "base": base}


def main():
    parser = argparse.ArgumentParser(prog="vexlo_video")
    parser.add_argument("command", choices=["decompose"])
    parser.add_argument("film")
    parser.add_argument("--out", type=Path, required=True)
    parser.add_argument("--lang", choices=LANGUAGES, default="zh")
    parser.add_argument("--workers", type=int, default=2)
    # Stages that need models: there are none here to leave out.
    for stage in ("vlm", "ocr", "asr", "speakers", "stems"):
        parser.add_argument(f"--no-{stage}", action="store_true")
    given = parser.parse_args()
    try:
        decompose(given.film, given.out, given.lang, given.workers)
    except ValueError as error:
        sys.exit(str(error))


main()
