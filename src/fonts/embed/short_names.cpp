/*
 * Translates between the full names of the standard fonts and their short names, with one table
 * searched in both directions.
 */
#include "fonts/embed/short_names.h"

#include "fonts/font_names.h"
#include "fonts/standard_fonts.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

// Case matters: "HeBo" is bold and "HeBO" is bold oblique, so short names must be compared
// exactly.
constexpr std::pair<QUAtom, const char*> shortNames[] = {
    {atom::Courier, "Cour"},
    {atom::Courier_Bold, "CoBo"},
    {atom::Courier_Oblique, "CoOb"},
    {atom::Courier_BoldOblique, "CoBO"},
    {atom::Helvetica, "Helv"},
    {atom::Helvetica_Bold, "HeBo"},
    {atom::Helvetica_Oblique, "HeOb"},
    {atom::Helvetica_BoldOblique, "HeBO"},
    {atom::Times_Roman, "TiRo"},
    {atom::Times_Bold, "TiBo"},
    {atom::Times_Italic, "TiIt"},
    {atom::Times_BoldItalic, "TiBI"},
    {atom::Symbol, "Symb"},
    {atom::ZapfDingbats, "ZaDb"},
};

}  // namespace

std::optional<StandardFontNames> QDFontStdToShortName(QUAtom standardFont, bool withSymbolic) {
    if (!withSymbolic && isStandardSymbolFont(standardFont)) return std::nullopt;
    for (const auto& [font, shortName] : shortNames)
        if (font == standardFont) return StandardFontNames{font, QDFontNormalizeStdName(font), atomOf(shortName)};
    return std::nullopt;
}

QUAtom QDFontShortNameToStd(QUAtom name) {
    // Both 0 and the null atom count as no name.
    if (name == 0 || name == QUAtomNull) return atom::Helvetica;
    for (const auto& [font, shortName] : shortNames)
        if (atomName(name) == shortName) return font;
    // Full standard names also end up here and pass unchanged.
    return name;
}

}  // namespace nimbrel
