"""Stands for the library of RVC, in the call of its newer generation: the voice gets higher, as the weight says."""

import json
import os
import wave

import faiss
import numpy as np


class VC:
    def __init__(self, config):
        self.higher = 0

    def get_vc(self, name):
        with open(os.path.join(os.environ["weight_root"], name), encoding="utf-8") as file:
            self.higher = json.load(file)["config"][0]

    def vc_single(self, sid, path, pitch, method, index, index_rate, resample_sr, rms_mix_rate, protect):
        if self.higher == 0:
            return "Traceback (most recent call last):\nRuntimeError: the voice is empty", (None, None)
        assert method == "pm" and (not index or faiss.read_index(index.replace("trained", "added")))
        with wave.open(path) as sound:
            samples = np.frombuffer(sound.readframes(sound.getnframes()), "<i2")
            return "Success.", (sound.getframerate(), samples[:: self.higher].repeat(self.higher))
