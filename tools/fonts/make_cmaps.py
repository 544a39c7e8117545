#!/usr/bin/env python3
"""Turns the CMap texts of poppler-data into the binary files of the codemap folder.

usage: make_cmaps.py SOURCE_FOLDER CODEMAP_FOLDER

The binary format has 16-bit codes, so longer codes and their codespace ranges are left out: the four-byte codes of
GBK2K and CNS-EUC, and the surrogate pairs of the UTF-16 CMaps. src/fonts/cmap/cmap_file.h describes the files.
"""
import pathlib
import re
import struct
import sys

# ISO 32000-1, Table 118. Each has a horizontal and a vertical form unless its name ends in -H.
PREDEFINED = """
    GB-EUC GBpc-EUC GBK-EUC GBKp-EUC GBK2K UniGB-UCS2 UniGB-UTF16
    B5pc HKscs-B5 ETen-B5 ETenms-B5 CNS-EUC UniCNS-UCS2 UniCNS-UTF16
    83pv-RKSJ-H 90ms-RKSJ 90msp-RKSJ 90pv-RKSJ-H Add-RKSJ EUC Ext-RKSJ UniJIS-UCS2 UniJIS-UCS2-HW UniJIS-UTF16
    KSC-EUC KSCms-UHC KSCms-UHC-HW KSCpc-EUC-H UniKS-UCS2 UniKS-UTF16 Identity
""".split()
COLLECTIONS = ["CNS1", "GB1", "Japan1", "Korea1"]
VARIATION_SELECTOR = re.compile("[\ufe00-\ufe0f\U000e0100-\U000e01ff]")


class Source:
    """The text of one CMap."""

    def __init__(self, path):
        self.text = re.sub(r"(?m)^%.*$", "", path.read_text("latin-1"))

    def value(self, pattern):
        match = re.search(pattern, self.text)
        return match.group(1) if match else ""

    def rows(self, section):
        """The lines of all sections of one kind, split into words without their angle brackets."""
        for body in re.findall(rf"(?s)begin{section}\n(.*?)end{section}", self.text):
            for line in body.splitlines():
                yield re.findall(r"[0-9A-Fa-f]+", line)

    def short_rows(self, section):
        return (row for row in self.rows(section) if len(row[0]) <= 4)


def padded(text, size):
    return text.encode().ljust(size, b"\0")


def counted(rows):
    return struct.pack("<i", len(rows)) + b"".join(struct.pack(f"<{len(row)}H", *row) for row in rows)


def cmap_file(name, source):
    """Returns the binary file of a CMap and the name of its base."""
    base = source.value(r"/(\S+) usecmap")
    spaces = [(int(low, 16), int(high, 16)) for low, high in source.short_rows("codespacerange")]
    singles = [(int(low, 16), int(high, 16), int(cid)) for low, high, cid in source.short_rows("notdefrange")]
    ranges = [(int(low, 16), int(high, 16), int(cid)) for low, high, cid in source.short_rows("cidrange")]
    ranges += [(int(code, 16), int(code, 16), int(cid)) for code, cid in source.short_rows("cidchar")]
    head = (padded("Pelandi CMap file v1.0", 32) + padded(name, 128) + padded(base, 128)
            + padded(source.value(r"/Registry \((.*?)\)"), 32) + padded(source.value(r"/Ordering \((.*?)\)"), 32)
            + struct.pack("<ii", int(source.value(r"/Supplement (\d+)")), int(source.value(r"/WMode (\d+)") or 0)))
    return head + counted(spaces) + counted(singles) + counted(sorted(ranges)), base


def cid_to_unicode_file(name, source):
    targets = {int(cid, 16): bytes.fromhex(target) for cid, target in source.rows("bfchar")}
    for low, high, target in source.rows("bfrange"):
        for step, cid in enumerate(range(int(low, 16), int(high, 16) + 1)):
            targets[cid] = (int(target, 16) + step).to_bytes(len(target) // 2, "big")
    texts = (targets.get(cid, b"").decode("utf-16-be") for cid in range(max(targets) + 1))
    units = [VARIATION_SELECTOR.sub("", text).replace("\ufffd", "").encode("utf-16-le") for text in texts]
    return (padded("Pelandi CID-UNI mapping 1.0", 32) + padded(name, 128) + struct.pack("<I", len(units))
            + bytes(len(text) // 2 for text in units) + b"".join(units))


def main(source_folder, output):
    paths = {path.name: path for path in source_folder.rglob("*") if path.is_file()}
    output.mkdir(parents=True, exist_ok=True)

    pending = {"H", "V"}
    for name in PREDEFINED:
        pending |= {name} if name.endswith("-H") else {name + "-H", name + "-V"}
    written = {""}
    while pending:
        name = pending.pop()
        contents, base = cmap_file(name, Source(paths[name]))
        (output / name).write_bytes(contents)
        written.add(name)
        pending |= {base} - written

    registry = Source(paths["Identity-H"]).value(r"/Registry \((.*?)\)")
    for collection in COLLECTIONS:
        name = f"{collection}-UCS2"
        (output / name).write_bytes(cid_to_unicode_file(name, Source(paths[f"{registry}-{name}"])))


if __name__ == "__main__":
    if len(sys.argv) != 3:
        sys.exit(__doc__)
    main(pathlib.Path(sys.argv[1]), pathlib.Path(sys.argv[2]))
