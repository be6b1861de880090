"""
A worker as a speech model has one: it reads requests, one JSON object a line, and ffmpeg says their text. For a model of the
family "painters" it paints instead, for one of the family "sculptors" it makes a 3D model. A text that begins with one of
the words in `behave` makes it do what a real worker only does on a bad day.
"""
import base64
import json
import os
import struct
import subprocess
import sys
import time

PROTOCOL = "fabrio.inference.v1"
TELEMETRY = "@fabrio-telemetry "


def tell(request, phase):
    frame = {
        "protocol": PROTOCOL,
        "event": "telemetry",
        "requestId": request["requestId"],
        "telemetry": {"phase": phase, "accelerator": "cpu"},
    }
    print(TELEMETRY + json.dumps(frame), file=sys.stderr, flush=True)


def speak(text, path):
    words = "".join(letter if letter.isalnum() else " " for letter in text) or "silence"
    source = f"flite=text='{words}'"
    command = ["ffmpeg", "-v", "error", "-y", "-f", "lavfi", "-i", source, path]
    subprocess.run(command, check=True, stdin=subprocess.DEVNULL)


def paint(seed, path):
    source = f"color=c=0x{seed % 0xFFFFFF:06x}:s=64x48"
    command = ["ffmpeg", "-v", "error", "-y", "-f", "lavfi", "-i", source, "-frames:v", "1", path]
    subprocess.run(command, check=True, stdin=subprocess.DEVNULL)


def sculpt(path):
    """A triangle."""
    corners = struct.pack("<9f", 0, 0, 0, 1, 0, 0, 0, 1, 0)
    data = "data:application/octet-stream;base64," + base64.b64encode(corners).decode()
    place = {"bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3", "min": [0, 0, 0], "max": [1, 1, 0]}
    scene = {
        "asset": {"version": "2.0"},
        "scene": 0,
        "scenes": [{"nodes": [0]}],
        "nodes": [{"mesh": 0}],
        "meshes": [{"primitives": [{"attributes": {"POSITION": 0}}]}],
        "accessors": [place],
        "bufferViews": [{"buffer": 0, "byteLength": len(corners)}],
        "buffers": [{"byteLength": len(corners), "uri": data}],
    }
    text = json.dumps(scene).encode()
    text += b" " * (-len(text) % 4)
    with open(path, "wb") as model:
        model.write(struct.pack("<4s4I", b"glTF", 2, 20 + len(text), len(text), 0x4E4F534A) + text)


def behave(text, folder):
    """What a real worker does when something is wrong; answers the output it then names."""
    kind, _, rest = text.partition(":")
    named = os.path.join(folder, f"{kind}.wav")
    if kind == "exit":
        print(rest, file=sys.stderr, flush=True)
        sys.exit(3)
    if kind == "slow":
        child = subprocess.Popen(["sleep", "600"])
        with open(os.environ.get("SPEAKING_WORKER_PIDS", os.devnull), "a") as pids:
            print(os.getpid(), child.pid, file=pids, flush=True)
        child.wait()
    if kind == "pause":
        with open(os.environ.get("SPEAKING_WORKER_PIDS", os.devnull), "a") as pids:
            print(os.getpid(), file=pids, flush=True)
        time.sleep(2)
        speak(rest, named)
    elif kind == "await":
        while not os.path.exists(rest):
            time.sleep(0.05)
        return None
    elif kind == "link":
        os.symlink("/etc/hostname", named)
    elif kind == "empty":
        open(named, "w").close()
    elif kind == "elsewhere":
        named = os.path.join(os.path.dirname(os.path.dirname(folder)), "elsewhere.wav")
        speak(rest, named)
    else:
        return None
    return named


def load():
    time.sleep(float(os.environ.get("SPEAKING_WORKER_LOAD_MS", "0")) / 1000)


def describe():
    """Tells of its voices only where it stands for the worker of one family."""
    family = os.path.basename(sys.argv[0]).split("_")[0]
    if family == "speaking":
        return {"metadataOnly": False}
    if "broken" in sys.executable:
        code = "QWEN_TTS_DEPENDENCY_MISSING:torch" if family == "qwen" else "KOKORO_DEPENDENCY_MISSING"
        return {"ok": False, "code": code}
    voices = [{"id": "Ada", "name": "Ada", "kind": "builtin"}]
    catalog = {"voices": voices, "referenceAudio": False, "task": "speech", "defaultVoiceId": "Ada"}
    return {"metadataOnly": True, "runtimeVerified": True, "audioVoiceCatalog": catalog}


def note(request):
    with open(os.environ.get("SPEAKING_WORKER_LOG", os.devnull), "a") as log:
        print(request["requestId"], os.getpid(), file=log)


def answer(request, is_loaded):
    reply = {"protocol": PROTOCOL, "requestId": request["requestId"], "ok": True}
    action = request["action"]
    if action == "describe":
        return reply | describe()
    if action == "probe":
        if request.get("prepareRuntime"):
            note(request)
        return reply | {"runtimeVerified": True}
    text = str(request.get("input", {}).get("prompt", ""))
    folder = request["outputDirectory"]
    if text == "refuse":
        return reply | {"ok": False, "code": "TEXT_REFUSED", "error": "no voice in /home/someone/voices"}
    if not is_loaded:
        tell(request, "loading")
        load()
    tell(request, "generating")
    output = behave(text, folder)
    if request["model"].get("family") == "painters":
        output = os.path.join(folder, "picture.png")
        paint(request["input"]["seed"], output)
    elif request["model"].get("family") == "sculptors":
        output = os.path.join(folder, "model.glb")
        sculpt(output)
    elif output is None:
        output = os.path.join(folder, "speech.wav")
        speak(text, output)
    note(request)
    return reply | {"outputs": [{"path": output}], "metadata": {"inferenceTimingsMs": {"outputWrite": 1}}}


def main():
    is_session = "--session" in sys.argv
    is_loaded = False
    if not is_session:
        print("a line of a log, as libraries print them")
    for line in sys.stdin:
        print(json.dumps(answer(json.loads(line), is_loaded)), flush=True)
        is_loaded = True
        if not is_session:
            break


main()
