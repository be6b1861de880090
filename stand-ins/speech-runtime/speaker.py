#!/usr/bin/env python3
"""
The program that runs a speech model, as one is installed beside its weight: commands come one JSON object a line, and ffmpeg
says the text.
"""
import json
import subprocess
import sys

MODEL = sys.argv[sys.argv.index("--model") + 1]


def speak(text, path):
    words = "".join(letter if letter.isalnum() else " " for letter in text) or "silence"
    source = f"flite=text='{words}'"
    command = ["ffmpeg", "-v", "error", "-y", "-f", "lavfi", "-i", source, path]
    subprocess.run(command, check=True, stdin=subprocess.DEVNULL)


def answer(command):
    with open(MODEL, "rb") as weight:
        if weight.read(4) != b"GGUF":
            return {"ok": False, "code": "SPEECH_MODEL_INVALID"}
    if command["command"] == "speak":
        speak(command["text"], command["output"])
    return {"ok": True}


for line in sys.stdin:
    print(json.dumps(answer(json.loads(line))), flush=True)
