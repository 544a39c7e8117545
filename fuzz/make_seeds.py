#!/usr/bin/env python3
"""make_seeds.py OUT FILE...: cuts seeds for every fuzz target out of PDF files, into OUT/<target>/."""
import base64
import hashlib
import json
import re
import subprocess
import sys
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
LARGEST_DOCUMENT, LARGEST_STREAM = 48 << 10, 4 << 10

# The header bytes of filter_fuzzer.cpp.
FILTERS = {"/ASCII85Decode": 0, "/ASCIIHexDecode": 1, "/RunLengthDecode": 2, "/LZWDecode": 3, "/CCITTFaxDecode": 4}
FAX_OPTIONS, FAX_COLUMNS = 0x84, 1728 // 8

# The resources of tests/common/varied_page.h: by operator, the letter of their names and their number.
RESOURCES = {b"Tf": (b"F", 4), b"Do": (b"X", 3), b"gs": (b"G", 3), b"cs": (b"C", 4), b"CS": (b"C", 4),
             b"scn": (b"P", 2), b"SCN": (b"P", 2), b"sh": (b"S", 3)}
RESOURCE_USE = re.compile(rb"/[^\s/]+((?:\s+[-\d.]+)?\s+(%s)\b)" % b"|".join(RESOURCES))
FONT_STARTS = (b"\0\1\0\0", b"true", b"OTTO", b"\1\0\4")
SHOWS_SOMETHING = re.compile(rb"\s(T[jJ]|Do|re|sh|l)\s")


def qpdf(*arguments):
    return subprocess.run(["qpdf", *arguments], capture_output=True).stdout


def streams(path, decode_level):
    """The dictionary and the data of each stream of a file."""
    listing = qpdf("--json-output", f"--decode-level={decode_level}", path, "-")
    try:
        objects = json.loads(listing)["qpdf"][1].values()
    except ValueError:
        return []
    return [(o["stream"]["dict"], base64.b64decode(o["stream"].get("data", ""))) for o in objects if "stream" in o]


def with_our_resources(content):
    def rename(use):
        letter, count = RESOURCES[use[2]]
        return b"/%s%d%s" % (letter, 1 + sum(use[0]) % count, use[1])
    return RESOURCE_USE.sub(rename, content)


def seeds(path):
    for document in (path.read_bytes(), qpdf("--decrypt", "--stream-data=uncompress", "--object-streams=disable", path, "-")):
        if len(document) <= LARGEST_DOCUMENT:
            yield "document", document
    for dictionary, data in streams(path, "none"):
        names = dictionary.get("/Filter")
        first = names[0] if names and isinstance(names, list) else names
        if str(first) in FILTERS:
            yield "filter", bytes([FILTERS[first], FAX_OPTIONS, FAX_COLUMNS]) + data[:LARGEST_STREAM]
        if first == "/JBIG2Decode":
            yield "jbig2", data[:LARGEST_DOCUMENT]
    for _, data in streams(path, "generalized")[:40]:
        if data.startswith(FONT_STARTS) and len(data) <= LARGEST_DOCUMENT:
            yield "subset", data
        elif b"begincmap" in data:
            yield "cmap", data[:LARGEST_STREAM]
        elif SHOWS_SOMETHING.search(data[:200]):
            yield "content", with_our_resources(data[:LARGEST_STREAM])


def codemap_seeds():
    for path in (ROOT / "build/fuzz/share/nimbrel/codemap").glob("*"):
        if path.stat().st_size <= LARGEST_STREAM:
            yield "cmap", path.read_bytes()


def write(out, found):
    for target, data in found:
        (out / target).mkdir(parents=True, exist_ok=True)
        (out / target / hashlib.sha1(data).hexdigest()).write_bytes(data)


if len(sys.argv) < 3:
    sys.exit(__doc__)
write(Path(sys.argv[1]), codemap_seeds())
for name in sys.argv[2:]:
    write(Path(sys.argv[1]), seeds(Path(name)))
