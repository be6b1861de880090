"""Where models, uploads and results lie. Models are also looked for in the folders of `extra_model_paths.yaml`."""
import os
import re
import shutil

BASE = os.path.dirname(os.path.abspath(__file__))
WEIGHTS = (".safetensors", ".ckpt", ".pt", ".pth", ".bin", ".gguf")


def folder(kind):
    """Of the "input", "output" and "temp" files."""
    if kind not in ("input", "output", "temp"):
        raise ValueError(kind)
    path = os.path.join(BASE, kind)
    os.makedirs(path, exist_ok=True)
    return path


def empty_temp():
    """What was only shown is gone with the next start."""
    shutil.rmtree(os.path.join(BASE, "temp"), ignore_errors=True)


def annotated(name):
    """The file that an input names: in a subfolder, or of another kind, which stands behind it, "mask.png [output]"."""
    found = re.fullmatch(r"(.*) ?\[(input|output|temp)\]", name)
    path, kind = (found[1].strip(), found[2]) if found else (name, "input")
    return file_in(kind, *os.path.split(path))


def file_in(kind, subfolder, name):
    """Nothing outside its folder."""
    root = folder(kind)
    path = os.path.abspath(os.path.join(root, subfolder, os.path.basename(name)))
    return path if os.path.commonpath([root, path]) == root else None


def models(category):
    """The names by which a graph knows the weights of a category."""
    roots = [os.path.join(BASE, "models", category), *extra_model_folders().get(category, [])]
    names = set()
    for root in roots:
        for path, _, files in os.walk(root):
            names.update(os.path.relpath(os.path.join(path, file), root) for file in files if file.endswith(WEIGHTS))
    return sorted(names)


def extra_model_folders(file=os.path.join(BASE, "extra_model_paths.yaml")):
    """Reads as much YAML as the file needs: sections with a base path and a folder for each category."""
    found = {}
    base = BASE
    if not os.path.exists(file):
        return found
    with open(file, encoding="utf-8") as lines:
        for line in lines:
            name, colon, value = line.partition(":")
            value = value.strip()
            if not colon or name.lstrip().startswith("#"):
                continue
            if value.startswith("'"):
                value = value[1:-1].replace("''", "'")
            if not name.startswith((" ", "\t")):
                base = BASE
            elif name.strip() == "base_path":
                base = os.path.join(BASE, value)
            elif value:
                found.setdefault(name.strip(), []).append(os.path.normpath(os.path.join(base, value)))
    return found
