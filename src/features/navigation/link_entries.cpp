#include "features/navigation/link_entries.h"

#include "objects/access.h"

namespace nimbrel {
namespace {

QUAtom targetKeyOf(QabObj owner) { return has(owner, atom::A) ? atom::A : atom::Dest; }

}  // namespace

QDAction targetOf(QabObj owner) { return QabDictGet(owner, targetKeyOf(owner)); }

bool isDestination(QabObj object) { return isName(object) || isString(object) || isArray(object); }

void setTarget(QabObj owner, QDAction action) {
    const bool isPlace = isDestination(action);
    QabDictPut(owner, isPlace ? atom::Dest : atom::A, action);
    QabDictRemove(owner, isPlace ? atom::A : atom::Dest);
}

void removeTarget(QabObj owner) { QabDictRemove(owner, targetKeyOf(owner)); }

void readRgb(QabObj array, QDColorRec& color) {
    for (int32_t i = 0; i < 3; ++i) color.components[i] = QabFixedValue(QabArrayGet(array, i));
}

void putRgb(QabObj owner, const QDColorRec& color) {
    const QUFixed* rgb = color.components;
    QabDictPut(owner, atom::C,
               makeArray(QabObjGetDoc(owner), {makeFixed(rgb[0]), makeFixed(rgb[1]), makeFixed(rgb[2])}));
}

}  // namespace nimbrel
