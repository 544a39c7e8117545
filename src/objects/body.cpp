/*
 * Stores the contents of strings and dictionaries. A short string sits inside its body and a long
 * one in a block whose address takes that place. A dictionary is an ordered array of pairs,
 * scanned while small and given an index from key to place once it passes 48 pairs. Removing from
 * an indexed dictionary leaves a hole, which moveIntoHoles closes later, so a run of removals need
 * not shift the tail each time. Pairs before `settled` have no holes among them, the places from
 * `settled` up to `next` are all holes, and those from `next` to `end` may be either.
 */
#include "objects/body.h"

#include <cstring>

#include "objects/handle.h"

namespace nimbrel {
namespace {

/// Up to this size a scan beats hashing.
constexpr size_t maxUnindexedPairs = 48;

/// What is left of a pair that was taken out of a big dictionary.
constexpr DictPair hole = {QUAtomNull, nullObj};

// Both parts are compared, since a real pair may have a null value.
bool isHole(const DictPair& pair) { return pair.key == hole.key && pair.value.bits == hole.value.bits; }

}  // namespace

StringBody::StringBody(std::string_view bytes) : length_(uint32_t(bytes.size())) {
    char* target = inside_.data();
    if (!isShort()) {
        // One more byte for the closing zero; adding it as size_t keeps the largest 32-bit length
        // from wrapping to 0.
        target = new char[length_ + size_t(1)];
        // The address is copied as bytes because `inside_` is a character array, not a pointer.
        // `outside` reads it back the same way and is meaningful only for a string that is not
        // short.
        std::memcpy(inside_.data(), &target, sizeof target);
    }
    *std::ranges::copy(bytes, target).out = 0;
}

char* StringBody::outside() const {
    char* address;
    std::memcpy(&address, inside_.data(), sizeof address);
    return address;
}

void DictBody::dropRepeats() {
    if (count_ > maxUnindexedPairs)
        buildIndexDroppingRepeats();
    else
        QabDictDropRepeatedKeys();
}

// The last pair with a key keeps it and earlier ones are renamed to the empty name, so the count
// and the order stay: A, B, A becomes empty, B, A. The double loop is affordable because
// dropRepeats calls it for at most 48 pairs.
void DictBody::QabDictDropRepeatedKeys() {
    for (size_t later = 1; later < count_; ++later)
        for (size_t earlier = 0; earlier < later; ++earlier)
            if (pairs_[earlier].key == pairs_[later].key) pairs_[earlier].key = atom::Empty;
}

void DictBody::buildIndexDroppingRepeats() {
    index_ = std::make_unique<Index>(Index{.settled = count_, .next = count_, .end = count_});
    auto& places = index_->places;
    places.reserve(count_);
    // Going backwards lets the last pair with a key claim it. The empty name is the exception: its
    // place is overwritten on the way down and ends at the first such pair, from where
    // removeFromIndex searches onward.
    for (size_t i = count_; i-- > 0;) {
        if (places.try_emplace(pairs_[i].key, i).second) continue;
        pairs_[i].key = atom::Empty;
        places[atom::Empty] = i;
    }
}

// The pointer holds only until pairs move, be it by growing, by removing or by closing holes.
QabObj* DictBody::findInIndex(QUAtom key) const {
    const auto found = index_->places.find(key);
    return found == index_->places.end() ? nullptr : &pairs_[found->second].value;
}

// Makes the first `count` places free of holes and keeps the order; `count` must not exceed
// `count_`, or the search for a pair runs off the end. With A, hole, C and `settled` 1, `next` 2,
// asking for 2 moves C to place 1, and `end` drops from 3 to 2.
void DictBody::moveIntoHoles(uint32_t count) const {
    auto& [places, settled, next, end] = *index_;
    for (; settled < count; ++settled, ++next) {
        while (isHole(pairs_[next])) ++next;
        if (next == settled) continue;
        // Several pairs can bear the empty name while the index knows one of them, so the entry is
        // changed only if it points at the pair being moved.
        if (uint32_t& place = places.find(pairs_[next].key)->second; place == next) place = settled;
        pairs_[settled] = std::exchange(pairs_[next], hole);
    }
    if (settled == count_) next = end = count_;
}

void DictBody::grow() {
    const std::span<const DictPair> old = pairs();
    // When half of the room was holes, there is enough now.
    if (old.size() < capacity_ / 2) return;
    // The minimum covers the first pair, when the capacity is still 0: the room goes 0, 4, 8, 16.
    const uint32_t capacity = std::max(2 * capacity_, 4u);
    auto longer = std::make_unique_for_overwrite<DictPair[]>(capacity);
    std::ranges::copy(old, longer.get());
    pairs_ = std::move(longer);
    capacity_ = capacity;
}

void DictBody::add(QUAtom key, QabObj value) {
    // Room is used up to `end`, holes included. The place is taken after this step because grow
    // may have closed holes and lowered `end`.
    if ((index_ ? index_->end : count_) == capacity_) grow();
    const uint32_t place = index_ ? index_->end++ : count_;
    pairs_[place] = {key, value};
    ++count_;
    // The key should not be present yet: emplace keeps an existing entry, so a second pair would
    // not be found. The 49th pair is the one that brings the index into being.
    if (index_)
        index_->places.emplace(key, place);
    else if (count_ > maxUnindexedPairs)
        buildIndexDroppingRepeats();
}

std::optional<QabObj> DictBody::remove(QUAtom key) {
    if (!find(key)) return std::nullopt;
    if (index_) return removeFromIndex(key);
    const std::span<DictPair> old = all();
    const auto pair = std::ranges::find(old, key, &DictPair::key);
    const QabObj value = pair->value;
    std::move(pair + 1, old.end(), pair);
    --count_;
    return value;
}

// The key must be in the index, which `remove` has checked.
QabObj DictBody::removeFromIndex(QUAtom key) {
    auto& [places, settled, next, end] = *index_;
    const auto found = places.find(key);
    const uint32_t place = found->second;
    const QabObj value = std::exchange(pairs_[place], hole).value;
    --count_;
    // Taking place 10 out of 60 settled pairs sets `settled` to 10 and `next` to 11; taking place
    // 9 after that only lowers `settled` to 9. A place beyond `settled` just stays a hole.
    if (place + 1 == settled) {
        --settled;
    } else if (place < settled) {
        settled = place;
        next = place + 1;
    }
    // No pairs lie beyond `settled` now, so the holes at the end are given back as room.
    if (settled == count_) next = end = count_;

    // Only the empty name can be there again.
    uint32_t again = key == atom::Empty ? place + 1 : end;
    while (again < end && pairs_[again].key != key) ++again;
    if (again < end)
        found->second = again;
    else
        places.erase(found);
    return value;
}

QabKind kindOf(const QabObjBody& body) {
    if (const auto* scalar = std::get_if<QabObj>(&body)) return handle::kind(*scalar);
    // The other alternatives stand in the order of their kinds.
    return QabString + QabKind(body.index()) - 1;
}

}  // namespace nimbrel
