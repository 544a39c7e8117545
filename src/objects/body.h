// What a document keeps of a composite or indirect object.
#pragma once

#include "objects/access.h"
#include "objects/streams/stream.h"

#include <string>
#include <unordered_map>
#include <utility>
#include <variant>

namespace nimbrel {

struct StringBody {
    std::string bytes;
    bool writeAsHex = false;
};

using ArrayBody = std::vector<QabObj>;

/// Pairs in the order of insertion. A big dictionary also has a hash index over its keys.
class DictBody {
public:
    DictBody() = default;

    /// Takes parsed pairs. The earlier of two pairs with one key stays, but under the empty name.
    explicit DictBody(std::vector<DictPair> pairs);

    const std::vector<DictPair>& pairs() const { return pairs_; }

    QabObj* find(QUAtom key) {
        if (index_) return findInIndex(key);
        for (DictPair& pair : pairs_)
            if (pair.key == key) return &pair.value;
        return nullptr;
    }

    /// Adds a pair whose key is not there yet.
    void add(QUAtom key, QabObj value);

    /// Takes a pair out and returns its value.
    std::optional<QabObj> remove(QUAtom key);

    /// Empties the dictionary and returns what it held.
    std::vector<DictPair> takeAll() {
        index_.reset();
        return std::exchange(pairs_, {});
    }

private:
    using KeyIndex = std::unordered_map<QUAtom, uint32_t>;

    QabObj* findInIndex(QUAtom key);
    void buildIndexDroppingRepeats();
    void QabDictDropRepeatedKeys();

    std::vector<DictPair> pairs_;
    std::unique_ptr<KeyIndex> index_;
};

/// The first alternative is an indirect scalar, held as the handle of the direct one; it may be null.
using QabObjBody = std::variant<QabObj, StringBody, DictBody, ArrayBody, QabStreamSource>;

QabKind kindOf(const QabObjBody& body);

/// Calls `visit` with each handle that the body holds; for a stream that is its dictionary.
template <class Visit>
void forEachMember(const QabObjBody& body, Visit visit) {
    if (auto* dict = std::get_if<DictBody>(&body)) {
        for (const DictPair& pair : dict->pairs()) visit(pair.value);
    } else if (auto* array = std::get_if<ArrayBody>(&body)) {
        for (QabObj element : *array) visit(element);
    } else if (auto* stream = std::get_if<QabStreamSource>(&body)) {
        visit(stream->dictionary);
    }
}

}  // namespace nimbrel
