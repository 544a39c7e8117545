#include "fonts/embed/differences.h"

namespace nimbrel {

QabObj makeDifferences(QabDoc doc, const CodeNames& glyphs) {
    const QabObj array = makeArray(doc);
    for (size_t code = 0; code < glyphs.size(); ++code) {
        if (!glyphs[code]) continue;
        if (code == 0 || !glyphs[code - 1]) append(array, makeInt(int32_t(code)));
        append(array, makeName(glyphs[code]));
    }
    return array;
}

}  // namespace nimbrel
