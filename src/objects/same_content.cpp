/*
 * Compares two objects by walking through both in step, one level deeper for each element or
 * entry. Simple values are compared at once, while containers and strings go on to their contents,
 * with the data of streams last. Every step must succeed, so the first difference ends the walk.
 * Results for pairs of indirect objects outlast a call, which spares shared parts a second walk
 * and ends cycles.
 */
#include "objects/same_content.h"

#include <algorithm>
#include <cmath>

#include "objects/change_count.h"
#include "objects/copy.h"
#include "objects/marks.h"
#include "objects/streams/stream.h"

namespace nimbrel {
namespace {

constexpr int deepestLevel = 20;

bool QDOptStreamDataEqual(QabObj a, QabOpenMode modeOfA, QabObj b, QabOpenMode modeOfB) {
    const StreamPtr first = openStream(a, modeOfA), second = openStream(b, modeOfB);
    return haveSameData(*first, *second);
}

}  // namespace

bool realsEqual(QabObj a, QabObj b) {
    constexpr float largestFixed = 32767;
    // In 16.16 form, 0.5 and 0.500001 both become 32768 and are equal. From 32767 on, the size of
    // the first decides that the numbers themselves are compared.
    return std::abs(*asNumber(a)) < largestFixed ? asFixed(a) == asFixed(b) : asNumber(a) == asNumber(b);
}

bool ContentComparison::areEqual(QabObj a, QabObj b) {
    equalSoFar_.clear();
    metCycle_ = false;
    const bool equal = QDOptObjectsEqual(a, b, /*level=*/0);
    // A pair inside a cycle may have been found equal only because an outer pair was assumed to
    // be. As the whole differs, that assumption may be wrong, so these results are forgotten. If
    // the whole is equal, all assumptions held.
    if (!equal && metCycle_)
        for (const auto& pair : equalSoFar_) results_.erase(pair);
    return equal;
}

bool ContentComparison::QDOptObjectsEqual(QabObj a, QabObj b, int level) {
    metDeepObject_ |= level > deepestLevel;
    const QabKind kind = kindOf(a);
    // Levels 0 to 20 are compared, and anything at level 21 counts as different. Kinds must match
    // too, so the integer 1 differs from the real 1.0.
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

bool ContentComparison::compositesEqual(QabObj a, QabObj b, int level) {
    const std::pair pair{ObjKey(a), ObjKey(b)};
    // This comes before the rule for layers, which would tell a layer from itself.
    if (pair.first == pair.second) return true;
    if (!QabObjIsIndirect(a)) return contentsEqual(a, b, level);
    // The pair is entered before its contents are compared, so that a way back to it ends here.
    // Entries that the recursion adds to the map leave this iterator valid.
    const auto [known, isNew] = results_.try_emplace(pair, Result::BeingCompared);
    // Forms can be among their own resources. They are equal unless something else tells them apart.
    if (!isNew) {
        metCycle_ |= known->second == Result::BeingCompared;
        return known->second != Result::Different;
    }
    const bool equal = contentsEqual(a, b, level);
    known->second = equal ? Result::Equal : Result::Different;
    if (equal) equalSoFar_.push_back(pair);
    return equal;
}

/// The filters are equal by now, so equal stored bytes spare the decoding.
bool ContentComparison::dataEqual(QabObj a, QabObj b) {
    // A change to either stream makes this differ from what was noted, so the data are read again.
    const EqualStream other{ObjKey(b), lastChangeOf(a), lastChangeOf(b)};
    if (known_)
        if (const auto found = known_->find(ObjKey(a)); found != known_->end() && found->second == other) return true;
    const bool equal = QDOptStreamDataEqual(a, storedDataMode(a), b, storedDataMode(b)) ||
                       QDOptStreamDataEqual(a, comparisonMode(a), b, comparisonMode(b));
    if (known_ && equal) known_->insert_or_assign(ObjKey(a), other);
    return equal;
}

bool ContentComparison::contentsEqual(QabObj a, QabObj b, int level) {
    if (isString(a)) return asString(a) == asString(b);
    if (isArray(a)) {
        return std::ranges::equal(elementsOf(a), elementsOf(b),
                                  [&](QabObj x, QabObj y) { return QDOptObjectsEqual(x, y, level + 1); });
    }
    // Two layers stay two even if they have the same name.
    if (getName(a, atom::Type) == "OCG"_atom) return false;
    // The entries go first, as dataEqual relies on equal filters.
    return entriesEqual(a, b, level) && (!isStream(a) || dataEqual(a, b));
}

bool ContentComparison::entriesEqual(QabObj a, QabObj b, int level) {
    const std::vector<DictPair> pairs = significantPairs(a, level);
    // Equal counts make one direction enough: a key that only b has leaves one of a without its
    // match.
    return pairs.size() == significantPairs(b, level).size() && std::ranges::all_of(pairs, [&](DictPair pair) {
               return QDOptObjectsEqual(pair.value, get(b, pair.key), level + 1);
           });
}

std::vector<DictPair> significantPairs(QabObj dict, int level) {
    std::vector<DictPair> pairs = pairsOf(dict);
    std::erase_if(pairs, [&](const DictPair& pair) {
        // A Name further down still counts, as does the Length of a plain dictionary.
        return (level == 0 && pair.key == atom::Name) || (pair.key == atom::Length && isStream(dict)) ||
               isNothing(pair.value);
    });
    return pairs;
}

QabOpenMode comparisonMode(QabObj stream) {
    // One such filter anywhere in the chain is enough. Images that are coded differently then
    // count as different, even if their pixels agree.
    const bool hasCodec = std::ranges::any_of(listOf(get(stream, atom::Filter)), [](QabObj filter) {
        return isName(filter, atom::JBIG2Decode) || isName(filter, atom::JPXDecode) || isName(filter, atom::DCTDecode);
    });
    return hasCodec ? storedDataMode(stream) : QabOpenMode(QabOpenInternalDecoded);
}

}  // namespace nimbrel
