// What a draw remembers of the fonts and glyphs that it has shown.
#pragma once

#include "fonts/engine/glyph_lookup.h"

namespace nimbrel {

/// Fonts and glyphs are shared by all threads, and each look at them takes a lock. A draw has one of these for itself,
/// and takes those locks only for what it has not shown yet.
class DrawnFonts {
public:
    /// As QDRenderFontAcquire. The render font stays while this does.
    const QDRenderFont* renderFontOf(QDFont font);

    /// As QDGlyphLookup, for a face of one of these fonts.
    [[nodiscard]] std::shared_ptr<const Strike> lookUp(const QDGlyphScaler& scaler, GlyphMode mode, CodeKind kind,
                                                       std::span<const ShownGlyph> shown, const FontGlyph** found);

private:
    /// All that decides which glyph a code has.
    struct Key {
        const QDRenderFace* face = nullptr;
        FaceScale scale;
        int32_t xPixels = 0, yPixels = 0;
        GlyphMode mode{};
        CodeKind kind{};

        bool operator==(const Key&) const = default;
    };

    struct KnownGlyph {
        uint32_t code = 0;
        QUAtom name = 0;
        int16_t width = 0;
        bool verticalForm = false;
        bool isKnown = false;
        const FontGlyph* glyph = nullptr;

        bool isOf(const ShownGlyph& shown) const {
            return isKnown && code == shown.code && name == shown.name && width == shown.width &&
                   verticalForm == shown.verticalForm;
        }
    };

    /// The glyphs are the strike's, which the glyph cache may drop at any time.
    struct KnownStrike {
        Key key;
        std::weak_ptr<const Strike> strike;
        /// By the low byte of their codes.
        std::array<KnownGlyph, 256> glyphs;

        KnownGlyph& slotOf(const ShownGlyph& shown) { return glyphs[shown.code % glyphs.size()]; }
        bool find(std::span<const ShownGlyph> shown, const FontGlyph** found);
        void remember(std::span<const ShownGlyph> shown, const FontGlyph* const* found);
    };

    static constexpr size_t mostStrikes = 16;

    KnownStrike& strikeOf(const Key& key);

    std::unordered_map<QDFont, std::shared_ptr<QDRenderFont>> fonts_;
    std::vector<std::unique_ptr<KnownStrike>> strikes_;
    size_t nextToReplace_ = 0;
};

}  // namespace nimbrel
