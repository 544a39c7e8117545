// Reads font dictionaries into records (ISO 32000-1, 9.6 to 9.8).
#pragma once

#include "fonts/font_record.h"

namespace nimbrel {

/// Forgets all that was read, also on first use.
void QDFontRecClear(QDFontRec& font);

/// Empties the record and fills it from the dictionary. Entries of the wrong kind count as missing.
void QDFontRecBuild(QDFontRec& font, QabObj fontDict);

/// A name, or the bytes of a string as a name; else 0.
QUAtom readBaseFont(QabObj fontDict);

/// The CID font dictionary of a Type0 font.
QabObj descendantDictOf(const FontDetails& font);

/// The glyph names of a Differences array; 0 for the codes that it leaves out.
CodeNames readDifferences(QabObj differences);

struct WidthRange {
    int32_t first, last;
    QabObj widths;
};
WidthRange QDFontReadWidthRange(QabObj fontDict);

/// Reads DW, W, DW2, W2 and the CIDToGIDMap of a CID font.
void readCIDFontTables(FontDetails& font, QabObj cidFont);

/// Reads the boxes, widths and list of glyph procedures of a Type 3 font.
void readType3Font(QDFontRec& font);

}  // namespace nimbrel
