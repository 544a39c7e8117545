// The exported functions on arrays and dictionaries.
#include <nimbrel/text.h>

#include "objects/document_record.h"
#include "objects/idle_tick.h"
#include "objects/marks.h"
#include "support/checked.h"
#include "support/files/waiting.h"

using namespace nimbrel;

namespace {

/// A container that is locked for a change, with the bookkeeping that every change needs.
class Container {
public:
    /// Checks that `item` may be stored here at all.
    void checkDocument(QabObj item) const {
        require(QabObjBelongsToDoc(&locked_.doc(), item), error::AlreadyInContainer);
    }

    /// A direct composite has one container, and cannot contain itself.
    void checkUnattached(QabObj item) const {
        // Anything but a direct composite has no slot and may stand in many places, so it passes.
        requireComplete();
        const DirectSlot* itemSlot = slotOf(locked_.doc(), item);
        if (!itemSlot) return;
        require(itemSlot->parent.bits == 0, error::AlreadyInContainer);
        // Climbs from this container through its direct holders, until one is indirect or
        // unattached. If dictionary D lies in array A, putting A into D passes the test above, as
        // A has no parent, but is caught here.
        for (auto* outer = slotOf(locked_.doc(), handle_); outer; outer = slotOf(locked_.doc(), outer->parent))
            require(outer != itemSlot, error::AlreadyInContainer);
    }

    /// Records that `added` has taken the place of `removed`, in a dictionary under `key`. Either may be null.
    void exchanged(QabObj removed, QabObj added, QUAtom key = QUAtomNull) const {
        // Called after the pairs or elements have been altered. Each way of changing a container
        // must end here, or the counters and parents no longer match what is stored.
        if (key == QUAtomNull ? changesLinks(removed, added) : isLink(key)) ++locked_.doc().linkChangeCount;
        if (leadsToPages(key)) ++locked_.doc().pageTreeChangeCount;
        if (key == atom::Annots) noteAnnots(added);
        // Frees the removed value, so that it can be put into another container. Without this
        // `checkUnattached` would go on refusing it.
        QabDirectSetParent(locked_.doc(), removed, nullObj);
        QabDirectSetParent(locked_.doc(), added, handle_);
        QabObjMarkChanged(handle_);
    }

    void replace(QabObj& place, QabObj item, QUAtom key = QUAtomNull) const {
        // Putting back the very value that is there changes nothing and marks nothing. This must
        // precede `checkUnattached`, which would refuse a direct value because it already has this
        // parent.
        if (QabObjEqual(place, item)) return;
        checkUnattached(item);
        exchanged(std::exchange(place, item), item, key);
    }

private:
    /// Whether fields, annotations, pages or structure elements are found, or fields called, by this entry.
    static bool isLink(QUAtom key) {
        switch (key) {
            case atom::AcroForm:
            case atom::Annots:
            case atom::Fields:
            case atom::K:
            case atom::Kids:
            case atom::Pages:
            case atom::Pg:
            case atom::StructTreeRoot:
            case atom::T: return true;
            default: return key == "CO"_atom;
        }
    }

    void noteAnnots(QabObj array) const {
        // Asks before it marks. The other way round, an array seen for the first time would
        // already count as repeated.
        if (isKnownAnnots(array)) ++locked_.doc().repeatedAnnotsCount;
        markAnnots(array);
    }

    /// Whether another page, or another number of pages, may come to stand here. Whoever has made it, a node of the
    /// page tree is told by having kids and their count. Kids that are an object of their own are known once they were
    /// read.
    bool leadsToPages(QUAtom key) const {
        switch (key) {
            case atom::Pages: return true;
            // Asks for the partner key, not for the changed one, so the answer is also right after
            // /Kids itself has been taken out. /Kids without /Count, as in a form field, does not
            // count.
            case atom::Kids: return locked_.dict()->find(atom::Count);
            case atom::Count: return locked_.dict()->find(atom::Kids);
            case QUAtomNull: break;
            default: return false;
        }
        // From here on the container is an array. An indirect one is known by its mark; for a
        // direct one the dictionary that holds it must have both /Kids and /Count.
        const DirectSlot* array = slotOf(locked_.doc(), handle_);
        if (!array) return arePageKids(handle_);
        const DictBody* holder = LockedBody(array->parent).dict();
        return holder && holder->find(atom::Count) && holder->find(atom::Kids);
    }

    /// An array does not know what it lists, but one that nothing holds yet says nothing.
    bool changesLinks(QabObj removed, QabObj added) const {
        // Swapping one number for another, as in a rectangle, alters no links. An array that is
        // still being built is covered later, when it is put under a key for which `isLink` holds.
        return !(handle::isDirectScalar(removed) && handle::isDirectScalar(added)) &&
               (handle::isIndirect(handle_) || QabDirectHasParent(handle_));
    }

protected:
    // For a stream, `dictHandle` gives its dictionary, which is what its members get as their
    // parent.
    explicit Container(QabObj object) : locked_(object), handle_(locked_.dictHandle()) {}

    LockedForChange locked_;
    QabObj handle_;
};

class Array : public Container {
public:
    explicit Array(QabObj array) : Container(array) { require(locked_.as<ArrayBody>(), error::ExpectedArray); }

    ArrayBody& elements() const { return *locked_.as<ArrayBody>(); }
    bool holds(int32_t index) const { return index >= 0 && size_t(index) < elements().size(); }

    void erase(size_t index) const {
        // Read before the erasure, which moves other elements into this place.
        const QabObj removed = elements()[index];
        elements().erase(index);
        exchanged(removed, nullObj);
    }
};

class Dict : public Container {
public:
    explicit Dict(QabObj dict) : Container(dict), body_(locked_.dict()) { require(body_, error::ExpectedDict); }

    DictBody* operator->() const { return body_; }

private:
    DictBody* body_;
};

// The reference is good only while `locked` lives. A temporary lock lasts to the end of the full
// expression, which is enough for reading a size.
const ArrayBody& elementsIn(const LockedBody& locked) {
    require(locked.as<ArrayBody>(), error::ExpectedArray);
    return *locked.as<ArrayBody>();
}

const DictBody& pairsIn(const LockedBody& locked) {
    const DictBody* body = locked.dict();
    require(body, error::ExpectedDict);
    return *body;
}

std::optional<size_t> find(const ArrayBody& elements, QabObj item) {
    // A null finds the first element that reads as null, and that may be a reference to an object
    // that no longer exists.
    const bool seeksNull = isNull(item);
    for (size_t i = 0; i < elements.size(); ++i)
        if (seeksNull ? isNull(elements[i]) : ObjKey(elements[i]) == ObjKey(item)) return i;
    return std::nullopt;
}

// Gives the value as it is stored, so a reference stays one. It is copied out before the lock
// goes.
QabObj valueIn(QabObj dict, QUAtom key) {
    const LockedBody locked(dict);
    const QabObj* value = pairsIn(locked).find(key);
    return value ? *value : nullObj;
}

/// Null for a pair that is not there.
std::optional<DictPair> pairAt(QabObj dict, int32_t index) {
    const LockedBody locked(dict);
    const DictBody& pairs = pairsIn(locked);
    // `pair` closes holes only up to this index, so a walk from the front does that work step by
    // step.
    return index >= 0 && size_t(index) < pairs.size() ? std::optional(pairs.pair(index)) : std::nullopt;
}

}  // namespace

int32_t QabArrayLength(QabObj array) {
    return guarded([&] { return int32_t(elementsIn(LockedBody(array)).size()); });
}

QabObj QabArrayGet(QabObj array, int32_t index) {
    return guarded([&] {
        const LockedBody locked(array);
        const ArrayBody& elements = elementsIn(locked);
        return index >= 0 && size_t(index) < elements.size() ? elements[index] : nullObj;
    });
}

void QabArrayPut(QabObj array, int32_t index, QabObj item) {
    guarded([&] {
        const Array target(array);
        target.checkDocument(item);
        require(index >= 0, error::ArrayBounds);
        // The checks for a new place are left to the code below, since `replace` makes its own.
        if (target.holds(index)) return target.replace(target.elements()[index], item);

        target.checkUnattached(item);
        ArrayBody& elements = target.elements();
        // Nulls fill the gap: index 5 in an array of 2 adds nulls at 2, 3 and 4, then the item,
        // which makes 6 elements. The item was checked before, so a refused one leaves the array
        // as it was.
        elements.reserve(checkedSize(index, sizeof item) / sizeof item);
        while (elements.size() < size_t(index)) elements.push_back(nullObj);
        elements.push_back(item);
        target.exchanged(nullObj, item);
    });
}

void QabArrayInsert(QabObj array, int32_t index, QabObj item) {
    guarded([&] {
        const Array target(array);
        target.checkDocument(item);
        target.checkUnattached(item);
        ArrayBody& elements = target.elements();
        // An index outside the array goes to the nearer end: in an array of 3, -1 inserts at the
        // front and 99 appends.
        elements.insert(std::clamp<int64_t>(index, 0, elements.size()), item);
        target.exchanged(nullObj, item);
    });
}

void QabArrayRemoveNth(QabObj array, int32_t index) {
    guarded([&] {
        const Array target(array);
        if (target.holds(index)) target.erase(index);
    });
}

void QabArrayRemove(QabObj array, QabObj item) {
    guarded([&] {
        const Array target(array);
        target.checkDocument(item);
        // Only the first match goes. If there is none, the document of an indirect array is marked
        // dirty all the same.
        if (const auto found = find(target.elements(), item))
            target.erase(*found);
        else if (handle::isIndirect(array))
            QabDocMarkDirty(documentOf(array), true);
    });
}

QUBool QabArrayContains(QabObj array, QabObj item) {
    return guarded([&] {
        // The item may belong to another document, whose lock must not be taken inside this one's.
        if (isNull(item)) item = nullObj;
        const LockedBody locked(array);
        const ArrayBody& elements = elementsIn(locked);
        // The test of the document comes first, because `find` would look at an item of another
        // document and so take its lock.
        return QabObjBelongsToDoc(documentOf(array), item) && find(elements, item).has_value();
    });
}

QabObj QabDictGet(QabObj dict, QUAtom key) {
    QabIdleTick();
    return guarded([&] { return valueIn(dict, key); });
}

QabObj QabDictGetEither(QabObj dict, QUAtom key, QUAtom otherKey) {
    // A key whose value is null counts as missing, so `otherKey` is then asked. If both are
    // missing, the result is null.
    return guarded([&] { return QabDictGet(dict, QabDictKnown(dict, key) ? key : otherKey); });
}

QUBool QabDictKnown(QabObj dict, QUAtom key) {
    return guarded([&] { return !isNull(valueIn(dict, key)); });
}

void QabDictPut(QabObj dict, QUAtom key, QabObj value) {
    guarded([&] {
        // Storing null is removing. `value` is examined before the dictionary is locked, as it may
        // belong to another document.
        if (isNull(value)) return QabDictRemove(dict, key);
        const Dict target(dict);
        target.checkDocument(value);
        if (QabObj* place = target->find(key)) return target.replace(*place, value, key);

        target.checkUnattached(value);
        // `add` relies on the key not being there, which the failed `find` above has shown.
        target->add(key, value);
        target.exchanged(nullObj, value, key);
    });
}

void QabDictRemove(QabObj dict, QUAtom key) {
    guarded([&] {
        // Looks first without locking for a change, so that removing a missing key leaves the
        // dictionary unmarked. The answer is used only once `requireArrived` has passed.
        const bool isThere = pairsIn(LockedBody(dict)).find(key);
        requireArrived();
        if (!isThere) return;
        const Dict target(dict);
        target.exchanged(*target->remove(key), nullObj, key);
    });
}

void QabDictClear(QabObj dict) {
    guarded([&] {
        const Dict target(dict);
        // Takes the pairs out one by one, so that each value loses its parent and each key is
        // weighed for the counters. Emptying the body at once would skip both.
        while (target->size() > 0) {
            const QUAtom last = target->pair(uint32_t(target->size()) - 1).key;
            target.exchanged(*target->remove(last), nullObj, last);
        }
    });
}

int32_t QabDictLength(QabObj dict) {
    // Counts pairs as they are stored, so one with a null value is included, although
    // `QabDictKnown` denies it and `QabObjEnum` passes over it.
    return guarded([&] { return int32_t(pairsIn(LockedBody(dict)).size()); });
}

QabObj QabDictGetKeyObj(QabObj dict, int32_t index) {
    return guarded([&] {
        // An index that is negative or too large gives null. An index is good only until the
        // dictionary changes.
        const auto pair = pairAt(dict, index);
        return pair ? makeName(pair->key) : nullObj;
    });
}

QabObj QabDictGetValueObj(QabObj dict, int32_t index) {
    return guarded([&] {
        const auto pair = pairAt(dict, index);
        return pair ? pair->value : nullObj;
    });
}

QabObj QabDictGetKey(QabObj dict, QabObj key) {
    return guarded([&] { return QabDictGet(dict, QabNameValue(key)); });
}

QUBool QabDictKnownKey(QabObj dict, QabObj key) {
    return guarded([&] { return QabDictKnown(dict, QabNameValue(key)); });
}

void QabDictPutKey(QabObj dict, QabObj key, QabObj value) {
    guarded([&] { QabDictPut(dict, QabNameValue(key), value); });
}

void QabDictRemoveKey(QabObj dict, QabObj key) {
    guarded([&] { QabDictRemove(dict, QabNameValue(key)); });
}

QabObj QabDictGetKeyString(QabObj dict, const char* key) { return QabDictGet(dict, QUAtomFromString(key)); }

QUBool QabDictKnownKeyString(QabObj dict, const char* key) { return QabDictKnown(dict, QUAtomFromString(key)); }

void QabDictPutKeyString(QabObj dict, const char* key, QabObj value) { QabDictPut(dict, QUAtomFromString(key), value); }

void QabDictRemoveKeyString(QabObj dict, const char* key) { QabDictRemove(dict, QUAtomFromString(key)); }

QUBool QabDictGetXAPMetadata(QabObj dict, QUText* metadata) {
    // A failure, such as an entry that cannot be read as a stream, comes out as false, and
    // `metadata` is written only on success.
    return valueOr(false, [&] {
        const Bytes packet = QabStreamReadAll(get(dict, atom::Metadata));
        if (packet.empty() || !metadata) return false;
        *metadata = QUTextFromSizedUnicode(packet.data(), QUUTF8, int32_t(packet.size()));
        return true;
    });
}

QUBool QabObjEnum(QabObj object, QabObjEnumProc proc, void* clientData) {
    return guarded([&]() -> bool {
        require(proc != nullptr);
        if (isStream(object)) return proc(QabStreamDict(object), nullObj, clientData);
        // Both loops run, but only the one that fits the kind finds anything. They go through
        // copies of the members, so `proc` may change the container. Null values are left out of
        // dictionaries but reported for arrays, where they hold a position.
        for (const auto& [key, value] : pairsOf(object))
            if (!isNull(value) && !proc(makeName(key), value, clientData)) return false;
        for (const QabObj element : elementsOf(object))
            if (!proc(element, nullObj, clientData)) return false;
        return true;
    });
}
