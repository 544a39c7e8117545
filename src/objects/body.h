// What a document keeps of a composite or indirect object. A file can have millions of them, so every byte counts.
#pragma once

#include "objects/access.h"
#include "objects/streams/stream.h"
#include "support/gap_buffer.h"

#include <array>
#include <span>
#include <unordered_map>
#include <utility>
#include <variant>

namespace nimbrel {

/// A short string lies in the record itself.
class StringBody {
public:
    explicit StringBody(std::string_view bytes);
    StringBody(const StringBody& other) : StringBody(other.bytes()) { writeAsHex = other.writeAsHex; }
    StringBody(StringBody&& other) noexcept { *this = std::move(other); }
    StringBody& operator=(StringBody&& other) noexcept {
        std::swap(length_, other.length_);
        std::swap(writeAsHex, other.writeAsHex);
        std::swap(inside_, other.inside_);
        return *this;
    }
    ~StringBody() {
        if (!isShort()) delete[] outside();
    }

    /// A zero follows them. Valid until the string is moved or destroyed.
    std::string_view bytes() const { return {isShort() ? inside_.data() : outside(), length_}; }

private:
    bool isShort() const { return length_ < inside_.size(); }
    char* outside() const;

    uint32_t length_ = 0;

public:
    bool writeAsHex = false;

private:
    /// The bytes, or the address of a longer string's.
    std::array<char, 19> inside_{};
};

using ArrayBody = GapBuffer<QabObj>;

/// Pairs in the order of insertion. A big dictionary also has a hash index over its keys, and may have holes, which
/// are filled as far as somebody asks for pairs by their order.
class DictBody {
public:
    DictBody() = default;

    /// Takes parsed pairs, which `pairAt` gives by their index. The earlier of two pairs with one key stays, but under
    /// the empty name.
    template <class PairAt>
    DictBody(size_t count, PairAt pairAt)
        : pairs_(std::make_unique_for_overwrite<DictPair[]>(count)), count_(uint32_t(count)), capacity_(count_) {
        for (size_t i = 0; i < count; ++i) pairs_[i] = pairAt(i);
        dropRepeats();
    }
    explicit DictBody(std::span<const DictPair> pairs) : DictBody(pairs.size(), [&](size_t i) { return pairs[i]; }) {}
    DictBody(const DictBody& other) : DictBody(other.pairs()) {}
    DictBody(DictBody&&) noexcept = default;
    DictBody& operator=(DictBody&&) noexcept = default;

    size_t size() const { return count_; }
    std::span<const DictPair> pairs() const {
        fillHoles(count_);
        return {pairs_.get(), count_};
    }
    const DictPair& pair(uint32_t index) const {
        fillHoles(index + 1);
        return pairs_[index];
    }

    /// Calls `change` with each value.
    template <class Change>
    void changeValues(Change change) {
        fillHoles(count_);
        for (DictPair& pair : all()) change(pair.value);
    }

    const QabObj* find(QUAtom key) const { return placeOf(key); }
    QabObj* find(QUAtom key) { return placeOf(key); }

    /// Adds a pair whose key is not there yet.
    void add(QUAtom key, QabObj value);

    /// Takes a pair out and returns its value.
    std::optional<QabObj> remove(QUAtom key);

private:
    struct Index {
        /// Where the pair with a key lies; the first one for the empty name.
        std::unordered_map<QUAtom, uint32_t> places;
        /// So many pairs lie in their order at the start.
        uint32_t settled;
        /// From there up to this place are only holes, and from `end` on is nothing.
        uint32_t next, end;
    };

    /// Without holes.
    std::span<DictPair> all() const { return {pairs_.get(), count_}; }

    QabObj* placeOf(QUAtom key) const {
        if (index_) return findInIndex(key);
        for (DictPair& pair : all())
            if (pair.key == key) return &pair.value;
        return nullptr;
    }
    QabObj* findInIndex(QUAtom key) const;
    void dropRepeats();
    void buildIndexDroppingRepeats();
    QabObj removeFromIndex(QUAtom key);
    /// Sees to it that the first so many pairs lie in their order at the start.
    void fillHoles(uint32_t count) const {
        if (index_ && index_->settled < count) moveIntoHoles(count);
    }
    void moveIntoHoles(uint32_t count) const;
    void grow();
    void QabDictDropRepeatedKeys();

    std::unique_ptr<DictPair[]> pairs_;
    uint32_t count_ = 0, capacity_ = 0;
    std::unique_ptr<Index> index_;
};

/// Streams are few beside the other kinds, so their larger record lies apart.
struct StreamBody {
    StreamBody(const QabStreamSource& newSource) : source(std::make_unique<QabStreamSource>(newSource)) {}
    StreamBody(const StreamBody& other) : StreamBody(*other.source) {}
    StreamBody(StreamBody&&) noexcept = default;
    StreamBody& operator=(StreamBody&&) noexcept = default;
    std::unique_ptr<QabStreamSource> source;
};

/// The first alternative is an indirect scalar, held as the handle of the direct one; it may be null.
using QabObjBody = std::variant<QabObj, StringBody, DictBody, ArrayBody, StreamBody>;

/// The body, if it is of that kind: one of the alternatives, or QabStreamSource. Null gives null.
template <class Body>
const Body* bodyAs(const QabObjBody* body) {
    if constexpr (std::is_same_v<Body, QabStreamSource>) {
        auto* stream = std::get_if<StreamBody>(body);
        return stream ? stream->source.get() : nullptr;
    } else {
        return std::get_if<Body>(body);
    }
}
template <class Body>
Body* bodyAs(QabObjBody* body) {
    return const_cast<Body*>(bodyAs<Body>(static_cast<const QabObjBody*>(body)));
}

QabKind kindOf(const QabObjBody& body);

/// Calls `visit` with each handle that the body holds; for a stream that is its dictionary.
template <class Visit>
void forEachMember(const QabObjBody& body, Visit visit) {
    if (auto* dict = std::get_if<DictBody>(&body)) {
        for (const DictPair& pair : dict->pairs()) visit(pair.value);
    } else if (auto* array = std::get_if<ArrayBody>(&body)) {
        for (QabObj element : *array) visit(element);
    } else if (auto* stream = std::get_if<StreamBody>(&body)) {
        visit(stream->source->dictionary);
    }
}

/// The same for a change of the handles.
template <class Change>
void changeMembers(QabObjBody& body, Change change) {
    if (auto* dict = std::get_if<DictBody>(&body)) {
        dict->changeValues(change);
    } else if (auto* array = std::get_if<ArrayBody>(&body)) {
        for (QabObj& element : *array) change(element);
    } else if (auto* stream = std::get_if<StreamBody>(&body)) {
        change(stream->source->dictionary);
    }
}

}  // namespace nimbrel
