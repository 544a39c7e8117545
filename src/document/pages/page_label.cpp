// Page labels: the numbering of a range of pages as a reader sees it (ISO 32000-1, 12.4.2).
#include <nimbrel/document.h>
#include <nimbrel/trees.h>

#include "objects/access.h"
#include "support/atoms.h"
#include "support/error.h"

namespace nimbrel {
namespace {

// Case matters: "R" and "r" are different styles, and so are "A" and "a", while "d" is none.
bool isNumberingStyle(QUAtom style) {
    const std::string_view name = atomName(style);
    return name == "D" || name == "R" || name == "r" || name == "A" || name == "a";
}

// A missing prefix and an empty one read the same, which `QDPageLabelEqual` relies on.
std::string_view prefixOf(QDPageLabel label) { return getString(label, atom::P).value_or(""); }

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDPageLabel QDPageLabelNew(QDDoc doc, QUAtom style, const char* prefix, int32_t prefixLength, int32_t start) {
    return guarded([&] {
        // With no style, the label consists of its prefix alone, and `start` is dropped as well.
        require(doc && (isNumberingStyle(style) || style == atom::None));
        const QabDoc objects = QDDocGetQabDoc(doc);
        const QDPageLabel label = makeIndirectDict(objects);
        if (style != atom::None) QabDictPut(label, atom::S, makeName(style));
        // A start below 1 is left out without an error, so a label made with 0 reads back as
        // starting at 1.
        if (style != atom::None && start >= 1) QabDictPut(label, "St"_atom, makeInt(start));
        if (prefix && prefixLength != 0)
            QabDictPut(label, atom::P, QabNewString(objects, /*indirect=*/false, prefix, prefixLength));
        return label;
    });
}

// A label is its dictionary, so this neither converts nor checks; `QDPageLabelIsValid` does the
// checking.
QDPageLabel QDPageLabelFromQabObj(QabObj object) { return object; }

QabObj QDPageLabelGetQabObj(QDPageLabel label) { return label; }

QUBool QDPageLabelIsValid(QDPageLabel label) { return QabObjGetType(label) == QabDict; }

QUAtom QDPageLabelGetStyle(QDPageLabel label) {
    return guarded([&] {
        const QUAtom style = QabNameValueOrZero(QabDictGet(label, atom::S));
        // An unknown style in the file reads as no style, so callers meet no names beyond the
        // five.
        return isNumberingStyle(style) ? style : atom::None;
    });
}

int32_t QDPageLabelGetStart(QDPageLabel label) {
    return guarded([&] {
        const QabObj start = QabDictGet(label, "St"_atom);
        return isNull(start) ? 1 : QabIntegerValue(start);
    });
}

// Callers should go by `length` rather than look for a terminating zero. An empty prefix gives
// null and a length of 0.
const char* QDPageLabelGetPrefix(QDPageLabel label, int32_t* length) {
    const std::string_view prefix = prefixOf(label);
    if (length) *length = int32_t(prefix.size());
    return prefix.empty() ? nullptr : prefix.data();
}

// Compares what the labels mean, not their entries: one without /St equals one whose /St is 1.
QUBool QDPageLabelEqual(QDPageLabel first, QDPageLabel second) {
    return valueOr(false, [&] {
        return QDPageLabelGetStyle(first) == QDPageLabelGetStyle(second) &&
               QDPageLabelGetStart(first) == QDPageLabelGetStart(second) && prefixOf(first) == prefixOf(second);
    });
}
