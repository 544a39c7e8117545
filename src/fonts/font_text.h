// From a font's codes to text, and back.
#pragma once

#include <string>

#include "fonts/font_record.h"
#include "fonts/to_unicode.h"

namespace nimbrel {

/// The font's ToUnicode data, read on first use; for some fonts without the entry it is made from the glyph names.
std::shared_ptr<const ToUnicodeMap> toUnicodeOf(const QDFontRec* font);

bool QDFontHasUnicodeMap(const QDFontRec* font);
/// Whether the font is a Type0 font whose codes are UTF-16.
bool hasUnicodeCMap(const QDFontRec* font);
/// Whether the codes are CIDs of a standard collection, with nothing else to tell their text.
bool QDFontUsesCJKCodePage(const QDFontRec* font);
/// The Windows code page of the font's text; nullopt when none is known.
std::optional<uint32_t> QDFontGetCodePage(const QDFontRec* font);

/// The first unit of a code's text, by the first ToUnicode entry that holds it and by the nearest.
std::optional<char16_t> QDFontLookupToUnicode(const QDFontRec* font, uint32_t code);
std::optional<char16_t> QDFontLookupToUnicodeBest(const QDFontRec* font, uint32_t code);

/// The encodings between which a simple font's codes are translated for the host; a source of 0 translates nothing.
struct HostTranslation {
    QUAtom source, target;
};
HostTranslation hostTranslation(const QDFontRec& font);

/// A string of one encoding in another. Codes that have no counterpart stay as they are.
Bytes recodeBetween(QUAtom source, QUAtom target, ByteView codes);

/// What a code page gives for a character that it lacks: a question mark, or a unit of private use.
constexpr bool isCodePageStandIn(char16_t unit) {
    return unit == u'?' || unit == u'\uFFFD' || (unit >= u'\uE000' && unit <= u'\uF8FF');
}

/// The text of a shown string: what QDFontXlateToUCS writes.
std::u16string shownText(const QDFontRec* font, ByteView bytes);

}  // namespace nimbrel
