#include "objects/sources.h"

#include <algorithm>
#include <vector>

#include "objects/change_count.h"
#include "objects/document_record.h"

namespace nimbrel {

constinit thread_local SourceReader* SourceReader::current_ = nullptr;

namespace {

/// How often an object has changed that something was read from, by the slot of its document.
constinit std::array<std::atomic<uint64_t>, handle::documentSlots> sourceChanges;

/// A list that is rid of its repetitions now and then.
template <class Item>
class DistinctList : public std::vector<Item> {
public:
    void add(const Item& item) {
        // Mostly it is one of the last.
        const auto last = this->end() - std::ptrdiff_t(std::min(this->size(), few));
        if (std::ranges::find(last, this->end(), item.key(), &Item::key) != this->end()) return;
        if (this->size() >= mostUnsorted_) tidy();
        this->push_back(item);
    }

    /// Of equal items, the oldest stays.
    void tidy() {
        if (this->size() <= few) return;
        std::ranges::stable_sort(*this, {}, &Item::key);
        const auto repeated = std::ranges::unique(*this, {}, &Item::key);
        this->erase(repeated.begin(), repeated.end());
        mostUnsorted_ = 2 * this->size() + 32;
    }

private:
    /// So many items at the end never repeat each other.
    static constexpr size_t few = 8;

    size_t mostUnsorted_ = 32;
};

struct Part {
    QabObj object;
    uint32_t lastChange;
    uint64_t key() const { return object.bits; }
};

struct UsedNotes {
    std::shared_ptr<const SourceNotes> notes;
    const void* key() const { return notes.get(); }
};

}  // namespace

/// They only grow while they are being read, and nobody asks them before. So notes never use each other in a circle.
struct SourceNotes {
    DistinctList<Part> parts;
    /// Those of other records.
    DistinctList<UsedNotes> used;
    /// The slots of the documents of all these.
    std::vector<uint8_t> documents;
    /// What `objectChangeCount` was when the reading began.
    const uint64_t begunAt = objectChangeCount;
    /// False if there was no memory to note everything.
    bool areWhole = true;
    /// What the documents' changes came to when all was last found as noted here.
    mutable std::atomic<uint64_t> trueAt = UINT64_MAX;

    template <class Item>
    void add(DistinctList<Item>& list, const Item& item) noexcept {
        try {
            list.add(item);
        } catch (...) {
            areWhole = false;  // What is being read goes on, and is read again the next time.
        }
    }

    void finish() {
        parts.tidy();
        parts.shrink_to_fit();
        used.tidy();
        documents.clear();
        const auto addDocument = [&](uint8_t slot) {
            if (std::ranges::find(documents, slot) == documents.end()) documents.push_back(slot);
        };
        for (const Part& part : parts) addDocument(handle::documentSlot(part.object));
        for (const UsedNotes& other : used) {
            std::ranges::for_each(other.notes->documents, addDocument);
            areWhole &= other.notes->areWhole;
        }
        const uint64_t now = changes();
        if (areWhole && objectChangeCount == begunAt) trueAt = now;
    }

    uint64_t changes() const {
        uint64_t sum = 0;
        for (const uint8_t slot : documents) sum += sourceChanges[slot].load(std::memory_order_acquire);
        return sum;
    }

    bool areUnchanged() const {
        const uint64_t now = changes();
        if (trueAt.load(std::memory_order_relaxed) == now) return true;
        const bool areTrue =
            areWhole &&
            std::ranges::all_of(parts, [](const Part& part) { return lastChangeOf(part.object) == part.lastChange; }) &&
            std::ranges::all_of(used, [](const UsedNotes& other) { return other.notes->areUnchanged(); });
        if (areTrue) trueAt.store(now, std::memory_order_relaxed);
        return areTrue;
    }
};

void sourcesHaveChanged(const QabDocRec& doc) {
    ++objectChangeCount;  // Whoever sees the next count rise sees this one too.
    ++sourceChanges[doc.slot];
}

bool Sources::areUnchanged() const {
    if (!notes_ || !notes_->areUnchanged()) return false;
    if (SourceReader* reader = SourceReader::current()) reader->note(notes_);
    return true;
}

SourceReader::SourceReader() : notes_(std::make_shared<SourceNotes>()) {}

SourceReader::~SourceReader() {
    // The outcome also depends on what was read in vain.
    if (notes_ && current_) attempt([&] { sources(); });
}

Sources SourceReader::sources() {
    notes_->finish();
    if (current_) current_->note(notes_);
    return Sources(std::move(notes_));
}

void SourceReader::note(QabDocRec& doc, QabObj object) noexcept {
    ObjKey& recent = recent_[handle::number(object) % std::size(recent_)];
    if (recent == ObjKey(object)) return;
    recent = ObjKey(object);
    while (const DirectSlot* slot = slotOf(doc, object)) object = slot->parent;
    QabObjEntry* entry = entryOf(doc, object);
    if (!entry) return;
    entry->set(QabObjEntry::Watched);
    notes_->add(notes_->parts,
                {referenceTo(doc, handle::number(object), entry->generation), doc.entries.lastChangeOf(*entry)});
}

void SourceReader::note(const std::shared_ptr<const SourceNotes>& used) noexcept { notes_->add(notes_->used, {used}); }

}  // namespace nimbrel
