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

/// Objects that wait for another to be read: a stream for its Length, that for its object stream, and so on.
inline constexpr int loadDepth = 32;

/// The decoded data of one object stream.
inline constexpr size_t objectStreamBytes = size_t(1) << 27;

/// The rows of all cross-reference streams of a file.
inline constexpr uint64_t xrefStreamRows = uint64_t(1) << 25;

/// One row of a predictor or of fax data.
inline constexpr size_t filterRowBytes = size_t(1) << 28;

/// The scans of a progressive JPEG image, each of which costs a pass over all of it.
inline constexpr int jpegScans = 256;

/// All that the JBIG2 decoder holds for one image.
inline constexpr size_t jbig2Bytes = size_t(1) << 28;

}  // namespace nimbrel::limit
