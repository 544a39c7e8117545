// The exported functions of groups.
#include <nimbrel/notifications.h>

#include "document/document.h"
#include "document/entries.h"
#include "features/layers/lists.h"
#include "features/layers/records.h"

namespace nimbrel {
namespace {

// The dictionary is not in the catalog yet; QDDocAddOCG lists it and gives it its record.
QabObj makeGroupDict(QDDoc doc, QUText name) {
    const QabObj dict = makeIndirectDict(doc->objects, {{atom::Type, makeName("OCG"_atom)}});
    writeText(dict, atom::Name, name);
    return dict;
}

/// Gives a group dictionary a record and lists it in the catalog, without announcing it.
QDOCG QDDocAddOCG(QDDoc doc, QabObj dict) {
    OptionalContent& content = optionalContentOf(doc);
    addToArray(obtainOCProperties(doc), atom::OCGs, dict);
    // Should addGroup fail, this takes the dictionary out of the catalog again, so that no group
    // is listed without a record. It is dismissed once the record exists.
    ScopeExit unlist([&] { removeFromArray(get(QDDocGetOCProperties(doc), atom::OCGs), dict); });
    const QDOCG group = content.addGroup(dict);
    unlist.dismiss();
    return group;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

// The groups of a document

QUBool QDDocHasOC(QDDoc doc) {
    // This counts what the catalog lists, whereas QDDocGetNumOCGs counts records. A failure while
    // reading gives false and is not raised.
    return guarded(
        [&] { return valueOr(false, [&] { return lengthOf(get(QDDocGetOCProperties(doc), atom::OCGs)) > 0; }); });
}

int32_t QDDocGetNumOCGs(QDDoc doc) {
    return guarded([&] { return int32_t(optionalContentOf(doc).groupCount()); });
}

QDOCG* QDDocGetOCGs(QDDoc doc) {
    // A document without groups gives a list that holds just the terminator, not null.
    return guarded([&] { return listForHost(optionalContentOf(doc).groups()); });
}

void QDDocEnumOCGs(QDDoc doc, QDOCGEnumProc proc, void* clientData) {
    if (!proc) return;
    guarded([&] {
        // Each handle is checked with `holds` before it is passed on, since an earlier call may
        // have ended that group. The enumeration stops when the procedure returns false.
        const OptionalContent& content = optionalContentOf(doc);
        // The procedure may destroy groups, also ones that are still to come.
        for (const QDOCG group : content.groups())
            if (content.holds(group) && !proc(group, clientData)) return;
    });
}

// Making and destroying

QDOCG QDOCGCreate(QDDoc doc, QUText name) {
    return guarded([&] {
        require(doc && name);
        QDOCG group = nullptr;
        Notify_PDDocOCWillChange(doc, QDOCGroupCreated, nullptr);
        // The failure is held back so that the second notification is sent either way, with a null
        // group if none was made. After that the host gets InvalidObject, whatever the cause was.
        const QUErrorCode failure = attempt([&] { group = QDDocAddOCG(doc, makeGroupDict(doc, name)); });
        Notify_PDDocOCDidChange(doc, QDOCGroupCreated, group, failure);
        require(failure == 0, error::InvalidObject);
        return group;
    });
}

QDOCG QDOCGCreateFromQabObj(QabObj dict) {
    // The document is found through the dictionary. Without one, null is returned before anything
    // is announced.
    const QDDoc doc = isDict(dict) ? owningDocument(dict) : nullptr;
    if (!doc) return nullptr;
    Notify_PDDocOCWillChange(doc, QDOCGroupCreated, nullptr);
    if (!isGroupDict(dict)) return nullptr;

    // A dictionary that already has a record gives back that same group, so a repeated call does
    // not add it to the catalog again.
    QDOCG group = QDOCGGetFromQabObj(dict);
    if (!group) attempt([&] { group = QDDocAddOCG(doc, dict); });
    if (group) Notify_PDDocOCDidChange(doc, QDOCGroupCreated, group, 0);
    return group;
}

void QDOCGDestroy(QDOCG group) {
    if (!group) return;
    guarded([&] {
        // Both are read now because the group must not be used once removeGroup has run. That is
        // also why the last notification names no group.
        const QDDoc doc = group->doc;
        const QabObj dict = group->dict;
        if (isDict(dict)) Notify_PDDocOCWillChange(doc, QDOCGroupDestroyed, group);
        const QUErrorCode failure = attempt([&] {
            // The order matters: the dictionary is destroyed last, because removeFromArray still
            // needs it to find the entry in the catalog. If the dictionary is already gone,
            // removing the record is all there is to do.
            optionalContentOf(doc).removeGroup(group);
            if (!isDict(dict)) return;
            removeFromArray(get(QDDocGetOCProperties(doc), atom::OCGs), dict);
            QabObjDestroy(dict);
        });
        Notify_PDDocOCDidChange(doc, QDOCGroupDestroyed, nullptr, failure);
        // Raised after the notification, so listeners hear of the end of a failed attempt too.
        raiseIf(failure);
    });
}

// Looks up a record and makes none. Anything that is no dictionary of a document gives null, as
// does a failure on the way, so callers can use this as a test on arbitrary objects.
QDOCG QDOCGGetFromQabObj(QabObj dict) {
    const QDDoc doc = isDict(dict) ? owningDocument(dict) : nullptr;
    return doc ? valueOr<QDOCG>(nullptr, [&] { return optionalContentOf(doc).findGroup(dict); }) : nullptr;
}

// Properties

QabObj QDOCGGetQabObj(QDOCG group) {
    return guarded([&] { return recordOf(group).dict; });
}

QDDoc QDOCGGetQDDoc(QDOCG group) {
    return guarded([&] { return recordOf(group).doc; });
}

QUText QDOCGGetName(QDOCG group) {
    return guarded([&] {
        const QUText name = readText(recordOf(group).dict, atom::Name);
        // readText gives null for a missing name, which is an error for a group. The host
        // therefore never receives a null name as a normal result.
        require(name != nullptr, error::InvalidObject);
        return name;
    });
}

void QDOCGSetName(QDOCG group, QUText name) {
    guarded([&] {
        require(group && name);
        writeText(group->dict, atom::Name, name);
    });
}

QUAtom* QDOCGGetIntent(QDOCG group) {
    // A group whose dictionary is gone gives null. One that merely lacks the Intent entry gives a
    // list with View, the default of readIntents.
    return guarded([&] { return isDict(recordOf(group).dict) ? readIntents(group->dict) : nullptr; });
}

void QDOCGSetIntent(QDOCG group, const QUAtom* intents) {
    guarded([&] {
        require(group != nullptr);
        // A null or empty list removes the entry, which then reads as View again. Any failure
        // reaches the host as InvalidObject.
        failingAsInvalidObject([&] { writeIntents(group->dict, intents); });
    });
}

QUBool QDOCGHasUsageInfo(QDOCG group) {
    return guarded([&] { return has(recordOf(group).dict, atom::Usage); });
}

QabObj QDOCGGetUsageEntry(QDOCG group, QUAtom key) {
    return guarded([&] { return get(get(recordOf(group).dict, atom::Usage), key); });
}

void QDOCGSetUsageDictEntry(QDOCG group, QUAtom key, QabObj value) {
    guarded([&] {
        require(group != nullptr);
        attempt([&] { QabDictPut(obtainDict(group->dict, atom::Usage), key, value); });
    });
}

QUBool QDOCGUsedInOCConfig(QDOCG, QDOCConfig) { return true; }
QUBool QDOCGUsedInOCContext(QDOCG, QDOCContext) { return true; }
