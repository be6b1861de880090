"""
A small ComfyUI for tests and demonstrations. It speaks the real protocol over HTTP and its socket, runs graphs of a few
core nodes, and makes real files, without a model or a graphics card.
"""
from comfy.cli_args import args, parser
from execution import PromptQueue
from server import serve

if __name__ == "__main__":
    parser.parse_args(namespace=args)
    serve(args, PromptQueue())
