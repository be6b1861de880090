"""Writes down what is said in a recording, with a Whisper model. Needs the package "whisper" in the Python that runs it."""

import argparse
import json
import os
import re
import wave

SAMPLES_A_SECOND = 16000


def read_samples(path):
    """Of one channel with 16 bits a sample, as the models want them."""
    import numpy

    with wave.open(path) as recording:
        frames = recording.readframes(recording.getnframes())
    return numpy.frombuffer(frames, dtype="<i2").astype("float32") / 32768


def clean_segments(heard, seconds):
    """In their order, without overlaps, and with nothing that a file of subtitles would take for a mark of its own.

    A model listens to half a minute at once, and may hear words in the silence behind a shorter recording.
    """
    segments = []
    end = 0.0
    for segment in heard:
        text = re.sub(r"\s+", " ", re.sub(r"[<>]", "", segment["text"])).strip()[:4000]
        start = max(end, float(segment["start"]))
        until = min(float(segment["end"]), seconds)
        if text and until > start:
            end = until
            segments.append({"start": start, "end": end, "text": text})
    return segments


def main():
    options = argparse.ArgumentParser()
    for name in ("model", "audio", "output", "language"):
        options.add_argument(f"--{name}", required=True)
    options.add_argument("--threads", type=int, default=4)
    given = options.parse_args()

    import torch
    import whisper

    torch.set_num_threads(given.threads)
    model = whisper.load_model(given.model, device="cpu")
    samples = read_samples(given.audio)
    result = model.transcribe(samples, language=given.language, fp16=False)
    segments = clean_segments(result["segments"], len(samples) / SAMPLES_A_SECOND)
    transcript = {"segments": segments, "language": result.get("language")}
    # Half a transcript must not look like a whole one.
    unfinished = f"{given.output}.part"
    with open(unfinished, "w", encoding="utf-8") as output:
        json.dump(transcript, output, ensure_ascii=False)
    os.replace(unfinished, given.output)


if __name__ == "__main__":
    main()
