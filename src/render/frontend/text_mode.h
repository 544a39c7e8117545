// The text rendering modes (ISO 32000-1, 9.3.6): a way of painting, plus 4 when the glyphs also clip.
#pragma once

#include <cstdint>

namespace nimbrel {

enum class TextMode : int32_t {
    Fill,
    Stroke,
    FillAndStroke,
    Invisible,
    FillAndClip,
    StrokeAndClip,
    FillStrokeAndClip,
    ClipOnly,
};

inline constexpr int32_t textModeCount = 8;

constexpr bool clips(TextMode mode) { return mode >= TextMode::FillAndClip; }

/// Fill, Stroke, FillAndStroke or Invisible.
constexpr TextMode paintingOf(TextMode mode) {
    return clips(mode) ? TextMode{int32_t(mode) - int32_t(TextMode::FillAndClip)} : mode;
}

}  // namespace nimbrel
