"""Reads pictures as people see them, and writes what was made of them."""

import hashlib
import io
import sys

import numpy as np
from PIL import Image, ImageOps

from picture_files import open_picture

# The size is checked before anything is decoded.
Image.MAX_IMAGE_PIXELS = None
QUICK = {"compress_level": 1}


def digest_of(data):
    return hashlib.sha256(data).hexdigest()


class Picture:
    """Its pixels as red, green, blue and alpha, with the colour profile that they are meant in."""

    def __init__(self, path, maximum_pixels, expected=None):
        with open(path, "rb") as file:
            data = file.read()
        self.sha256 = digest_of(data)
        if expected and self.sha256 != expected:
            sys.exit("IMAGE_PROCESSING_SOURCE_CHANGED")
        with open_picture(io.BytesIO(data)) as stored:
            if stored.width * stored.height > maximum_pixels:
                sys.exit("IMAGE_PROCESSING_SOURCE_TOO_LARGE")
            # That of a print picture would be wrong for the colours of a screen.
            self.profile = None if stored.mode in ("CMYK", "YCCK") else stored.info.get("icc_profile")
            # Browsers don't turn a WebP.
            shown = stored if stored.format == "WEBP" else ImageOps.exif_transpose(stored)
            if shown.mode.startswith("I"):
                shown = Image.fromarray((np.asarray(shown, np.int64) >> 8).astype(np.uint8))
            self.pixels = np.asarray(shown.convert("RGBA"))

    @property
    def size(self):
        height, width = self.pixels.shape[:2]
        return width, height

    @property
    def colors(self):
        return self.pixels[..., :3]

    @property
    def alpha(self):
        return self.pixels[..., 3]

    @property
    def has_transparency(self):
        return bool((self.alpha < 255).any())

    def with_alpha(self, alpha):
        """What was cut away is gone: many programs and services look below the transparency. Beside an edge colours stay, for
        whoever scales the picture mixes them in."""
        return np.dstack([self.colors * grown(alpha > 0)[..., None], alpha])

    def on_white(self):
        """For models, which know no transparency."""
        if not self.has_transparency:
            return self.colors
        share = self.alpha[..., None].astype(np.uint16)
        return ((self.colors * share + 255 * (255 - share) + 127) // 255).astype(np.uint8)

    def save(self, pixels, path):
        """What is opaque everywhere needs no alpha."""
        if pixels.ndim == 3 and pixels.shape[2] == 4 and (pixels[..., 3] == 255).all():
            pixels = pixels[..., :3]
        profile = {"icc_profile": self.profile} if self.profile else {}
        Image.fromarray(np.ascontiguousarray(pixels)).save(path, "PNG", **QUICK, **profile)


def grown(seen):
    """By 15 pixels to each side."""
    for step in (1, 2, 4, 8):
        for _ in range(2):
            wider = seen.copy()
            wider[step:] |= seen[:-step]
            wider[:-step] |= seen[step:]
            seen = wider.T
    return seen


def save_mask(mask, path):
    Image.fromarray(mask).save(path, "PNG")


def resized(pixels, size):
    if (pixels.shape[1], pixels.shape[0]) == tuple(size):
        return pixels
    return np.asarray(Image.fromarray(np.ascontiguousarray(pixels)).resize(size, Image.Resampling.LANCZOS))


def blended(below, above, share):
    """`share` of the upper picture, from 0 to 255; where it is 0 nothing changes."""
    part = share[..., None].astype(np.uint32)
    return ((above * part + below * (255 - part) + 127) // 255).astype(np.uint8)
