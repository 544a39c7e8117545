// The bounds that keep a hostile file from exhausting time, stack or memory. Valid files stay well inside them.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nimbrel::limit {

/// A bound on work or on a document's memory as the host wants it: multiplied, or lifted.
uint64_t scaled(uint64_t bound) noexcept;

/// Arrays and dictionaries inside each other, and cabinets likewise.
inline constexpr int nesting = 512;

/// Any one buffer whose size a file dictates.
inline constexpr size_t bufferBytes = size_t(1) << 30;

/// The text of a calculator function, a CMap, ToUnicode data or the procedure of a Type 3 glyph.
inline constexpr size_t programTextBytes = size_t(16) << 20;

// Objects

/// Objects that wait for another to be read: a stream for its Length, that for its object stream, and so on.
inline constexpr int loadDepth = 32;

/// What loading objects may read beyond a few passes over their file.
inline constexpr uint64_t rereadBytes = uint64_t(1) << 26;

/// The memory that the objects of any file may take, and what each of its bytes adds to that.
inline constexpr uint64_t loadedObjectBytes = uint64_t(1) << 27;
inline constexpr uint64_t loadedObjectBytesPerFileByte = 128;

/// The decoded data of one object stream.
inline constexpr size_t objectStreamBytes = size_t(1) << 27;

// Colour, images and shadings

/// Colour spaces that are defined by other colour spaces, and functions that are stitched from other functions.
inline constexpr int colourNesting = 32;

/// An ICC profile, the samples of a function, or the data of a mesh shading.
inline constexpr size_t colourDataBytes = size_t(1) << 26;

/// The samples in one row of an image.
inline constexpr size_t imageRowSamples = size_t(1) << 22;

/// The decoded data of an image that is kept for its next drawing, and of all images that one draw keeps. A larger one
/// is decoded again.
inline constexpr size_t keptImageBytes = size_t(1) << 25;
inline constexpr size_t allKeptImageBytes = size_t(1) << 27;

// Filters

/// The filters of one stream.
inline constexpr size_t filtersPerStream = 32;

/// Streams that must be decoded to decode another, as JBIG2Globals must.
inline constexpr int streamDependencies = 4;

/// One row of a predictor.
inline constexpr size_t filterRowBytes = size_t(1) << 28;

/// The width of fax data, where a single bit can stand for a whole row.
inline constexpr size_t faxColumns = size_t(1) << 24;

/// The scans of a progressive JPEG image, each of which costs a pass over all of it.
inline constexpr int jpegScans = 256;

// Fonts

/// The codespace ranges of a CMap, and the CMaps that build on each other.
inline constexpr size_t codespaceRanges = 1024;
inline constexpr int cmapChain = 8;

/// An embedded font program.
inline constexpr size_t fontProgramBytes = size_t(256) << 20;

/// The longer side of a glyph's bitmap, in pixels.
inline constexpr int glyphBitmapSide = 4096;

// Page content

/// The decoded bytes of one content stream.
inline constexpr size_t contentBytes = size_t(512) << 20;

/// Saved graphics states, and open marked-content sequences, in one content stream.
inline constexpr size_t contentNesting = 1 << 14;

/// Forms, patterns, soft masks and Type 3 glyphs that run inside each other.
inline constexpr size_t formDepth = 48;

/// Transparency groups, soft masks and pattern cells inside each other.
inline constexpr int rendererNesting = 128;

/// The steps of a search among the runs or the words of one page. Beyond them repeats stay, and lines as they were
/// shown.
inline constexpr size_t textComparisons = size_t(1) << 27;

// Saving and metadata

/// The contents of a page that a save searches for the images it draws.
inline constexpr size_t scannedContentBytes = size_t(1) << 26;

/// The decoded data of a stream that a save compresses anew; a longer one keeps its filters.
inline constexpr size_t recompressedBytes = size_t(1) << 28;

/// The references from pages to shared objects in the hint tables of a linearized file.
inline constexpr size_t sharedObjectHints = size_t(1) << 23;

/// What is read of a Metadata stream. Its tree takes up to thirty times as much.
inline constexpr size_t xmpBytes = size_t(8) << 20;

}  // namespace nimbrel::limit
