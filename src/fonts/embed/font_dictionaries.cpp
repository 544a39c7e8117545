/*
 * Builds the dictionaries for installed and standard fonts. The composite kinds share
 * CompositeFont, which writes the descriptor, the descendant and the Type0 font from the inside
 * out; the caller then adds widths, ToUnicode and, for an embedded font, the program. Simple fonts
 * take their widths and encoding by WinAnsi code. A program to be embedded is subset and stored
 * first, because the tagged name is derived from the stored stream, and that name then goes into
 * BaseFont and FontName.
 */
#include "fonts/embed/font_dictionaries.h"

#include <nimbrel/fonts.h>

#include "fonts/cmap/cmap_registry.h"
#include "fonts/embed/cid_widths.h"
#include "fonts/embed/differences.h"
#include "fonts/embed/font_file.h"
#include "fonts/embed/short_names.h"
#include "fonts/embed/to_unicode_writer.h"
#include "fonts/encodings.h"
#include "fonts/glyph_names.h"
#include "fonts/system/languages.h"
#include "platform/code_page_conversion.h"
#include "support/format_tokens.h"

namespace nimbrel {
namespace {

QUAtom nameOf(const YTFSysFontEntry& font, QUAtom name) {
    return font.postScriptName.empty() ? name : atomOf(font.postScriptName);
}

// Fails the request when the file cannot be opened, so callers may use the face unchecked.
std::shared_ptr<const SfntFace> openFace(const YTFSysFontEntry& font) {
    auto face = SfntFace::open(font.path, font.faceIndex);
    require(face != nullptr, error::CannotSubsetFont);
    return face;
}

// ---- Composite fonts ----

QabObj makeToUnicode(QabDoc doc, std::span<const SysFontCharacter> characters) {
    std::vector<CodeText> texts;
    for (const SysFontCharacter& character : characters) {
        // A glyph without a character gets no entry. The codes are glyph numbers, as in Identity_H
        // text.
        if (!character.unit) continue;
        texts.push_back({character.glyph, {}});
        appendUtf16(texts.back().text, character.unit);
    }
    return QDFontBuildToUnicodeCMap(doc, texts);
}

/// The font and its descendant, which is still to be described further.
struct CompositeFont {
    QabObj font, cidFont, descriptor;

    // The order matters: each dictionary refers to the one made before it. The name goes into
    // three entries, so a caller that changes it has to change FontName in the descriptor and
    // BaseFont in both fonts.
    CompositeFont(QabDoc doc, QUAtom name, const YTFSysFontEntry& entry, QUAtom encoding, QabObj systemInfo)
        : descriptor(QDSysFontCreateDescriptor(doc, name, entry, GlyphSet::Symbolic)) {
        const QUAtom subtype = entry.hasCFF ? atom::CIDFontType0 : atom::CIDFontType2;
        cidFont = makeIndirectDict(doc, {{atom::Subtype, makeName(subtype)},
                                         {atom::BaseFont, makeName(name)},
                                         {atom::Type, makeName(atom::Font)},
                                         {atom::DW, makeInt(SysFontCharacters::defaultWidth)},
                                         {atom::CIDSystemInfo, systemInfo},
                                         {atom::FontDescriptor, descriptor}});
        font = makeIndirectDict(doc, {{atom::Subtype, makeName(atom::Type0)},
                                      {atom::BaseFont, makeName(name)},
                                      {atom::Encoding, makeName(encoding)},
                                      {atom::Type, makeName(atom::Font)},
                                      {atom::DescendantFonts, makeArray(doc, {cidFont})}});
    }
};

// ---- Simple fonts ----

QabObj makeSimpleWidths(QabDoc doc, const YTFSysFontEntry& font) {
    // Has to start at code 0 and run to 255, to agree with FirstChar and LastChar in
    // QDFontObjCreateTrueType.
    const QabObj widths = makeArray(doc);
    for (const uint16_t width : charactersOf(font).widthsByWinAnsi) append(widths, makeInt(width));
    return widths;
}

/// Glyph 0 at least, since a subset for no glyphs is the whole font.
std::vector<uint16_t> glyphsOf(std::span<const SysFontCharacter> characters) {
    std::vector<uint16_t> glyphs;
    for (const SysFontCharacter& character : characters) glyphs.push_back(character.glyph);
    if (glyphs.empty()) glyphs.push_back(0);
    return glyphs;
}

/// WinAnsiEncoding in the names of the font's own program.
QabObj makeWinAnsiEncoding(QabDoc doc, const YTFSysFontEntry& font) {
    // Codes below the space, and those whose character the font lacks, stay at glyph 0.
    std::array<uint16_t, 256> glyphs{};
    for (size_t code = ' '; code < glyphs.size(); ++code)
        if (const SysFontCharacter* character = charactersOf(font).find(winAnsiToUnicode(uint8_t(code))))
            glyphs[code] = character->glyph;
    const CodeNames differences = differencesInProgram(font, glyphs, encodingNames(atom::WinAnsiEncoding, 0));
    const QabObj base = makeName(atom::WinAnsiEncoding);
    // With no differences the plain name is enough, and no further object is made.
    if (differences == CodeNames{}) return base;
    return makeIndirectDict(doc, {{atom::Type, makeName(atom::Encoding)},
                                  {atom::BaseEncoding, base},
                                  {atom::Differences, makeDifferences(doc, differences)}});
}

/// PDFDocEncoding, for readers that start from StandardEncoding.
QabObj makeDocEncoding(QabDoc doc) {
    constexpr uint8_t euroCode = 160;
    CodeNames glyphs = encodingNames(atom::PDFDocEncoding, 0);
    const CodeNames standard = encodingNames(atom::StandardEncoding, 0);
    // A zero leaves the code out of Differences. Code 65 is A in both encodings and drops out,
    // while 39 is quotesingle here but quoteright in StandardEncoding and stays.
    for (size_t code = 0; code < glyphs.size(); ++code)
        if (glyphs[code] == standard[code]) glyphs[code] = 0;
    // Set after the loop, so that it stays whatever the two tables hold. docCodeOf in
    // form_fonts.cpp writes the euro sign as this code.
    glyphs[euroCode] = "Euro"_atom;
    return makeIndirectDict(
        doc, {{atom::Differences, makeDifferences(doc, glyphs)}, {atom::Type, makeName(atom::Encoding)}});
}

}  // namespace

QUAtom unicodeCMapFor(uint32_t language) {
    switch (language) {
        case language::TraditionalChinese: return atom::UniCNS_UCS2_H;
        case language::Japanese: return atom::UniJIS_UCS2_H;
        case language::Korean: return atom::UniKS_UCS2_H;
        case language::SimplifiedChinese: return atom::UniGB_UCS2_H;
        default: return 0;
    }
}

// A font without CFF outlines is decided without opening its file. A CFF font whose file cannot be
// opened gives false.
bool needsCIDFont(const YTFSysFontEntry& font) {
    const auto face = font.hasCFF ? SfntFace::open(font.path, font.faceIndex) : nullptr;
    return face && isCidKeyed(*face);
}

QabObj QDEFontBuildCIDSystemInfo(QabDoc doc, QUAtom registry, QUAtom ordering, int32_t supplement) {
    // `usual` fills in for a null atom, so two null atoms and supplement 0 describe a font with
    // Identity ordering. A negative supplement becomes 0.
    const auto textOf = [&](QUAtom atom, std::string_view usual) {
        return makeString(doc, atom == QUAtomNull ? usual : atomName(atom));
    };
    return makeDict(doc, {{atom::Registry, textOf(registry, token::cidRegistry)},
                          {atom::Ordering, textOf(ordering, "Identity")},
                          {atom::Supplement, makeInt(std::max(supplement, 0))}});
}

QabObj QDSysFontCreateDescriptor(QabDoc doc, QUAtom name, const YTFSysFontEntry& font, GlyphSet glyphSet) {
    const uint32_t pitch = font.pitchAndFamily & fontPitch::Mask, family = font.pitchAndFamily & fontFamily::Mask;
    uint32_t flags = glyphSet == GlyphSet::Symbolic ? QDFontSymbolic : QDFontNonsymbolic;
    if (family & fontFamily::Roman) flags |= QDFontSerif;
    // A font that is marked both fixed and variable in pitch does not count as fixed.
    if (pitch & fontPitch::Fixed && !(pitch & fontPitch::Variable)) flags |= QDFontFixedPitch;
    if (font.italicAngle != 0) flags |= QDFontItalic;
    const QUFixedRect& box = font.boundingBox;
    const QabObj fontBBox =
        makeArray(doc, {makeFixed(box.left), makeFixed(box.bottom), makeFixed(box.right), makeFixed(box.top)});
    return makeIndirectDict(doc, {{atom::FontBBox, fontBBox},
                                  {atom::Descent, makeInt(font.descent)},
                                  {atom::Ascent, makeInt(font.ascent)},
                                  {atom::FontName, makeName(name)},
                                  {"FontWeight"_atom, makeInt(int32_t(font.weight))},
                                  {atom::ItalicAngle, makeInt(font.italicAngle)},
                                  {atom::StemV, makeInt(int32_t(font.stemWidth))},
                                  {atom::XHeight, makeInt(font.xHeight)},
                                  {atom::CapHeight, makeInt(font.capHeight)},
                                  {atom::Flags, makeInt(int32_t(flags))},
                                  {atom::Type, makeName(atom::FontDescriptor)}});
}

QabObj QDFontObjCreateCIDDict(QabDoc doc, QUAtom name, const YTFSysFontEntry& font) {
    const QUAtom encoding = unicodeCMapFor(font.language);
    if (!encoding) return nullObj;
    const CMapPtr cmap = QDCMapGetByName(encoding);
    // A CMap that is named for the language but cannot be had is a failure, unlike a language
    // without one, which gives the null object.
    require(cmap != nullptr, error::CannotSubsetFont);
    name = nameOf(font, name);
    const CompositeFont made(doc, name, font, encoding,
                             QDEFontBuildCIDSystemInfo(doc, cmap->registry, cmap->ordering, cmap->supplement));
    // The CMap turns characters into CIDs, by which W is keyed. A null result leaves W out, and DW
    // then holds for the whole font.
    const QabObj widths = QDFontBuildWArrayFromPairs(doc, charactersOf(font).all, cmap.get());
    if (!isNull(widths)) QabDictPut(made.cidFont, atom::W, widths);
    QabDictPut(made.font, atom::Name, makeName(name));
    // The codes are UTF-16 units already, so the identity is the right mapping to text.
    QabDictPut(made.font, atom::ToUnicode, makeIdentityToUnicode(doc));
    return made.font;
}

QabObj QDFontObjCreateType0Identity(QabDoc doc, QUAtom name, const YTFSysFontEntry& font,
                                    const WantedCharacters& wanted, bool embed, QUAtom resourceName) {
    name = nameOf(font, name);
    const std::vector<SysFontCharacter> characters = selectCharacters(font, wanted);
    const CompositeFont made(doc, name, font, atom::Identity_H,
                             QDEFontBuildCIDSystemInfo(doc, QUAtomNull, QUAtomNull, 0));
    // CIDToGIDMap belongs to CIDFontType2, the subtype that CompositeFont gives a font without
    // CFF.
    if (!font.hasCFF) QabDictPut(made.cidFont, atom::CIDToGIDMap, makeName(atom::Identity));
    if (embed) {
        const FontFile file =
            makeFontFile(doc, subsetForCIDFont(*openFace(font), glyphsOf(characters)), FontFileUse::CIDFont);
        QabDictPut(made.descriptor, file.key, file.stream);
        // The three names have to agree, so the tagged one replaces the plain one in the
        // descriptor and both font dictionaries.
        const QabObj tagged = makeName(QDFontMakeSubsetTag(name, file));
        QabDictPut(made.descriptor, atom::FontName, tagged);
        for (const QabObj dict : {made.font, made.cidFont}) QabDictPut(dict, atom::BaseFont, tagged);
    } else if (resourceName != 0 && resourceName != QUAtomNull) {
        QabDictPut(made.font, atom::Name, makeName(resourceName));
    }
    // Without a CMap the widths are keyed by glyph number, which is what Identity_H codes stand
    // for here.
    const QabObj widths = QDFontBuildWArrayFromPairs(doc, characters, /*cmap=*/nullptr);
    if (!isNull(widths)) QabDictPut(made.cidFont, atom::W, widths);
    QabDictPut(made.font, atom::ToUnicode, makeToUnicode(doc, characters));
    return made.font;
}

QabObj QDFontObjCreateTrueType(QabDoc doc, QUAtom name, const YTFSysFontEntry& font, const WantedCharacters& wanted,
                               bool embed) {
    name = nameOf(font, name);
    const QabObj dict = makeIndirectDict(doc);
    const QabObj descriptor = QDSysFontCreateDescriptor(doc, name, font, GlyphSet::Latin);
    QUAtom baseFont = name;
    // The face is opened even when nothing is to be embedded, so a font whose file cannot be
    // opened fails in both cases. A font that forbids embedding or is CID-keyed is not an error:
    // it goes on without a program, under its plain name.
    if (const auto face = openFace(font); embed && face->isEmbeddable() && !isCidKeyed(*face)) {
        const FontFile file = makeFontFile(doc, subsetForSimpleFont(*face, glyphsOf(selectCharacters(font, wanted))),
                                           FontFileUse::SimpleFont);
        QabDictPut(descriptor, file.key, file.stream);
        baseFont = QDFontMakeSubsetTag(name, file);
        QabDictPut(descriptor, atom::FontName, makeName(baseFont));
    }
    // Written last, since BaseFont is settled only once the program is stored. Name keeps the
    // untagged name, and a font with CFF outlines goes by Type1, as TrueType would promise
    // outlines of the other kind.
    for (const auto& [key, value] :
         std::initializer_list<DictPair>{{atom::Subtype, makeName(font.hasCFF ? atom::Type1 : atom::TrueType)},
                                         {atom::Name, makeName(name)},
                                         {atom::FirstChar, makeInt(0)},
                                         {atom::LastChar, makeInt(255)},
                                         {atom::BaseFont, makeName(baseFont)},
                                         {atom::Encoding, makeWinAnsiEncoding(doc, font)},
                                         {atom::Type, makeName(atom::Font)},
                                         {atom::Widths, makeSimpleWidths(doc, font)},
                                         {atom::FontDescriptor, descriptor}})
        QabDictPut(dict, key, value);
    return dict;
}

QabObj QDFontObjCreateTrueTypeDefault(QabDoc doc, QUAtom name, const YTFSysFontEntry& font) {
    // Turns each of the 256 codes into its character, as code 0x80 into 0x20AC, since the wanted
    // characters are given in Unicode and not by code.
    std::array<uint16_t, 256> units;
    for (size_t code = 0; code < units.size(); ++code) units[code] = winAnsiToUnicode(uint8_t(code));
    return QDFontObjCreateTrueType(doc, name, font, {units}, /*embed=*/true);
}

QabObj QDFontObjCreateStd14(QabDoc doc, QUAtom standardFont) {
    const auto names = QDFontStdToShortName(standardFont, /*withSymbolic=*/true);
    if (!names) return nullObj;
    // Neither Widths nor a FontDescriptor is written: readers know the metrics of the standard 14
    // fonts.
    const QabObj font = makeIndirectDict(doc, {{atom::Subtype, makeName(atom::Type1)},
                                               {atom::Type, makeName(atom::Font)},
                                               {atom::BaseFont, makeName(standardFont)},
                                               {atom::Name, makeName(names->shortName)}});
    // This lookup fails for Symbol and ZapfDingbats, which keep the encoding built into them.
    if (QDFontStdToShortName(standardFont, /*withSymbolic=*/false))
        QabDictPut(font, atom::Encoding, makeDocEncoding(doc));
    return font;
}

}  // namespace nimbrel
