/*
 * Remembers the glyphs and fonts of one draw, so that repeated ones need no shared lookup. A
 * lookup picks the strike by its key and checks the whole batch against the strike's slots; a
 * single miss sends the entire batch to QDGlyphLookup, whose answer then fills the slots.
 */
#include "fonts/text/drawn_fonts.h"

namespace nimbrel {

const QDRenderFont* DrawnFonts::renderFontOf(QDFont font) {
    std::shared_ptr<QDRenderFont>& known = fonts_[font];
    if (!known) known = QDRenderFontAcquire(font);
    return known.get();
}

std::shared_ptr<const Strike> DrawnFonts::lookUp(const QDGlyphScaler& scaler, GlyphMode mode, CodeKind kind,
                                                 std::span<const ShownGlyph> shown, const FontGlyph** found) {
    KnownStrike& known = strikeOf({scaler.face, scaler.scale, scaler.xPixels, scaler.yPixels, mode, kind});
    // While the locked strike is held, the remembered glyph pointers stay valid; if it has gone,
    // the slots are not read.
    std::shared_ptr<const Strike> strike = known.strike.lock();
    if (strike && known.find(shown, found)) return strike;

    std::shared_ptr<const Strike> current = QDGlyphLookup(scaler, mode, kind, shown, found);
    // The slots point into the former strike, so none may outlast a change of strike.
    if (current != strike) {
        known.strike = current;
        known.glyphs.fill({});
    }
    // Codes 0x41 and 0x141 share a slot and displace each other, which costs only another lookup.
    known.remember(shown, found);
    return current;
}

DrawnFonts::KnownStrike& DrawnFonts::strikeOf(const Key& key) {
    const auto known = std::ranges::find_if(strikes_, [&](const auto& strike) { return strike->key == key; });
    if (known != strikes_.end()) return **known;

    auto added = std::make_unique<KnownStrike>(key);
    if (strikes_.size() < mostStrikes) return *strikes_.emplace_back(std::move(added));
    // Places are reused in turn, so a reference from an earlier call may end here.
    std::unique_ptr<KnownStrike>& replaced = strikes_[nextToReplace_++ % mostStrikes];
    replaced = std::move(added);
    return *replaced;
}

bool DrawnFonts::KnownStrike::find(std::span<const ShownGlyph> shown, const FontGlyph** found) {
    return std::ranges::all_of(shown, [&](const ShownGlyph& entry) {
        const KnownGlyph& known = slotOf(entry);
        *found++ = known.glyph;
        return known.isOf(entry);
    });
}

void DrawnFonts::KnownStrike::remember(std::span<const ShownGlyph> shown, const FontGlyph* const* found) {
    for (const ShownGlyph& entry : shown)
        slotOf(entry) = {entry.code, entry.name, entry.width, entry.verticalForm, /*isKnown=*/true, *found++};
}

}  // namespace nimbrel
