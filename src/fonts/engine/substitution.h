// Chooses the face that draws a font: its embedded program, else an installed font, else a substitute.
#pragma once

#include "fonts/engine/render_font.h"

namespace nimbrel {

/// Records what it decided in the font record, and what went wrong in the render font. Null when nothing will do.
std::unique_ptr<QDRenderFace> QDRenderFaceOpen(QDRenderFont& renderFont);

struct LocalNameMatch {
    SysFontMatch match = SysFontMatch::None;
    uint32_t codePage = 0;
};

/// Searches for a font whose name is in UTF-8, the host's code page or a CJK one, and tells which it was.
LocalNameMatch QDFontNameToCodePage(YTFSysFontRequest& request, std::string_view name);

}  // namespace nimbrel
