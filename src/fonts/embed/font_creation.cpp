/*
 * Answers a host's requests to find installed fonts, map codes and make font dictionaries, either
 * for an installed font or from TrueType bytes in memory. A request with parameters goes through
 * runOperation, which settles on a font entry and then maps codes, reports the font's properties
 * or hands the entry to createFont. Bytes in memory take their own path: FontData checks the
 * tables and measures the glyphs, then makeFontFromData writes the dictionaries. Such a font has
 * no ToUnicode until FontObjAddUnicodeTbl adds it.
 */
#include <nimbrel/font_creation.h>
#include <nimbrel/fonts.h>

#include <cmath>

#include "fonts/cmap/cmap_registry.h"
#include "fonts/embed/cid_widths.h"
#include "fonts/embed/font_dictionaries.h"
#include "fonts/embed/font_file.h"
#include "fonts/embed/to_unicode_writer.h"
#include "fonts/system/character_map.h"
#include "fonts/system/font_search.h"
#include "platform/code_page_conversion.h"
#include "support/ascii.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

// ---- Finding an installed font ----

SysFontPtr QDSysFontFindByUnicodeName(std::u16string_view name, bool matchFamily, const void* owner) {
    const bool ascii = std::ranges::all_of(name, [](char16_t unit) { return unit >= 0x20 && unit < 0x80; });
    if (ascii) return YTFFindSysFontByName(std::string(name.begin(), name.end()), owner, matchFamily);
    return YTFFindSysFontByUnicodeName(name, owner, {});
}

/// Where the plain name finds nothing, one of its styles will do.
SysFontPtr QDSysFontFindWithStyle(const QDFontObjParams& params, bool matchFamily) {
    const std::string name = params.name ? params.name : "";
    const std::u16string wideName = params.nameUtf16 && !params.name ? params.nameUtf16 : u"";
    const auto find = [&](std::string_view suffix) {
        if (params.name) return YTFFindSysFontByName(name + std::string(suffix), params.document);
        return QDSysFontFindByUnicodeName(wideName + std::u16string(suffix.begin(), suffix.end()), matchFamily,
                                          params.document);
    };
    // A style that the name already holds is not added again: "Arial Bold" is tried as it is and
    // then as "Arial Bold Italic", while plain "Arial" goes on to " Bold", " Italic" and " Bold
    // Italic" until one is found.
    const bool bold = contains(name, "Bold") || wideName.find(u"Bold") != wideName.npos;
    const bool italic = contains(name, "Italic") || wideName.find(u"Italic") != wideName.npos;
    SysFontPtr font = find("");
    if (!font && !bold) font = find(" Bold");
    if (!font && !italic) font = find(" Italic");
    if (!font && !bold && !italic) font = find(" Bold Italic");
    return font;
}

// ---- Font dictionaries ----

bool fitsSimpleFont(const QDFontObjParams& params, const WantedCharacters& wanted) {
    // The subtypes Type0 and TrueType decide alone. Otherwise the characters do: a simple font has
    // one-byte WinAnsi codes, so a single character outside that code page rules it out, and so do
    // glyph numbers, which say nothing about characters.
    if (params.subtype == atom::Type0 || params.subtype == atom::TrueType) return params.subtype == atom::TrueType;
    const auto inWinAnsi = [](uint16_t unit) { return encodeCharacter(codePage::Western, unit).has_value(); };
    return !wanted.areGlyphs && std::ranges::all_of(wanted.codes, inWinAnsi) &&
           !(params.embed && needsCIDFont(*params.font));
}

// The result is the null object when the font is neither simple nor embedded and `encoding` names
// no CMap keyed by Unicode, or when the font's language has no such CMap.
QabObj createFont(const QDFontObjParams& params) {
    const YTFSysFontEntry& font = *params.font;
    const WantedCharacters wanted{hostArray(params.codes, params.count), params.operation == QDFontObjCreateFromGlyphs};
    const QUAtom name = atomOf(font.styledName);
    if (fitsSimpleFont(params, wanted))
        return QDFontObjCreateTrueType(params.document, name, font, wanted, params.embed != 0);
    if (params.embed) return QDFontObjCreateType0Identity(params.document, name, font, wanted, /*embed=*/true);
    const CMapPtr cmap = QDCMapGetByName(params.encoding);
    return cmap && cmap->unicodeKeyed ? QDFontObjCreateCIDDict(params.document, name, font) : nullObj;
}

// Gives 0 for an unknown operation, a font that is not found or a dictionary that was not made. An
// entry already in `font` is used for mapping and creation; the two find operations search anew
// and overwrite it.
int32_t runOperation(QDFontObjParams& params) {
    const bool finds = params.operation == QDFontObjFind || params.operation == QDFontObjFindFamily;
    const bool creates = params.operation == QDFontObjCreate || params.operation == QDFontObjCreateFromGlyphs;
    if (!finds && !creates && params.operation != QDFontObjMapCodes) return 0;
    // Cleared before the search, so that a creation that fails leaves no older object in the
    // parameters.
    if (creates) params.fontObject = nullObj;
    // The table of installed fonts keeps the entry.
    if (finds || !params.font)
        params.font = QDSysFontFindWithStyle(params, params.operation == QDFontObjFindFamily).get();
    if (!params.font) return 0;

    if (params.operation == QDFontObjMapCodes)
        return ytt_CodeMapping(params.font->path.c_str(), params.font->faceIndex, params.codes, params.count,
                               nullptr) != YttFailure;
    params.embeddingAllowed = uint16_t(params.font->embeddingAllowed);
    params.languageId = params.font->language;
    if (creates) params.fontObject = createFont(params);
    return finds || isDict(params.fontObject);
}

// ---- Fonts in memory ----

/// The tables of a TrueType file that say how large its glyphs are.
class FontData {
public:
    /// Takes no collection: a document's font program is one font.
    explicit FontData(ByteView data) : file_(data), directory_(SfntDirectory::read(file_, 0)) {
        // A table is whole when the part cut from the file is as long as its directory entry says,
        // so a file cut short fails. The lambda reads `directory_` and may be called only after
        // the check that there is one.
        const auto isWhole = [&](std::string_view tag) {
            const auto entry = directory_->find(tag);
            return entry && entry->length > 0 && table(tag).size() == entry->length;
        };
        require(file_.tag(0) != "ttcf" && directory_, error::CannotSubsetFont);
        for (const char* needed : {"glyf", "head", "hhea", "hmtx", "loca", "maxp"})
            require(isWhole(needed), error::CannotSubsetFont);
        // inThousandths divides by this value.
        require(table("head").u16(unitsPerEmOffset) != 0, error::CannotSubsetFont);
    }

    std::array<int32_t, 4> box() const {
        // `head` holds xMin, yMin, xMax and yMax as signed 16-bit values from byte 36 on, which
        // gives the order left, bottom, right, top that makeFontFromData unpacks.
        constexpr size_t boxOffset = 36;
        std::array<int32_t, 4> box;
        for (size_t i = 0; i < box.size(); ++i) box[i] = inThousandths(table("head").s16(boxOffset + 2 * i));
        return box;
    }

    /// Of the glyphs that are not an em wide.
    std::vector<CIDWidth> widths() const {
        constexpr int32_t em = 1000;
        const Advances advances(table("hhea"), table("hmtx"));
        std::vector<CIDWidth> widths;
        // Glyphs left out take the DW of the CIDFont. With 2048 units to the em, an advance of
        // 1229 becomes 600 and is listed, while one of 2048 becomes 1000 and is not.
        for (uint32_t glyph = 0; glyph < table("maxp").u16(4); ++glyph)
            if (const int32_t width = inThousandths(advances.of(glyph)); width != em)
                widths.push_back({uint16_t(glyph), int16_t(std::min<int32_t>(width, INT16_MAX))});
        return widths;
    }

private:
    static constexpr size_t unitsPerEmOffset = 18;

    FontTable table(std::string_view tag) const {
        const auto entry = directory_->find(tag);
        return entry ? file_.part(entry->offset, entry->length) : FontTable();
    }

    int32_t inThousandths(int32_t units) const {
        return int32_t(std::lround(units * 1000.0 / table("head").u16(unitsPerEmOffset)));
    }

    // Declared before `directory_`, which is read from it: members are initialised in the order of
    // their declaration.
    FontTable file_;
    std::optional<SfntDirectory> directory_;
};

QabObj makeFontFromData(QabDoc doc, QUAtom name, ByteView bytes) {
    const FontData data(bytes);
    const auto [left, bottom, right, top] = data.box();
    const FontFile file = makeFontFile(doc, {Bytes(bytes.begin(), bytes.end()), /*isCff=*/false}, FontFileUse::CIDFont);
    // The box supplies the measures that are not read from the file: its top serves as ascent and
    // cap height, its bottom as descent.
    const QabObj descriptor = makeIndirectDict(
        doc, {{file.key, file.stream},
              {atom::FontBBox, makeArray(doc, {makeInt(left), makeInt(bottom), makeInt(right), makeInt(top)})},
              {atom::Flags, makeInt(QDFontSymbolic)},
              {atom::Ascent, makeInt(top)},
              {atom::Descent, makeInt(bottom)},
              {atom::CapHeight, makeInt(top)},
              {atom::FontName, makeName(name)},
              {atom::Type, makeName(atom::FontDescriptor)}});
    // CIDs are glyph numbers, because the encoding and CIDToGIDMap are both identities. That is
    // why W can be keyed by glyph.
    const QabObj cidFont =
        makeIndirectDict(doc, {{atom::BaseFont, makeName(name)},
                               {atom::DW, makeInt(SysFontCharacters::defaultWidth)},
                               {atom::W, QDFontEncodeWArray(doc, data.widths())},
                               {atom::FontDescriptor, descriptor},
                               {atom::CIDSystemInfo, QDEFontBuildCIDSystemInfo(doc, QUAtomNull, QUAtomNull, 0)},
                               {atom::CIDToGIDMap, makeName(atom::Identity)},
                               {atom::Subtype, makeName(atom::CIDFontType2)},
                               {atom::Type, makeName(atom::Font)}});
    return makeIndirectDict(doc, {{atom::BaseFont, makeName(name)},
                                  {atom::Encoding, makeName(atom::Identity_H)},
                                  {atom::Subtype, makeName(atom::Type0)},
                                  {atom::Type, makeName(atom::Font)},
                                  {atom::DescendantFonts, makeArray(doc, {cidFont})}});
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

int32_t QDFontObjCreateWithParams(QDFontObjParams* params) {
    return guarded([&] { return params ? runOperation(*params) : 0; });
}

QabObj FontObjCreateFromOTF(QabDoc document, const char* fontName, const uint8_t* data, int32_t length) {
    return guarded([&] {
        require(document && fontName && data && length > 0, error::BadParameter);
        return makeFontFromData(document, atomOf(fontName), {data, size_t(length)});
    });
}

// Sorts the caller's two arrays by code in place and builds ToUnicode from them. A zero value
// becomes replacementCharacter, which stays in the arrays but gets no entry. Codes {5, 3} with
// values {0x42, 0} come back as {3, 5} and {replacementCharacter, 0x42}, and code 5 alone is
// mapped.
int32_t FontObjAddUnicodeTbl(QabObj font, uint16_t* codes, char16_t* values, int32_t count) {
    return guarded([&] {
        if (count < 1 || !codes || !values) return 0;
        std::vector<std::pair<uint16_t, char16_t>> pairs;
        for (int32_t i = 0; i < count; ++i) pairs.emplace_back(codes[i], values[i] ? values[i] : replacementCharacter);
        std::ranges::stable_sort(pairs, {}, &std::pair<uint16_t, char16_t>::first);
        std::vector<CodeText> texts;
        for (int32_t i = 0; i < count; ++i) {
            std::tie(codes[i], values[i]) = pairs[i];
            if (values[i] != replacementCharacter) texts.push_back({codes[i], {values[i]}});
        }
        QabDictPut(font, atom::ToUnicode, QDEFontBuildToUnicodeStream(QabObjGetDoc(font), texts));
        return 0;
    });
}

int32_t YTFGetWidthFromUCodeStr(const char* fontName, const char16_t* values, int32_t count, uint16_t* widths) {
    return valueOr<int32_t>(0, [&] {
        const std::span units = hostArray(values, count);
        // Empty text needs no font and counts as success, even without a name. Otherwise a missing
        // font gives 0 and leaves `widths` untouched.
        const SysFontPtr font = units.empty() || !fontName ? nullptr : findByNameOrStandardName(fontName);
        if (font) std::ranges::copy(QDSysFontWidthFromUCodeStrCore(*font, {units.data(), units.size()}), widths);
        return units.empty() || font;
    });
}

QUAtom YTFGetNameFromUnicodeName(const char16_t* name) {
    return valueOr(QUAtomNull, [&] {
        const auto found = YTFFindSysFont({.wideName = std::u16string(name ? name : u"")});
        return found.match == SysFontMatch::Exact ? atomOf(found.entry->postScriptName) : QUAtomNull;
    });
}
