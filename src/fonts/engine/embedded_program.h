// Opens the font programs that documents embed (ISO 32000-1, 9.9).
#pragma once

#include "fonts/engine/face.h"
#include "fonts/font_record.h"

namespace nimbrel {

/// The face of the font's program, or of its descendant's; null when that cannot be read or opened.
FacePtr QDFontFaceOpenEmbedded(QDFontRec& font);

}  // namespace nimbrel
