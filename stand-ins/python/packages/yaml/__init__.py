"""Stands for PyYAML where only that is needed by which it finds what a tag names."""

from . import constructor  # noqa: F401
