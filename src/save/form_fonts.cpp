/*
 * Replaces embedded subset fonts in the form's default resources by plain references to standard
 * fonts, where the descriptor flags the font as nonsymbolic and the name without its tag is a
 * standard one.
 */
#include <nimbrel/fonts.h>

#include "fonts/font_names.h"
#include "save/optimize_pages.h"

namespace nimbrel {
namespace {

void QDOptUnembedFormFont(QabObj font) {
    const std::string_view name = atomName(getName(font, atom::BaseFont).value_or(0));
    if (!hasSubsetTag(name)) return;
    const QabObj descriptor = get(font, atom::FontDescriptor);
    if (!(getInt(descriptor, atom::Flags).value_or(0) & QDFontNonsymbolic)) return;
    const QUAtom plainName = atomOf(withoutSubsetTag(name));
    if (!QDFontNormalizeStdName(plainName)) return;

    // The tag marks an embedded subset, so it goes with the programs: ABCDEF+Helvetica becomes
    // Helvetica in font and descriptor alike.
    for (const QUAtom program : {atom::FontFile, atom::FontFile2, atom::FontFile3}) QabDictRemove(descriptor, program);
    QabDictPut(font, atom::BaseFont, makeName(plainName));
    QabDictPut(descriptor, atom::FontName, makeName(plainName));
}

}  // namespace

void QDDocOptimizeFormFonts(QDDoc doc) {
    const QabObj resources = get(get(catalogOf(doc), atom::AcroForm), atom::DR);
    for (const DictPair& font : pairsOf(get(resources, atom::Font))) attempt([&] { QDOptUnembedFormFont(font.value); });
}

}  // namespace nimbrel
