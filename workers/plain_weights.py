"""What was learnt of a voice may have come from anybody, and be a program: only numbers are read."""

import os
import tarfile
import zipfile


def plain_weights(file):
    """The file, unless it is of a kind that PyTorch before 2.6 runs, whatever it is told."""
    if isinstance(file, (str, os.PathLike)) and (holds_script(file) or tarfile.is_tarfile(file)):
        raise ValueError("WEIGHTS_HOLD_PROGRAM")
    return file


def holds_script(file):
    if not zipfile.is_zipfile(file):
        return False
    with zipfile.ZipFile(file) as archive:
        return any(name.endswith("constants.pkl") for name in archive.namelist())
