"""Stays loaded between recordings, as the worker of the recognisers does. Its ears are the other stand-in's.

Its answer depends on the name of the recording: "silent" is refused, "deaf" ends it, "slow" takes for ever.
"""
import json
import os
import sys
import time

launch = json.loads(sys.argv[2])
for line in sys.stdin:
    job = json.loads(line)
    name = os.path.basename(job["audio"])
    print(json.dumps({"phase": "recognizing"}), flush=True)
    if "deaf" in name:
        sys.exit("no ears")
    while "slow" in name:
        time.sleep(0.05)
    if "silent" in name:
        print(json.dumps({"ok": False}), flush=True)
        continue
    transcript = {
        "engine": launch["engine"],
        "modelSha256": launch["sha256"],
        "segments": [{"start": 0, "end": 9, "text": f"{os.getpid()} {job['decoderLanguage']}"}],
        "backend": "VULKAN0",
    }
    with open(job["output"], "w", encoding="utf-8") as output:
        json.dump(transcript, output)
    print(json.dumps({"ok": True}), flush=True)
