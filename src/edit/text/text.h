// Texts and the strings that they show.
#pragma once

#include <nimbrel/content_text.h>

#include <optional>
#include <vector>

#include "edit/element.h"
#include "geometry/affine.h"
#include "support/bytes.h"

struct QDEFontRec;

namespace nimbrel {

/// What text is set with where nothing else is said.
inline constexpr QDETextState defaultTextState = {.fontSize = QUFixedOne, .horizontalScale = 100 * QUFixedOne};

/// What the glyph of a code stands for: one to three Unicode values.
struct GlyphMeaning {
    uint16_t code;
    uint16_t count;
    uint32_t values[3];
};

}  // namespace nimbrel

/// One string, as an operator shows it. It becomes a valid handle when a host asks for it.
struct QDETextItemRec final : QDEObjectRec {
    static constexpr QDEType kind = QDETypeTextItem;
    QDETextItemRec() : QDEObjectRec(kind) {}
    QDETextItemRec(const QDETextItemRec&) = default;

    /// Maps text space to the space of the text.
    nimbrel::Affine textMatrix;
    /// Where the string starts in text space is the sum of the next three: the start of its line, what was shown on the
    /// line before it, and the adjustment before it in a TJ array.
    nimbrel::FloatPoint lineOffset, stringOffset, adjustment;
    /// Whether it was an element of a TJ array.
    bool inArray = false;

    nimbrel::GStatePtr gstate;
    std::optional<QDETextState> textState;
    /// What the line width and the patterns of the string are scaled with; none for the identity.
    std::optional<QURealMatrix> strokeMatrix;
    nimbrel::Ref<QDEFontRec> font;
    nimbrel::Bytes codes;
    /// What the glyphs of a string that a host has added stand for.
    std::vector<nimbrel::GlyphMeaning> glyphTexts;

    /// The number of codes, once it has been asked for; -1 until then. Whoever changes the codes or the font says -1
    /// again.
    mutable int32_t characterCount = -1;
};

/// The text between BT and ET.
struct QDETextRec final : QDEElementRec {
    static constexpr QDEType kind = QDETypeText;
    QDETextRec() : QDEElementRec(kind) {}

    std::vector<nimbrel::Ref<QDETextItemRec>> runs;

    QUFixedRect boundingBox() override;
    nimbrel::Ref<QDEElementRec> copy(uint32_t flags) const override;
};
