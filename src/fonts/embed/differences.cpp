/*
 * Relates the 256 codes of a simple font to glyphs, through the glyph names of a CFF program if it
 * has them and otherwise through the installed font's characters. One function picks a glyph for
 * each code, another asks the program what it calls those glyphs, and a third writes names as the
 * array of an encoding dictionary. Name 0 and glyph 0 mean none throughout. The face stays locked
 * while its names are read.
 */
#include "fonts/embed/differences.h"

#include "fonts/embed/installed_characters.h"
#include "fonts/embed/subset.h"
#include "fonts/engine/face_manager.h"
#include "fonts/glyph_names.h"

namespace nimbrel {
namespace {

/// Null for a font whose glyphs are not known by names.
FacePtr programWithNames(const YTFSysFontEntry& font) {
    if (!font.hasCFF) return nullptr;
    // The large fonts of Chinese, Japanese and Korean take long to open.
    const bool hasNumbers = valueOr(false, [&] {
        const auto face = SfntFace::open(font.path, font.faceIndex);
        return face && isCidKeyed(*face);
    });
    return hasNumbers ? nullptr : QDFontFaceOpen(font.path, font.faceIndex);
}

}  // namespace

QabObj makeDifferences(QabDoc doc, const CodeNames& glyphs) {
    const QabObj array = makeArray(doc);
    for (size_t code = 0; code < glyphs.size(); ++code) {
        if (!glyphs[code]) continue;
        // A number is written only where a run of named codes starts: names at 65, 66 and 70 give
        // 65, two names, 70, one name.
        if (code == 0 || !glyphs[code - 1]) append(array, makeInt(int32_t(code)));
        append(array, makeName(glyphs[code]));
    }
    return array;
}

std::array<uint16_t, 256> glyphsOfCodes(const YTFSysFontEntry& font, const CodeNames& names, const CodeNames& chosen,
                                        std::span<const char16_t, 256> characters) {
    const auto glyphOf = [&known = charactersOf(font)](char32_t unit) {
        const SysFontCharacter* character = known.find(unit);
        return character ? character->glyph : uint16_t(0);
    };
    std::array<uint16_t, 256> glyphs{};
    const FacePtr face = programWithNames(font);
    // Declared after face, so the lock is released before the face may go. Without a face it holds
    // nothing.
    const auto lock = face ? std::unique_lock(face->lock) : std::unique_lock<std::mutex>();
    // A symbol font has its symbols at the codes of letters.
    const QUAtom nameAtA = face ? face->nameOf(glyphOf('A')) : 0;
    const char16_t shownAtA = nameAtA ? QDGlyphNameToUnicode(atomName(nameAtA)) : 0;
    const bool hasOwnCodes = shownAtA != 0 && shownAtA != 'A';
    for (size_t code = 0; code < glyphs.size(); ++code) {
        uint16_t& glyph = glyphs[code];
        // The order is the precedence: each later step fills only a code that is still at glyph 0.
        // In a font with its own codes, the code itself comes before the name unless chosen has a
        // name there.
        if (hasOwnCodes && !chosen[code]) glyph = glyphOf(char32_t(code));
        if (!glyph && face && names[code]) glyph = uint16_t(face->glyphNamed(names[code]));
        if (!glyph && !hasOwnCodes) glyph = glyphOf(characters[code]);
        if (!glyph && (hasOwnCodes || characters[code] == symbolCodeBase + code)) glyph = glyphOf(char32_t(code));
    }
    return glyphs;
}

CodeNames differencesInProgram(const YTFSysFontEntry& font, std::span<const uint16_t, 256> glyphs,
                               const CodeNames& names) {
    CodeNames differences{};
    const FacePtr face = programWithNames(font);
    if (!face) return differences;
    const std::lock_guard lock(face->lock);
    for (size_t code = 0; code < glyphs.size(); ++code) {
        const QUAtom name = glyphs[code] ? face->nameOf(glyphs[code]) : 0;
        // Encodings have an ordinary space and hyphen in the place of these.
        constexpr char16_t noBreakSpace = 0xA0, softHyphen = 0xAD;
        const char16_t character = name ? QDGlyphNameToUnicode(atomName(name)) : 0;
        // Glyph 0 yields name 0, so such a code gets no difference even where names has an entry.
        if (name != names[code] && character != noBreakSpace && character != softHyphen) differences[code] = name;
    }
    return differences;
}

}  // namespace nimbrel
