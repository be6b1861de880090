from pathlib import Path


def read_index(path):
    return Path(path).read_text() == "features" or exit("the index can't be read")
