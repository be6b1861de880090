"""What was learnt of a voice may have come from anybody, and be a program: only numbers are read."""

import os
import tarfile


def plain_weights(file):
    """The file, unless it is of a kind that PyTorch before 2.6 runs, whatever it is told."""
    if isinstance(file, (str, os.PathLike)) and (holds_script(file) or tarfile.is_tarfile(file)):
        raise ValueError("WEIGHTS_HOLD_PROGRAM")
    return file


def holds_script(file):
    """As PyTorch sees it: of the same archive, other readers may see other parts."""
    import torch

    with open(file, "rb") as stored:
        is_archive = stored.read(4) == b"PK\x03\x04"
        stored.seek(0)
        return is_archive and "constants.pkl" in torch._C.PyTorchFileReader(stored).get_all_records()
