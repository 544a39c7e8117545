// The fonts that hosts draw strings in. Installed ones draw them, even where the document has an embedded program.
#pragma once

#include <nimbrel/content_fonts.h>

#include <list>

#include "edit/fonts/font.h"
#include "fonts/engine/face.h"
#include "fonts/font_engine.h"

namespace nimbrel {

struct HostFont {
    explicit HostFont(QDEFontRec& record);

    Ref<QDEFontRec> font;
    QDEFontAttrs attrs;
    InstalledFontChoice installed;
    FacePtr face;  ///< Null when no font is installed, and when its file cannot be opened.

    bool isVertical() const { return attrs.writingMode != 0; }
    /// In thousandths of an em.
    std::vector<int16_t> widthsOfText(std::u16string_view text) const;
    std::vector<int16_t> widthsOfGlyphs(std::span<const uint16_t> glyphs) const;
};

/// Attached to a document: the last few fonts, with their faces open.
class HostFonts {
public:
    const HostFont& obtain(QDEFontRec& font);

private:
    static constexpr size_t mostKept = 20;
    /// The one used last comes first.
    std::list<HostFont> fonts_;
};

}  // namespace nimbrel
