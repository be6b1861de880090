"""Speaks with the user's Qwen3-TTS: in the voice of a recording, in one that comes with the model, or in one that is described. Reads
requests as lines of JSON and answers each with one."""

import argparse
import ast
import hashlib
import importlib.metadata
import importlib.util
import json
import os
import sys
import time
import wave
from pathlib import Path

PROTOCOL = "fabrio.inference.v1"
TELEMETRY = "@fabrio-telemetry "
PACKAGES = ("qwen-tts", "torch", "transformers")
CALLS = {"base": "generate_voice_clone", "custom_voice": "generate_custom_voice", "voice_design": "generate_voice_design"}
STYLE = {"key": "styleInstruction", "label": "音色描述", "type": "text", "maxLength": 2000}
# It takes no instruction.
SMALL = "0b6"


class Refused(Exception):
    """Its text is the code that the caller gets."""


# What is installed


def api_file():
    found = importlib.util.find_spec("qwen_tts")
    if not found or not found.submodule_search_locations:
        raise Refused("QWEN_TTS_DEPENDENCY_MISSING:qwen-tts")
    file = Path(next(iter(found.submodule_search_locations)), "inference", "qwen3_tts_model.py")
    if not file.is_file():
        raise Refused("QWEN_TTS_DEPENDENCY_INCOMPLETE:qwen-tts")
    return file


def digest(content):
    return hashlib.sha256(content).hexdigest()


def environment(call):
    """Proves it from its files: to load the libraries would take seconds."""
    versions, metadata = {}, {}
    for name in PACKAGES:
        try:
            package = importlib.metadata.distribution(name)
        except importlib.metadata.PackageNotFoundError:
            raise Refused(f"QWEN_TTS_DEPENDENCY_MISSING:{name}") from None
        versions[name] = package.version
        metadata[name] = digest((package.read_text("METADATA") or "").encode())
    source = api_file().read_bytes()
    functions = (node for node in ast.walk(ast.parse(source)) if isinstance(node, ast.FunctionDef) and node.name == call)
    takes = next(([each.arg for each in node.args.args if each.arg != "self"] for node in functions), None)
    if takes is None:
        raise Refused("QWEN_TTS_DEPENDENCY_INCOMPLETE:qwen-tts")
    return {
        "qwenApiSha256": digest(source),
        "workerSha256": digest(Path(__file__).read_bytes()),
        "pythonExecutableSha256": digest(Path(sys.executable).read_bytes()),
        "packages": versions,
        "packageMetadataSha256": metadata,
        "generationParameters": takes,
    }


# What speaks


class Speaker:
    def __init__(self, options):
        self.options = options
        self.model = self.prompt = None
        self.config = json.loads(Path(options.model_root, "config.json").read_text(encoding="utf-8"))

    def catalog(self):
        """In the form in which all models tell of their voices."""
        if self.options.model_type == "base":
            return {"voices": [], "task": "speech", "referenceAudio": True, "referenceTextRequired": True}
        names = list(self.config.get("talker_config", {}).get("spk_id", {}))
        told = {"task": "speech", "referenceAudio": False}
        told["voices"] = [{"id": name, "name": name, "kind": "builtin"} for name in names]
        told |= {"defaultVoiceId": names[0]} if names else {"voiceRequired": False}
        if self.options.model_type == "voice_design":
            told["voiceDesign"] = True
        return {**told, "capabilities": {"controls": [STYLE]}} if self.takes_style() else told

    def takes_style(self):
        return self.options.model_type != "base" and self.config.get("tts_model_size") != SMALL

    def load(self):
        if self.model:
            return
        import torch
        from qwen_tts import Qwen3TTSModel

        device = self.options.device
        if device != "cpu" and not torch.cuda.is_available():
            raise Refused("QWEN_TTS_DEVICE_UNAVAILABLE")
        kind = getattr(torch, self.options.dtype)
        self.model = Qwen3TTSModel.from_pretrained(self.options.model_root, device_map=device, dtype=kind)

    def accelerator(self):
        if self.options.device == "cpu":
            return "cpu"
        import torch

        return "amd-rocm" if getattr(torch.version, "hip", None) else "nvidia-cuda"

    def speak(self, asked):
        text, language = asked["prompt"], self.options.language
        style = (asked.get("controls") or {}).get(STYLE["key"]) or None
        if self.options.model_type == "voice_design":
            return self.model.generate_voice_design(text=text, instruct=style or "", language=language)
        if self.options.model_type == "custom_voice":
            speaker = asked.get("voice") or self.catalog()["defaultVoiceId"]
            more = {"instruct": style} if style and self.takes_style() else {}
            return self.model.generate_custom_voice(text=text, speaker=speaker, language=language, **more)
        return self.model.generate_voice_clone(text=text, language=language, voice_clone_prompt=self.voice_of(asked))

    def voice_of(self, asked):
        """The lines of a batch are spoken by one voice, which is listened to once."""
        recordings = [item["path"] for item in asked.get("conditioning") or [] if item.get("kind") == "audio"]
        if not recordings:
            raise Refused("QWEN_TTS_REFERENCE_REQUIRED")
        words = asked.get("voiceText") or next(iter(asked.get("voiceTexts") or []), None)
        key = recordings[0], words
        if not self.prompt or self.prompt[0] != key:
            given = {"ref_text": words} if words else {"x_vector_only_mode": True}
            self.prompt = key, self.model.create_voice_clone_prompt(ref_audio=recordings[0], **given)
        return self.prompt[1]


def write_sound(sounds, rate, path):
    import numpy as np

    samples = np.clip(np.nan_to_num(np.asarray(sounds[0], np.float32).reshape(-1)), -1, 1)
    if not samples.size:
        raise Refused("QWEN_TTS_NOTHING_SPOKEN")
    with wave.open(path, "wb") as file:
        file.setnchannels(1)
        file.setsampwidth(2)
        file.setframerate(int(rate))
        file.writeframes((samples * 32767).astype("<i2").tobytes())


# How it is asked


class Worker:
    def __init__(self, options):
        self.speaker = Speaker(options)
        self.evidence = None

    def answer(self, request):
        self.evidence = request.get("checkedEnvironment") or self.evidence or environment(CALLS[self.speaker.options.model_type])
        told = {"runtimeVerified": True, "metadata": {"runtime": self.evidence}}
        if request["action"] == "describe":
            return {**told, "metadataOnly": True, "audioVoiceCatalog": self.speaker.catalog()}
        if request["action"] == "probe":
            if request.get("prepareRuntime"):
                self.load(request)
            return told
        if request["action"] != "generate":
            raise Refused("QWEN_TTS_ACTION_UNSUPPORTED")
        begun = time.monotonic()
        self.load(request)
        loaded = time.monotonic()
        self.tell(request, "generating")
        sounds, rate = self.speaker.speak(request["input"])
        spoken = time.monotonic()
        self.tell(request, "writing")
        path = os.path.join(request["outputDirectory"], "speech.wav")
        write_sound(sounds, rate, path)
        timings = {"weightsLoad": loaded - begun, "audioSynthesisDecode": spoken - loaded}
        told["metadata"]["inferenceTimingsMs"] = {name: round(each * 1000) for name, each in timings.items()}
        return {**told, "outputs": [{"path": path}]}

    def load(self, request):
        if not self.speaker.model:
            self.tell(request, "loading")
            self.speaker.load()

    def tell(self, request, phase):
        telemetry = {"phase": phase, "accelerator": self.speaker.accelerator()}
        frame = {"protocol": PROTOCOL, "event": "telemetry", "requestId": request["requestId"], "telemetry": telemetry}
        print(TELEMETRY + json.dumps(frame), file=sys.stderr, flush=True)


def main():
    # All of a model lies in its folder. Its settings may also name code on the web, which its libraries would fetch and run.
    os.environ["HF_HUB_OFFLINE"] = "1"
    parser = argparse.ArgumentParser()
    for name in ("model-root", "device", "dtype", "language"):
        parser.add_argument(f"--{name}", required=True)
    parser.add_argument("--model-type", choices=CALLS, default="base")
    parser.add_argument("--session", action="store_true")
    options = parser.parse_args()
    # Libraries print whatever they like, and each line here is an answer.
    answers = os.fdopen(os.dup(1), "w", encoding="utf-8")
    os.dup2(2, 1)
    worker = Worker(options)
    # As bytes: not every Python reads texts as UTF-8.
    for line in sys.stdin.buffer:
        request = json.loads(line)
        reply = {"protocol": PROTOCOL, "requestId": request["requestId"]}
        try:
            reply |= {"ok": True, **worker.answer(request)}
        except Refused as reason:
            reply |= {"ok": False, "code": str(reason)}
        except Exception as reason:  # noqa: BLE001 - the model's own failures are as many as its libraries
            reply |= {"ok": False, "code": "QWEN_TTS_FAILED", "error": f"{type(reason).__name__}: {reason}"}
        print(json.dumps(reply, ensure_ascii=False), file=answers, flush=True)
        if not options.session:
            break


if __name__ == "__main__":
    main()
