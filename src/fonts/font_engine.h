// The font engine as the rest of the library drives it: start, stop, and the upkeep of render fonts.
#pragma once

#include <nimbrel/fonts.h>

#include <string>
#include <vector>

#include "fonts/system/font_search.h"

namespace nimbrel {

/// Fails when the folder holds no substitute face.
void QDFontEngineInit(const std::string& fontsFolder);
void QDFontEngineFin();

/// Runs substitution for a font that is not embedded, so that its substName and substType are known, and keeps no face
/// open for it.
void QDRenderFontProbe(QDFont font);

/// The glyph name that a code has in the encoding of a font's embedded PostScript program, or of a standard symbol
/// font; 0 when there is none.
QUAtom glyphNameInProgram(QDFont font, uint8_t code);

/// Drops the render fonts of a document, with their faces and glyphs.
void QDRenderFontPurgeDoc(QabDoc document);

/// Up to `capacity` of the errors that drawing met in a document's fonts. Each is reported once.
std::vector<QDFontError> QDRenderFontTakeErrors(QabDoc document, size_t capacity);

/// The installed font that would stand in for a font, whether that is embedded or not.
InstalledFontChoice QDFindSysFontForPDFFont(QDFont font);

/// The installed font that draws a font; null when something else does.
SysFontPtr QDFindSysFontForRenderFont(QDFont font);

}  // namespace nimbrel
