/*
 * Stores a font program as a compressed stream of a document and turns the digest of what it
 * stored into the letters that mark a subset.
 */
#include "fonts/embed/font_file.h"

#include "fonts/font_names.h"
#include "support/atoms.h"

namespace nimbrel {

FontFile makeFontFile(QabDoc doc, const SubsetFont& font, FontFileUse use) {
    const QabObj dict = makeDict(doc, {{atom::Filter, makeName(atom::FlateDecode)}});
    if (font.isCff)
        QabDictPut(dict, atom::Subtype,
                   makeName(use == FontFileUse::CIDFont ? "CIDFontType0C"_atom : QUAtom(atom::Type1C)));
    else
        QabDictPut(dict, atom::Length1, makeInt(int32_t(font.program.size())));
    FontFile file{makeStream(doc, font.program, dict), font.isCff ? atom::FontFile3 : atom::FontFile2, {}};
    MD5Context digest;
    MD5Init(&digest);
    MD5Update(&digest, font.program.data(), font.program.size());
    // The handle is hashed too, so equal programs stored twice get different digests; the stream
    // must therefore exist first.
    MD5Update(&digest, &file.stream, sizeof file.stream);
    MD5Final(file.digest.data(), &digest);
    return file;
}

QUAtom QDFontMakeSubsetTag(QUAtom name, const FontFile& subset) {
    std::string tagged;
    // A digest byte of 30 gives 30 % 26 = 4, hence E.
    for (size_t i = 0; i < subsetTagLength; ++i) tagged += char('A' + subset.digest[i] % 26);
    return atomOf(tagged + '+' + std::string(atomName(name)));
}

}  // namespace nimbrel
