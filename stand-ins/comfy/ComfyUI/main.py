"""
A small ComfyUI for tests and demonstrations. It speaks the real protocol over HTTP and its socket, runs graphs of a few
core nodes, and makes real files, without a model or a graphics card.
"""
import os
import threading
import time

import folder_paths
import torch
from comfy.cli_args import args, parser
from execution import PromptQueue
from server import serve


def end_with_folder():
    """A ComfyUI outlives a server that is killed. Once its test has removed the folder, nobody needs it any more."""
    while os.path.exists(__file__):
        time.sleep(0.5)
    os._exit(0)


if __name__ == "__main__":
    threading.Thread(target=end_with_folder, daemon=True).start()
    parser.parse_args(namespace=args)
    if not torch.cuda.is_available() and not args.cpu and args.directml is None:
        raise AssertionError("Torch not compiled with CUDA enabled")
    folder_paths.empty_temp()
    try:
        serve(args, PromptQueue())
    except KeyboardInterrupt:
        folder_paths.empty_temp()
