"""Stands for the program that enlarges pictures: the same command line, without a graphics card."""

import os
import sys
import time

from PIL import Image

options = dict(zip(sys.argv[1::2], sys.argv[2::2]))
own = os.path.dirname(os.path.abspath(sys.argv[0]))
with open(os.path.join(own, "starts"), "a", encoding="utf-8") as starts:
    starts.write(f"{os.getpid()}\n")
for name in sorted(os.listdir(options["-i"])):
    while os.path.exists(os.path.join(own, "hold")):
        time.sleep(0.02)
    with Image.open(os.path.join(options["-i"], name)) as frame:
        larger = tuple(side * int(options["-s"]) for side in frame.size)
        frame.resize(larger).save(os.path.join(options["-o"], name))
    print("100.00%", file=sys.stderr)
