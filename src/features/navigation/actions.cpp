// Making and reading actions (ISO 32000-1, 12.6).
#include <nimbrel/actions.h>

#include "document/document.h"
#include "features/navigation/link_entries.h"
#include "objects/access.h"

namespace nimbrel {
namespace {

QDAction newActionWith(QDDoc doc, QUAtom subtype, QUAtom key, QabObj value) {
    const QDAction action = QDActionNew(doc, subtype);
    ScopeExit destroy([&] { QabObjDestroy(action); });
    QabDictPut(action, key, value);
    destroy.dismiss();
    return action;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDAction QDActionNew(QDDoc doc, QUAtom subtype) {
    return guarded([&] {
        require(doc != nullptr);
        return makeIndirectDict(doc->objects, {{atom::S, makeName(subtype)}});
    });
}

QDAction QDActionNewFromDest(QDDoc doc, QDViewDest dest, QDDoc destDoc) {
    return guarded([&] {
        require(doc == destDoc);
        return newActionWith(doc, atom::GoTo, atom::D, dest);
    });
}

QDAction QDActionNewFromFileSpec(QDDoc doc, QUAtom subtype, QDFileSpec fileSpec) {
    return guarded([&] { return newActionWith(doc, subtype, atom::F, fileSpec); });
}

void QDActionDestroy(QDAction action) {
    if (!isNull(action)) QabObjDestroy(action);
}

QUBool QDActionIsValid(QDAction action) { return QabObjGetType(action) != QabNull; }

QDAction QDActionFromQabObj(QabObj object) {
    return guarded([&] {
        require(QDActionIsValid(object), error::BadAction);
        return object;
    });
}

QabObj QDActionGetQabObj(QDAction action) { return action; }

QUBool QDActionEqual(QDAction first, QDAction second) { return QabObjEqual(first, second); }

QUAtom QDActionGetSubtype(QDAction action) {
    if (isDestination(action)) return atom::GoTo;
    return isDict(action) ? getName(action, atom::S).value_or(QUAtomNull) : QUAtomNull;
}

QDViewDest QDActionGetDest(QDAction action) {
    return guarded([&] {
        const QUAtom subtype = QDActionGetSubtype(QDActionFromQabObj(action));
        if (subtype != atom::GoTo && subtype != atom::GoToR && subtype != "GoToE"_atom) return nullObj;
        return isDestination(action) ? action : QDActionFromQabObj(get(action, atom::D));
    });
}

QDFileSpec QDActionGetFileSpec(QDAction action) { return QabDictGet(action, atom::F); }
