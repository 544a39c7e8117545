#include "objects/tables.h"

#include "objects/handle.h"
#include "support/error.h"

namespace nimbrel {

void QabObjEntry::placeAt(uint32_t position, uint16_t objectGeneration) {
    kind = Kind::Plain;
    offset = position;
    generation = objectGeneration;
    flags = Used;
}

void QabObjEntry::placeInObjectStream(uint32_t streamNumber, uint32_t memberIndex) {
    placeAt(0, 0);
    kind = Kind::Compressed;
    container = streamNumber;
    index = memberIndex;
}

void EntryTable::growTo(uint64_t count) {
    if (count <= count_) return;
    require(count - 1 <= handle::numberMask, error::ObjectTooComplex);
    pages_.resize((count - 1) / pageSize + 1);
    count_ = uint32_t(count);
}

QabObjEntry& EntryTable::obtain(uint32_t number) {
    growTo(uint64_t(number) + 1);
    auto& page = pages_[number / pageSize];
    if (!page) page = std::make_unique_for_overwrite<Page>();
    return (*page)[number % pageSize];
}

EntryTable EntryTable::unloadedCopy() const {
    EntryTable copy;
    copy.madeAt = madeAt;
    copy.growTo(count_);
    for (size_t i = 0; i < pages_.size(); ++i) {
        if (!pages_[i]) continue;
        copy.pages_[i] = std::make_unique<Page>();
        for (size_t j = 0; j < pageSize; ++j) {
            const QabObjEntry& entry = (*pages_[i])[j];
            // The decoded data of object streams are not the table's.
            const bool isExpanded = entry.kind == QabObjEntry::Kind::Expanded;
            (*copy.pages_[i])[j] = {.offset = entry.offset,
                                    .container = entry.container,
                                    .index = entry.index,
                                    .generation = entry.generation,
                                    .flags = entry.flags,
                                    .kind = isExpanded ? QabObjEntry::Kind::Compressed : entry.kind,
                                    .lastChange = entry.lastChange};
        }
    }
    return copy;
}

uint32_t QabObjTable::allocate(QabObjBody&& body) {
    uint32_t number = end_;
    if (freeSlots_.empty()) {
        require(number <= handle::numberMask, error::TooComplex);
        if (number / pageSize == pages_.size()) pages_.push_back(std::make_unique_for_overwrite<Page>());
        ++end_;
    } else {
        number = freeSlots_.back();
        freeSlots_.pop_back();
    }
    DirectSlot& slot = (*this)[number];
    slot.body = std::move(body);
    slot.flags = DirectSlot::Used;
    return number;
}

void QabObjTable::free(uint32_t number) {
    DirectSlot& slot = (*this)[number];
    slot.body = QabObj{};
    slot.generation = uint16_t((slot.generation + 1) & handle::maxGeneration);
    slot.flags = 0;
    slot.parent = {};
    freeSlots_.push_back(number);
}

void QabObjTable::freeAll() {
    for (uint32_t number = end_ - 1; number > 0; --number)
        if ((*this)[number].flags & DirectSlot::Used) free(number);
}

}  // namespace nimbrel
