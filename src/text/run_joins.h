// Whether a word goes on from one run into the next.
#pragma once

#include "text/word.h"

namespace nimbrel {

/// The distance is small for the size of the text. With `allowResize`, a change of size widens what counts as small,
/// so that a word keeps its subscripts and its small capitals; it never bridges a space.
bool followsClosely(const CollectedRun& run, const CollectedRun& previous, bool allowResize);

/// Both are single glyphs of an evenly spaced row, as the letters of a word are in listings that put them on columns.
bool isSpreadLetter(const CollectedRun& run, const CollectedRun& previous);

/// The run starts with a glyph of no width, such as an accent, within an em of the end of the previous run.
bool startsWithMarkOn(const CollectedRun& run, const CollectedRun& previous);

/// The glyph shares its place on the line with a character, as a letter does with its accent, rather than follow it.
bool standsAboveOrBelow(const CollectedRun& run, int32_t glyph, const WordCharacter& character);

/// The run starts the line below a word that ends in a letter and a hyphen, and starts like the rest of that word.
bool continuesHyphenatedWord(const CollectedRun& run, std::span<const WordCharacter> word, const Alphabet& alphabet);

}  // namespace nimbrel
