"""
The side door: what a test has this ComfyUI do that a real one only does on a bad day. `POST /behaviour` changes these and
answers them all. `behaviour.json` beside this file holds those that it starts with.
"""
import json
import os
import threading
import time

from comfyui_version import __version__

BEHAVIOUR = {
    "busy": False,  # its queue tells of a prompt that never ends
    "statsFail": False,  # the queue answers, the statistics don't
    "freeFails": False,  # it keeps its models
    "freed": 0,  # how often it was asked to free them
    "prompts": 0,  # how many it has accepted
    "loseAnswers": 0,  # so many accepted prompts lose their connection before the answer
    "stepMs": 0,  # how long each step of a sampler takes; a step under way goes by the newest word
    "heldAfter": None,  # no sampler takes more steps than these until it is told otherwise, or interrupted
    "loadMs": 200,  # how long it loads a model, and answers nobody meanwhile
    "silentMs": 0,  # it answers nobody for so long, once
    "outOfMemory": False,  # no sampler finds enough of it
    "version": __version__,  # empty for one that is too old to name it
}

_AT_START = os.path.join(os.path.dirname(__file__), "behaviour.json")
if os.path.exists(_AT_START):
    with open(_AT_START, encoding="utf-8") as file:
        BEHAVIOUR.update(json.load(file))

_lock = threading.Lock()
_silent_until = 0.0


def change(wanted):
    global _silent_until
    with _lock:
        BEHAVIOUR.update({name: value for name, value in wanted.items() if name in BEHAVIOUR})
        _silent_until = time.monotonic() + BEHAVIOUR["silentMs"] / 1000
        BEHAVIOUR["silentMs"] = 0
        return {**BEHAVIOUR, "pid": os.getpid()}


def count(name, by=1):
    with _lock:
        BEHAVIOUR[name] += by


def load_a_model():
    global _silent_until
    _silent_until = max(_silent_until, time.monotonic() + BEHAVIOUR["loadMs"] / 1000)
    time.sleep(BEHAVIOUR["loadMs"] / 1000)


def take_a_step():
    begun = time.monotonic()
    while (left := begun + BEHAVIOUR["stepMs"] / 1000 - time.monotonic()) > 0:
        time.sleep(min(left, 0.02))


def wait_while_silent():
    time.sleep(max(0.0, _silent_until - time.monotonic()))
