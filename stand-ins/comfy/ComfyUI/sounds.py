"""Sounds as FLAC bytes."""
import shutil
import subprocess
import tempfile


def tone(seconds, seed):
    """As high as its seed says."""
    with tempfile.TemporaryDirectory() as folder:
        # Its length is written into its head at the end, so it needs a file.
        path = f"{folder}/tone.flac"
        source = ["-f", "lavfi", "-i", f"sine=frequency={220 + seed % 660}:duration={seconds}"]
        subprocess.run([shutil.which("ffmpeg") or "ffmpeg", "-v", "error", *source, path], check=True)
        with open(path, "rb") as file:
            return file.read()
