"""The socket on which ComfyUI tells of its work: one list of the clients that are connected."""
import base64
import hashlib
import json
import struct
import threading

_TEXT, _BINARY, _CLOSE, _PING, _PONG = 1, 2, 8, 9, 10
_PREVIEW, _PNG = 1, 2
_clients = {}
_lock = threading.Lock()


def tell(kind, data, client=None):
    """To one client, or to all."""
    text = json.dumps({"type": kind, "data": data}).encode()
    with _lock:
        wanted = list(_clients.values()) if client is None else [_clients[client]] if client in _clients else []
    for socket in wanted:
        socket.send(_TEXT, text)


def show(picture, client=None):
    """A look at what is being made, as PNG."""
    with _lock:
        wanted = [_clients[client]] if client in _clients else []
    for socket in wanted:
        socket.send(_BINARY, struct.pack(">II", _PREVIEW, _PNG) + picture)


def talk(handler, client, greeting):
    """Stays with one client until it goes."""
    key = handler.headers["Sec-WebSocket-Key"] + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11"
    handler.send_response(101)
    handler.send_header("Upgrade", "websocket")
    handler.send_header("Connection", "Upgrade")
    handler.send_header("Sec-WebSocket-Accept", base64.b64encode(hashlib.sha1(key.encode()).digest()).decode())
    handler.end_headers()
    socket = _Socket(handler)
    with _lock:
        _clients[client] = socket
    tell("status", {**greeting, "sid": client}, client)
    try:
        socket.listen()
    finally:
        with _lock:
            if _clients.get(client) is socket:
                del _clients[client]


class _Socket:
    def __init__(self, handler):
        self.handler = handler
        self.writing = threading.Lock()

    def send(self, kind, data):
        size = len(data)
        length = bytes([size]) if size < 126 else struct.pack(">BH", 126, size) if size < 65536 else struct.pack(">BQ", 127, size)
        try:
            with self.writing:
                self.handler.wfile.write(bytes([0x80 | kind]) + length + data)
        except OSError:
            pass  # The client has gone; `listen` notices.

    def listen(self):
        read = self.handler.rfile.read
        while head := read(2):
            kind, size = head[0] & 15, head[1] & 127
            if size > 125:
                size = int.from_bytes(read(2 if size == 126 else 8), "big")
            mask = read(4) if head[1] & 128 else bytes(4)
            data = bytes(byte ^ mask[index % 4] for index, byte in enumerate(read(size)))
            if kind == _PING:
                self.send(_PONG, data)
            if kind == _CLOSE:
                return self.send(_CLOSE, data)
