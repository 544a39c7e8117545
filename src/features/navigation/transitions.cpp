// Page transitions (ISO 32000-1, 12.4.4.1).
#include <nimbrel/geometry.h>
#include <nimbrel/transitions.h>

#include "document/document.h"
#include "objects/access.h"

using namespace nimbrel;

QDTrans QDTransNew(QDDoc doc, QUAtom style, QUFixed seconds) {
    return guarded([&] { return QDTransNewFromQabDoc(QDDocGetQabDoc(doc), style, seconds); });
}

QDTrans QDTransNewFromQabDoc(QabDoc doc, QUAtom style, QUFixed seconds) {
    return guarded([&] { return makeIndirectDict(doc, {{atom::S, makeName(style)}, {atom::D, makeFixed(seconds)}}); });
}

QUAtom QDTransGetSubtype(QDTrans transition) {
    return guarded([&] { return QabNameValue(QabDictGet(transition, atom::S)); });
}

QUFixed QDTransGetDuration(QDTrans transition) {
    return guarded([&] {
        const QabObj duration = QabDictGet(transition, atom::D);
        return isNull(duration) ? QUFixedOne : QabFixedValue(duration);
    });
}

QDTrans QDTransNull() { return nullObj; }

QUBool QDTransIsValid(QDTrans transition) { return QabObjGetType(transition) != QabNull; }

QUBool QDTransEqual(QDTrans first, QDTrans second) { return QabObjEqual(first, second); }

QDTrans QDTransFromQabObj(QabObj object) { return object; }

QabObj QDTransGetQabObj(QDTrans transition) { return transition; }
