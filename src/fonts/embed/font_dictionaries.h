// The dictionaries by which a document uses an installed font. Each function returns a new indirect object. The font
// goes by its PostScript name, or by `name` when it has none.
#pragma once

#include "fonts/embed/installed_characters.h"
#include "objects/access.h"

namespace nimbrel {

/// A CIDSystemInfo dictionary. An atom that is QUAtomNull gives the values of a font of its own.
QabObj QDEFontBuildCIDSystemInfo(QabDoc doc, QUAtom registry, QUAtom ordering, int32_t supplement);

/// The CMap for Unicode text in a language; 0 for a language whose fonts are simple.
QUAtom unicodeCMapFor(uint32_t language);

enum class GlyphSet { Symbolic, Latin };

/// Without a font program.
QabObj QDSysFontCreateDescriptor(QabDoc doc, QUAtom name, const YTFSysFontEntry& font, GlyphSet glyphSet);

/// A font that is not embedded, with UTF-16 codes. The null object unless the font is a Chinese, Japanese or Korean
/// one.
QabObj QDFontObjCreateCIDDict(QabDoc doc, QUAtom name, const YTFSysFontEntry& font);

/// A font whose codes are its glyph numbers. Only an embedded one is sure to look right elsewhere.
/// `resourceName` is 0 or the Name of a font that is not embedded.
QabObj QDFontObjCreateType0Identity(QabDoc doc, QUAtom name, const YTFSysFontEntry& font,
                                    const WantedCharacters& characters, bool embed, QUAtom resourceName = 0);

/// A simple font in WinAnsiEncoding. It is embedded only as far as the font's licence and kind allow.
QabObj QDFontObjCreateTrueType(QabDoc doc, QUAtom name, const YTFSysFontEntry& font, const WantedCharacters& characters,
                               bool embed);

/// The same with all characters of the encoding.
QabObj QDFontObjCreateTrueTypeDefault(QabDoc doc, QUAtom name, const YTFSysFontEntry& font);

/// One of the standard 14 fonts; the null object for any other name.
QabObj QDFontObjCreateStd14(QabDoc doc, QUAtom standardFont);

/// Whether the font must be shown through a Type0 font: its program has no glyph names for a simple one.
bool needsCIDFont(const YTFSysFontEntry& font);

}  // namespace nimbrel
