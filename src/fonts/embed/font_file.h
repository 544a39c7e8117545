// Font programs as streams of a document.
#pragma once

#include "ciphers/md5.h"
#include "fonts/embed/subset.h"
#include "objects/access.h"

namespace nimbrel {

enum class FontFileUse { SimpleFont, CIDFont };

/// A font program in a document.
struct FontFile {
    QabObj stream;
    QUAtom key;       ///< The entry of a font descriptor that holds such a program.
    MD5Value digest;  ///< Of the program and its place in the document.
};

/// Stores a font program, under the Subtype that its kind and its use ask for (ISO 32000-1, 9.9).
FontFile makeFontFile(QabDoc doc, const SubsetFont& font, FontFileUse use);

/// The name of a font of which a document has only the glyphs in `subset`: six letters, a plus sign, `name`. The
/// letters differ between any two fonts of a document, and between subsets that come from several documents.
QUAtom QDFontMakeSubsetTag(QUAtom name, const FontFile& subset);

}  // namespace nimbrel
