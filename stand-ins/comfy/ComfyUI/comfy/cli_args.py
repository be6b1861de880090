"""The options of the command line."""
import argparse

parser = argparse.ArgumentParser(prog="main.py")
parser.add_argument("--listen", default="127.0.0.1")
parser.add_argument("--port", type=int, default=8188)
parser.add_argument("--enable-cors-header", nargs="?", const="*", metavar="ORIGIN")
parser.add_argument("--base-directory")
parser.add_argument("--extra-model-paths-config", action="append")
parser.add_argument("--disable-auto-launch", action="store_true")
parser.add_argument("--windows-standalone-build", action="store_true")

memory = parser.add_mutually_exclusive_group()
for option in ("--gpu-only", "--highvram", "--normalvram", "--lowvram", "--novram", "--cpu"):
    memory.add_argument(option, action="store_true")
parser.add_argument("--directml", type=int, nargs="?", const=-1)
parser.add_argument("--reserve-vram", type=float)
parser.add_argument("--cache-lru", type=int, default=0)
parser.add_argument("--disable-smart-memory", action="store_true")
parser.add_argument("--disable-pinned-memory", action="store_true")
parser.add_argument("--force-fp16", action="store_true")
parser.add_argument("--force-fp32", action="store_true")
parser.add_argument("--preview-method", choices=["none", "auto", "latent2rgb", "taesd"], default="none")

args = parser.parse_args([])
