// Names for the resources that new content refers to.
#pragma once

#include <functional>
#include <string>
#include <unordered_map>

#include "objects/access.h"

namespace nimbrel {

/// Gives each resource one name, a prefix and the next free number, and enters them all in a Resources dictionary at
/// the end. So content that fails halfway leaves the dictionary as it was.
class ResourceNamer {
public:
    /// How a resource that is named for the first time enters the dictionary: as it is, or as a copy.
    using Adopt = std::function<QabObj(QabObj resource)>;

    /// Avoids the names that stand in `existing` already.
    explicit ResourceNamer(QabObj existing, Adopt adopt = {}) : existing_(existing), adopt_(std::move(adopt)) {}

    QUAtom nameOf(QUAtom category, const std::string& prefix, QabObj resource);

    /// Enters an object under a name of the caller's.
    void add(QUAtom category, QUAtom name, QabObj object) { entries_.push_back({category, name, object}); }

    size_t size() const { return entries_.size(); }

    void putInto(QabObj resources) const;

private:
    struct Entry {
        QUAtom category, name;
        QabObj object;
    };
    using Names = std::unordered_map<ObjKey, QUAtom>;

    QUAtom freeName(QUAtom category, const std::string& prefix);

    QabObj existing_;
    Adopt adopt_;
    std::vector<Entry> entries_;
    std::unordered_map<QUAtom, Names> names_;
    std::unordered_map<std::string, int32_t> nextNumbers_;
};

}  // namespace nimbrel
