// Opens faces, shares them among their users, and keeps the library's own: the substitutes and the symbol font.
// Every function may be called from any thread. A face closes when its last holder lets go.
#pragma once

#include <nimbrel/types.h>

#include "fonts/engine/face.h"

namespace nimbrel {

/// Fails when the folder has neither a multiple-master substitute nor a regular static one.
void QDFaceManagerInit(std::string fontsFolder);
void QDFaceManagerFin();

/// A face of an installed font file; null when the rasteriser cannot open it.
FacePtr QDFontFaceOpen(const std::string& path, uint32_t faceIndex);

/// The face of an embedded program, which the fonts of one document share; null when it cannot be opened.
FacePtr QDFontFaceOpenMemory(Bytes program, QabDoc document, CharmapFlags flags);

/// Null when the fonts folder lacks it.
FacePtr QDFontFaceGetBuiltinSymbol();

struct SubstituteStyle {
    bool serif = false;
    // A multiple-master face needs neither of these: it takes on any width and weight.
    bool fixedPitch = false;
    bool bold = false;
};

/// The face that stands in for a font that is neither embedded nor installed; null while the engine is stopped.
FacePtr substituteFace(SubstituteStyle style);

}  // namespace nimbrel
