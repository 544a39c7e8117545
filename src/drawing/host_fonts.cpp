/*
 * Finds the installed font for a font record, measures text and glyphs in it, and keeps the fonts
 * used last with their faces open. HostFonts::obtain is the way in: it builds a HostFont on first
 * use and returns the kept one later.
 */
#include "drawing/host_fonts.h"

#include <algorithm>

#include "fonts/embed/installed_characters.h"
#include "fonts/engine/face_manager.h"
#include "fonts/system/sfnt_face.h"

namespace nimbrel {
namespace {

// An installed font named by the record itself wins and counts as exact. Otherwise one is looked
// up for the PDF font, and its match may be weaker.
InstalledFontChoice VyrFontResolve(const QDEFontRec& font) {
    if (font.sysFont && font.sysFont->entry) return {font.sysFont->entry, SysFontMatch::Exact};
    return QDFindSysFontForPDFFont(QDFontFromQabObj(font.object));
}

/// A character that the font has no code for is as wide as a missing one.
int16_t widthInFont(QDFont font, char16_t unit) {
    if (QDFontGetCodeFromUCode(font, &unit, 1) == 0) return int16_t(font->metrics.missingWidth);
    int16_t width = 0;
    QDFontGetCodeWidth(font, unit, &width, /*reserved=*/false);
    return width;
}

}  // namespace

HostFont::HostFont(QDEFontRec& record) : font(&record), attrs(attrsOf(record)), installed(VyrFontResolve(record)) {
    if (installed.entry) face = QDFontFaceOpen(installed.entry->path, installed.entry->faceIndex);
}

std::vector<int16_t> HostFont::widthsOfText(std::u16string_view text) const {
    // Only an exact match is measured in the installed font. With a substitute the widths come
    // from the PDF font, one for each UTF-16 unit.
    if (installed.match == SysFontMatch::Exact) {
        const std::vector<uint16_t> widths = QDSysFontWidthFromUCodeStrCore(*installed.entry, text);
        return {widths.begin(), widths.end()};
    }
    std::vector<int16_t> widths;
    const QDFont pdfFont = QDFontFromQabObj(font->object);
    for (const char16_t unit : text) widths.push_back(widthInFont(pdfFont, unit));
    return widths;
}

std::vector<int16_t> HostFont::widthsOfGlyphs(std::span<const uint16_t> glyphs) const {
    // One full em, used for each glyph when there is no font file to ask, so the result is as long
    // as the input.
    constexpr int16_t usualWidth = 1000;
    const auto file = installed.entry ? SfntFace::open(installed.entry->path, installed.entry->faceIndex) : nullptr;
    std::vector<int16_t> widths;
    for (const uint16_t glyph : glyphs) widths.push_back(file ? int16_t(file->widthInThousandths(glyph)) : usualWidth);
    return widths;
}

const HostFont& HostFonts::obtain(QDEFontRec& font) {
    const auto known = std::ranges::find(fonts_, &font, [](const HostFont& entry) { return entry.font.get(); });
    if (known != fonts_.end() && known->installed.entry) {
        // Splicing moves the list node itself, so the face stays open and references to the entry
        // remain good.
        fonts_.splice(fonts_.begin(), fonts_, known);
        return fonts_.front();
    }
    // The host may have added a font that was missing.
    if (known != fonts_.end()) fonts_.erase(known);
    fonts_.emplace_front(font);
    // The twenty-first font pushes out the one unused for longest, and references to that entry
    // end here.
    if (fonts_.size() > mostKept) fonts_.pop_back();
    return fonts_.front();
}

}  // namespace nimbrel
