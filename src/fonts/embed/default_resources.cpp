/*
 * Finds a font for form fields among those that the whole form shares, or makes one. A font
 * embedded for a few characters is made at once, without a search. For the other kinds a resource
 * name is derived, and the fonts under it and its longer variants are tested until one serves or a
 * name is free. The characters asked for decide whether a standard font serves and, unless the
 * font is shared, what an unembedded one covers.
 */
#include "fonts/embed/default_resources.h"

#include "document/entries.h"
#include "fonts/embed/font_dictionaries.h"
#include "fonts/embed/installed_characters.h"
#include "fonts/embed/short_names.h"
#include "fonts/glyph_names.h"

namespace nimbrel {
namespace {

QabObj sharedFonts(QabDoc doc) {
    const QabObj form = obtainDict(QabDocGetRoot(doc), atom::AcroForm);
    // Fields is a required entry of the form dictionary, so a form that lacks it gets an empty
    // array.
    if (!has(form, atom::Fields)) QabDictPut(form, atom::Fields, makeArray(doc));
    return obtainDict(obtainDict(form, atom::DR), atom::Font);
}

bool serves(QabObj font, FormFontKind kind, std::u16string_view characters) {
    const QUAtom encoding = getName(font, atom::Encoding).value_or(0);
    switch (kind) {
        case FormFontKind::Standard: {
            // The encoding may leave characters out, so they are looked up one by one; with no
            // characters given, the font serves.
            const auto record = QDFontRecNew(font);
            return std::ranges::all_of(characters, [&](char16_t c) { return codeInFont(*record, c).has_value(); });
        }
        case FormFontKind::Latin: return encoding == atom::WinAnsiEncoding;
        case FormFontKind::UnicodeCMap:
            return encoding == atom::UniCNS_UCS2_H || encoding == atom::UniGB_UCS2_H ||
                   encoding == atom::UniKS_UCS2_H || encoding == atom::UniJIS_UCS2_H;
        // Ours have all characters of the installed font. One with a program of its own may have any glyphs.
        case FormFontKind::Identity: {
            const QabObj descriptor = get(at(get(font, atom::DescendantFonts), 0), atom::FontDescriptor);
            return encoding == atom::Identity_H && !has(descriptor, atom::FontFile2) &&
                   !has(descriptor, atom::FontFile3);
        }
        default: return false;
    }
}

/// Any number of dictionaries may refer to a font, so it has to be an object of its own.
QabObj madeIndirect(QabDoc doc, QabObj fonts, QUAtom name) {
    const QabObj font = get(fonts, name);
    if (QabObjIsIndirect(font)) return font;
    const QabObj indirect = makeIndirectDict(doc);
    // A direct dictionary cannot be referred to, so its entries go into a new indirect one, which
    // takes its place under the same name.
    for (const auto& [key, value] : pairsOf(font)) QabDictPut(indirect, key, QabObjCopy(value, doc, /*deep=*/false));
    QabDictPut(fonts, name, indirect);
    return indirect;
}

QabObj makeFont(QabDoc doc, QUAtom fontName, const YTFSysFontEntry* installed, FormFontKind kind, QUAtom resourceName,
                const std::vector<uint16_t>& units) {
    if (kind == FormFontKind::Standard) return QDFontObjCreateStd14(doc, fontName);
    require(installed != nullptr, error::BadParameter);
    switch (kind) {
        case FormFontKind::Latin: return QDFontObjCreateTrueTypeDefault(doc, fontName, *installed);
        case FormFontKind::UnicodeCMap: return QDFontObjCreateCIDDict(doc, fontName, *installed);
        default: {
            const bool embed = kind == FormFontKind::EmbeddedIdentity;
            return QDFontObjCreateType0Identity(doc, fontName, *installed, {units}, embed, resourceName);
        }
    }
}

/// All that the font has if other texts are to use it too.
std::vector<uint16_t> unitsFor(const YTFSysFontEntry* installed, FormFontKind kind, bool isShared,
                               std::u16string_view characters) {
    std::vector<uint16_t> units(characters.begin(), characters.end());
    // Without an installed font the units are returned as they are; makeFont then fails with
    // BadParameter, as only a standard font can do without one.
    if (kind != FormFontKind::Identity || !isShared || !installed) return units;
    units.clear();
    for (const SysFontCharacter& character : charactersOf(*installed).all)
        if (character.unit < codeCount16) units.push_back(uint16_t(character.unit));
    return units;
}

}  // namespace

std::optional<uint8_t> codeInFont(const QDFontRec& font, char16_t character) {
    // The lowest code wins where several have glyph names for the same character.
    for (size_t code = 0; code < font.glyphNames.size(); ++code)
        if (QDGlyphNameToUnicode(atomName(font.glyphNames[code])) == character) return uint8_t(code);
    return std::nullopt;
}

FormFont QDPelandiFormNewFontDict(QabDoc doc, QUAtom fontName, const YTFSysFontEntry* installed, FormFontKind kind,
                                  bool addToDR, std::u16string_view characters) {
    const std::vector<uint16_t> units = unitsFor(installed, kind, addToDR, characters);
    if (kind == FormFontKind::EmbeddedIdentity)
        return {makeFont(doc, fontName, installed, kind, /*resourceName=*/0, units), 0};

    const auto standard = QDFontStdToShortName(fontName, /*withSymbolic=*/true);
    std::string name(atomName(standard ? standard->shortName : fontName));
    if (kind == FormFontKind::Identity) name += "CID";
    const QabObj fonts = addToDR ? sharedFonts(doc) : nullObj;
    // An entry without BaseFont counts as free. For a Latin font named F the names tried are F,
    // F_Win, F_Win_Win; for an Identity font they are FCID, FCID_S and so on. The name grows with
    // each turn, so the search ends at the first one not taken.
    for (QabObj there; !isNull(there = get(fonts, atomOf(name))) && has(there, atom::BaseFont);) {
        if (serves(there, kind, characters)) return {madeIndirect(doc, fonts, atomOf(name)), atomOf(name)};
        name += kind == FormFontKind::Latin ? "_Win" : "_S";
    }

    const QabObj font = makeFont(doc, fontName, installed, kind, atomOf(name), units);
    // When no font could be made, nothing is added to the shared fonts, and the caller gets the
    // null object along with the name.
    if (!isNull(font)) {
        QabDictPut(font, atom::Name, makeName(atomOf(name)));
        if (addToDR) QabDictPut(fonts, atomOf(name), font);
    }
    return {font, atomOf(name)};
}

}  // namespace nimbrel
