#include "fonts/engine/face_queries.h"

#include <freetype/ftsnames.h>
#include <freetype/ttnameid.h>

#include "fonts/engine/face_manager.h"
#include "fonts/system/languages.h"
#include "fonts/system/sfnt_face.h"
#include "support/pdf_text.h"

namespace nimbrel {
namespace {

std::optional<FT_SfntName> findName(FT_Face face, FT_UShort nameId, uint32_t language, uint32_t otherLanguage) {
    for (FT_UInt i = 0; i < FT_Get_Sfnt_Name_Count(face); ++i) {
        FT_SfntName name;
        if (FT_Get_Sfnt_Name(face, i, &name) == 0 && name.platform_id == TT_PLATFORM_MICROSOFT &&
            name.encoding_id == TT_MS_ID_UNICODE_CS && name.name_id == nameId &&
            (name.language_id == language || name.language_id == otherLanguage))
            return name;
    }
    return std::nullopt;
}

std::u16string textOf(const FT_SfntName& name) { return unitsFromBytes(asText({name.string, name.string_len})); }

/// Offsets are compared as they are stored. In a large font, a glyph with no room for points counts as empty.
void markByLocations(const QDFontFaceRec& face, std::vector<bool>& drawn) {
    const Bytes head = face.table("head"), loca = face.table("loca");
    const GlyphLocations locations(FontTable{head}, FontTable{loca});
    for (size_t glyph = 1; glyph < drawn.size(); ++glyph)
        if (locations.stored(glyph) < locations.stored(glyph - 1)) return;

    const size_t glyfLength = face.table("glyf").size();
    const uint32_t leastSize = drawn.size() < 200 ? 0 : 8;
    for (size_t glyph = 0; glyph < drawn.size(); ++glyph)
        drawn[glyph] =
            locations.stored(glyph) < glyfLength &&
            (glyph + 1 == drawn.size() || locations.stored(glyph + 1) - locations.stored(glyph) >= leastSize);
}

}  // namespace

std::optional<FamilyStyle> QDFontFaceGetFamilyStyle(const QDFontFaceRec& face, uint32_t codePage) {
    const auto family = findName(face.face, TT_NAME_ID_FONT_FAMILY, language::English, languageOfCodePage(codePage));
    if (!family) return std::nullopt;
    const auto style = findName(face.face, TT_NAME_ID_FONT_SUBFAMILY, family->language_id, family->language_id);
    return FamilyStyle{textOf(*family), style ? textOf(*style) : u""};
}

std::vector<bool> QDFontFaceMarkDrawnGlyphs(QDFontFaceRec& face) {
    std::vector<bool> drawn(face.face->num_glyphs);
    if (face.isSfnt) {
        markByLocations(face, drawn);
    } else {
        for (size_t glyph = 0; glyph < drawn.size(); ++glyph)
            drawn[glyph] = FT_Load_Glyph(face.face, FT_UInt(glyph), FT_LOAD_NO_SCALE) == 0;
    }
    return drawn;
}

std::optional<ProgramWidths> QDFontProgramGetWidths(ByteView program) {
    const FacePtr face = QDFontFaceOpenMemory(Bytes(program.begin(), program.end()), nullptr, {});
    if (!face || face->face->units_per_EM == 0) return std::nullopt;
    const std::lock_guard lock(face->lock);
    const FT_Pos em = face->face->units_per_EM;
    const auto [xMin, yMin, xMax, yMax] = face->face->bbox;
    ProgramWidths widths{.box = {xMin * 1000 / em, yMin * 1000 / em, xMax * 1000 / em, yMax * 1000 / em}};

    const Bytes hhea = face->table("hhea"), hmtx = face->table("hmtx");
    const Advances advances(FontTable{hhea}, FontTable{hmtx});
    for (FT_Long glyph = 0; !advances.empty() && glyph < face->face->num_glyphs; ++glyph)
        if (advances.of(glyph) != em)
            widths.pairs.push_back({uint16_t(glyph), uint16_t(advances.of(glyph) * 1000 / em)});
    return widths;
}

}  // namespace nimbrel
