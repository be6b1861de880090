"""Stands for the library of Qwen3-TTS: it hums, as long as its text is. Like the real one it talks while it works."""

import json
import os
from pathlib import Path

import numpy as np

RATE = 24_000


def note(**call):
    with open(os.environ.get("STAND_IN_CALLS", os.devnull), "a", encoding="utf-8") as file:
        file.write(json.dumps(call, ensure_ascii=False) + "\n")


class Qwen3TTSModel:
    @classmethod
    def from_pretrained(cls, directory, device_map, dtype):
        print("Loading weights:", directory)
        if (Path(directory) / "broken").exists():
            raise RuntimeError("out of memory")
        note(call="load", device=device_map, dtype=dtype, fetches=os.environ.get("HF_HUB_OFFLINE") != "1")
        return cls()

    def hum(self, text):
        times = np.arange(RATE // 10 * len(text)) / RATE
        return [np.sin(2 * np.pi * 200 * times).astype(np.float32) / 2], RATE

    def create_voice_clone_prompt(self, ref_audio, ref_text=None, x_vector_only_mode=False):
        assert Path(ref_audio).is_file() and bool(ref_text) != x_vector_only_mode
        note(call="listen", words=ref_text)
        return ref_text

    def generate_voice_clone(self, text, language, voice_clone_prompt):
        note(call="clone", text=text, language=language, voice=voice_clone_prompt)
        return self.hum(text)

    def generate_custom_voice(self, text, speaker, language, instruct=None):
        note(call="custom", text=text, speaker=speaker, instruct=instruct)
        return self.hum(text)

    def generate_voice_design(self, text, instruct, language):
        note(call="design", text=text, instruct=instruct)
        return self.hum(text)
