#include "objects/body.h"

#include <cstring>

#include "objects/handle.h"

namespace nimbrel {
namespace {

/// Up to this size a scan beats hashing.
constexpr size_t maxUnindexedPairs = 48;

}  // namespace

StringBody::StringBody(std::string_view bytes) : length_(uint32_t(bytes.size())) {
    char* target = inside_.data();
    if (!isShort()) {
        target = new char[length_];
        std::memcpy(inside_.data(), &target, sizeof target);
    }
    std::ranges::copy(bytes, target);
}

char* StringBody::outside() const {
    char* address;
    std::memcpy(&address, inside_.data(), sizeof address);
    return address;
}

DictBody::DictBody(std::vector<DictPair> pairs)
    : pairs_(std::make_unique_for_overwrite<DictPair[]>(pairs.size())),
      count_(uint32_t(pairs.size())),
      capacity_(count_) {
    std::ranges::copy(pairs, pairs_.get());
    if (count_ > maxUnindexedPairs)
        buildIndexDroppingRepeats();
    else
        QabDictDropRepeatedKeys();
}

void DictBody::QabDictDropRepeatedKeys() {
    for (size_t later = 1; later < count_; ++later)
        for (size_t earlier = 0; earlier < later; ++earlier)
            if (pairs_[earlier].key == pairs_[later].key) pairs_[earlier].key = atom::Empty;
}

void DictBody::buildIndexDroppingRepeats() {
    index_ = std::make_unique<KeyIndex>(count_);
    for (size_t i = count_; i-- > 0;) {
        if (index_->try_emplace(pairs_[i].key, i).second) continue;
        pairs_[i].key = atom::Empty;
        (*index_)[atom::Empty] = i;
    }
}

QabObj* DictBody::findInIndex(QUAtom key) {
    const auto found = index_->find(key);
    return found == index_->end() ? nullptr : &pairs_[found->second].value;
}

void DictBody::add(QUAtom key, QabObj value) {
    if (count_ == capacity_) {
        const uint32_t capacity = std::max(2 * capacity_, 4u);
        auto longer = std::make_unique_for_overwrite<DictPair[]>(capacity);
        std::ranges::copy(all(), longer.get());
        pairs_ = std::move(longer);
        capacity_ = capacity;
    }
    pairs_[count_++] = {key, value};
    if (index_)
        index_->emplace(key, count_ - 1);
    else if (count_ > maxUnindexedPairs)
        buildIndexDroppingRepeats();
}

std::optional<QabObj> DictBody::remove(QUAtom key) {
    if (!find(key)) return std::nullopt;
    const std::span<DictPair> old = all();
    const auto pair = std::ranges::find(old, key, &DictPair::key);
    const QabObj value = pair->value;
    std::move(pair + 1, old.end(), pair);
    --count_;
    if (index_) {
        index_->erase(key);
        for (size_t i = pair - old.begin(); i < count_; ++i) (*index_)[pairs_[i].key] = i;
    }
    return value;
}

QabKind kindOf(const QabObjBody& body) {
    if (const auto* scalar = std::get_if<QabObj>(&body)) return handle::kind(*scalar);
    // The other alternatives stand in the order of their kinds.
    return QabString + QabKind(body.index()) - 1;
}

}  // namespace nimbrel
