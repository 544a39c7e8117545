// The two tables in which a document keeps its objects. Neither moves what it holds.
#pragma once

#include "objects/body.h"
#include "objects/change_count.h"

namespace nimbrel {

/// The records of a table, by number, that a save has of its own. It prepares the document there, and the document
/// keeps what it has.
template <class Record>
using Drafts = std::unordered_map<uint32_t, Record>;

/// What is known of one object number.
struct QabObjEntry {
    enum Flag : uint16_t {
        Used = 0x001,
        Loading = 0x002,       ///< its body is being read; reaching it again means a loop
        Changed = 0x004,       ///< differs from the file
        Unreadable = 0x008,    ///< what the file has for it is no value, and counts as null
        RowUnread = 0x010,     ///< in a file that is still arriving, its cross-reference row is not read yet
        SaveMark = 0x020,      ///< the writer reports where it puts the object
        AutoSaved = 0x040,     ///< the autosave file has its present state
        DataReplaced = 0x080,  ///< a stream whose data are no longer those of the file
        XrefStream = 0x100,
        Watched = 0x400,   ///< something was read from it that asks whether it has changed
        PageKids = 0x800,  ///< see markPageKids
        Annots = 0x1000,   ///< see markAnnots

        /// What upper layers go by, whichever state of the object is in place.
        Lasting = Watched | PageKids | Annots
    };

    enum class Kind : uint8_t {
        Plain,       ///< its header is at `offset` in the source file
        Compressed,  ///< member `index` of object stream `container`, which is not expanded yet
        Expanded,    ///< its text is at `offset` in the decoded data of object stream `container`
        SideFile,    ///< its header is at `offset` in the side file
    };

    static constexpr uint32_t noOffset = UINT32_MAX;

    /// Null until the object is loaded.
    std::unique_ptr<QabObjBody> body;
    uint32_t offset = 0;
    uint32_t container = 0;
    uint32_t index = 0;
    uint16_t generation = 0;
    uint16_t flags = 0;
    Kind kind = Kind::Plain;
    /// A save has an entry of its own for this number.
    bool hasDraft = false;
    /// See lastChangeOf; 0 for none since the table was made.
    uint32_t lastChange = 0;

    bool has(uint16_t flag) const { return (flags & flag) != 0; }
    void set(uint16_t flag, bool on = true) { flags = on ? flags | flag : flags & ~flag; }
    bool used() const { return has(Used); }
    bool inObjectStream() const { return kind == Kind::Compressed || kind == Kind::Expanded; }

    /// Records that the object is in use and stands at `position` in the source file.
    void placeAt(uint32_t position, uint16_t objectGeneration);
    void placeInObjectStream(uint32_t streamNumber, uint32_t memberIndex);
};

/// The entries of a document by object number. Pages are made on first use, so that a file cannot claim
/// memory just by naming a high number.
class EntryTable {
public:
    /// Tells its objects from those that had their numbers before, in the table of another file or document.
    uint32_t madeAt = uint32_t(++objectChangeCount);

    /// While a save is at work: its own entries, which stand in for the document's.
    Drafts<QabObjEntry>* drafts = nullptr;

    /// See nimbrel::lastChangeOf.
    uint32_t lastChangeOf(const QabObjEntry& entry) const { return entry.lastChange ? entry.lastChange : madeAt; }

    /// One more than the highest object number, those of new objects included.
    uint32_t count() const { return count_; }

    /// Raises the count; throws beyond what a handle can hold.
    void growTo(uint64_t count);

    /// Null for 0, for a number beyond the count, and for some numbers that were never used.
    QabObjEntry* find(uint32_t number) const {
        if (number == 0 || number >= count_) return nullptr;
        Page* page = pages_[number / pageSize].get();
        if (!page) return nullptr;
        QabObjEntry& entry = (*page)[number % pageSize];
        return entry.hasDraft && drafts ? draftOf(number, entry) : &entry;
    }

    QabObjEntry* findUsed(uint32_t number) const {
        QabObjEntry* entry = find(number);
        return entry && entry->used() ? entry : nullptr;
    }

    /// The entry of a number, for a change. Raises the count if need be.
    QabObjEntry& obtain(uint32_t number);

    /// Ends a draft: the document gets the entries of the save, or keeps its own. Takes no memory.
    void adopt(Drafts<QabObjEntry>& drafts) noexcept;
    void drop(const Drafts<QabObjEntry>& drafts, uint32_t countBefore) noexcept;

    /// Calls `visit(number, entry)` for every entry in use, in number order. It may add objects.
    template <class Visit>
    void forEachUsed(Visit visit) const {
        for (uint32_t number = 1, end = count_; number < end; ++number)
            if (QabObjEntry* entry = findUsed(number)) visit(number, *entry);
    }

private:
    static constexpr uint32_t pageSize = 128;
    using Page = std::array<QabObjEntry, pageSize>;

    QabObjEntry& own(uint32_t number) const { return (*pages_[number / pageSize])[number % pageSize]; }
    QabObjEntry* draftOf(uint32_t number, QabObjEntry& own) const;
    QabObjEntry& obtainDraft(uint32_t number, QabObjEntry& own);

    std::vector<std::unique_ptr<Page>> pages_ = std::vector<std::unique_ptr<Page>>(1);
    uint32_t count_ = 1;
};

/// A direct string, array or dictionary.
struct DirectSlot {
    enum Flag : uint16_t {
        Used = 0x001,
        HasDraft = 0x002,  ///< a save has a slot of its own for this number
        Changed = 0x008,
        SaveMark = 0x040
    };

    [[no_unique_address]] QabObjBody body;
    uint16_t generation = 0;
    uint16_t flags = 0;
    /// The container that holds the object; null if there is none.
    QabObj parent{};
};
static_assert(sizeof(DirectSlot) == 40, "a file can have millions of them");

/// The direct composites of a document. A slot's generation changes when it is freed, which tells a stale
/// handle from the slot's next tenant.
class QabObjTable {
public:
    /// While a save is at work: its own slots, which stand in for the document's.
    Drafts<DirectSlot>* drafts = nullptr;

    /// Returns the number of a slot that now holds `body`; throws when handles have run out.
    uint32_t allocate(QabObjBody&& body);
    void free(uint32_t number);
    void freeAll();

    DirectSlot& operator[](uint32_t number) const {
        DirectSlot& slot = own(number);
        return slot.flags & DirectSlot::HasDraft && drafts ? draftOf(number, slot) : slot;
    }

    DirectSlot* find(uint32_t number, uint16_t generation) const {
        if (number == 0 || number >= end_) return nullptr;
        DirectSlot& slot = (*this)[number];
        return (slot.flags & DirectSlot::Used) && slot.generation == generation ? &slot : nullptr;
    }

    /// A slot that is in use, for a change.
    DirectSlot& obtain(uint32_t number);

    template <class Visit>
    void forEachUsed(Visit visit) const {
        for (uint32_t number = 1; number < end_; ++number)
            if (DirectSlot& slot = (*this)[number]; slot.flags & DirectSlot::Used) visit(slot);
    }

    /// Ends a draft: the document gets the slots of the save, or keeps its own. Takes no memory.
    void adopt(Drafts<DirectSlot>& drafts) noexcept;
    void drop(const Drafts<DirectSlot>& drafts) noexcept;

private:
    static constexpr uint32_t pageSize = 256;
    using Page = std::array<DirectSlot, pageSize>;

    DirectSlot& own(uint32_t number) const { return (*pages_[number / pageSize])[number % pageSize]; }
    DirectSlot& draftOf(uint32_t number, DirectSlot& own) const;
    void recycle(uint32_t number) noexcept;

    std::vector<std::unique_ptr<Page>> pages_;
    /// None of them has a draft.
    std::vector<uint32_t> freeSlots_;
    uint32_t end_ = 1;  // slot 0 is never handed out
};

}  // namespace nimbrel
