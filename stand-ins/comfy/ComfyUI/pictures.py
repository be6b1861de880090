"""Pictures as PNG bytes, made without any package."""
import os
import shutil
import struct
import subprocess
import tempfile
import zlib


def gradient(width, height, seed):
    """Looks different for each seed, and the same for the same one."""
    colour = [(seed * factor) % 200 + 40 for factor in (37, 101, 173)]
    row = bytearray()
    for x in range(width):
        light = 0.4 + 0.6 * x / max(1, width - 1)
        row += bytes(int(part * light) for part in colour)
    return _png(width, height, row)


def plain(width, height, colour):
    return _png(width, height, bytes(colour) * width)


def _png(width, height, row):
    pixels = zlib.compress((b"\0" + bytes(row)) * height, 1)
    header = struct.pack(">IIBBBBB", width, height, 8, 2, 0, 0, 0)
    return b"\x89PNG\r\n\x1a\n" + _chunk(b"IHDR", header) + _chunk(b"IDAT", pixels) + _chunk(b"IEND", b"")


def with_text(png, name, text):
    """Its own text comes right behind the head, which is 33 bytes long."""
    return png[:33] + _chunk(b"tEXt", name.encode() + b"\0" + text.encode()) + png[33:]


def _chunk(kind, data):
    return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))


def size(png):
    return struct.unpack(">II", png[16:24])


def film(pictures, fps):
    """An MP4 of them, one after the other."""
    with tempfile.TemporaryDirectory() as folder:
        path = f"{folder}/film.mp4"
        source = ["-f", "image2pipe", "-framerate", str(fps), "-i", "-"]
        command = [shutil.which("ffmpeg") or "ffmpeg", "-v", "error", *source, "-pix_fmt", "yuv420p", path]
        subprocess.run(command, input=b"".join(pictures), check=True)
        with open(path, "rb") as file:
            return file.read()


def frames(film):
    """Each as a picture."""
    with tempfile.TemporaryDirectory() as folder:
        path = f"{folder}/film.mp4"
        with open(path, "wb") as file:
            file.write(film)
        command = [shutil.which("ffmpeg") or "ffmpeg", "-v", "error", "-i", path, "-fps_mode", "passthrough"]
        subprocess.run([*command, f"{folder}/%06d.png"], check=True)
        return [read(f"{folder}/{name}") for name in sorted(os.listdir(folder)) if name.endswith(".png")]


def read(path):
    """Any picture that ffmpeg can read."""
    with open(path, "rb") as file:
        data = file.read()
    if data.startswith(b"\x89PNG"):
        return data
    command = [shutil.which("ffmpeg") or "ffmpeg", "-v", "error", "-i", path, "-frames:v", "1"]
    return subprocess.run([*command, "-f", "image2pipe", "-c:v", "png", "-"], stdout=subprocess.PIPE, check=True).stdout
