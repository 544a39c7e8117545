/*
 * Finds indirect objects whose content equals that of one met earlier in the same category.
 * findOrAdd hashes an object to a short list of candidates, and only a full comparison decides.
 * The first of several equals stands for the rest, and groupsOf later uses that link to gather
 * them. Hashes go only a few levels deep and are remembered for each level.
 */
#include "save/duplicate_registry.h"

#include "objects/same_content.h"

namespace nimbrel {
namespace {

// Longer streams that agree in these first bytes merely share a hash, and the full comparison
// tells them apart.
constexpr size_t hashedStreamBytes = 2048;

// The order of the arguments matters, so the same values mixed in another order give another hash.
size_t mix(size_t seed, size_t value) { return (std::rotl(seed, 23) ^ value) * 0x9E3779B97F4A7C15; }

size_t hashOfData(QabObj stream) {
    return std::hash<std::string_view>()(
        asText(openStream(stream, comparisonMode(stream))->readAll(hashedStreamBytes)));
}

}  // namespace

std::optional<QabObj> DuplicateRegistry::findOrAdd(QabObj object, QUAtom category) {
    if (!QabObjIsIndirect(object) || isNull(object)) return std::nullopt;
    if (const auto known = representatives_.find(ObjKey(object)); known != representatives_.end()) return known->second;

    met_.emplace_back(category, object);
    auto& candidates = distinct_[mix(mix(category, hashOf(object, 0)), isStream(object) ? hashOfData(object) : 0)];
    // The object stands for itself until an equal is found. This also holds on the early return
    // below.
    representatives_[ObjKey(object)] = object;
    for (const auto& [itsCategory, candidate] : candidates) {
        if (itsCategory != category) continue;
        ContentComparison comparison;
        if (comparison.areEqual(candidate, object)) return representatives_[ObjKey(object)] = candidate;
        // An object that leads to this return is not added to the candidates, so later objects are
        // not compared with it.
        if (comparison.metDeepObject()) return std::nullopt;
    }
    candidates.emplace_back(category, object);
    return std::nullopt;
}

std::vector<std::vector<QabObj>> DuplicateRegistry::groupsOf(QUAtom category) const {
    std::vector<std::vector<QabObj>> groups;
    std::unordered_map<ObjKey, size_t> groupOf;
    for (const auto& [itsCategory, object] : met_) {
        if (itsCategory != category) continue;
        const auto representative = representatives_.find(ObjKey(object));
        if (representative == representatives_.end()) continue;
        // A representative is met before its equals, so it opens the group and comes first in it.
        const auto [group, isNew] = groupOf.try_emplace(ObjKey(representative->second), groups.size());
        if (isNew) groups.emplace_back();
        groups[group->second].push_back(object);
    }
    return groups;
}

/// Equal objects have equal hashes, and merging their members changes neither.
size_t DuplicateRegistry::hashOf(QabObj object, int level) {
    const QabKind kind = kindOf(object);
    switch (kind) {
        case QabInteger: return mix(kind, *asInt(object));
        case QabReal: return mix(kind, *asFixed(object));
        case QabName: return mix(kind, *asName(object));
        case QabString: return std::hash<std::string_view>()(*asString(object));
        case QabArray:
        case QabDict:
        case QabStream: break;
        default: return kind;
    }
    // At the depth limit a container counts by its kind alone, which also ends the walk through
    // objects that refer back to themselves.
    if (level == hashedLevels) return kind;
    if (!QabObjIsIndirect(object)) return hashOfMembers(object, level);
    // Each level has its own store, because the same object met deeper down is hashed to a lesser
    // depth and gives another value.
    const auto known = knownHashes_[level].find(ObjKey(object));
    if (known != knownHashes_[level].end()) return known->second;
    const size_t hash = hashOfMembers(object, level);
    return knownHashes_[level][ObjKey(object)] = hash;
}

size_t DuplicateRegistry::hashOfMembers(QabObj container, int level) {
    // Elements of an array are mixed one after the other, so their order counts, unlike that of
    // dictionary entries.
    size_t hash = kindOf(container);
    for (const QabObj element : elementsOf(container)) hash = mix(hash, hashOf(element, level + 1));
    // A sum, since the order of entries does not count.
    for (const auto& [key, value] : significantPairs(container, level)) hash += mix(key, hashOf(value, level + 1));
    return hash;
}

}  // namespace nimbrel
