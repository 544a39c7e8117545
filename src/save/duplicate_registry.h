// Recognises objects that equal one met before, at any depth and whatever their numbers.
#pragma once

#include <unordered_map>

#include "objects/access.h"

namespace nimbrel {

class DuplicateRegistry {
public:
    /// The first object of that category which equals `object` but for its Name; that may be `object` itself, met
    /// again. Nothing for an object that is new, and is now registered, and for a direct one.
    std::optional<QabObj> findOrAdd(QabObj object, QUAtom category);

    /// The objects of a category in the order in which they were met: each distinct one, followed by its equals.
    std::vector<std::vector<QabObj>> groupsOf(QUAtom category) const;

private:
    static constexpr int hashedLevels = 3;

    size_t hashOf(QabObj object, int level);
    size_t hashOfMembers(QabObj container, int level);

    /// The distinct objects by their hash, which takes in the category.
    std::unordered_map<size_t, std::vector<std::pair<QUAtom, QabObj>>> distinct_;
    std::vector<std::pair<QUAtom, QabObj>> met_;
    /// For each object met, the one that stands for it.
    std::unordered_map<ObjKey, QabObj> representatives_;
    std::array<std::unordered_map<ObjKey, size_t>, hashedLevels> knownHashes_;
};

}  // namespace nimbrel
