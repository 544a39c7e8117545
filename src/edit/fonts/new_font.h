// The objects that new fonts are made of.
#pragma once

#include "edit/fonts/font.h"
#include "fonts/embed/font_file.h"

namespace nimbrel {

/// A FontDescriptor without a font program.
QabObj QDEFontBuildFontDescriptor(QabDoc doc, const QDEFontAttrs& attrs);

/// A CIDSystemInfo dictionary. An atom that is QUAtomNull gives the values of a font of its own.
QabObj QDEFontBuildCIDSystemInfo(QabDoc doc, QUAtom registry, QUAtom ordering, int32_t supplement);

/// The whole program of a system font, or a subset that shows `characters`.
FontFile QDSysFontEmbedStream(QabDoc doc, const QDSysFontRec& font, std::optional<std::u16string_view> characters);

struct CIDFontFile {
    FontFile file;
    QabObj cidToGidMap;  ///< Of a CIDFontType2, else the null object.
};
/// A subset for CIDs of a CMap, or for glyph numbers without one.
CIDFontFile QDSysFontCreateType0Dict(QabDoc doc, const QDSysFontRec& font, const QDCMapRec* cmap,
                                     std::span<const uint16_t> cids);

}  // namespace nimbrel
