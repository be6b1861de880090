import wave

import numpy as np


def load_wav(path, rate):
    with wave.open(path) as sound:
        assert sound.getframerate() >= 16_000
        samples = np.frombuffer(sound.readframes(sound.getnframes()), "<i2") / 32768
        return samples[np.arange(0, samples.size, sound.getframerate() / rate).astype(int)][None]
