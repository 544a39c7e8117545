// Font programs as streams of a document.
#pragma once

#include <array>
#include <string>

#include "fonts/embed/subset.h"
#include "objects/access.h"

namespace nimbrel {

enum class FontFileUse { SimpleFont, CIDFont };

/// A font program in a document.
struct FontFile {
    QabObj stream;
    QUAtom key;  ///< The entry of a font descriptor that holds such a program.
};

/// Stores a font program, under the Subtype that its kind and its use ask for (ISO 32000-1, 9.9).
FontFile makeFontFile(QabDoc doc, const SubsetFont& font, FontFileUse use);

/// The name of a font of which a document has only some glyphs: six letters made from `seed`, a plus sign, `name`.
QUAtom subsetNameOf(QUAtom name, std::string_view seed);

/// The same for a name that differs between any two fonts of a document: the seed is the font's own objects.
QUAtom QDFontMakeSubsetTag(QUAtom name, std::array<QabObj, 3> objects);

}  // namespace nimbrel
