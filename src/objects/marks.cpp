/*
 * Reads and changes what a document's tables record about objects: entries for indirect ones,
 * slots for direct composites. The functions mostly start from a LockedState, which finds the
 * document, locks it and looks up the entry or slot; a handle that names nothing finds neither,
 * and the call then changes nothing. Marking a change climbs the parent links from slot to slot up
 * to an entry. Destroying takes the body out first and then walks its members, which are detached
 * or destroyed in turn.
 */
#include "objects/marks.h"

#include "objects/change_count.h"
#include "objects/document_record.h"
#include "objects/sources.h"
#include "support/call_bounds.h"
#include "support/error.h"

namespace nimbrel {
namespace {

/// The entry or slot of one object, with its document locked for as long as this lives. Nothing is loaded.
struct LockedState {
    explicit LockedState(QabObj object) : doc(QabObjGetDocOrNull(object)) {
        if (!doc) return;
        // The lock comes before the lookups, because the pointers stay good only while no other
        // thread changes the tables. It is reentrant, so these functions may call each other.
        lock = std::unique_lock(doc->lock);
        entry = entryOf(*doc, object);
        slot = slotOf(*doc, object);
    }

    /// Returns what a flag, which has one bit in entries and another in slots, was before.
    bool exchange(uint16_t entryFlag, uint16_t slotFlag, std::optional<bool> value) const {
        if (!entry && !slot) return false;
        uint16_t& flags = entry ? entry->flags : slot->flags;
        const uint16_t flag = entry ? entryFlag : slotFlag;
        const bool wasSet = flags & flag;
        // Without a value this only reads. A flag of 0 for slots makes the call harmless for a
        // direct object: nothing is set, and the answer is false.
        if (value) flags = *value ? flags | flag : flags & ~flag;
        return wasSet;
    }

    QabDoc doc;
    std::unique_lock<ReentrantMutex> lock;
    QabObjEntry* entry = nullptr;
    DirectSlot* slot = nullptr;
};

void noteChange(const QabDocRec& doc, QabObjEntry& entry) {
    entry.lastChange = uint32_t(objectChangeCount);
    if (entry.has(QabObjEntry::Watched)) sourcesHaveChanged(doc);
}

/// Frees one object and hands over its body, whose members are untouched.
QabObjBody takeOut(QabDocRec& doc, QabObj object) {
    QabObjBody body;
    if (DirectSlot* slot = slotForChange(doc, object)) {
        body = std::move(slot->body);
        doc.directs.free(handle::slot(object));
    } else if (QabObjEntry* entry = entryForChange(doc, object)) {
        if (entry->body) body = std::move(*entry->body);
        ++doc.linkChangeCount;
        QabDocMarkDirty(&doc, true);
        // This has to precede the reset below, which replaces the flags that noteChange tests and
        // carries over the lastChange that it sets.
        noteChange(doc, *entry);
        // The next object of this number is another one from the start.
        *entry = {.offset = QabObjEntry::noOffset,
                  .generation = uint16_t(entry->generation + 1),
                  .hasDraft = entry->hasDraft,
                  .lastChange = entry->lastChange};
        const uint32_t number = handle::number(object);
        doc.file.streamCache.erase(number);
        // Free numbers form a list through index, headed by firstFreeNumber. A number destroyed at
        // generation 0x7FFF now has 0x8000, which no valid handle can carry, so it is not offered
        // again.
        if (doc.keeper && entry->generation <= handle::maxGeneration)
            entry->index = std::exchange(doc.firstFreeNumber, number);
    }
    return body;
}

}  // namespace

bool QabObjIsValid(QabObj object) {
    if (handle::isDirectScalar(object)) return handle::generation(object) <= handle::maxGeneration;
    const LockedState state(object);
    return state.entry || state.slot;
}

bool isNothing(QabObj value) {
    if (!isNull(value)) return false;
    if (!handle::isIndirect(value) || !QabObjIsValid(value)) return true;
    // What could not be read a moment ago may be there now.
    const LockedBody locked(value);
    // An object that exists but yields no body answers false, so of the existing objects only a
    // loaded null counts as nothing.
    return locked.body() && kindOf(*locked.body()) == QabNull;
}

bool QabObjBelongsToDoc(QabDoc doc, QabObj object) {
    return handle::isDirectScalar(object) || documentOf(object) == doc;
}

bool QabDirectHasParent(QabObj object) {
    const LockedState state(object);
    return state.slot && state.slot->parent.bits != 0;
}

QabObj outermostOf(QabObj object) {
    const LockedState state(object);
    // An indirect container has no slot, so the climb ends with its handle in object.
    for (const DirectSlot* slot = state.slot; slot && slot->parent.bits != 0; slot = slotOf(*state.doc, object))
        object = slot->parent;
    return object;
}

// The recursion enters direct members only, so references in a cycle cannot trap it. An exception
// from visit would end the process, since this is noexcept.
void forEachReference(QabObj object, const std::function<void(QabObj)>& visit, int depth) noexcept {
    const LockedBody locked(object);
    if (!locked.body() || depth > limit::nesting) return;
    forEachMember(*locked.body(), [&](QabObj member) {
        if (handle::isIndirect(member))
            visit(member);
        else if (handle::isDirectComposite(member))
            forEachReference(member, visit, depth + 1);
    });
}

void QabObjMarkChanged(QabObj object) {
    const LockedState state(object);
    if (!state.doc) return;
    // A direct object in no container has a null parent: it is flagged, but no entry is found and
    // the document does not become dirty.
    while (DirectSlot* slot = slotForChange(*state.doc, object)) {
        slot->flags |= DirectSlot::Changed;
        object = slot->parent;
    }
    if (QabObjEntry* entry = entryForChange(*state.doc, object)) {
        entry->set(QabObjEntry::Changed);
        entry->set(QabObjEntry::AutoSaved, false);
        QabDocMarkDirty(state.doc, true);
        noteChange(*state.doc, *entry);
    }
}

void outdateReadersOf(QabObj object) {
    const LockedState state(object);
    while (const DirectSlot* slot = state.doc ? slotOf(*state.doc, object) : nullptr) object = slot->parent;
    QabObjEntry* entry = state.doc ? entryForChange(*state.doc, object) : nullptr;
    if (!entry) return;
    // Raised before the stamp, so that the entry's lastChange differs from what a reader noted
    // earlier. Neither the Changed flag nor the dirty state is touched.
    ++objectChangeCount;
    noteChange(*state.doc, *entry);
}

KeepLastChange::KeepLastChange(QabObj object) : object_(object), lastChange_(lastChangeOf(object)) {}

KeepLastChange::~KeepLastChange() {
    // The entry is looked up afresh, since the object may have been destroyed in the meantime;
    // then nothing is written back.
    if (const LockedState state(object_); state.entry) state.entry->lastChange = lastChange_;
}

uint32_t lastChangeOf(QabObj object) {
    const LockedState state(object);
    return state.entry ? state.doc->entries.lastChangeOf(*state.entry) : 0;
}

bool QabObjIsChanged(QabObj object) {
    return LockedState(object).exchange(QabObjEntry::Changed, DirectSlot::Changed, std::nullopt);
}

void markPageKids(QabObj array) { LockedState(array).exchange(QabObjEntry::PageKids, 0, true); }
bool arePageKids(QabObj array) { return LockedState(array).exchange(QabObjEntry::PageKids, 0, std::nullopt); }

void markAnnots(QabObj array) { LockedState(array).exchange(QabObjEntry::Annots, 0, true); }
bool isKnownAnnots(QabObj object) { return LockedState(object).exchange(QabObjEntry::Annots, 0, std::nullopt); }

void QabObjSetMark(QabObj object, bool on) {
    LockedState(object).exchange(QabObjEntry::SaveMark, DirectSlot::SaveMark, on);
}

bool QabObjIsMarked(QabObj object) {
    return LockedState(object).exchange(QabObjEntry::SaveMark, DirectSlot::SaveMark, std::nullopt);
}

void QabObjDestroyDeep(QabObj object) noexcept {
    const LockedState state(object);
    if (!state.doc) return;
    const LossWatch toldToNobody;  // What stays behind takes memory, and nothing else.
    attempt([&] { forEachMember(takeOut(*state.doc, object), destroyIfDirect); });
}

void destroyIfDirect(QabObj object) noexcept {
    if (!handle::isDirectComposite(object)) return;
    const LockedState state(object);
    if (!state.slot) return;
    QabDocRec& doc = *state.doc;
    attempt([&] {
        slotForChange(doc, object)->parent = nullObj;
        // There can be millions of them. Each has a single container, so they wait for their turn in a list of parents.
        while (const DirectSlot* slot = slotOf(doc, object)) {
            QabObj next = slot->parent;
            // The parent fields, useless by now, link the slots still to be freed. For an array
            // with direct members B and C, B gets the old next (null), C gets B, and the walk goes
            // on with C, then B, then stops at null.
            forEachMember(slot->body, [&](QabObj member) {
                if (DirectSlot* inner = slotForChange(doc, member)) inner->parent = std::exchange(next, member);
            });
            doc.directs.free(handle::slot(object));
            object = next;
        }
    });
}

}  // namespace nimbrel

using namespace nimbrel;

void QabObjDestroy(QabObj object) {
    guarded([&] {
        const LockedState state(object);
        if (!state.doc) return;
        // Direct members outlive their container here: without a parent they can be put into
        // another one. QabObjDestroyDeep destroys them instead.
        forEachMember(takeOut(*state.doc, object),
                      [&](QabObj member) { QabDirectSetParent(*state.doc, member, nullObj); });
    });
}

void QabObjClearUpdateFlag(QabObj object) {
    const LockedState state(object);
    if (state.entry) state.entry->set(QabObjEntry::Changed, false);
}
