"""Takes the arguments of a tool that parts voices from music: the higher half of a sound is the voice, the lower the music.

Beside it stands "starts", where the model of each start is written down.
"""
import argparse
import json
import os
import subprocess

options = argparse.ArgumentParser()
options.add_argument("source")
for name in ("model_file_dir", "model_filename", "output_dir", "output_format", "mdx_segment_size", "mdx_batch_size", "custom_output_names"):
    options.add_argument(f"--{name}", required=True)
given = options.parse_args()
with open(os.path.join(os.path.dirname(os.path.abspath(__file__)), "starts"), "a") as starts:
    starts.write(f"{given.model_filename} {given.mdx_segment_size}\n")
with open(os.path.join(given.model_file_dir, given.model_filename), "rb"):
    pass
names = json.loads(given.custom_output_names)
for stem, sound in (("Vocals", "highpass=f=1000"), ("Instrumental", "lowpass=f=1000")):
    output = os.path.join(given.output_dir, f"{names[stem]}.wav")
    subprocess.run(["ffmpeg", "-v", "error", "-y", "-i", given.source, "-af", sound, output], check=True)
