// The metrics and widths of the standard 14 fonts, which a file may use without describing them.
#pragma once

#include "fonts/encodings.h"
#include "support/atoms.h"

namespace nimbrel {

/// For TrueType fonts the Windows names (Arial,Bold and so on) are standard too.
bool isStandardFont(QUAtom baseFont, QUAtom subtype);

/// Whether the name is that of one of the two standard fonts without letters.
inline bool isStandardSymbolFont(QUAtom baseFont) { return baseFont == atom::Symbol || baseFont == atom::ZapfDingbats; }

/// Gives the metrics of a standard font; for any other name it gives those of Helvetica and answers false.
bool QDFontGetStdMetrics(QUAtom baseFont, QDFontMetrics& metrics);

/// Sets the width of every code whose glyph the standard font has. A name that stands for none of them
/// counts as Helvetica.
void fillStandardWidths(QUAtom baseFont, QUAtom encoding, std::array<uint16_t, 256>& widths);

}  // namespace nimbrel
