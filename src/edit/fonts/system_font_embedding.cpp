// The font programs of system fonts in documents.
#include "edit/errors.h"
#include "edit/fonts/new_font.h"
#include "fonts/cmap/collections.h"
#include "fonts/embed/differences.h"
#include "fonts/embed/font_dictionaries.h"
#include "fonts/font_builder.h"
#include "fonts/vertical_forms.h"

namespace nimbrel {
namespace {

std::shared_ptr<const SfntFace> openFace(const QDSysFontRec& font) {
    auto face = font.entry ? SfntFace::open(font.entry->path, font.entry->faceIndex) : nullptr;
    require(face != nullptr, error::CannotSubsetFont);
    return face;
}

uint16_t glyphOf(const QDSysFontRec& font, char32_t unit) {
    const SysFontCharacter* character = charactersOf(*font.entry).find(unit);
    return character ? character->glyph : 0;
}

/// The names that the encoding itself gives to codes; 0 for what it leaves to the program.
CodeNames namesGivenBy(const QDSysEncodingRec& encoding) {
    return encoding.base == QUAtomNull ? encoding.differences.value_or(CodeNames{}) : encoding.glyphNames();
}

/// The glyph numbers by CID, two bytes each. There is one at least.
QabObj makeCIDToGIDMap(QabDoc doc, std::span<const uint32_t> cids, std::span<const uint16_t> glyphs) {
    Bytes map(2 * (size_t(std::ranges::max(cids)) + 1));
    for (size_t i = 0; i < cids.size(); ++i) {
        map[2 * cids[i]] = uint8_t(glyphs[i] >> 8);
        map[2 * cids[i] + 1] = uint8_t(glyphs[i]);
    }
    return makeStream(doc, map, makeDict(doc, {{atom::Filter, makeName(atom::FlateDecode)}}));
}

/// Writes down what each code advances by, where the font leaves that to its descriptor or its name.
void completeWidths(QabObj fontDict, const QDFontRec& font) {
    const QabDoc doc = QabObjGetDoc(fontDict);
    const auto [first, last, given] = QDFontReadWidthRange(fontDict);
    const QabObj widths = makeArray(doc);
    for (int32_t code = 0; code < 256; ++code) {
        const QabObj width = code >= first && code <= last ? at(given, size_t(code - first)) : nullObj;
        append(widths, isNumber(width) ? QabObjCopy(width, doc, /*deep=*/false) : makeInt(font.widths[code]));
    }
    QabDictPut(fontDict, atom::FirstChar, makeInt(0));
    QabDictPut(fontDict, atom::LastChar, makeInt(255));
    QabDictPut(fontDict, atom::Widths, widths);
}

/// Whether readers know the base encoding in such a font. They take any other for WinAnsiEncoding.
bool isBaseFor(const QDSysFontRec& font, QUAtom base) {
    if (base == QUAtomNull || base == atom::WinAnsiEncoding || base == atom::MacRomanEncoding) return true;
    return font.hasCFF() && (base == atom::StandardEncoding || base == atom::MacExpertEncoding);
}

/// Gives a simple font the whole program of a system font. Its codes go on to show the same.
void embedWhole(QabObj fontDict, const QDSysFontRec& installed) {
    const NewBundle made(fontDict);
    const QabDoc doc = QabObjGetDoc(fontDict);
    const QDFontRec& font = *QDFontFromQabObj(fontDict);
    const bool symbolic = font.flags & QDFontSymbolic;
    Ref<QDSysEncodingRec> encoding = encodingOf(fontDict);
    if (encoding->base == QUAtomNull && !symbolic) encoding = QDEObjNew<QDSysEncodingRec>(QUAtomNull, font.glyphNames);
    if (!isBaseFor(installed, encoding->base))
        encoding = QDEObjNew<QDSysEncodingRec>(QUAtomNull, encoding->glyphNames());
    // Files mean the names that a base encoding gives, even to the codes of a symbol font.
    const CodeNames names = namesGivenBy(*encoding);
    encoding =
        encodingInProgram(installed, *encoding, glyphsOfCodes(*installed.entry, names, names, encoding->units()));
    const QabObj encodingEntry = QDSysEncodingToEncodingObj(doc, *encoding);
    const FontFile file = QDSysFontEmbedStream(doc, installed, *encoding, std::nullopt);
    const bool trueType = file.key == atom::FontFile2;

    QDEFontAttrs attrs = attrsOf(installed);
    attrs.name = font.baseFont;
    attrs.flags &= ~uint32_t(QDFontSymbolic | QDFontNonsymbolic);
    // Readers ignore the Encoding of a symbolic TrueType font.
    attrs.flags |= symbolic && (!trueType || isNull(encodingEntry)) ? QDFontSymbolic : QDFontNonsymbolic;
    const QabObj descriptor = QDEFontBuildFontDescriptor(doc, attrs);
    QabDictPut(descriptor, file.key, file.stream);
    completeWidths(fontDict, font);
    if (!isNull(encodingEntry)) QabDictPut(fontDict, atom::Encoding, encodingEntry);
    QabDictPut(fontDict, atom::FontDescriptor, descriptor);
    QabDictPut(fontDict, atom::Subtype, makeName(trueType ? atom::TrueType : atom::Type1));
    reread(fontDict);
}

}  // namespace

std::array<uint16_t, 256> glyphsOf(const QDSysFontRec& font, const QDSysEncodingRec& encoding) {
    // Hosts write a symbol font's own codes, whatever base encoding they name. Only names that they give count there.
    const CodeNames chosen = encoding.differences.value_or(CodeNames{});
    return glyphsOfCodes(*font.entry, namesGivenBy(encoding), chosen, encoding.units());
}

Ref<QDSysEncodingRec> encodingInProgram(const QDSysFontRec& font, QDSysEncodingRec& encoding,
                                        const std::array<uint16_t, 256>& glyphs) {
    if (!isBaseFor(font, encoding.base))
        return encodingInProgram(font, *QDEObjNew<QDSysEncodingRec>(QUAtomNull, encoding.glyphNames()), glyphs);
    const CodeNames found = differencesInProgram(*font.entry, glyphs, namesGivenBy(encoding));
    if (found == CodeNames{}) return Ref(&encoding);
    CodeNames differences = encoding.differences.value_or(CodeNames{});
    for (size_t code = 0; code < found.size(); ++code)
        if (found[code]) differences[code] = found[code];
    return QDEObjNew<QDSysEncodingRec>(encoding.base, differences);
}

FontFile QDSysFontEmbedStream(QabDoc doc, const QDSysFontRec& font, const QDSysEncodingRec& encoding,
                              std::optional<std::span<const uint16_t>> codes) {
    const auto face = openFace(font);
    const auto glyphOfCode = glyphsOf(font, encoding);
    if (isCidKeyed(*face)) {
        const CodeNames names = encoding.glyphNames();
        std::map<std::string_view, uint16_t> glyphs;
        for (size_t code = 0; code < names.size(); ++code) {
            const bool isShown = !codes || std::ranges::count(*codes, code) != 0;
            if (isShown && glyphOfCode[code] && names[code]) glyphs.emplace(atomName(names[code]), glyphOfCode[code]);
        }
        return makeFontFile(doc, subsetWithNames(*face, glyphs), FontFileUse::SimpleFont);
    }

    if (!codes) return makeFontFile(doc, wholeForSimpleFont(*face), FontFileUse::SimpleFont);

    const auto units = encoding.units();
    std::vector<uint16_t> glyphs;
    for (const uint16_t code : *codes) {
        const char16_t unit = units[code & 0xFF];
        glyphs.push_back(glyphOfCode[code & 0xFF]);
        // WinAnsiEncoding has an ordinary hyphen in the place of the soft one.
        constexpr char16_t softHyphen = 0xAD;
        if (unit == softHyphen) glyphs.push_back(glyphOf(font, '-'));
    }
    // A subset for no glyphs would be the whole font.
    if (glyphs.empty()) glyphs.push_back(0);
    return makeFontFile(doc, subsetForSimpleFont(*face, glyphs), FontFileUse::SimpleFont);
}

CIDFontFile QDSysFontCreateType0Dict(QabDoc doc, const QDSysFontRec& font, const QDCMapRec* cmap,
                                     std::span<const uint16_t> cids) {
    // A subset for no glyphs would be the whole font.
    constexpr uint16_t missingGlyph = 0;
    const auto face = openFace(font);
    if (!cmap)
        return {makeFontFile(doc, subsetForCIDFont(*face, cids.empty() ? std::span(&missingGlyph, 1) : cids),
                             FontFileUse::CIDFont),
                font.hasCFF() ? nullObj : makeName(atom::Identity)};
    require(!font.hasCFF() || isCidKeyed(*face), error::CannotSubsetFont);

    const CIDToUnicode collection(cmap->ordering, /*findVerticalForms=*/true);
    std::vector<uint32_t> shown{0};
    std::vector<uint16_t> glyphs{missingGlyph};
    for (const uint16_t cid : cids) {
        bool isVerticalForm = false;
        uint16_t glyph = glyphOf(font, firstCharacter(collection.textOf(cid, &isVerticalForm)));
        if (!glyph) continue;
        if (isVerticalForm) glyph = QDOTVerticalGlyph(face->table("GSUB"), glyph);
        shown.push_back(cid);
        glyphs.push_back(glyph);
    }
    return {makeFontFile(doc, subsetForCIDFont(*face, glyphs, shown), FontFileUse::CIDFont),
            font.hasCFF() ? nullObj : makeCIDToGIDMap(doc, shown, glyphs)};
}

}  // namespace nimbrel

using namespace nimbrel;

void QDEmbedSysFontForQDEFont(QDEFont handle, uint32_t flags) {
    guarded([&] {
        QDEFontRec& font = checked<QDEFontRec>(handle);
        require(!(font.flags & QDEFontSubset) && !font.isComposite());
        const Ref<QDSysFontRec> installed = findSystemFontFor(font, flags);
        require(installed && installed->entry, error::FontToEmbedNotFound);
        for (const QabObj dict : dictsOf(font)) embedWhole(dict, *installed);
    });
}
