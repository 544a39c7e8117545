/*
 * Opens a font program, or finds it already open, and converts its bounding box and glyph advances
 * from font units to 1/1000 em.
 */
#include "fonts/engine/face_queries.h"

#include "fonts/engine/face_manager.h"
#include "fonts/system/sfnt_face.h"

namespace nimbrel {

std::optional<ProgramWidths> QDFontProgramGetWidths(ByteView program) {
    const FacePtr face = QDFontFaceOpenMemory(Bytes(program.begin(), program.end()), nullptr, {});
    if (!face || face->face->units_per_EM == 0) return std::nullopt;
    const std::lock_guard lock(face->lock);
    const FT_Pos em = face->face->units_per_EM;
    const auto [xMin, yMin, xMax, yMax] = face->face->bbox;
    ProgramWidths widths{.box = {xMin * 1000 / em, yMin * 1000 / em, xMax * 1000 / em, yMax * 1000 / em}};

    const Bytes hhea = face->table("hhea"), hmtx = face->table("hmtx");
    const Advances advances(FontTable{hhea}, FontTable{hmtx});
    // An advance equal to the em is the default width and gets no pair. Others are scaled and
    // truncated: 1229 units of 2048 give 600.
    for (FT_Long glyph = 0; !advances.empty() && glyph < face->face->num_glyphs; ++glyph)
        if (advances.of(glyph) != em)
            widths.pairs.push_back({uint16_t(glyph), uint16_t(advances.of(glyph) * 1000 / em)});
    return widths;
}

}  // namespace nimbrel
