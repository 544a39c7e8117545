/*
 * Answers from built-in tables what the standard fonts measure: general metrics from
 * standardFonts, and widths by code from lists of glyph names. Both start from findStandardFont,
 * and an unknown name ends at Helvetica. For widths, the font's WidthSet picks the list and
 * column, and an encoding turns each code into the glyph name to look up. Courier needs no list,
 * as one width serves every code.
 */
#include "fonts/standard_fonts.h"

#include <algorithm>
#include <span>

#include "fonts/font_names.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

// The first six values double as column numbers in GlyphWidths::widths, so their order must match
// latinWidths: TimesBold is 3 and reads widths[3]. The others never serve as a column.
enum class WidthSet {
    Helvetica,
    HelveticaBold,
    Times,
    TimesBold,
    TimesItalic,
    TimesBoldItalic,
    Courier,
    Symbol,
    Dingbats
};

// The rows of standardFonts fill these fields by position, so a change of order here must be made
// there too.
struct StandardFont {
    QUAtom name, windowsName;
    WidthSet widths;
    uint32_t flags;
    int16_t left, top, right, bottom;
    int16_t stemV, stemH, capHeight, xHeight, ascent, descent, italicAngle;
};

using enum WidthSet;

// The descriptor flags. Bit 0x10 is reserved, but all these fonts report it.
constexpr uint32_t everyFont = 0x10, italic = QDFontItalic, symbolic = everyFont | QDFontSymbolic;
// Each set builds on the one before, so Courier's rows are marked as serif as well as fixed pitch.
constexpr uint32_t sans = everyFont | QDFontNonsymbolic, serif = sans | QDFontSerif, mono = serif | QDFontFixedPitch;

// The first also serves every name that is not standard.
// clang-format off
constexpr StandardFont standardFonts[] = {
    {atom::Helvetica, atom::Arial, Helvetica, sans, -166, 931, 1000, -225, 88, 88, 718, 523, 718, -207, 0},
    {atom::Helvetica_Bold, atom::Arial_Bold, HelveticaBold, sans, -170, 962, 1003, -228, 140, 140, 718, 532, 718, -207, 0},
    {atom::Helvetica_Oblique, atom::Arial_Italic, Helvetica, sans | italic, -170, 931, 1116, -225, 88, 88, 718, 523, 718, -207, -12},
    {atom::Helvetica_BoldOblique, atom::Arial_BoldItalic, HelveticaBold, sans | italic, -174, 962, 1114, -228, 140, 140, 718, 532, 718, -207, -12},
    {atom::Times_Roman, atom::TimesNewRoman, Times, serif, -168, 898, 1000, -218, 84, 84, 662, 450, 683, -217, 0},
    {atom::Times_Bold, atom::TimesNewRoman_Bold, TimesBold, serif, -168, 935, 1000, -218, 139, 139, 676, 461, 676, -205, 0},
    {atom::Times_Italic, atom::TimesNewRoman_Italic, TimesItalic, serif | italic, -169, 883, 1010, -217, 76, 76, 653, 441, 683, -205, -15},
    {atom::Times_BoldItalic, atom::TimesNewRoman_BoldItalic, TimesBoldItalic, serif | italic, -200, 921, 996, -218, 121, 121, 669, 462, 699, -205, -15},
    {atom::Courier, atom::CourierNew, Courier, mono, -28, 805, 628, -250, 51, 51, 562, 426, 629, -157, 0},
    {atom::Courier_Bold, atom::CourierNew_Bold, Courier, mono, -113, 801, 749, -250, 106, 84, 562, 439, 626, -142, 0},
    {atom::Courier_Oblique, atom::CourierNew_Italic, Courier, mono | italic, -28, 805, 742, -250, 51, 51, 562, 426, 629, -157, -12},
    {atom::Courier_BoldOblique, atom::CourierNew_BoldItalic, Courier, mono | italic, -56, 801, 868, -250, 106, 84, 562, 439, 626, -142, -12},
    {atom::Symbol, atom::Symbol, Symbol, symbolic, -180, 1010, 1090, -293, 95, 92, 0, 0, 0, 0, 0},
    {atom::ZapfDingbats, atom::ZapfDingbats, Dingbats, symbolic, -1, 820, 981, -143, 100, 100, 0, 0, 0, 0, 0},
};
// clang-format on

constexpr uint16_t courierWidth = 600;

// A name must end with a zero inside its 16 bytes, since it is read as a C string, and rows must
// ascend by name for the binary search in fillFromList. The symbol lists are read only at column
// 0.
struct GlyphWidths {
    char name[16];
    uint16_t widths[6];
};

constexpr GlyphWidths latinWidths[] = {
#include "fonts/tables/latin_widths.inc"
};
constexpr GlyphWidths symbolWidths[] = {
#include "fonts/tables/symbol_widths.inc"
};
constexpr GlyphWidths dingbatsWidths[] = {
#include "fonts/tables/dingbats_widths.inc"
};

const StandardFont* findStandardFont(QUAtom name) {
    for (const StandardFont& font : standardFonts)
        if (name == font.name || name == font.windowsName) return &font;
    return nullptr;
}

// A code whose glyph the list lacks keeps the value it came with, and fillFromSymbolList relies on
// that.
void fillFromList(std::span<const GlyphWidths> list, size_t column, QUAtom encoding,
                  std::array<uint16_t, 256>& widths) {
    // An encoding without a table counts as StandardEncoding.
    const CodeNames glyphs = encodingNames(QDEncodingGetTable(encoding) ? encoding : atom::StandardEncoding, 0);
    for (size_t code = 0; code < widths.size(); ++code) {
        // Codes that the encoding leaves at notdef take the width of the space, if the list has
        // one.
        const std::string_view name = atomName(glyphs[code] == atom::notdef ? atom::space : glyphs[code]);
        const auto row =
            std::ranges::lower_bound(list, name, {}, [](const GlyphWidths& row) { return std::string_view(row.name); });
        if (row != list.end() && row->name == name) widths[code] = row->widths[column];
    }
}

/// Files often give the symbol fonts a Latin encoding. A code whose glyph they lack then shows their own.
void fillFromSymbolList(std::span<const GlyphWidths> list, QUAtom ownEncoding, QUAtom encoding,
                        std::array<uint16_t, 256>& widths) {
    // The font's own widths must go first: the other encoding then overwrites only the codes whose
    // glyphs the list has. In reverse order the own widths would win instead.
    fillFromList(list, 0, ownEncoding, widths);
    if (encoding) fillFromList(list, 0, encoding, widths);
}

}  // namespace

bool isStandardFont(QUAtom baseFont, QUAtom subtype) {
    const StandardFont* font = findStandardFont(baseFont);
    // A Windows name counts only for TrueType: Arial answers false for any other subtype, while
    // Helvetica answers true for all.
    return font && (baseFont == font->name || subtype == atom::TrueType);
}

bool QDFontGetStdMetrics(QUAtom baseFont, QDFontMetrics& metrics) {
    const StandardFont* found = findStandardFont(baseFont);
    const StandardFont& font = found ? *found : standardFonts[0];
    // Only the edges of the box are scaled by QUFixedOne; the other measures go over as plain
    // integers.
    metrics = {
        .flags = font.flags,
        .fontBBox = {font.left * QUFixedOne, font.top * QUFixedOne, font.right * QUFixedOne, font.bottom * QUFixedOne},
        .stemV = font.stemV,
        .stemH = font.stemH,
        .capHeight = font.capHeight,
        .xHeight = font.xHeight,
        .ascent = font.ascent,
        .descent = font.descent,
        .italicAngle = font.italicAngle,
    };
    return found;
}

void fillStandardWidths(QUAtom baseFont, QUAtom encoding, std::array<uint16_t, 256>& widths) {
    // Another spelling of a standard name is drawn with that font's face, so it must advance by that font's widths.
    const StandardFont* font = findStandardFont(baseFont);
    if (!font) font = findStandardFont(QDFontNormalizeStdName(baseFont));
    switch (const WidthSet set = font ? font->widths : Helvetica) {
        case Courier: return widths.fill(courierWidth);
        case Symbol: return fillFromSymbolList(symbolWidths, atom::Symbol, encoding, widths);
        case Dingbats: return fillFromSymbolList(dingbatsWidths, atom::ZapfDingbats, encoding, widths);
        default: return fillFromList(latinWidths, size_t(set), encoding, widths);
    }
}

}  // namespace nimbrel
