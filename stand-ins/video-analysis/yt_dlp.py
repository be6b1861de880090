"""Prints the addresses that a file beside the packages names for a page; the real program asks the platform."""

import json
import sys
from pathlib import Path

pages = json.loads(Path(sys.path[0], "pages.json").read_text(encoding="utf-8"))
page = sys.argv[-1]
if "--get-url" not in sys.argv or page not in pages:
    sys.exit(f"ERROR: nothing is known of {page}")
print("\n".join(pages[page]))
