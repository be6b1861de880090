"""Opens pictures of the kinds that people bring. Pillow knows more, and has Ghostscript run what is written in PostScript."""

from PIL import Image

Image.init()
# An older Pillow lacks some.
FORMATS = [name for name in ("PNG", "JPEG", "WEBP", "GIF", "BMP", "AVIF") if name in Image.OPEN]


def open_picture(file):
    return Image.open(file, formats=FORMATS)
