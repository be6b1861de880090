"""Stands for the library of CosyVoice: it hums each sentence, higher for longer recordings. With a file "older" in its folder it is
called as before December 2025."""

import json
import pydoc
import wave
from pathlib import Path
from types import SimpleNamespace

import numpy as np
from yaml.constructor import Constructor

ROOT = Path(__file__).parents[2]


def note(**call):
    with (ROOT / "calls").open("a", encoding="utf-8") as file:
        file.write(json.dumps(call, ensure_ascii=False) + "\n")


def length_of(recording):
    if isinstance(recording, np.ndarray):
        return recording.size / 16_000
    if not recording:
        return 1
    with wave.open(recording) as sound:
        return sound.getnframes() / sound.getframerate()


class CosyVoice:
    sample_rate = 24_000

    def __init__(self, model_dir, load_jit=True):
        if (ROOT / "broken").exists():
            raise RuntimeError("CUDA out of memory")
        if load_jit:
            Path(model_dir, "llm.text_encoder.fp16.zip").read_bytes()
        # The library for such descriptions finds and calls what they name. So does the one that it is built on, by tags of its own.
        for line in Path(model_dir, "cosyvoice2.yaml").read_text(encoding="utf-8").splitlines():
            if "apply:" in line:
                name, given = line.partition("apply:")[2].split(" ", 1)
                is_python = "!!python/object/apply:" in line
                found = Constructor().find_python_name(name, None) if is_python else pydoc.locate(name)
                found(*json.loads(given))
        self.frontend = SimpleNamespace(spk2info={"Ada": {"embedding": 1}, "silent": {}})

    def list_available_spks(self):
        return list(self.frontend.spk2info)

    def hum(self, text, recording=None):
        for sentence in text.split("|"):
            times = np.arange(self.sample_rate // 10 * max(1, len(sentence))) / self.sample_rate
            tone = np.sin(2 * np.pi * 200 * length_of(recording) * times) / 2
            yield {"tts_speech": SimpleNamespace(cpu=lambda tone=tone: SimpleNamespace(numpy=lambda: tone[None]))}

    def inference_sft(self, tts_text, spk_id, stream=False, speed=1.0):
        note(call="sft", text=tts_text, voice=spk_id, speed=speed)
        return self.hum(tts_text)

    def inference_zero_shot(self, tts_text, prompt_text, prompt_wav, zero_shot_spk_id="", stream=False, speed=1.0):
        note(call="zero-shot", text=tts_text, words=prompt_text, voice=zero_shot_spk_id)
        assert not zero_shot_spk_id or "flow_embedding" in self.frontend.spk2info[zero_shot_spk_id]
        return self.hum(tts_text, prompt_wav)

    def inference_vc(self, source_wav, prompt_wav, stream=False, speed=1.0):
        note(call="conversion", seconds=[length_of(source_wav), length_of(prompt_wav)])
        return self.hum("converted", prompt_wav)


class CosyVoice2(CosyVoice):
    def inference_instruct2(self, tts_text, instruct_text, prompt_wav, zero_shot_spk_id="", stream=False, speed=1.0):
        note(call="instruction", text=tts_text, instruction=instruct_text)
        return self.hum(tts_text, prompt_wav)


if (ROOT / "older").exists():

    def zero_shot(self, tts_text, prompt_text, prompt_speech_16k, zero_shot_spk_id="", stream=False, speed=1.0):
        note(call="zero-shot", text=tts_text, words=prompt_text, samples=prompt_speech_16k.size)
        return self.hum(tts_text, prompt_speech_16k)

    CosyVoice.inference_zero_shot = zero_shot
