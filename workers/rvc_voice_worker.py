"""Says a recording again in a trained voice, with the RVC that the user has installed and by its Python. Its last line tells how that
went. The library has had two generations, with a folder and a call of their own."""

import importlib
import inspect
import json
import os
import shutil
import subprocess
import sys
import wave
from pathlib import Path

# Some Pythons look in no folder of its own accord.
sys.path.insert(0, str(Path(__file__).parent))

from plain_weights import plain_weights

MODULES = {"infer/vc/modules.py": "infer.vc.modules", "infer/modules/vc/modules.py": "infer.modules.vc.modules"}
PITCH_MODEL = "assets/rmvpe/rmvpe.pt"
# As the library's own command line has them.
INDEX_SHARE, FILTER, RESAMPLED, LOUDNESS, PROTECTED = 0.66, 3, 0, 1, 0.33


def library(root):
    """Its settings and the class that converts."""
    module = next((name for file, name in MODULES.items() if (root / file).is_file()), None)
    if not module:
        raise ImportError("RVC_MODULE_MISSING")
    # Its settings read the command line, and fail on a foreign one.
    sys.argv = sys.argv[:1]
    sys.path.insert(0, str(root))
    return importlib.import_module("configs.config").Config, importlib.import_module(module).VC


def read_weight(file):
    """A weight may hold a program: one that needs more than numbers is refused, before the library runs it."""
    import torch

    return torch.load(plain_weights(file), map_location="cpu", weights_only=True)


def index_for(path, folder):
    """The library goes on without an index that it can't read, and looks for another name than it is given."""
    if not path:
        return ""
    import faiss

    faiss.read_index(path)
    if "trained" not in path:
        return path
    beside = folder / "voice.index"
    try:
        os.link(path, beside)
    except OSError:
        shutil.copyfile(path, beside)
    return str(beside)


def converted(asked, folder):
    root, weight = Path(asked["runtimeRoot"]), Path(asked["voicePath"])
    read_weight(weight)
    os.environ.update(
        weight_root=str(weight.parent),
        index_root="logs",
        outside_index_root="assets/indices",
        rmvpe_root="assets/rmvpe",
    )
    Config, VC = library(root)
    config = Config()
    voice = VC(config)
    voice.get_vc(weight.name)
    method = "rmvpe" if (root / PITCH_MODEL).is_file() else "pm"
    source, pitch, index = asked["sourcePath"], asked["pitch"], index_for(asked["indexPath"], folder)
    if "f0_file" in inspect.signature(voice.vc_single).parameters:
        more = (None, method, index, "", INDEX_SHARE, FILTER, RESAMPLED, LOUDNESS, PROTECTED)
    else:
        more = (method, index, INDEX_SHARE, RESAMPLED, LOUDNESS, PROTECTED)
    told, sound = voice.vc_single(0, source, pitch, *more)
    rate, samples = sound or (None, None)
    if rate is None or samples is None or not len(samples):
        lines = str(told).strip().splitlines() or ["RVC_NOTHING_CONVERTED"]
        return {"ok": False, "error": lines[-1][-1000:]}
    written = Path(asked["outputPath"]) if asked["speed"] == 1 else folder / "converted.wav"
    with wave.open(str(written), "wb") as file:
        file.setnchannels(1)
        file.setsampwidth(2)
        file.setframerate(rate)
        file.writeframes(samples.astype("<i2").tobytes())
    if asked["speed"] != 1:
        tempo = ["-af", f"atempo={asked['speed']}", asked["outputPath"]]
        subprocess.run(["ffmpeg", "-v", "error", "-i", str(written), *tempo], check=True, stdin=subprocess.DEVNULL)
    seconds = len(samples) / rate / asked["speed"]
    return {"ok": True, "sampleRate": int(rate), "seconds": seconds, "device": str(config.device)}


def check(root):
    try:
        library(root)
    except Exception as reason:  # noqa: BLE001 - a package that is half installed raises whatever it likes
        return {"ok": False, "dependenciesVerified": False, "error": f"{type(reason).__name__}: {reason}"[:1000]}
    return {"ok": True, "dependenciesVerified": True}


def main():
    mode, *rest = sys.argv[1:]
    if mode == "--check-runtime":
        told = check(Path(rest[0]))
    elif mode == "--describe-voice":
        told = {"ok": True, "metadataOnly": True, "pitchSupported": bool(read_weight(rest[0]).get("f0", 1))}
    else:
        request = Path(mode)
        told = converted(json.loads(request.read_text(encoding="utf-8")), request.parent)
    print(f"\n{json.dumps(told)}", flush=True)


if __name__ == "__main__":
    main()
