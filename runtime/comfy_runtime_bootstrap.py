"""
Unpacks, inspects or starts a reviewed ComfyUI. Runs in the interpreter that the user's own ComfyUI brings along, with its
standard library alone. The last line of its output is JSON, except where ComfyUI itself is started.
"""
import argparse
import importlib
import json
import pathlib
import runpy
import sys
import zipfile

# Where reviewed code may come from: each must be found by an import.
MODULES = ("comfy", "comfy_aimdo", "comfy_kitchen", "torch")


def main():
    parser = argparse.ArgumentParser()
    for name in ("--manifest", "--profile", "--root"):
        parser.add_argument(name, required=True)
    mode = parser.add_mutually_exclusive_group(required=True)
    mode.add_argument("--extract-cache")
    mode.add_argument("--inspect", action="store_true")
    mode.add_argument("--launch", action="store_true")
    own, comfy_arguments = split(sys.argv[1:])
    options = parser.parse_args(own)
    root = pathlib.Path(options.root)
    if options.extract_cache:
        extract(profile_of(options), pathlib.Path(options.extract_cache), root)
    elif options.inspect:
        inspect(root)
    else:
        launch(root, comfy_arguments)


def split(arguments):
    """What follows "--" belongs to ComfyUI."""
    if "--" not in arguments:
        return arguments, []
    at = arguments.index("--")
    return arguments[:at], arguments[at + 1 :]


def profile_of(options):
    with open(options.manifest, encoding="utf-8") as manifest:
        profiles = json.load(manifest)["profiles"]
    return next(profile for profile in profiles if profile["id"] == options.profile)


def extract(profile, cache, root):
    core = cache / profile["core"]["filename"]
    unpack(core, root / "ComfyUI", common_folder(core))
    overlay = root / "python_overlay"
    overlay.mkdir()
    for wheel in profile["wheels"]:
        unpack(cache / wheel["filename"], overlay, "")
    print(json.dumps({"extracted": 1 + len(profile["wheels"])}))


def common_folder(archive):
    """An archive of a commit holds everything in one folder that is named after the commit."""
    with zipfile.ZipFile(archive) as content:
        tops = {name.split("/", 1)[0] for name in content.namelist()}
        is_wrapped = len(tops) == 1 and all("/" in name for name in content.namelist())
    return f"{tops.pop()}/" if is_wrapped else ""


def unpack(archive, folder, prefix):
    home = folder.resolve()
    with zipfile.ZipFile(archive) as content:
        for entry in content.infolist():
            relative = entry.filename[len(prefix) :]
            if entry.is_dir() or not relative:
                continue
            target = (home / relative).resolve()
            if home not in target.parents:
                raise SystemExit(f"{archive.name} holds a file outside its folder: {entry.filename}")
            target.parent.mkdir(parents=True, exist_ok=True)
            target.write_bytes(content.read(entry))


def use(root):
    """The reviewed code comes before everything that the interpreter brings along."""
    sys.path[:0] = [str(root / "ComfyUI"), str(root / "python_overlay")]


def inspect(root):
    use(root)
    modules = {name: locations(importlib.import_module(name)) for name in MODULES}
    print(json.dumps({"modelsLoaded": False, "serviceStarted": False, "modules": modules}))


def locations(module):
    """A package without a file of its own has one or more folders."""
    return [module.__file__] if getattr(module, "__file__", None) else list(module.__path__)


def launch(root, arguments):
    use(root)
    entry = root / "ComfyUI" / "main.py"
    sys.argv = [str(entry), *arguments]
    runpy.run_path(str(entry), run_name="__main__")


if __name__ == "__main__":
    main()
