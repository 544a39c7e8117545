#!/usr/bin/env python3
"""Checks that each layer includes only itself and the layers before it, and examples only the public headers."""
import re
import sys
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
LAYERS = [line for line in (ROOT / "src/layers.txt").read_text().splitlines() if line and not line.startswith("#")]


def rank(path):
    """The place in LAYERS of a path below src/, or None."""
    return next((index for index, layer in enumerate(LAYERS) if path.startswith(layer + "/")), None)


def includes(folder):
    for file in sorted((ROOT / folder).rglob("*")):
        if file.suffix in (".c", ".cpp", ".h", ".inc"):
            for included in re.findall(r'^#include ["<](.*)[">]', file.read_text(), re.M):
                yield str(file.relative_to(ROOT)), included


def problems():
    for file, included in includes("src"):
        own, other = rank(file.removeprefix("src/")), rank(included)
        if own is None:
            yield f"{file}: lies in no layer of src/layers.txt"
        elif ".." in included or (other is not None and other > own):
            yield f"{file}: includes {included} of a higher layer"
    for folder in ("include", "examples"):
        for file, included in includes(folder):
            if ".." in included or rank(included) is not None:
                yield f"{file}: includes the internal header {included}"


sys.exit("\n".join(problems()) or None)
