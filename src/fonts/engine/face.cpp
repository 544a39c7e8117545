#include "fonts/engine/face.h"

#include <freetype/ftfntfmt.h>
#include <freetype/ftlcdfil.h>
#include <freetype/ttnameid.h>
#include <freetype/tttables.h>

#include "fonts/encodings.h"
#include "fonts/engine/glyph_cache.h"
#include "platform/code_page_conversion.h"
#include "support/ascii.h"
#include "support/atoms.h"
#include "support/complete.h"
#include "support/library_memory.h"

namespace nimbrel {
namespace {

FT_ULong tagValue(std::string_view tag) { return FontTable(asBytes(tag)).u32(0); }

size_t tableLength(FT_Face face, std::string_view tag) {
    FT_ULong length = 0;
    return FT_Load_Sfnt_Table(face, tagValue(tag), 0, nullptr, &length) == 0 ? length : 0;
}

/// Some CJK fonts move the strokes of a glyph into place with their instructions. A large font program betrays them.
bool QDFontFaceNeedsNativeHinting(const QDFontFaceRec& face) {
    constexpr size_t largeProgram = 16384;  // given
    const size_t programLength = face.isSfnt ? tableLength(face.face, "fpgm") : 0;
    if (programLength > largeProgram) return true;
    // The fonts with this vendor tag are known to do it with less.
    return programLength > largeProgram / 2 && contains(asText(face.table("OS/2")), "DYNA");
}

std::span<FT_CharMap> charmapsOf(FT_Face face) { return {face->charmaps, size_t(face->num_charmaps)}; }

template <class Predicate>
bool selectFirst(FT_Face face, Predicate wanted) {
    return std::ranges::any_of(
        charmapsOf(face), [&](FT_CharMap charmap) { return wanted(charmap) && FT_Set_Charmap(face, charmap) == 0; });
}

bool isUnicode(FT_CharMap charmap) { return charmap->encoding == FT_ENCODING_UNICODE; }
bool isWindows(FT_CharMap charmap) { return charmap->platform_id == TT_PLATFORM_MICROSOFT; }
bool isWindowsUnicode(FT_CharMap charmap) { return isWindows(charmap) && isUnicode(charmap); }

/// The encoding that a PostScript font program carries itself.
bool isBuiltInEncoding(FT_CharMap charmap) { return charmap->platform_id == TT_PLATFORM_ADOBE; }

/// The rasteriser makes a Unicode charmap out of the glyph names of an sfnt face that has none.
bool isMadeUp(FT_CharMap charmap) { return FT_Get_CMap_Format(charmap) < 0; }

void selectSfntCharmap(FT_Face face, CharmapFlags flags, bool select) {
    if (select) {
        if ((flags.latinEncoding || flags.nonsymbolic) && selectFirst(face, isWindowsUnicode)) return;
        if (face->charmap && !(isUnicode(face->charmap) && flags.latinEncoding && flags.nonsymbolic))
            selectFirst(face, isWindows);
    }
    if (face->charmap || FT_Select_Charmap(face, FT_ENCODING_MS_SYMBOL) == 0) return;
    if (FT_Select_Charmap(face, FT_ENCODING_APPLE_ROMAN) == 0) return;
    const auto isOwn = [](FT_CharMap charmap) { return !isMadeUp(charmap); };
    if (!selectFirst(face, [&](FT_CharMap charmap) { return isOwn(charmap) && isWindows(charmap); }))
        selectFirst(face, isOwn);
}

std::optional<CodePage> codePageOf(FT_Encoding encoding) {
    switch (encoding) {
        case FT_ENCODING_BIG5: return codePage::TraditionalChinese;
        case FT_ENCODING_PRC: return codePage::SimplifiedChinese;
        case FT_ENCODING_SJIS: return codePage::Japanese;
        case FT_ENCODING_WANSUNG: return codePage::Korean;
        default: return std::nullopt;
    }
}

/// Pairs the glyphs of punctuation with those of its vertical forms in Unicode, which start at U+FE30.
void addPresentationForms(FT_Face face, GlyphPairs& pairs) {
    constexpr char16_t firstForm = 0xFE30;
    constexpr char16_t horizontalOfForm[] = {0x2025, 0x2014, 0x2013, 0xFF3F, 0xFF3F, 0xFF08, 0xFF09, 0xFF5B,
                                             0xFF5D, 0x3014, 0x3015, 0x3010, 0x3011, 0x300A, 0x300B, 0x3008,
                                             0x3009, 0x300C, 0x300D, 0x300E, 0x300F, 0,      0,      0,
                                             0,      0x203E, 0x203E, 0x203E, 0x203E, 0xFF3F, 0xFF3F, 0xFF3F};
    for (size_t i = 0; i < std::size(horizontalOfForm); ++i) {
        const FT_UInt form = horizontalOfForm[i] ? FT_Get_Char_Index(face, firstForm + i) : 0;
        if (form) pairs.emplace(FT_Get_Char_Index(face, horizontalOfForm[i]), form);
    }
}

GlyphPairs QDFontFaceBuildVerticalTables(const QDFontFaceRec& face) {
    const Bytes morx = face.table("morx");
    GlyphPairs pairs = morx.empty() ? QDOTCollectVerticalPairs(FontTable(face.table("GSUB")))
                                    : QDMorxReadVerticalPairs(FontTable(morx));
    if (!morx.empty() || pairs.empty()) addPresentationForms(face.face, pairs);
    return pairs;
}

/// No sound font needs a larger block than the bitmap of a large glyph.
constexpr long largestBlock = 1 << 26;

void* mallocForFont(FT_Memory, long size) { return size > largestBlock ? nullptr : mallocForLibrary(size_t(size)); }

/// A glyph that is composed of ever more others needs ever larger blocks, and its face would keep them. There is no
/// other way to stop such a glyph when time is over than to let no block grow. New ones are not refused for it, since
/// FreeType can crash without them.
void* reallocForFont(FT_Memory, long, long size, void* block) {
    return size > largestBlock || !hasTimeLeft() ? nullptr : reallocForLibrary(block, size_t(size));
}

}  // namespace

FreeTypeLibrary::FreeTypeLibrary()
    : memory{.alloc = mallocForFont,
             .free = [](FT_Memory, void* block) { freeForLibrary(block); },
             .realloc = reallocForFont} {
    handle = complete([&] {
        FT_Library library = nullptr;
        require(FT_New_Library(&memory, &library) == 0, error::OutOfMemory);
        FT_Add_Default_Modules(library);
        FT_Set_Default_Properties(library);
        return decltype(handle)(library);
    });
    unsigned char lcdWeights[] = {8, 77, 144, 77, 8};
    FT_Library_SetLcdFilter(handle.get(), FT_LCD_FILTER_LIGHT);
    FT_Library_SetLcdFilterWeights(handle.get(), lcdWeights);
}

QDFontFaceRec::QDFontFaceRec(std::shared_ptr<FreeTypeLibrary> library, FT_Face face, Bytes program,
                             std::optional<MappedFile> file)
    : library(std::move(library)),
      face(face),
      program(std::move(program)),
      file(std::move(file)),
      isSfnt(FT_Get_Sfnt_Table(face, FT_SFNT_HEAD) != nullptr),
      nativeHinting(QDFontFaceNeedsNativeHinting(*this)) {}

QDFontFaceRec::~QDFontFaceRec() {
    dropCachedGlyphs(*this);
    const std::lock_guard libraryLock(library->lock);
    FT_Done_Face(face);
}

bool QDFontFaceRec::hasFormat(std::string_view format) const { return format == FT_Get_Font_Format(face); }

bool QDFontFaceRec::hasTable(std::string_view tag) const { return tableLength(face, tag) > 0; }

QUAtom QDFontFaceRec::nameOf(uint32_t glyph) const {
    constexpr size_t longestName = 127;
    char name[longestName + 1];
    return FT_Get_Glyph_Name(face, glyph, name, sizeof name) == 0 && *name ? atomOf(name) : 0;
}

uint32_t QDFontFaceRec::glyphNamed(QUAtom name) const { return FT_Get_Name_Index(face, atomName(name).data()); }

Bytes QDFontFaceRec::table(std::string_view tag) const {
    Bytes bytes(tableLength(face, tag));
    FT_ULong length = bytes.size();
    if (length > 0 && FT_Load_Sfnt_Table(face, tagValue(tag), 0, bytes.data(), &length) != 0) bytes.clear();
    return bytes;
}

void QDFontFaceSelectCharmap(QDFontFaceRec& record, CharmapFlags flags, bool select) {
    const FT_Face face = record.face;
    // The codes of a PDF font are those of the charmaps that its program really has.
    if (select && record.isSfnt && face->num_charmaps > 1 && face->charmap && isMadeUp(face->charmap)) {
        face->charmap = nullptr;
        return selectSfntCharmap(face, flags, /*select=*/false);
    }
    const bool textFont = flags.latinEncoding || flags.nonsymbolic;
    if (textFont && face->charmap && isWindowsUnicode(face->charmap) && !record.hasFormat("Type 1")) return;
    if (record.isSfnt)
        selectSfntCharmap(face, flags, select);
    else if (!selectFirst(face, isBuiltInEncoding) && textFont)
        selectFirst(face, isUnicode);
}

uint32_t QDFontFaceGetGlyphIndex(const QDFontFaceRec& record, uint32_t code) {
    const FT_Face face = record.face;
    if (!face->charmap) return code;
    if (record.hasCharmap(FT_ENCODING_MS_SYMBOL)) {
        const FT_UInt glyph = FT_Get_Char_Index(face, code | symbolCodeBase);
        return glyph ? glyph : FT_Get_Char_Index(face, uint16_t(code & ~symbolCodeBase));
    }
    if (const auto page = codePageOf(face->charmap->encoding))
        code = encodeCharacter(*page, char16_t(code)).value_or(code);
    return FT_Get_Char_Index(face, code);
}

uint32_t glyphInByteCharmaps(QDFontFaceRec& record, uint8_t code) {
    const FT_CharMap current = record.face->charmap;
    uint32_t glyph = 0;
    for (const FT_CharMap charmap : charmapsOf(record.face))
        if (!glyph && !isUnicode(charmap) && FT_Set_Charmap(record.face, charmap) == 0)
            glyph = QDFontFaceGetGlyphIndex(record, code);
    record.face->charmap = current;
    return glyph;
}

uint32_t glyphOfCharacter(QDFontFaceRec& record, char16_t character) {
    const FT_CharMap current = record.face->charmap;
    FT_Select_Charmap(record.face, FT_ENCODING_UNICODE);  // without one, the current charmap stays
    const uint32_t glyph = FT_Get_Char_Index(record.face, character);
    record.face->charmap = current;
    return glyph;
}

uint32_t QDFontFaceGetVerticalGlyph(QDFontFaceRec& face, uint32_t glyph) {
    if (glyph == 0) return 0;
    if (!face.verticalPairs) face.verticalPairs = QDFontFaceBuildVerticalTables(face);
    const auto pair = face.verticalPairs->find(uint16_t(glyph));
    return pair == face.verticalPairs->end() ? glyph : pair->second;
}

}  // namespace nimbrel
