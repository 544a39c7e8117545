// The one entry through which the text of every font but Type 3 reaches a renderer.
#pragma once

#include "fonts/font_record.h"
#include "render/frontend/text_mode.h"

namespace nimbrel {

class DrawnFonts;
class YRipRenderer;

/// The strings of one text-showing operator, joined, with the state that they are shown in.
struct QDTextRun {
    QDFont font = nullptr;
    float fontSize = 0;
    QUFixed horizScale = 0;  ///< 1.0 is 100 %.
    float rise = 0;
    TextMode renderMode = TextMode::Fill;  ///< The effective mode.
    QURealMatrix textMatrix{};
    QURealMatrix ctm{};
    QURealPoint origin{};  ///< Of the run, in text space.

    // One entry for each byte of the strings.
    ByteView codes;
    std::span<const QUFixed> positions;  ///< In em along the line; one more entry holds the end of the run.
    std::span<const int16_t> widths;     ///< In thousandths of an em.
    std::span<const QUAtom> glyphAtoms;

    bool vertical = false;
    int32_t ligatureCount = 0;  ///< How many glyphs are fi or fl.
};

/// Draws a run. A font without a usable face and a degenerate transform draw nothing. The first run of a draw makes
/// `fonts`, for the others to use.
void QDTextShow(const QDTextRun& run, YRipRenderer& renderer, std::shared_ptr<DrawnFonts>& fonts);

}  // namespace nimbrel
