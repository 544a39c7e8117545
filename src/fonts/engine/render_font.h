// The drawing side of a font record: the face that was chosen for it, and how that face is to be used.
#pragma once

#include "fonts/engine/face.h"
#include "fonts/font_record.h"
#include "fonts/system/font_search.h"
#include "geometry/rect.h"
#include "support/made_once.h"

namespace nimbrel {

struct QDGDIFontRecord;

enum class RenderFaceKind {
    Embedded,     ///< Its glyphs are found by name.
    EmbeddedCFF,  ///< Likewise: a CFF program in a TrueType font.
    Substitute,   ///< A face of the library's own, fitted to the font's widths.
    Installed,    ///< An installed font or an embedded TrueType program; its glyphs are found by charmap.
    Composite,    ///< A substitute for Latin characters and an installed font for the rest.
};

struct QDRenderFace {
    RenderFaceKind kind;
    FacePtr engineFace;  ///< Null in a composite.
    std::optional<SysFontMatch> searchResult;
    bool embolden = false;

    // Substitutes
    bool notAvailable = false;  ///< Nothing has the font's glyphs. Codes without known text draw a middle dot.
    uint32_t weight = 0;

    // Installed fonts
    SysFontPtr installedFont;
    bool viaAlias = false;  ///< It is not the font that was asked for, but one with the same metrics.
    uint32_t codePage = 0;
    bool builtinSymbol = false;

    // Composites
    std::unique_ptr<QDRenderFace> subFace, installedFace;

    /// The glyphs of the one-byte codes, found on first use under the engine face's lock.
    struct CodeGlyph {
        QUAtom name = QUAtomNull;
        uint32_t glyph = 0;
    };
    std::array<CodeGlyph, 256> codeToGlyph;

    // What printers draw its text with, once one has asked.
    MadeOnce<std::shared_ptr<const QDGDIFontRecord>> printerFont;
};

struct QDRenderFont {
    QDFontRec* font = nullptr;           ///< Which owns this.
    std::unique_ptr<QDRenderFace> face;  ///< Null when none could be opened.
    QUAtom name = 0;                     ///< The BaseFont; of a Type0 font, its descendant's.
    uint32_t flags = 0;
    bool bold = false;
    bool embedded = false;
    int32_t italicAngle = 0;  ///< Of the synthetic slant, in degrees; negative leans right.
    YRipRect glyphBox;        ///< In em. Every glyph is taken to fit it.
    QUErrorCode error = 0;    ///< Until it is reported.
};

/// The font's render font, made on first use; null for a Type 3 font.
std::shared_ptr<QDRenderFont> QDRenderFontAcquire(QDFont font);

}  // namespace nimbrel
