// The bounds that keep a hostile file from exhausting time, stack or memory. Valid files stay well inside them.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nimbrel::limit {

/// Arrays and dictionaries inside each other, and cabinets likewise.
inline constexpr int nesting = 512;

/// Transparency groups, soft masks and pattern cells inside each other.
inline constexpr int rendererNesting = 128;

/// Any one buffer whose size a file dictates.
inline constexpr size_t bufferBytes = size_t(1) << 30;

/// One row of a predictor or of fax data.
inline constexpr size_t filterRowBytes = size_t(1) << 28;

/// The scans of a progressive JPEG image, each of which costs a pass over all of it.
inline constexpr int jpegScans = 256;

/// All that the JBIG2 decoder holds for one image.
inline constexpr size_t jbig2Bytes = size_t(1) << 28;

}  // namespace nimbrel::limit
