/*
 * Keeps a document's numbered entries and its direct strings, arrays and dictionaries in two paged
 * tables, and lets a save work on copies of them. While `drafts` points to the save's map, obtain
 * puts a copy there and marks the document's own record, and marked records are then looked up in
 * the map. The save ends with adopt, which moves the copies into the table, or with drop, which
 * discards them and restores the marks.
 */
#include "objects/tables.h"

#include "objects/handle.h"
#include "support/call_bounds.h"
#include "support/error.h"

namespace nimbrel {

void QabObjEntry::placeAt(uint32_t position, uint16_t objectGeneration) {
    kind = Kind::Plain;
    offset = position;
    generation = objectGeneration;
    // Assigns rather than adds, so the earlier flags go, those of Lasting included.
    flags = Used;
}

void QabObjEntry::placeInObjectStream(uint32_t streamNumber, uint32_t memberIndex) {
    // Must come first, as it sets the kind to Plain. It also leaves generation and offset at 0.
    placeAt(0, 0);
    kind = Kind::Compressed;
    container = streamNumber;
    index = memberIndex;
}

void EntryTable::growTo(uint64_t count) {
    if (count <= count_) return;
    require(count - 1 <= handle::numberMask, error::ObjectTooComplex);
    // Adds only empty page pointers: a count of 129 asks for 128 / 128 + 1 = 2 pages, and obtain
    // makes a page when a number in it is first needed.
    pages_.resize((count - 1) / pageSize + 1);
    count_ = uint32_t(count);
}

QabObjEntry& EntryTable::obtain(uint32_t number) {
    growTo(uint64_t(number) + 1);
    auto& page = pages_[number / pageSize];
    if (!page) page = std::make_unique_for_overwrite<Page>();
    QabObjEntry& entry = own(number);
    return drafts ? obtainDraft(number, entry) : entry;
}

QabObjEntry& EntryTable::obtainDraft(uint32_t number, QabObjEntry& own) {
    if (const auto known = drafts->find(number); known != drafts->end()) return known->second;
    // The copy is made before own.hasDraft is set, so it keeps the earlier value, which drop puts
    // back. The body is cloned, as changes to the draft must not reach the document's.
    QabObjEntry copy{.body = own.body ? std::make_unique<QabObjBody>(*own.body) : nullptr,
                     .offset = own.offset,
                     .container = own.container,
                     .index = own.index,
                     .generation = own.generation,
                     .flags = own.flags,
                     .kind = own.kind,
                     .hasDraft = own.hasDraft,
                     .lastChange = own.lastChange};
    QabObjEntry& draft = drafts->emplace(number, std::move(copy)).first->second;
    own.hasDraft = true;
    return draft;
}

QabObjEntry* EntryTable::draftOf(uint32_t number, QabObjEntry& own) const {
    const auto found = drafts->find(number);
    return found == drafts->end() ? &own : &found->second;
}

void EntryTable::adopt(Drafts<QabObjEntry>& drafts) noexcept {
    for (auto& [number, draft] : drafts) {
        // The document's entry may have gained such flags after the draft was copied, and the move
        // would lose them.
        draft.set(own(number).flags & QabObjEntry::Lasting);
        own(number) = std::move(draft);
    }
}

void EntryTable::drop(const Drafts<QabObjEntry>& drafts, uint32_t countBefore) noexcept {
    for (const auto& [number, draft] : drafts) {
        own(number).hasDraft = draft.hasDraft;
        own(number).set(draft.flags & QabObjEntry::Lasting);
    }
    // The numbers that only the save has used are free again.
    const auto wasNeverUsed = [&](uint32_t number) {
        const QabObjEntry* entry = find(number);
        // The count sinks from the top and stops at the first number that fails this test. From
        // 13, with a countBefore of 10, an entry still used at 11 leaves the count at 12.
        return !entry || (!entry->used() && entry->offset == 0 && !entry->hasDraft);
    };
    while (count_ > countBefore && wasNeverUsed(count_ - 1)) --count_;
}

uint32_t QabObjTable::allocate(QabObjBody&& body) {
    const bool isNew = freeSlots_.empty();
    const uint32_t number = isNew ? end_ : freeSlots_.back();
    if (isNew) {
        require(number < UINT32_MAX, error::TooComplex);
        if (number / pageSize == pages_.size()) pages_.push_back(std::make_unique_for_overwrite<Page>());
    }
    DirectSlot* slot = &own(number);
    if (drafts) {
        slot = &drafts->try_emplace(number).first->second;
        slot->generation = own(number).generation;
        // The document's slot gets the mark but not Used, which tells free and drop that the save
        // alone has the object.
        own(number).flags = DirectSlot::HasDraft;
    }
    slot->body = std::move(body);
    slot->flags = DirectSlot::Used;
    // Comes last, so that a failure above leaves the number to be handed out again.
    isNew ? void(++end_) : freeSlots_.pop_back();
    return number;
}

void QabObjTable::free(uint32_t number) {
    constexpr auto release = [](DirectSlot& slot) {
        slot.body = QabObj{};
        slot.generation = uint16_t((slot.generation + 1) & handle::maxGeneration);
        slot.flags &= DirectSlot::HasDraft;
        slot.parent = {};
    };
    DirectSlot& slot = drafts ? obtain(number) : own(number);
    release(slot);
    if (drafts && !(own(number).flags & DirectSlot::Used)) {
        // Nobody but the save has known of it.
        own(number) = std::move(slot);
        drafts->erase(number);
    }
    // If the document's own slot is still in use, recycle turns the number away, and it becomes
    // free only when adopt brings the change in.
    recycle(number);
}

void QabObjTable::freeAll() {
    for (uint32_t number = end_ - 1; number > 0; --number)
        if ((*this)[number].flags & DirectSlot::Used) free(number);
}

DirectSlot& QabObjTable::obtain(uint32_t number) {
    DirectSlot& slot = own(number);
    if (!drafts) return slot;
    if (const auto known = drafts->find(number); known != drafts->end()) return known->second;
    DirectSlot& draft = drafts->emplace(number, slot).first->second;
    slot.flags |= DirectSlot::HasDraft;
    return draft;
}

DirectSlot& QabObjTable::draftOf(uint32_t number, DirectSlot& own) const {
    const auto found = drafts->find(number);
    return found == drafts->end() ? own : found->second;
}

/// Without memory for it, the number is not used again.
void QabObjTable::recycle(uint32_t number) noexcept {
    if (own(number).flags & (DirectSlot::Used | DirectSlot::HasDraft)) return;
    // Once a slot has had all its generations, the handles of the first would name its next tenant.
    if (own(number).generation == 0) return;
    const LossWatch toldToNobody;
    attempt([&] { freeSlots_.push_back(number); });
}

void QabObjTable::adopt(Drafts<DirectSlot>& drafts) noexcept {
    for (auto& [number, draft] : drafts) {
        own(number) = std::move(draft);
        // Gives back the numbers that the save has freed; those still in use are turned away.
        recycle(number);
    }
}

void QabObjTable::drop(const Drafts<DirectSlot>& drafts) noexcept {
    for (const auto& [number, draft] : drafts) {
        DirectSlot& slot = own(number);
        slot.flags &= ~DirectSlot::HasDraft;
        slot.flags |= draft.flags & DirectSlot::HasDraft;
        if (slot.flags & DirectSlot::Used) continue;
        // No handle of the save may find the slot's next tenant.
        slot.generation = uint16_t((draft.generation + 1) & handle::maxGeneration);
        // If the save had the slot at generation 3, it now stands at 4, so find rejects the save's
        // handles.
        recycle(number);
    }
}

}  // namespace nimbrel
