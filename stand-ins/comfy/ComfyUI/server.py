"""The protocol over HTTP."""
import json
import mimetypes
import os
import sys
import uuid
from email.parser import BytesParser
from email.policy import HTTP
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from urllib.parse import parse_qs, unquote, urlsplit

import folder_paths
import psutil
import sockets
import torch
from behaviour import BEHAVIOUR, change, count, wait_while_silent
from nodes import NODES, describe
from validation import check


def serve(args, queue):
    queue.tell, queue.show = sockets.tell, sockets.show

    class Handler(ComfyHandler):
        pass

    Handler.args, Handler.queue = args, queue
    server = ThreadingHTTPServer((args.listen, args.port), Handler)
    server.daemon_threads = True
    print(f"To see the GUI go to: http://{args.listen}:{args.port}", flush=True)
    server.serve_forever()


class ComfyHandler(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def do_GET(self):
        self.answer("get")

    def do_POST(self):
        self.answer("post")

    def answer(self, verb):
        body = self.rfile.read(int(self.headers["Content-Length"] or 0))
        if self.is_foreign():
            return self.send(403, b"")
        address = urlsplit(self.path)
        first, _, self.rest = unquote(address.path).strip("/").partition("/")
        self.query = {name: values[-1] for name, values in parse_qs(address.query).items()}
        if first != "behaviour":
            wait_while_silent()
        respond = getattr(self, f"{verb}_{first}", None)
        if not respond:
            return self.send(404, b"")
        try:
            respond(body)
        except Exception as failed:
            self.json({"error": str(failed)}, 500)

    def is_foreign(self):
        """Pages of other origins are kept out, unless a switch lets them in."""
        origin = self.headers["Origin"]
        return bool(origin) and not self.args.enable_cors_header and urlsplit(origin).netloc != self.headers["Host"]

    def get_behaviour(self, _):
        self.json(change({}))

    def post_behaviour(self, body):
        self.json(change(json.loads(body)))

    def get_ws(self, _):
        self.close_connection = True
        sockets.talk(self, self.query.get("clientId") or uuid.uuid4().hex, {"status": self.queue.status()})

    def get_system_stats(self, _):
        if BEHAVIOUR["statsFail"]:
            return self.send(500, b"")
        memory = psutil.virtual_memory().total
        system = {
            "os": sys.platform,
            "ram_total": memory,
            "ram_free": memory // 2,
            **({"comfyui_version": BEHAVIOUR["version"]} if BEHAVIOUR["version"] else {}),
            "python_version": sys.version,
            "pytorch_version": torch.__version__,
            "embedded_python": True,
            "argv": sys.argv,
        }
        self.json({"system": system, "devices": [device_of(memory)]})

    def get_object_info(self, _):
        kinds = [kind for kind in ([self.rest] if self.rest else NODES) if kind in NODES]
        self.json({kind: describe(kind) for kind in kinds})

    def get_queue(self, _):
        self.json(self.queue.entries())

    def post_queue(self, body):
        wanted = json.loads(body)
        if wanted.get("clear"):
            self.queue.remove()
        if wanted.get("delete"):
            self.queue.remove(wanted["delete"])
        self.send(200, b"")

    def get_prompt(self, _):
        self.json(self.queue.status())

    def post_prompt(self, body):
        wanted = json.loads(body)
        graph = wanted.get("prompt")
        if not isinstance(graph, dict):
            error = {"type": "no_prompt", "message": "No prompt provided", "details": "", "extra_info": {}}
            return self.json({"error": error, "node_errors": {}}, 400)
        outputs, node_errors, refusal = check(graph)
        if refusal:
            return self.json({"error": refusal, "node_errors": node_errors}, 400)
        extra = wanted.get("extra_data", {})
        if "client_id" in wanted:
            extra["client_id"] = wanted["client_id"]
        prompt_id = str(uuid.uuid4())
        number = self.queue.add(prompt_id, graph, extra, outputs, wanted.get("front"))
        count("prompts")
        if BEHAVIOUR["loseAnswers"] > 0:
            count("loseAnswers", -1)
            self.close_connection = True
            return None
        return self.json({"prompt_id": prompt_id, "number": number, "node_errors": node_errors})

    def get_history(self, _):
        """All, the newest of them, or one."""
        entries = [(id, entry) for id, entry in list(self.queue.history.items()) if self.rest in ("", id)]
        self.json(dict(entries[-int(self.query.get("max_items", len(entries))) or len(entries) :]))

    def post_history(self, body):
        wanted = json.loads(body)
        for id in list(self.queue.history) if wanted.get("clear") else wanted.get("delete", []):
            self.queue.history.pop(id, None)
        self.send(200, b"")

    def post_interrupt(self, _):
        self.queue.interrupt()
        self.send(200, b"")

    def post_free(self, _):
        if BEHAVIOUR["freeFails"]:
            return self.send(500, b"")
        count("freed")
        self.queue.free()
        return self.send(200, b"")

    def get_view(self, _):
        kind, subfolder = self.query.get("type", "output"), self.query.get("subfolder", "")
        path = folder_paths.file_in(kind, subfolder, self.query["filename"])
        if not path or not os.path.isfile(path):
            return self.send(404, b"")
        with open(path, "rb") as file:
            self.send_response(200)
            self.send_header("Content-Type", mimetypes.guess_type(path)[0] or "application/octet-stream")
            self.send_header("Content-Length", str(os.path.getsize(path)))
            self.end_headers()
            while part := file.read(1 << 20):
                self.wfile.write(part)

    def post_upload(self, body):
        """`/upload/image`: without "overwrite" a file of another content gets a number."""
        form = BytesParser(policy=HTTP).parsebytes(
            b"Content-Type: " + self.headers["Content-Type"].encode() + b"\r\n\r\n" + body
        )
        parts = {part.get_param("name", header="content-disposition"): part for part in form.iter_parts()}
        fields = {name: part.get_payload(decode=True) for name, part in parts.items()}
        told = {name: value.decode() for name, value in fields.items() if name != "image"}
        kind, subfolder = told.get("type", "input"), told.get("subfolder", "")
        name = given = parts["image"].get_filename()
        path = folder_paths.file_in(kind, subfolder, name)
        if not path:
            return self.send(400, b"")
        os.makedirs(os.path.dirname(path), exist_ok=True)
        number = 0
        while told.get("overwrite") not in ("true", "1") and is_other_file(path, fields["image"]):
            number += 1
            stem, ending = os.path.splitext(given)
            name = f"{stem} ({number}){ending}"
            path = folder_paths.file_in(kind, subfolder, name)
        with open(path, "wb") as file:
            file.write(fields["image"])
        return self.json({"name": name, "subfolder": subfolder, "type": kind})

    def json(self, value, status=200):
        self.send(status, json.dumps(value).encode(), "application/json")

    def send(self, status, body, kind="text/plain"):
        self.send_response(status)
        self.send_header("Content-Type", kind)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def log_message(self, *_):
        pass


def device_of(memory):
    if not torch.cuda.is_available():
        return {"name": "cpu", "type": "cpu", "index": None, "vram_total": memory, "vram_free": memory // 2}
    size = torch.cuda.get_device_properties(0).total_memory
    name = f"cuda:0 {torch.cuda.get_device_name(0)} : native"
    return {"name": name, "type": "cuda", "index": 0, "vram_total": size, "vram_free": size // 2}


def is_other_file(path, content):
    if not os.path.exists(path):
        return False
    with open(path, "rb") as file:
        return file.read() != content
