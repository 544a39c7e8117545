/*
 * Maps the many spellings of the standard fonts to the names of installed ones. Exact standard
 * names are answered from a table; any other name loses its foundry letters, its style word and
 * its punctuation in turn, and what remains must be a known family.
 */
#include "fonts/font_names.h"

#include "support/atoms.h"

namespace nimbrel {
namespace {

bool removeFirst(std::string& text, std::string_view part) {
    const size_t position = text.find(part);
    if (position != text.npos) text.erase(position, part.size());
    return position != text.npos;
}

/// Takes the style word out of a name, and returns the suffix that stands for it.
std::string_view takeStyle(std::string& name) {
    // Joined styles are tried first: looking for "Bold" earlier would leave "Italic" behind in the
    // name, and no family would match.
    if (removeFirst(name, "BoldItalic") || removeFirst(name, "BoldOblique")) return ",BoldItalic";
    if (removeFirst(name, "Bold")) return ",Bold";
    return removeFirst(name, "Italic") || removeFirst(name, "Oblique") ? ",Italic" : "";
}

std::string_view installedFamily(std::string_view family) {
    if (family == "Arial" || family == "Helvetica") return "Arial";
    if (family == "Symbol") return "Symbol";
    if (family == "CourierNew" || family == "CourierStd") return "CourierNew";
    return family == "TimesNewRoman" ? "TimesNewRoman" : "";
}

}  // namespace

std::string QDFontNameStripMTPS(std::string name) {
    removeFirst(name, "MT");
    removeFirst(name, "PS");
    return name;
}

QUAtom QDFontNormalizeStdName(QUAtom nameAtom) {
    constexpr std::pair<QUAtom, std::string_view> standardNames[] = {
        {atom::Courier, "CourierNew"},
        {atom::Courier_Bold, "CourierNew,Bold"},
        {atom::Courier_Oblique, "CourierNew,Italic"},
        {atom::Courier_BoldOblique, "CourierNew,BoldItalic"},
        {atom::Times_Roman, "TimesNewRoman"},
        {atom::Times_Bold, "TimesNewRoman,Bold"},
        {atom::Times_Italic, "TimesNewRoman,Italic"},
        {atom::Times_BoldItalic, "TimesNewRoman,BoldItalic"},
        {atom::Symbol, "Symbol"},
        {atom::ZapfDingbats, "ZDingbatsMedium"},
    };
    std::string name(atomName(nameAtom));
    std::erase(name, ' ');
    // Compared before anything is stripped, because "Times-Roman" would not come out as a known
    // family below.
    for (const auto& [standard, installed] : standardNames)
        if (name == atomName(standard)) return atomOf(installed);

    name = QDFontNameStripMTPS(name);
    const std::string_view style = takeStyle(name);
    // Drops hyphens, commas and other characters below '0'. "Arial-BoldMT" has become "Arial-" by
    // now and ends as "Arial", giving "Arial,Bold". As unsigned, bytes from 128 up are kept.
    std::erase_if(name, [](unsigned char c) { return c < '0'; });
    const std::string_view family = installedFamily(name);
    return family.empty() ? 0 : atomOf(std::string(family) + std::string(style));
}

}  // namespace nimbrel
