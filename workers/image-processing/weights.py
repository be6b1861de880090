"""Loads a model of the user from its folder: whole or not at all, and never as code."""

import sys


def load_whole(kind, directory, shared=None, **options):
    """Weights that don't fit their description would be made up in silence. `shared` are those that are stored once."""
    options = {"local_files_only": True, "use_safetensors": True, "output_loading_info": True, **options}
    model, report = kind.from_pretrained(directory, **options)
    # How often something was counted while it learned is of no use any more.
    unneeded = (shared, "num_batches_tracked") if shared else ("num_batches_tracked",)
    missing = [name for name in report["missing_keys"] if not any(each in name for each in unneeded)]
    if missing or report["mismatched_keys"]:
        sys.exit(f"PICTURE_MODEL_INCOMPLETE: {', '.join(map(str, [*missing, *report['mismatched_keys']][:4]))}")
    return model.eval()
