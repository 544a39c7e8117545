#pragma once

#include "jbig2/decode/bitmap_decoders.h"

namespace nimbrel::jbig2 {

/// Small bitmaps of one size, from the lightest to the darkest.
using Patterns = Vector<Bitmap>;

/// Decodes the data of a pattern dictionary (T.88 7.4.4). When it fails, the patterns have what is sound.
void decodePatterns(CodedData data, Patterns& patterns);

/// Decodes the data of a halftone region after its place (7.4.5), and lays the patterns over a bitmap.
void drawHalftone(CodedData data, const Patterns& patterns, Bitmap& target);

}  // namespace nimbrel::jbig2
