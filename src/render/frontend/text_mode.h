// The text rendering modes (ISO 32000-1, 9.3.6): a way of painting, plus 4 when the glyphs also clip.
#pragma once

#include <cstdint>

namespace nimbrel::textMode {

enum : int32_t { Fill, Stroke, FillAndStroke, Invisible, ClipOnly = 7, Count };

inline constexpr int32_t clipBit = 4;

constexpr bool clips(int32_t mode) { return mode & clipBit; }

/// Fill, Stroke, FillAndStroke or Invisible.
constexpr int32_t paintingOf(int32_t mode) { return mode & ~clipBit; }

}  // namespace nimbrel::textMode
