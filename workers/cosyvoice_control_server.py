"""Speaks for Fabrio with the CosyVoice that the user has installed, by its own Python. Tells what it can do and which voices lie
there without loading a model, or serves it at an address of this machine."""

import argparse
import json
import os
import socket
import sys
import threading
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from pathlib import Path

# Some Pythons look in no folder of its own accord.
sys.path.insert(0, str(Path(__file__).parent))

from cosyvoice_installation import Installation
from cosyvoice_speaker import Speaker

APPLICATION = Path(__file__).resolve().parent.parent
LARGEST_REQUEST = 1024 * 1024


def settings():
    """Those of the application, beside its programs."""
    folder = next(path for path in (APPLICATION / "conf", APPLICATION / "config") if path.is_dir())
    speech = json.loads((folder / "model-audio-speech.json").read_text(encoding="utf-8"))
    clone = json.loads((folder / "model-audio-clone.json").read_text(encoding="utf-8"))
    return {**clone["x-cosyvoice"], "controls": speech["cosyVoice"]["controls"]}


class Refused(Exception):
    """What the caller asked for can't be spoken; its text says why."""


class Service:
    """One sentence at a time. The model is loaded beside the answers, so that whoever asks is told how far it is."""

    def __init__(self, installation):
        self.installation = installation
        self.turn = threading.Lock()
        self.speaker = self.error = self.loading = None

    def load(self):
        if not self.loading:
            self.loading = threading.Thread(target=self.load_model, daemon=True)
            self.loading.start()
        return {"ok": True}

    def load_model(self):
        try:
            self.speaker = Speaker(self.installation)
        except BaseException as reason:  # noqa: BLE001 - a package that is half installed raises whatever it likes
            print(f"{type(reason).__name__}: {reason}", file=sys.stderr, flush=True)
            self.error = f"{type(reason).__name__}: {reason}"[:1000]

    def health(self):
        return {"ok": True, "ready": self.speaker is not None, **({"error": self.error} if self.error else {})}

    def capabilities(self):
        root, model = self.installation.root, self.installation.model
        identity = {"root": str(root), "python": sys.executable, "modelDirectory": str(model)}
        told = {"ready": self.speaker is not None, "runtimeIdentity": identity}
        return {**self.installation.described(), **told, "voicePackFormat": self.installation.settings["voicePack"]["format"]}

    def voices(self):
        return {"builtin": self.ready().builtin(), "cloned": self.installation.recordings()}

    def ready(self):
        if not self.speaker:
            raise Refused(self.error or "COSYVOICE_MODEL_NOT_LOADED")
        return self.speaker

    def speak(self, asked):
        with self.turn:
            return self.ready().speak(asked)

    def convert(self, asked):
        with self.turn:
            return self.ready().convert(asked)


def is_of_another_user(caller, port):
    """On Linux all users of the machine reach this address, and whoever has a recording spoken again hears it."""
    own, here = (f"{socket.inet_aton(host)[::-1].hex().upper()}:{number:04X}" for host, number in (caller, ("127.0.0.1", port)))
    try:
        lines = Path("/proc/net/tcp").read_text().splitlines()[1:]
    except OSError:
        return False
    users = [int(line[7]) for line in map(str.split, lines) if line[1:3] == [own, here]]
    return any(user not in (0, os.getuid()) for user in users)


def handler_for(service):
    answers = {
        ("GET", "/health"): lambda _: service.health(),
        ("GET", "/v1/audio-capabilities"): lambda _: service.capabilities(),
        ("GET", "/v1/voices"): lambda _: service.voices(),
        ("POST", "/v1/load-model"): lambda _: service.load(),
        ("POST", "/v1/tts"): service.speak,
        ("POST", "/v1/voice-conversion"): service.convert,
    }

    class Handler(BaseHTTPRequestHandler):
        def answer(self):
            ask = answers.get((self.command, self.path))
            host = self.headers.get("Host", "").rpartition(":")[0]
            # No page of the web may make this machine speak, or read its files aloud.
            is_page = "Origin" in self.headers or host not in ("127.0.0.1", "localhost", "[::1]")
            if is_page or is_of_another_user(self.client_address, self.server.server_port):
                return self.send(403, {"detail": "COSYVOICE_CALLER_REFUSED"})
            if not ask:
                return self.send(404, {"detail": "Not Found"})
            try:
                length = min(int(self.headers.get("Content-Length") or 0), LARGEST_REQUEST)
                return self.send(200, ask(json.loads(self.rfile.read(length) or b"{}")))
            except (Refused, KeyError, TypeError, ValueError) as reason:
                return self.send(400, {"detail": f"{reason}"})
            except Exception as reason:  # noqa: BLE001 - the model's own failures are as many as its libraries
                print(f"{type(reason).__name__}: {reason}", file=sys.stderr, flush=True)
                return self.send(500, {"detail": f"{type(reason).__name__}: {reason}"})

        do_GET = do_POST = answer

        def send(self, status, body):
            is_sound = isinstance(body, bytes)
            data = body if is_sound else json.dumps(body, ensure_ascii=False).encode()
            self.send_response(status)
            self.send_header("Content-Type", "audio/wav" if is_sound else "application/json")
            self.send_header("Content-Length", str(len(data)))
            self.end_headers()
            self.wfile.write(data)

        def log_message(self, *_):
            """Only failures are worth a line: the last ones are shown to people."""

    return Handler


def main():
    parser = argparse.ArgumentParser()
    parser.add_argument("--runtime-root", required=True)
    parser.add_argument("--model-directory")
    for mode in ("describe", "describe-voice-packs", "defer-model-load"):
        parser.add_argument(f"--{mode}", action="store_true")
    options = parser.parse_args()
    installation = Installation(options.runtime_root, options.model_directory, settings())
    if options.describe_voice_packs:
        return print(json.dumps(installation.voice_packs()))
    installation.check()
    if options.describe:
        told = {"metadataOnly": True, "modelDirectory": str(installation.model)}
        return print(json.dumps({**installation.described(), **told}))
    service = Service(installation)
    server = ThreadingHTTPServer(("127.0.0.1", int(os.environ.get("COSYVOICE_PORT") or 9000)), handler_for(service))
    if not options.defer_model_load:
        service.load()
    return server.serve_forever()


if __name__ == "__main__":
    main()
