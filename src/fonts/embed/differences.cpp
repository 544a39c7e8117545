#include "fonts/embed/differences.h"

#include "fonts/engine/face_manager.h"
#include "fonts/glyph_names.h"

namespace nimbrel {

QabObj makeDifferences(QabDoc doc, const CodeNames& glyphs) {
    const QabObj array = makeArray(doc);
    for (size_t code = 0; code < glyphs.size(); ++code) {
        if (!glyphs[code]) continue;
        if (code == 0 || !glyphs[code - 1]) append(array, makeInt(int32_t(code)));
        append(array, makeName(glyphs[code]));
    }
    return array;
}

CodeNames differencesInProgram(const YTFSysFontEntry& font, std::span<const uint16_t, 256> glyphs,
                               const CodeNames& names) {
    CodeNames differences{};
    const FacePtr face = font.hasCFF ? QDFontFaceOpen(font.path, font.faceIndex) : nullptr;
    if (!face) return differences;
    const std::lock_guard lock(face->lock);
    for (size_t code = 0; code < glyphs.size(); ++code) {
        const QUAtom name = glyphs[code] ? face->nameOf(glyphs[code]) : 0;
        // Encodings have an ordinary space and hyphen in the place of these.
        constexpr char16_t noBreakSpace = 0xA0, softHyphen = 0xAD;
        const char16_t character = name ? QDGlyphNameToUnicode(atomName(name)) : 0;
        if (name != names[code] && character != noBreakSpace && character != softHyphen) differences[code] = name;
    }
    return differences;
}

}  // namespace nimbrel
