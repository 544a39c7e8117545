// How the codes of a new font stand for characters.
#pragma once

#include <array>

#include "edit/object.h"
#include "fonts/cmap/cmap.h"
#include "fonts/encodings.h"

/// Either a CMap, or the glyph names of one-byte codes.
struct QDSysEncodingRec final : QDEObjectRec {
    static constexpr QDEType kind = QDETypeSysEncoding;
    /// `base` may be none; `differences` have 0 where it holds.
    explicit QDSysEncodingRec(QUAtom base, std::optional<nimbrel::CodeNames> differences = std::nullopt);
    /// Fails for null.
    explicit QDSysEncodingRec(nimbrel::CMapPtr cmap);

    QUAtom base = QUAtomNull;
    std::optional<nimbrel::CodeNames> differences;
    nimbrel::CMapPtr cmap;

    bool isVertical() const { return cmap && cmap->wMode == 1; }
    bool isIdentity() const;
    /// The name of the base encoding or of the CMap.
    QUAtom name() const { return cmap ? cmap->name : base; }

    nimbrel::CodeNames glyphNames() const;
    /// The characters of the 256 codes. Those of a symbol font are in its own block.
    std::array<char16_t, 256> units() const;
};

namespace nimbrel {

/// The encoding that the Encoding entry of a font dictionary describes.
Ref<QDSysEncodingRec> encodingOf(QabObj fontDict);

/// The Encoding entry of a new simple font; the null object when it needs none.
QabObj QDSysEncodingToEncodingObj(QabDoc doc, const QDSysEncodingRec& encoding);

}  // namespace nimbrel
