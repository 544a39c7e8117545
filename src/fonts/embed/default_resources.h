// The fonts that all fields of an interactive form share: AcroForm, DR, Font (ISO 32000-1, 12.7.2).
#pragma once

#include "fonts/embed/installed_characters.h"
#include "fonts/font_record.h"
#include "objects/access.h"

namespace nimbrel {

enum class FormFontKind {
    Standard,          ///< One of the standard 14 fonts.
    Latin,             ///< A simple font in WinAnsiEncoding.
    EmbeddedIdentity,  ///< Codes are glyph numbers. It is made for a few characters, so no other field can use it.
    UnicodeCMap,       ///< A Chinese, Japanese or Korean font with UTF-16 codes.
    Identity,          ///< Codes are glyph numbers of a font that is not embedded.
};

struct FormFont {
    QabObj dict;
    QUAtom name;  ///< Its resource name.
};

/// The code of a character in a simple font whose encoding others may have chosen.
std::optional<uint8_t> codeInFont(const QDFontRec& font, char16_t character);

/// Finds or makes the font of that kind. With `addToDR` the form's resources have it afterwards; a font there that
/// fields use in another encoding, or that lacks one of the characters, stays as it is. `installed` is null for a
/// standard font.
FormFont QDPelandiFormNewFontDict(QabDoc doc, QUAtom fontName, const YTFSysFontEntry* installed, FormFontKind kind,
                                  bool addToDR, std::u16string_view characters = {});

}  // namespace nimbrel
