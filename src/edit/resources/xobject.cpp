/*
 * Gives hosts handles for XObjects and transparency groups, and access to the entries of a group.
 * Handles for existing objects come from the wrapper cache, while a group made here gets a wrapper
 * of its own. The settings of a group are read from its dictionary at each call and written
 * straight back to it.
 */
#include "edit/resources/xobject.h"

#include <nimbrel/content_state.h>

#include "edit/resources/colour_space.h"
#include "objects/access.h"
#include "support/memory.h"

using namespace nimbrel;

QDEXObject QDEXObjectCreate(const QabObj* object) {
    return guarded([&] {
        require(object != nullptr);
        return QDEWrapperCacheLookup<QDEXObjectRec>(*object);
    });
}

void QDEXObjectGetQabObj(QDEXObject xobject, QabObj* object) {
    guarded([&] { setIfGiven(object, checked<QDEXObjectRec>(xobject).handOut()); });
}

QDEXGroup QDEXGroupCreate(QabDoc doc, int32_t groupKind) {
    return guarded([&] {
        // Transparency is the only kind accepted, which is why the S entry below can be fixed.
        require(doc && groupKind == QDEXGroupTransparency);
        return QDEObjNew<QDEXGroupRec>(
            makeIndirectDict(doc, {{atom::Type, makeName(atom::Group)}, {atom::S, makeName(atom::Transparency)}}));
    });
}

QDEXGroup QDEXGroupCreateFromQabObj(const QabObj* dictionary) {
    return guarded([&] {
        require(dictionary != nullptr);
        return QDEWrapperCacheLookup<QDEXGroupRec>(*dictionary);
    });
}

void QDEXGroupGetQabObj(QDEXGroup group, QabObj* dictionary) {
    guarded([&] { setIfGiven(dictionary, checked<QDEXGroupRec>(group).handOut()); });
}

QUBool QDEXGroupGetIsolated(QDEXGroup group) {
    // Where there is no value the group is not isolated, which is the default in PDF. Knockout
    // works the same way.
    return guarded([&] { return getBool(checked<QDEXGroupRec>(group).object, atom::I).value_or(false); });
}

QUBool QDEXGroupGetKnockout(QDEXGroup group) {
    return guarded([&] { return getBool(checked<QDEXGroupRec>(group).object, atom::K).value_or(false); });
}

void QDEXGroupSetIsolated(QDEXGroup group, QUBool isolated) {
    guarded([&] { QabDictPut(checked<QDEXGroupRec>(group).object, atom::I, makeBool(isolated)); });
}

void QDEXGroupSetKnockout(QDEXGroup group, QUBool knockout) {
    guarded([&] { QabDictPut(checked<QDEXGroupRec>(group).object, atom::K, makeBool(knockout)); });
}

QDEColorSpace QDEXGroupAcquireColorSpace(QDEXGroup group) {
    return guarded([&]() -> Ref<QDEColorSpaceRec> {
        const QabObj space = get(checked<QDEXGroupRec>(group).object, atom::CS);
        // A group need not name a colour space, so its absence is reported as null and never
        // reaches colorSpaceOf.
        return isNull(space) ? nullptr : colorSpaceOf(space);
    });
}

void QDEXGroupSetColorSpace(QDEXGroup group, QDEColorSpace space) {
    guarded([&] {
        const QabObj dictionary = checked<QDEXGroupRec>(group).object;
        // It must be in place before the copy below is made, so that a copy in the scratch
        // document is gathered in its bundle.
        const NewBundle made(dictionary);
        const QabDoc doc = QabObjGetDoc(dictionary);
        QabObj object = checked<QDEColorSpaceRec>(space).object;
        // A name belongs to no document, and an indirect object of the same document can be
        // referred to. Anything else is copied: a direct array, or an indirect one from the
        // scratch document when the group is in another.
        const bool canShare = isName(object) || (QabObjIsIndirect(object) && QabObjGetDocOrNull(object) == doc);
        // The copy is deep so that what the space refers to, such as the stream of a profile,
        // comes along into the document of the group.
        if (!canShare) object = QabObjCopy(object, doc, /*deep=*/true);
        QabDictPut(dictionary, atom::CS, object);
    });
}
