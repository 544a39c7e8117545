// Fonts made from installed ones. Such a font has its dictionary in the scratch document, with all its widths. Each
// document that its text is written into gets a copy, which is completed for the codes that are used there.
#include "edit/fonts/new_font.h"
#include "fonts/cmap/cmap_registry.h"
#include "fonts/embed/cid_widths.h"
#include "fonts/embed/differences.h"
#include "fonts/embed/font_dictionaries.h"
#include "fonts/embed/installed_characters.h"
#include "fonts/embed/to_unicode_writer.h"
#include "fonts/glyph_names.h"
#include "platform/code_page_conversion.h"

namespace nimbrel {
namespace {

// Either bit is enough: the tests below ask whether any of them is set.
constexpr uint32_t glyphCodeFlags = QDEFontGlyphCodes | QDEFontUnicodeText;

/// What an installed font and an encoding make together.
struct Recipe {
    // Both are borrowed, so a recipe must not outlive the font and encoding it was made from.
    // makeFont takes references of its own for the font that results.
    QDSysFontRec& sysFont;
    QDSysEncodingRec& encoding;
    uint32_t flags;
    QUAtom subtype;
    QUAtom cmap;  ///< Of a Type0 font.

    // True as well for an encoding that itself has one of the Identity CMaps, even without the
    // glyph code flags. A simple font has a null name here and gives false.
    bool hasGlyphCodes() const { return cmap == atom::Identity_H || cmap == atom::Identity_V; }
    bool isVertical() const { return encoding.isVertical() || sysFont.vertical; }
};

Recipe recipeFor(QDSysFontRec& sysFont, QDSysEncodingRec& encoding, uint32_t flags) {
    // Glyph numbers mean something only together with the program they were taken from, so such a
    // font is always embedded.
    if (flags & glyphCodeFlags) flags |= QDEFontEmbed | QDEFontSubset;
    const int32_t needed = createFlagsFor(sysFont, encoding);
    // A negative result means that the font and the encoding do not go together. Any other is a
    // set of flags to add to those of the host.
    require(needed >= 0);
    flags |= uint32_t(needed);

    Recipe recipe{sysFont, encoding, flags, sysFont.hasCFF() ? atom::Type1 : atom::TrueType, QUAtomNull};
    // A simple font is what remains when there is neither a CMap nor a wish for glyph codes. Glyph
    // codes win over the CMap of the encoding, which then only decides between the horizontal and
    // the vertical Identity.
    if (!encoding.cmap && !(flags & glyphCodeFlags)) return recipe;
    recipe.subtype = atom::Type0;
    recipe.cmap = !(flags & glyphCodeFlags) ? encoding.cmap->name
                  : encoding.isVertical()   ? QUAtom(atom::Identity_V)
                                            : QUAtom(atom::Identity_H);
    return recipe;
}

uint32_t needsOf(const Recipe& recipe) {
    const bool composite = recipe.subtype == atom::Type0;
    // A simple font that is embedded whole gets its program in describeSimple, so nothing is left
    // for later. With QDEFontEmbed alone, a composite font needs embedding later and a simple one
    // does not; with QDEFontSubset added, both do.
    const bool embedsLater = recipe.flags & QDEFontEmbed && (composite || recipe.flags & QDEFontSubset);
    return (composite ? QDEFontNeedsWidths : 0) | (embedsLater ? QDEFontNeedsEmbedding : 0) |
           (recipe.flags & QDEFontToUnicode ? QDEFontNeedsToUnicode : 0);
}

// ---- Type0 fonts ----

/// Every glyph whose width is not the default one. Those without an outline may be anything.
std::vector<CIDWidth> widthsByGlyph(const YTFSysFontEntry& entry) {
    std::vector<CIDWidth> widths;
    const auto face = SfntFace::open(entry.path, entry.faceIndex);
    // The counter is wider than a glyph number, so it cannot wrap round before it reaches the
    // count. A face that cannot be opened gives an empty list.
    for (uint32_t glyph = 0; face && glyph < face->glyphCount(); ++glyph)
        if (const uint16_t width = face->widthInThousandths(uint16_t(glyph)); width != SysFontCharacters::defaultWidth)
            widths.push_back({uint16_t(glyph), int16_t(width)});
    return widths;
}

std::vector<CodeText> charactersByGlyph(const YTFSysFontEntry& entry) {
    const SysFontCharacters& characters = charactersOf(entry);
    std::vector<CodeText> texts;
    for (const uint32_t index : characters.byGlyph) {
        const auto& [unit, glyph, width] = characters.all[index];
        // Relies on the index being ordered by glyph, so that characters with the same glyph are
        // neighbours. If glyph 3 serves two characters, the first one met becomes its text and the
        // second is skipped.
        if (!texts.empty() && texts.back().code == glyph) continue;
        texts.push_back({glyph, {}});
        appendUtf16(texts.back().text, unit);
    }
    return texts;
}

void describeType0(QabDoc doc, QabObj font, const Recipe& recipe, QabObj descriptor) {
    // Null stands for codes that are glyph numbers. The character collection, the widths and
    // ToUnicode below all depend on it.
    const QDCMapRec* cmap = recipe.hasGlyphCodes() ? nullptr : recipe.encoding.cmap.get();
    const YTFSysFontEntry& entry = *recipe.sysFont.entry;
    const QabObj cidFont =
        makeIndirectDict(doc, {{atom::Type, makeName(atom::Font)},
                               {atom::Subtype, makeName(entry.hasCFF ? atom::CIDFontType0 : atom::CIDFontType2)},
                               {atom::BaseFont, get(font, atom::BaseFont)},
                               {atom::CIDSystemInfo, QDEFontBuildCIDSystemInfo(doc, cmap ? cmap->registry : QUAtomNull,
                                                                               cmap ? cmap->ordering : QUAtomNull,
                                                                               cmap ? cmap->supplement : 0)},
                               {atom::DW, makeInt(SysFontCharacters::defaultWidth)},
                               {atom::FontDescriptor, descriptor}});
    QabDictPut(font, atom::Encoding, encodingEntryFor(doc, recipe.cmap));
    QabDictPut(font, atom::DescendantFonts, makeArray(doc, {cidFont}));
    // A vertical font gets neither W nor ToUnicode here. writeAllWidths then finds no array to
    // copy, and writeToUnicode builds the texts from the used codes, as there is no entry yet.
    if (recipe.isVertical()) return;
    // W is keyed by CID. With a CMap the characters have to go through it to find theirs; without
    // one the glyph number is the CID. Widths equal to DW are left out of the second list, so the
    // two must use the same default.
    const QabObj widths = cmap ? QDFontBuildWArrayFromPairs(doc, charactersOf(entry).all, cmap)
                               : QDEFontBuildCIDWidthsArray(doc, widthsByGlyph(entry));
    if (!isNull(widths)) QabDictPut(cidFont, atom::W, widths);
    // Glyph numbers say nothing about characters, so text could not be searched or copied without
    // this. With a CMap, readers can go by its character collection.
    if (!cmap) QabDictPut(font, atom::ToUnicode, QDEFontBuildToUnicodeStream(doc, charactersByGlyph(entry)));
}

// ---- Simple fonts ----

/// The codes whose glyph names tell readers nothing outside of the standard font of dingbats.
std::vector<CodeText> dingbatsOf(const CodeNames& names) {
    std::vector<CodeText> texts;
    for (size_t code = 0; code < names.size(); ++code)
        if (const char16_t dingbat = dingbatOf(names[code]); dingbat && !QDGlyphNameToUnicode(atomName(names[code])))
            texts.push_back({uint16_t(code), {dingbat}});
    return texts;
}

void describeSimple(QabDoc doc, QabObj font, const Recipe& recipe, QabObj descriptor) {
    const QabObj widths = makeArray(doc);
    const YTFSysFontEntry& entry = *recipe.sysFont.entry;
    const auto face = SfntFace::open(entry.path, entry.faceIndex);
    // Stands in for codes without a glyph, and for all codes if the face cannot be opened. Such
    // codes cannot be skipped, because a width is found by its place in the array, counted from
    // FirstChar.
    const uint16_t missing = charactersOf(entry).widthsByWinAnsi[0];
    const auto glyphs = glyphsOf(recipe.sysFont, recipe.encoding);
    for (const uint16_t glyph : glyphs)
        append(widths, makeInt(face && glyph ? face->widthInThousandths(glyph) : missing));
    QabDictPut(font, atom::FirstChar, makeInt(0));
    QabDictPut(font, atom::LastChar, makeInt(255));
    QabDictPut(font, atom::Widths, widths);
    QabDictPut(font, atom::FontDescriptor, descriptor);
    // The Encoding entry and the dingbats follow this encoding rather than the one of the recipe.
    // If it yields no object, the font has no Encoding entry.
    const auto encoding = encodingInProgram(recipe.sysFont, recipe.encoding, glyphs);
    if (const QabObj entry = QDSysEncodingToEncodingObj(doc, *encoding); !isNull(entry))
        QabDictPut(font, atom::Encoding, entry);
    if (const std::vector<CodeText> dingbats = dingbatsOf(encoding->glyphNames()); !dingbats.empty())
        QabDictPut(font, atom::ToUnicode, QDEFontBuildToUnicodeStream(doc, dingbats, CodeLength::OneByte));
    // True only for QDEFontEmbed without QDEFontSubset, the very case that needsOf does not put
    // off. The program is then part of the dictionary that each document copies, and complete has
    // nothing to do.
    if ((recipe.flags & (QDEFontEmbed | QDEFontSubset)) == QDEFontEmbed) {
        const FontFile file = QDSysFontEmbedStream(doc, recipe.sysFont, recipe.encoding, std::nullopt);
        QabDictPut(descriptor, file.key, file.stream);
    }
}

/// An embedded font keeps the name that its own program has.
QUAtom nameFor(const Recipe& recipe) {
    // The PostScript name is used only when the font is embedded and has one; otherwise the native
    // name has to do, by which a reader may find an installed font.
    const bool embedded = recipe.flags & QDEFontEmbed && recipe.sysFont.postScriptName != QUAtomNull;
    return embedded ? recipe.sysFont.postScriptName : infoWithNativeName(recipe.sysFont, 0).name;
}

Ref<QDEFontRec> makeFont(const Recipe& recipe) {
    const NewBundle made;
    const QabDoc doc = QDEScratchDocGet();
    QDEFontAttrs attrs = attrsOf(recipe.sysFont);
    attrs.name = nameFor(recipe);
    if (recipe.subtype != atom::Type0) {
        // Readers take the codes of a symbolic font for those of its program, whatever its Encoding says.
        attrs.flags &= ~uint32_t(QDFontSymbolic | QDFontNonsymbolic);
        // Both bits were cleared above, so exactly one is set now. An encoding without a base
        // makes the font symbolic.
        attrs.flags |= recipe.encoding.base == QUAtomNull ? QDFontSymbolic : QDFontNonsymbolic;
    }
    const QabObj descriptor = QDEFontBuildFontDescriptor(doc, attrs);
    const QabObj dict = makeIndirectDict(doc, {{atom::Type, makeName(atom::Font)},
                                               {atom::BaseFont, makeName(attrs.name)},
                                               {atom::Subtype, makeName(recipe.subtype)}});
    if (recipe.subtype == atom::Type0)
        describeType0(doc, dict, recipe, descriptor);
    else
        describeSimple(doc, dict, recipe, descriptor);
    // Looked up once the dictionary is filled in, so the record never wraps a half-made font.
    const Ref<QDEFontRec> font = QDEWrapperCacheLookup<QDEFontRec>(dict);
    font->sysFont = Ref(&recipe.sysFont);
    // A shared cell with a plain pointer in it. Copies get the same cell from noteCopy, which lets
    // them find the font without keeping it alive.
    font->original = std::make_shared<QDEFontRec*>(font.get());
    // The need bits are worked out here from the recipe; makeFontFrom has removed any that the
    // host passed.
    font->flags = recipe.flags | needsOf(recipe);
    font->setEncoding(Ref(&recipe.encoding));
    return font;
}

Ref<QDSysEncodingRec> encodingNamed(QUAtom name) {
    // CMaps are tried first. A name that no CMap answers to is taken for an encoding of single
    // bytes.
    const CMapPtr cmap = QDCMapGetByName(name);
    return cmap ? QDEObjNew<QDSysEncodingRec>(cmap) : QDEObjNew<QDSysEncodingRec>(name);
}

/// The encoding that suits a font by itself. A symbol font needs none.
Ref<QDSysEncodingRec> usualEncodingOf(const QDSysFontRec& font) {
    if (font.language == QDSysFontRec::symbolLanguage) return QDEObjNew<QDSysEncodingRec>(QUAtomNull);
    return encodingNamed(QDSysFontGetEncodingName(font));
}

Ref<QDEFontRec> makeFontFrom(QDSysFontRec& font, QDSysEncodingRec& encoding, uint32_t flags) {
    // A described font has a dictionary already, so that one is wrapped and both the encoding and
    // the flags are ignored.
    if (font.isDescribed()) return QDEWrapperCacheLookup<QDEFontRec>(font.fontDict->object);
    return makeFont(recipeFor(font, encoding, flags & ~fontNeeds));
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

// The unnamed atom has no effect on the result.
QDEFont QDEFontCreateFromSysFontAndEncoding(QDSysFont font, QDSysEncoding encoding, QUAtom, uint32_t flags) {
    return guarded(
        [&] { return makeFontFrom(checked<QDSysFontRec>(font), checked<QDSysEncodingRec>(encoding), flags); });
}

QDEFont QDEFontCreateFromSysFont(QDSysFont font, uint32_t flags) {
    return QDEFontCreateFromSysFontEx(font, flags, QUAtomNull);
}

QDEFont QDEFontCreateFromSysFontEx(QDSysFont font, uint32_t flags, QUAtom) {
    return guarded([&] {
        QDSysFontRec& record = checked<QDSysFontRec>(font);
        // The encoding is a temporary that lasts until the call returns. By then the new font
        // holds its own reference to it.
        return makeFontFrom(record, *usualEncodingOf(record), flags);
    });
}

QDEFont QDEFontCreateFromSysFontWithParams(QDSysFont font, const QDEFontFromSysFontParams* params) {
    return guarded([&]() -> Ref<QDEFontRec> {
        // A null font gives null without an error, whereas a font without parameters is an error.
        if (!font) return nullptr;
        require(params != nullptr);
        QDSysFontRec& record = checked<QDSysFontRec>(font);
        // A null name asks for the encoding that suits the font by itself.
        const auto encoding =
            params->encoding == QUAtomNull ? usualEncodingOf(record) : encodingNamed(params->encoding);
        return makeFontFrom(record, *encoding, params->flags);
    });
}
