#include "save/duplicate_registry.h"

#include <cmath>
#include <set>

#include "objects/copy.h"
#include "objects/streams/stream.h"

namespace nimbrel {
namespace {

constexpr int deepestLevel = 20;
constexpr size_t hashedStreamBytes = 2048;

size_t mix(size_t seed, size_t value) { return (std::rotl(seed, 23) ^ value) * 0x9E3779B97F4A7C15; }

/// An image codec is too slow to run just for a comparison.
QabOpenMode comparisonMode(QabObj stream) {
    const bool hasCodec = std::ranges::any_of(listOf(get(stream, atom::Filter)), [](QabObj filter) {
        return isName(filter, atom::JBIG2Decode) || isName(filter, atom::JPXDecode) || isName(filter, atom::DCTDecode);
    });
    return hasCodec ? storedDataMode(stream) : QabOpenMode(QabOpenInternalDecoded);
}

bool QDOptStreamDataEqual(QabObj a, QabOpenMode modeOfA, QabObj b, QabOpenMode modeOfB) {
    const StreamPtr first = openStream(a, modeOfA), second = openStream(b, modeOfB);
    return haveSameData(*first, *second);
}

/// Reals count as equal when their 16.16 values are, as far as that form holds them.
bool realsEqual(QabObj a, QabObj b) {
    constexpr float largestFixed = 32767;
    return std::abs(*asNumber(a)) < largestFixed ? asFixed(a) == asFixed(b) : asNumber(a) == asNumber(b);
}

/// What a dictionary or stream is called among the resources says nothing about it.
std::vector<DictPair> significantPairs(QabObj dict, int level) {
    std::vector<DictPair> pairs = pairsOf(dict);
    if (level == 0) std::erase_if(pairs, [](const DictPair& pair) { return pair.key == atom::Name; });
    return pairs;
}

class Comparison {
public:
    bool QDOptObjectsEqual(QabObj a, QabObj b, int level = 0) {
        const QabKind kind = kindOf(a);
        if (level > deepestLevel || kind != kindOf(b)) return false;
        switch (kind) {
            case QabNull: return false;
            case QabInteger: return asInt(a) == asInt(b);
            case QabReal: return realsEqual(a, b);
            case QabBoolean: return asBool(a) == asBool(b);
            case QabName: return asName(a) == asName(b);
            default: return QabObjIsIndirect(a) == QabObjIsIndirect(b) && compositesEqual(a, b, level);
        }
    }

private:
    /// One difference ends the whole comparison, so only pairs that were found equal need remembering.
    bool compositesEqual(QabObj a, QabObj b, int level) {
        const std::pair pair{ObjKey(a), ObjKey(b)};
        if (pair.first == pair.second || equalPairs_.contains(pair)) return true;
        if (!contentsEqual(a, b, level)) return false;
        if (QabObjIsIndirect(a)) equalPairs_.insert(pair);
        return true;
    }

    bool contentsEqual(QabObj a, QabObj b, int level) {
        if (isString(a)) return asString(a) == asString(b);
        if (isArray(a)) {
            return std::ranges::equal(elementsOf(a), elementsOf(b),
                                      [&](QabObj x, QabObj y) { return QDOptObjectsEqual(x, y, level + 1); });
        }
        // Two layers stay two even if they have the same name.
        if (getName(a, atom::Type) == "OCG"_atom) return false;
        return entriesEqual(a, b, level) && (!isStream(a) || dataEqual(a, b));
    }

    bool entriesEqual(QabObj a, QabObj b, int level) {
        const std::vector<DictPair> pairs = significantPairs(a, level);
        return pairs.size() == significantPairs(b, level).size() && std::ranges::all_of(pairs, [&](DictPair pair) {
                   return QDOptObjectsEqual(pair.value, get(b, pair.key), level + 1);
               });
    }

    /// The filters are equal by now, so equal stored bytes spare the decoding.
    static bool dataEqual(QabObj a, QabObj b) {
        return QDOptStreamDataEqual(a, storedDataMode(a), b, storedDataMode(b)) ||
               QDOptStreamDataEqual(a, comparisonMode(a), b, comparisonMode(b));
    }

    std::set<std::pair<ObjKey, ObjKey>> equalPairs_;
};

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
    for (const auto& [itsCategory, candidate] : candidates)
        if (itsCategory == category && Comparison().QDOptObjectsEqual(candidate, object))
            return representatives_[ObjKey(object)] = candidate;
    candidates.emplace_back(category, object);
    representatives_[ObjKey(object)] = object;
    return std::nullopt;
}

std::vector<std::vector<QabObj>> DuplicateRegistry::groupsOf(QUAtom category) const {
    std::vector<std::vector<QabObj>> groups;
    std::unordered_map<ObjKey, size_t> groupOf;
    for (const auto& [itsCategory, object] : met_) {
        if (itsCategory != category) continue;
        const auto representative = representatives_.find(ObjKey(object));
        if (representative == representatives_.end()) continue;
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
    if (level == hashedLevels) return kind;
    if (!QabObjIsIndirect(object)) return hashOfMembers(object, level);
    const auto known = knownHashes_[level].find(ObjKey(object));
    if (known != knownHashes_[level].end()) return known->second;
    const size_t hash = hashOfMembers(object, level);
    return knownHashes_[level][ObjKey(object)] = hash;
}

size_t DuplicateRegistry::hashOfMembers(QabObj container, int level) {
    size_t hash = kindOf(container);
    for (const QabObj element : elementsOf(container)) hash = mix(hash, hashOf(element, level + 1));
    // A sum, since the order of entries does not count.
    for (const auto& [key, value] : significantPairs(container, level)) hash += mix(key, hashOf(value, level + 1));
    return hash;
}

}  // namespace nimbrel
