// The registry of single-byte encodings: the built-in ones, and those that documents make with Differences.
// Encodings and glyphs are named by atoms, 0 meaning none. Every function may be called from any thread.
#pragma once

#include <nimbrel/fonts.h>

#include <array>
#include <memory>

#include "fonts/name_number.h"

namespace nimbrel {

/// The glyph name of each code.
using CodeNames = std::array<QUAtom, 256>;

/// What QDEncodingTranslateCode answers when the target lacks the glyph.
inline constexpr int16_t noSuchCode = -1;

/// Symbol fonts keep their characters at this offset from their one-byte codes.
inline constexpr char16_t symbolCodeBase = 0xF000;

/// WinAnsiEncoding shows a bullet for every unassigned code; this is the bullet's own.
inline constexpr uint8_t winAnsiBullet = 149;
/// The code at which WinAnsiEncoding has a second hyphen.
inline constexpr uint8_t winAnsiSoftHyphen = 0xAD;

void QDEncodingInit();
void QDEncodingFin();

/// Null when no encoding has the name.
std::shared_ptr<const CodeNames> QDEncodingGetTable(QUAtom name);

/// The glyph names that a font with these descriptor flags gets from an encoding. A nonsymbolic font falls back to
/// StandardEncoding for a name that is neither an encoding nor a CMap.
CodeNames encodingNames(QUAtom name, uint32_t flags);
QUAtom QDEncodingGetGlyphNameEx(QUAtom name, uint8_t code, uint32_t flags);
inline QUAtom QDEncodingGetGlyphName(QUAtom name, uint8_t code) {
    return QDEncodingGetGlyphNameEx(name, code, QDFontNonsymbolic);
}

/// The code that has the same glyph in the target: the code itself when it has no glyph, noSuchCode when the target
/// lacks the glyph, and 0 when either encoding is not registered.
int16_t QDEncodingTranslateCode(QUAtom source, QUAtom target, uint8_t code);

using XlateTable = std::array<int16_t, 256>;
/// QDEncodingTranslateCode of every code; null when none translates.
std::shared_ptr<const XlateTable> encodingTable(QUAtom source, QUAtom target);
/// The same for a caller that holds a plain pointer, which stays valid until it is released.
const int16_t* QDEncodingAcquireXlateTable(QUAtom source, QUAtom target);
void QDEncodingReleaseXlateTable(const int16_t* table);

/// Has an encoding registered, under a name of its own, for as long as this lives.
class CustomEncoding {
public:
    /// `base` (StandardEncoding when that is unknown; nothing for 0) overlaid with the non-zero `glyphs`.
    CustomEncoding(const CodeNames& glyphs, QUAtom base);
    ~CustomEncoding();
    CustomEncoding(const CustomEncoding&) = delete;
    CustomEncoding& operator=(const CustomEncoding&) = delete;

    QUAtom name() const { return name_; }

private:
    const NameNumber number_{NameNumber::Encoding};
    const QUAtom name_;
};

/// 0xF000 plus the glyph's code in the Symbol encoding; 0 when it has none.
char16_t QDEncodingSymbolCodeToPUA(QUAtom glyph);

/// The character of a glyph name of the ZapfDingbats font, such as "a71"; 0 for any other name.
char16_t dingbatOf(QUAtom glyph);

/// Whether a code of horizontal text has the same glyph in WinAnsiEncoding and StandardEncoding.
bool QDEncodingIsStdWinAnsiCode(uint32_t code, bool vertical);

/// For each code, its glyph name in PDFDocEncoding where WinAnsiEncoding differs, else null. Never freed.
const char* const* QDGetPDFDocEncodingCore();

}  // namespace nimbrel
