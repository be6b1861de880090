"""Speaks with the model of a CosyVoice. The library has had two ways of being called: which one it is says its signature."""

import inspect
import io
import os
import pydoc
import shutil
import subprocess
import sys
import tempfile
import wave
from pathlib import Path

from cosyvoice_installation import read_voice_pack
from plain_weights import plain_weights

END = "<|endofprompt|>"
ASSISTANT = "You are a helpful assistant."
# What the library reads in any case.
RATE = 24_000
# What the description of a model may name: what models are made of, and a few more by their names. Other parts of the libraries fetch,
# copy or write any file to any place, or load a further model as the program that it may be.
PARTS = (
    *(f"cosyvoice.{part}" for part in ("dataset.processor", "flow", "hifigan", "llm", "tokenizer", "transformer")),
    *("cosyvoice.utils.common", "matcha.hifigan.models", "matcha.models.components", "matcha.utils.audio", "whisper.tokenizer"),
)
HARMLESS = (
    *("random.seed", "numpy.random.seed", "torch.manual_seed", "torch.cuda.manual_seed_all"),
    "omegaconf.DictConfig",
)


def run_no_model():
    """A model may come from anybody. Its description calls whatever it names, its weights may be programs, and its parts fetched."""
    os.environ["HF_HUB_OFFLINE"] = "1"
    import torch
    import yaml

    locate, load = pydoc.locate, torch.load

    def refuse(_, name, *more):
        raise ValueError(f"COSYVOICE_MODEL_NAMES_CODE: {name}")

    def located(name, *more):
        found = locate(name, *more) if name in HARMLESS or is_part(name) else None
        home = found.__name__ if inspect.ismodule(found) else getattr(found, "__module__", None)
        return found if name in HARMLESS or is_part(home) else refuse(None, name)

    pydoc.locate = located
    # Descriptions are YAML, which has tags of its own for whatever Python can call.
    tags = yaml.constructor.Constructor
    tags.find_python_name = tags.find_python_module = refuse
    torch.load = lambda f, *given, **named: load(plain_weights(f), *given, **{**named, "weights_only": True})


def is_part(name):
    return any(f"{name}.".startswith(f"{part}.") for part in PARTS)


class Speaker:
    def __init__(self, installation):
        sys.path[:0] = [str(installation.root), str(installation.root / "third_party" / "Matcha-TTS")]
        run_no_model()
        import cosyvoice.cli.cosyvoice as library

        make = getattr(library, "AutoModel", None) or getattr(library, installation.kind)
        # Parts of a model may lie there as TorchScript, too, which can write any file. Only older libraries load them by themselves.
        plain = {"load_jit": False} if "load_jit" in inspect.signature(make).parameters else {}
        self.model = make(model_dir=str(installation.model), **plain)
        self.is_third = installation.kind == "CosyVoice3"
        self.takes_samples = "prompt_speech_16k" in inspect.signature(self.model.inference_zero_shot).parameters

    def builtin(self):
        # Once it was misspelt.
        names = getattr(self.model, "list_available_spks", None) or getattr(self.model, "list_avaliable_spks", list)
        known = getattr(self.model.frontend, "spk2info", {})
        return [name for name in names() if "embedding" in known.get(name, {"embedding": None})]

    def speak(self, asked):
        text, mode, speed = asked["text"], asked.get("mode", "sft"), float(asked.get("speed", 1))
        if mode == "sft":
            return self.sound(self.model.inference_sft(text, asked["spk"], stream=False, speed=speed))
        with tempfile.TemporaryDirectory(prefix="fabrio-voice-") as folder:
            file = asked["prompt_audio"]
            if Path(file).suffix.lower() == ".pt":
                # The library looks for it by its name, and for no recording.
                self.model.frontend.spk2info[asked["spk"]] = read_voice_pack(file)
                voice, named = "", {"zero_shot_spk_id": asked["spk"]}
            else:
                voice, named = self.recording(file, folder), {}
            options = {**named, "stream": False, "speed": speed}
            if mode == "instruct2":
                return self.sound(self.model.inference_instruct2(text, self.instruction(asked["instruct"]), voice, **options))
            words = asked.get("prompt_text") or ""
            begin = f"{ASSISTANT}{END}" if self.is_third else ""
            if words or named:
                return self.sound(self.model.inference_zero_shot(text, begin + words, voice, **options))
            return self.sound(self.model.inference_cross_lingual(begin + text, voice, **options))

    def convert(self, asked):
        with tempfile.TemporaryDirectory(prefix="fabrio-voice-") as folder:
            source, voice = (self.recording(asked[name], folder) for name in ("source_audio", "prompt_audio"))
            return self.sound(self.model.inference_vc(source, voice, stream=False, speed=float(asked.get("speed", 1))))

    def instruction(self, words):
        """An older library adds the mark itself."""
        if self.takes_samples:
            return words
        return f"{ASSISTANT} {words}{END}" if self.is_third else f"{words}{END}"

    def recording(self, path, folder):
        file = readable(path, folder)
        if not self.takes_samples:
            return file
        from cosyvoice.utils.file_utils import load_wav

        return load_wav(file, 16_000)

    def sound(self, parts):
        """One file of all sentences."""
        import numpy as np

        samples = [part["tts_speech"].cpu().numpy().reshape(-1) for part in parts]
        if not samples:
            raise ValueError("COSYVOICE_NOTHING_SPOKEN")
        whole = np.clip(np.nan_to_num(np.concatenate(samples)), -1, 1)
        file = io.BytesIO()
        with wave.open(file, "wb") as written:
            written.setnchannels(1)
            written.setsampwidth(2)
            written.setframerate(self.model.sample_rate)
            written.writeframes((whole * 32767).astype("<i2").tobytes())
        return file.getvalue()


def readable(path, folder):
    """The library refuses telephone sound, and reads few formats."""
    if not Path(path).is_file():
        raise ValueError("COSYVOICE_RECORDING_MISSING")
    program = os.environ.get("QUILLION_FFMPEG") or shutil.which("ffmpeg")
    if not program:
        return path
    file = str(Path(folder) / f"{len(os.listdir(folder))}.wav")
    command = [program, "-v", "error", "-i", path, "-vn", "-ac", "1", "-ar", str(RATE), file]
    subprocess.run(command, check=True, stdin=subprocess.DEVNULL)
    return file
