#include "objects/body.h"

#include "objects/handle.h"

namespace nimbrel {
namespace {

/// Up to this size a scan beats hashing.
constexpr size_t maxUnindexedPairs = 48;

}  // namespace

DictBody::DictBody(std::vector<DictPair> pairs) : pairs_(std::move(pairs)) {
    if (pairs_.size() > maxUnindexedPairs)
        buildIndexDroppingRepeats();
    else
        QabDictDropRepeatedKeys();
}

void DictBody::QabDictDropRepeatedKeys() {
    for (size_t later = 1; later < pairs_.size(); ++later)
        for (size_t earlier = 0; earlier < later; ++earlier)
            if (pairs_[earlier].key == pairs_[later].key) pairs_[earlier].key = atom::Empty;
}

void DictBody::buildIndexDroppingRepeats() {
    index_ = std::make_unique<KeyIndex>(pairs_.size());
    for (size_t i = pairs_.size(); i-- > 0;) {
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
    pairs_.push_back({key, value});
    if (index_)
        index_->emplace(key, pairs_.size() - 1);
    else if (pairs_.size() > maxUnindexedPairs)
        buildIndexDroppingRepeats();
}

std::optional<QabObj> DictBody::remove(QUAtom key) {
    if (!find(key)) return std::nullopt;
    const auto pair = std::ranges::find(pairs_, key, &DictPair::key);
    const QabObj value = pair->value;
    const size_t firstMoved = pairs_.erase(pair) - pairs_.begin();
    if (index_) {
        index_->erase(key);
        for (size_t i = firstMoved; i < pairs_.size(); ++i) (*index_)[pairs_[i].key] = i;
    }
    return value;
}

QabKind kindOf(const QabObjBody& body) {
    if (const auto* scalar = std::get_if<QabObj>(&body)) return handle::kind(*scalar);
    // The other alternatives stand in the order of their kinds.
    return QabString + QabKind(body.index()) - 1;
}

}  // namespace nimbrel
