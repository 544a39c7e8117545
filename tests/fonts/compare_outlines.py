#!/usr/bin/env python3
"""Prints where a subset of a font draws a glyph otherwise than the font, or keeps one too many.

compare_outlines.py FONT FACE SUBSET GLYPH[=CID]...
"""
import io
import sys

from fontTools.cffLib import CFFFontSet
from fontTools.pens.recordingPen import DecomposingRecordingPen
from fontTools.ttLib import TTFont


def drawn(glyphs, name):
    pen = DecomposingRecordingPen(glyphs)
    glyphs[name].draw(pen)
    return pen.value


def main(path, face, subset, *wanted):
    wanted = [[int(number) for number in glyph.split("=")] for glyph in wanted]
    original = TTFont(path, fontNumber=int(face))
    names = original.getGlyphOrder()
    outlines = original.getGlyphSet()
    with open(subset, "rb") as file:
        data = file.read()

    if "CFF " not in original:
        font = TTFont(io.BytesIO(data), checkChecksums=2)
        kept, order = font.getGlyphSet(), font.getGlyphOrder()
        places = {glyph: order[glyph] for glyph, *_ in wanted}
        filled = [name for name in order if font["glyf"][name].numberOfContours]
    else:
        fonts = CFFFontSet()
        fonts.decompile(io.BytesIO(data), None)
        top = fonts[0]
        kept, order = top.CharStrings, top.charset
        keyed = hasattr(top, "ROS")
        places = {glyph: "cid%05d" % (cid or [glyph])[0] if keyed else names[glyph] for glyph, *cid in wanted}
        filled = [name for name in order if kept[name].bytecode != b"\x0e"]

    for glyph, name in places.items():
        if drawn(outlines, names[glyph]) != drawn(kept, name):
            print("glyph", glyph, "differs")
    print(len(order), "glyphs,", len(filled), "filled")


main(*sys.argv[1:])
