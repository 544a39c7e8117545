// The entries of text annotations and of links (ISO 32000-1, 12.5.6.4 and 12.5.6.5).
#include <algorithm>

#include "document/entries.h"
#include "features/annotations/change.h"
#include "features/navigation/link_entries.h"
#include "objects/access.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// A Border array has the two radii and the width, and then perhaps an array of dashes.
constexpr size_t dashesIndex = 3;

// Overwrites the radii and the width, and the dashes only if the array has a fourth element. [0 0
// 2] gives width 2 and leaves the dash count as the caller set it, while [0 0 1 [3 2]] gives two
// dashes, 3 and 2, as fixed-point numbers.
void readBorder(QabObj array, QDLinkBorderRec& border) {
    border.hRadius = QabIntegerValue(QabArrayGet(array, 0));
    border.vRadius = QabIntegerValue(QabArrayGet(array, 1));
    border.width = QabIntegerValue(QabArrayGet(array, 2));
    if (lengthOf(array) <= dashesIndex) return;
    const QabObj dashes = at(array, dashesIndex);
    // The record has room for a fixed number of dashes, so those beyond it are dropped.
    border.dashCount = std::min<int32_t>(QabArrayLength(dashes), QDLinkBorderMaxDashes);
    for (int32_t i = 0; i < border.dashCount; ++i) border.dashes[i] = QabFixedValue(at(dashes, i));
}

QabObj makeBorder(QabDoc doc, const QDLinkBorderRec& border) {
    const QabObj array = makeArray(doc, {makeInt(border.hRadius), makeInt(border.vRadius), makeInt(border.width)});
    // A solid border is written with three elements and no empty dash array.
    if (border.dashCount <= 0) return array;
    const QabObj dashes = makeArray(doc);
    // The count comes from the caller's record and may exceed the room in it, so it is capped
    // before the span is formed.
    for (const QUFixed dash : std::span(border.dashes, std::min<int32_t>(border.dashCount, QDLinkBorderMaxDashes)))
        append(dashes, makeFixed(dash));
    append(array, dashes);
    return array;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

int32_t QDTextAnnotGetContents(QDAnnot annot, char* buffer, int32_t size) {
    return guarded([&] { return copyOrMeasure(stringEntry(annot, atom::Contents), buffer, size); });
}

void QDTextAnnotSetContents(QDAnnot annot, const char* bytes, int32_t length) {
    changeAnnot(annot, atom::Contents, [&] { putString(annot, atom::Contents, bytes, length); });
}

QUBool QDTextAnnotIsOpen(QDAnnot annot) {
    // An annotation without the entry counts as closed.
    return guarded([&] { return QabDictKnown(annot, atom::Open) && QabBooleanValue(get(annot, atom::Open)); });
}

void QDTextAnnotSetOpen(QDAnnot annot, QUBool open) {
    changeAnnot(annot, atom::Open, [&] { QabDictPut(annot, atom::Open, makeBool(open)); });
}

QDAction QDLinkAnnotGetAction(QDAnnot annot) {
    return guarded([&] { return QDActionFromQabObj(targetOf(annot)); });
}

void QDLinkAnnotSetAction(QDAnnot annot, QDAction action) {
    changeAnnot(annot, atom::A, [&] { setTarget(annot, action); });
}

void QDLinkAnnotRemoveAction(QDAnnot annot) {
    changeAnnot(annot, atom::A, [&] { removeTarget(annot); });
}

void QDLinkAnnotGetBorder(QDAnnot annot, QDLinkBorderRec* border) {
    guarded([&] {
        // The record is checked before it is written to, and the defaults go in before the entry
        // is read. An annotation without a Border therefore reports a solid line of width 1 with
        // both radii 0.
        require(border != nullptr);
        *border = {.width = 1};
        if (QabDictKnown(annot, atom::Border)) readBorder(get(annot, atom::Border), *border);
    });
}

void QDLinkAnnotSetBorder(QDAnnot annot, const QDLinkBorderRec* border) {
    changeAnnot(annot, atom::Border, [&] {
        // The check comes before the first write, so a null record leaves the old Border in place.
        require(border != nullptr);
        // The array is built anew in the annotation's document, so an old array that other
        // annotations share is not edited.
        QabDictPut(annot, atom::Border, makeBorder(QabObjGetDoc(annot), *border));
    });
}
