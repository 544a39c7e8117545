// The objects that new fonts are made of.
#pragma once

#include "edit/fonts/font.h"
#include "fonts/embed/font_file.h"

namespace nimbrel {

/// A FontDescriptor without a font program.
QabObj QDEFontBuildFontDescriptor(QabDoc doc, const QDEFontAttrs& attrs);

/// The glyphs that the codes of a simple font show.
std::array<uint16_t, 256> glyphsOf(const QDSysFontRec& font, const QDSysEncodingRec& encoding);

/// The encoding in the names that the system font's own program has for the glyphs of the codes.
Ref<QDSysEncodingRec> encodingInProgram(const QDSysFontRec& font, QDSysEncodingRec& encoding,
                                        const std::array<uint16_t, 256>& glyphs);

/// The whole program of a system font, or a subset that shows `codes`. One that only CID fonts can use is always cut
/// down to the glyphs of the encoding.
FontFile QDSysFontEmbedStream(QabDoc doc, const QDSysFontRec& font, const QDSysEncodingRec& encoding,
                              std::optional<std::span<const uint16_t>> codes);

struct CIDFontFile {
    FontFile file;
    QabObj cidToGidMap;  ///< Of a CIDFontType2, else the null object.
};
/// A subset for CIDs of a CMap, or for glyph numbers without one. Fails for a CMap and a CFF program with glyph names,
/// whose CIDs are always its glyph numbers (ISO 32000-1, 9.7.4.2).
CIDFontFile QDSysFontCreateType0Dict(QabDoc doc, const QDSysFontRec& font, const QDCMapRec* cmap,
                                     std::span<const uint16_t> cids);

/// Brings what the library knows of a font up to date with its dictionary.
void reread(QabObj fontDict);

}  // namespace nimbrel
