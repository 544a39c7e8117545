#include "fonts/embed/font_file.h"

#include "ciphers/md5.h"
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
    return {makeStream(doc, font.program, dict), font.isCff ? atom::FontFile3 : atom::FontFile2};
}

QUAtom subsetNameOf(QUAtom name, std::string_view seed) {
    const MD5Value digest = MD5Digest(asBytes(seed));
    std::string tagged;
    for (size_t i = 0; i < subsetTagLength; ++i) tagged += char('A' + digest[i] % 26);
    return atomOf(tagged + '+' + std::string(atomName(name)));
}

QUAtom QDFontMakeSubsetTag(QUAtom name, std::array<QabObj, 3> objects) {
    const std::string_view handles(reinterpret_cast<const char*>(objects.data()), sizeof objects);
    return subsetNameOf(name, std::string(handles) + std::string(atomName(name)));
}

}  // namespace nimbrel
