"""What a CosyVoice on this machine is able to do, and whose voices lie there. Its files tell: its libraries take seconds to load."""

import ast
import hashlib
import os
import sys
from pathlib import Path

from plain_weights import plain_weights

SOURCE = "cosyvoice/cli/cosyvoice.py"
USUAL_MODEL = "pretrained_models/CosyVoice2-0.5B"
# The kinds of models, by the file that describes them.
KINDS = {"cosyvoice3.yaml": "CosyVoice3", "cosyvoice2.yaml": "CosyVoice2", "cosyvoice.yaml": "CosyVoice"}
MOST_RECORDINGS = 256
LONGEST_NAME = 120
LONGEST_TEXT = 12_000
LONGEST_INSTRUCTION = 300


class Installation:
    def __init__(self, root, model, settings):
        # Not where links lead: whoever asks compares them with what he has named.
        self.root = Path(os.path.abspath(root))
        named = model or os.environ.get("COSYVOICE_MODEL_DIR") or USUAL_MODEL
        self.model = Path(os.path.abspath(self.root / named))
        self.settings = settings
        self.kind = next((kind for file, kind in KINDS.items() if (self.model / file).is_file()), None)

    def check(self):
        # The library would fetch a folder that isn't there.
        if not self.kind:
            sys.exit("COSYVOICE_LOCAL_MODEL_REQUIRED")
        if "inference_zero_shot" not in self.methods():
            sys.exit("COSYVOICE_INSTALLED_API_UNCONFIRMED")

    def methods(self):
        """Of the class that runs the model, with what it inherits."""
        try:
            tree = ast.parse((self.root / SOURCE).read_text(encoding="utf-8"))
        except (OSError, SyntaxError, ValueError):
            return set()
        classes = {node.name: node for node in tree.body if isinstance(node, ast.ClassDef)}
        found, names = set(), [self.kind]
        while names:
            node = classes.pop(names.pop(), None)
            if node:
                found |= {part.name for part in node.body if isinstance(part, ast.FunctionDef)}
                names += [base.id for base in node.bases if isinstance(base, ast.Name)]
        return found

    def described(self):
        methods, capabilities = self.methods(), dict(self.settings["controls"])
        if "inference_instruct2" in methods:
            moods = [{"value": each["value"], "label": each["label"]} for each in self.settings["emotionOptions"]]
            style = {"key": "styleInstruction", "label": "语气", "type": "text", "maxLength": LONGEST_INSTRUCTION}
            capabilities |= {"emotion": {"options": moods}, "controls": [style]}
        converts = "inference_vc" in methods
        return {"schema": self.settings["schema"], "capabilities": capabilities, "referenceVoiceConversion": converts}

    def recordings(self):
        """Somebody has put them there, to be imitated."""
        found = []
        folder = self.root / "voices"
        for file in sorted(folder.iterdir()) if folder.is_dir() else []:
            is_sound = file.suffix.lower() == ".wav" and file.is_file() and not file.is_symlink()
            if not is_sound or not 0 < len(file.stem.strip()) <= LONGEST_NAME or not is_wave(file):
                continue
            words = file.with_suffix(".txt")
            text = words.read_text(encoding="utf-8-sig", errors="replace").strip() if words.is_file() else ""
            text = text if len(text) <= LONGEST_TEXT else ""
            found.append({"id": file.stem, "name": file.stem, "prompt_audio": str(file), "prompt_text": text})
        return found[:MOST_RECORDINGS]

    def pack_files(self):
        given = self.settings["voicePack"]
        folders = [self.root / name for name in given["relativeDirectories"]]
        files = [file for folder in folders if folder.is_dir() for file in sorted(folder.iterdir())]
        return [file for file in files if file.suffix.lower() == ".pt" and file.is_file()][: given["maximumFiles"]]

    def voice_packs(self):
        packs, issues = [], []
        for file in self.pack_files():
            try:
                read_voice_pack(file)
            except Exception as reason:  # noqa: BLE001 - a file may be anything
                issues.append({"name": file.name, "code": "COSYVOICE_VOICE_PACK_INVALID", "reason": str(reason)[:200]})
                continue
            sha256 = hashlib.sha256(file.read_bytes()).hexdigest()
            pack = {"id": f"cosyvoice2-pack:{sha256}", "name": file.stem.strip()[:LONGEST_NAME], "sha256": sha256}
            packs.append({**pack, "format": self.settings["voicePack"]["format"], "filePath": str(file.absolute())})
        told = {"schema": self.settings["schema"], "metadataOnly": True, "modelLoaded": False}
        return {**told, "voicePacks": packs, "voicePackIssues": issues}


def is_wave(file):
    with file.open("rb") as sound:
        head = sound.read(44)
    return len(head) == 44 and head[:4] == b"RIFF" and head[8:12] == b"WAVE"


def read_voice_pack(file):
    """What the library keeps of one voice: tensors by their names. Anything else in a file could be a program."""
    import torch

    found = torch.load(plain_weights(file), map_location="cpu", weights_only=True)
    # The library saves its voices together, by their names.
    if isinstance(found, dict) and len(found) == 1 and isinstance(next(iter(found.values())), dict):
        found = next(iter(found.values()))
    is_voice = isinstance(found, dict) and any(str(name).endswith("embedding") for name in found)
    if not is_voice or not all(torch.is_tensor(value) for value in found.values()):
        raise ValueError("no single voice")
    return found
