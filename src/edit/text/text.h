// Texts and the strings that they show.
#pragma once

#include <nimbrel/content_text.h>

#include <algorithm>
#include <atomic>
#include <optional>
#include <vector>

#include "edit/element.h"
#include "geometry/affine.h"
#include "support/bytes.h"

struct QDEFontRec;

namespace nimbrel {

/// What text is set with where nothing else is said.
inline constexpr QDETextState defaultTextState = {.fontSize = QUFixedOne, .horizontalScale = 100 * QUFixedOne};

/// What is in force for text where a form is drawn, and so where its content starts.
struct InheritedText {
    QDETextState state = defaultTextState;
    /// Null while none is set.
    Ref<QDEFontRec> font;
    double leading = 0;
};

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

    /// The number of codes, once it has been asked for; -1 until then.
    mutable int32_t characterCount = -1;
    /// How long each code is, as far as they are counted; 0 when they differ.
    mutable uint32_t codeLength = 0;
    /// For whoever changes the codes or the font. Who does so through a text calls its runsChanged too.
    void codesChanged() {
        characterCount = -1;
        if (isHandle() || references() > 1) ++changes;
    }
    /// Counts the changes to all strings that may be part of several texts, or change without their text.
    static inline std::atomic<uint64_t> changes = 0;
};

/// The text between BT and ET.
struct QDETextRec final : QDEElementRec {
    static constexpr QDEType kind = QDETypeText;
    QDETextRec() : QDEElementRec(kind) {}

    nimbrel::GapBuffer<nimbrel::Ref<QDETextItemRec>> runs;

    /// The number of the first character of each run, and at the end that of all characters. Goes on at least until it
    /// exceeds `character`.
    const std::vector<int32_t>& firstCharacters(int32_t character = INT32_MAX) const;
    /// For whoever inserts, removes or changes runs from `first` on.
    void runsChanged(size_t first) { firstCharacters_.resize(std::min(firstCharacters_.size(), first + 1)); }

    QUFixedRect boundingBox() override;
    nimbrel::Ref<QDEElementRec> copy(uint32_t flags) const override;

private:
    /// Shorter or outdated until somebody asks for it.
    mutable std::vector<int32_t> firstCharacters_;
    mutable uint64_t countedAt_ = 0;
};
