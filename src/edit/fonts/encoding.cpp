/*
 * Builds encoding records from a font dictionary, from the host's glyph names or from the name of
 * a CMap, and reads glyph names, characters or a new Encoding entry back out of them. The
 * constructors fill either the CMap or the base name with its differences, and the methods tell
 * the two kinds apart by whether the CMap is null.
 */
#include "edit/fonts/encoding.h"

#include <nimbrel/content_fonts.h>

#include "fonts/cmap/cmap_registry.h"
#include "fonts/embed/differences.h"
#include "fonts/font_builder.h"
#include "fonts/font_record.h"
#include "fonts/glyph_names.h"
#include "objects/access.h"

using namespace nimbrel;

// A base of 0 becomes QUAtomNull, so that later code has one value to compare with for "no base".
QDSysEncodingRec::QDSysEncodingRec(QUAtom base, std::optional<CodeNames> differences)
    : QDEObjectRec(kind), base(base ? base : QUAtomNull), differences(differences) {}

QDSysEncodingRec::QDSysEncodingRec(CMapPtr cmap) : QDEObjectRec(kind), cmap(std::move(cmap)) {
    // The parameter of the same name has been moved from by now, so the test must name the member.
    require(this->cmap != nullptr);
}

bool QDSysEncodingRec::isIdentity() const {
    return cmap && (cmap->name == atom::Identity_H || cmap->name == atom::Identity_V);
}

CodeNames QDSysEncodingRec::glyphNames() const {
    const auto table = QDEncodingGetTable(base);
    // This is a copy, so the differences written below do not change the shared table. A base
    // without a table falls back to StandardEncoding.
    CodeNames names = table ? *table : *QDEncodingGetTable(atom::StandardEncoding);
    for (size_t code = 0; differences && code < names.size(); ++code)
        if ((*differences)[code]) names[code] = (*differences)[code];
    return names;
}

std::array<char16_t, 256> QDSysEncodingRec::units() const {
    const auto table = QDEncodingGetTable(base);
    std::array<char16_t, 256> units{};
    for (size_t code = 0; code < units.size(); ++code) {
        const QUAtom difference = differences ? (*differences)[code] : 0;
        const QUAtom glyph = difference ? difference : table ? (*table)[code] : 0;
        const char16_t named = glyph ? QDGlyphNameToUnicode(atomName(glyph)) : 0;
        // Without differences, WinAnsiEncoding and a missing base go by the code alone. Otherwise
        // the glyph name decides: a difference of "alpha" at code 65 gives U+03B1. A code without
        // a name that can be translated stands for itself, so there is no fallback to
        // StandardEncoding as in glyphNames.
        if (!differences && base == atom::WinAnsiEncoding)
            units[code] = winAnsiToUnicode(uint8_t(code));
        else if (!differences && base == QUAtomNull)
            units[code] = char16_t(symbolCodeBase + code);
        else
            units[code] = named ? named : char16_t(code);
    }
    return units;
}

namespace nimbrel {

Ref<QDSysEncodingRec> encodingOf(QabObj fontDict) {
    if (getName(fontDict, atom::Subtype) == atom::Type0) {
        // The font's record keeps the name of an embedded CMap valid.
        const QDFont font = valueOr<QDFont>(nullptr, [&] { return QDFontFromQabObj(fontDict); });
        // The result is null for a composite font that cannot be loaded or has no CMap, so callers
        // must test for it.
        return font && font->cmap ? QDEObjNew<QDSysEncodingRec>(font->cmap) : nullptr;
    }
    const QabObj entry = get(fontDict, atom::Encoding);
    if (!isDict(entry)) return QDEObjNew<QDSysEncodingRec>(asName(entry).value_or(QUAtomNull));
    const QUAtom base = getName(entry, atom::BaseEncoding).value_or(QUAtomNull);
    // Differences stay unset when the key is missing, and are not filled with zeros, because units
    // treats a record that has them differently.
    return QDEObjNew<QDSysEncodingRec>(base, has(entry, atom::Differences)
                                                 ? std::optional(readDifferences(get(entry, atom::Differences)))
                                                 : std::nullopt);
}

QabObj QDSysEncodingToEncodingObj(QabDoc doc, const QDSysEncodingRec& encoding) {
    const QabObj base = encoding.base == QUAtomNull ? nullObj : makeName(encoding.base);
    // Without differences a plain name is enough and nothing is added to the document. A record
    // with a CMap has no base, and so ends here with the null object.
    if (!encoding.differences) return base;
    return makeIndirectDict(doc, {{atom::Type, makeName(atom::Encoding)},
                                  {atom::BaseEncoding, base},
                                  {atom::Differences, makeDifferences(doc, *encoding.differences)}});
}

}  // namespace nimbrel

QDSysEncoding QDSysEncodingCreateFromBaseName(QUAtom baseEncoding, const char* const* glyphNames) {
    return guarded([&] {
        std::optional<CodeNames> differences;
        // The host must pass 256 pointers. A null one becomes 0, which leaves that code to the
        // base encoding.
        if (glyphNames)
            std::transform(glyphNames, glyphNames + 256, differences.emplace().begin(),
                           [](const char* name) { return name ? atomOf(name) : 0; });
        return QDEObjNew<QDSysEncodingRec>(baseEncoding, differences);
    });
}

QDSysEncoding QDSysEncodingCreateFromCMapName(QUAtom cmapName) {
    return guarded([&] { return QDEObjNew<QDSysEncodingRec>(QDCMapGetByName(cmapName)); });
}

uint16_t QDSysEncodingGetWMode(QDSysEncoding encoding) {
    // No encoding counts as horizontal writing, 0.
    return guarded([&]() -> uint16_t { return encoding && checked<QDSysEncodingRec>(encoding).isVertical(); });
}

QUBool QDSysEncodingIsIdentity(QDSysEncoding encoding) {
    return guarded([&]() -> QUBool { return checked<QDSysEncodingRec>(encoding).isIdentity(); });
}

QUBool QDSysEncodingIsMultiByte(QDSysEncoding encoding) {
    return guarded([&]() -> QUBool { return checked<QDSysEncodingRec>(encoding).cmap != nullptr; });
}

QUAtom QDSysEncodingGetCMapName(QDSysEncoding encoding) {
    return guarded([&] {
        const auto* record = checkedOrNull<QDSysEncodingRec>(encoding);
        return record && record->cmap ? record->cmap->name : QUAtomNull;
    });
}
