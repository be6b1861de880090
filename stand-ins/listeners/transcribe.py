"""Takes the arguments of the subtitle worker, and hears English with the recogniser of ffmpeg.

Beside the model lie "starts", where each start is written down, and, as long as it shall not finish, "hold".
"""
import argparse
import json
import os
import re
import subprocess
import time

MODEL = "/usr/share/pocketsphinx/model/en-us"

options = argparse.ArgumentParser()
for name in ("model", "audio", "output", "language", "threads"):
    options.add_argument(f"--{name}", required=True)
given = options.parse_args()
folder = os.path.dirname(given.model)
with open(os.path.join(folder, "starts"), "a") as starts:
    starts.write(f"{os.getpid()}\n")
while os.path.exists(os.path.join(folder, "hold")):
    time.sleep(0.02)

hearing = f"asr=rate=16000:hmm={MODEL}/en-us:dict={MODEL}/cmudict-en-us.dict:lm={MODEL}/en-us.lm.bin"
heard = subprocess.run(
    ["ffmpeg", "-v", "quiet", "-i", given.audio, "-af", f"apad=pad_dur=3,{hearing},ametadata=print:file=-", "-f", "null", "-"],
    capture_output=True, text=True, check=True,
).stdout
segments = []
start = 0
for end, words in re.findall(r"pts_time:(\S+)\nlavfi\.asr\.text=(.*)", heard):
    if words.strip():
        segments.append({"start": start, "end": float(end), "text": words})
        start = float(end)
with open(given.output, "w", encoding="utf-8") as output:
    json.dump({"segments": segments, "language": given.language}, output)
